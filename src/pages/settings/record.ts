/** Tells the usage statistics what the user did. */
export const record = (event: string, payload?: Record<string, unknown>): void =>
  globalThis.yelto?.statsRecord?.(event, payload)
