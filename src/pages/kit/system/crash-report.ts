/** Tells the crash log of the main process. */
export function reportCrash(kind: string, error: unknown, details = ''): void {
  const text = (error instanceof Error && error.stack) || String(error)
  yelto.crashReport?.(`${kind}: ${text}${details}`)
}
