/** Tells the crash log of the main process; without the bridge there is nobody to tell. */
export function reportCrash(kind: string, error: unknown, details = ''): void {
  const text = (error instanceof Error && error.stack) || String(error)
  globalThis.yelto?.crashReport?.(`${kind}: ${text}${details}`)
}
