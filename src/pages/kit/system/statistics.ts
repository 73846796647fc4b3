/** Notes a step of the user for the local statistics; nobody waits for it. */
export function record(event: string, payload: Record<string, unknown> = {}): void {
  yelto.statsRecord?.(event, payload)
}
