// For values that may be anything: parsed, sent by another process or thrown.

/** An object with fields, so no list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** What went wrong; not everything that is thrown is an error. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
