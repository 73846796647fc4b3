// For values that may be anything: parsed, sent by another process or thrown.

/** An object with fields, so no list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isText = (value: unknown): value is string => typeof value === 'string'

export const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText)

const BYTE_ORDER_MARK = 0xfeff

/**
 * Nothing for a text that is no JSON: a line that was cut off, or a program's own words. Editors of Windows leave a byte-order
 * mark, which the agent programs pass over and the parser rejects.
 */
export function parsedOrNothing(text: string): unknown {
  try {
    return JSON.parse(text.charCodeAt(0) === BYTE_ORDER_MARK ? text.slice(1) : text)
  } catch {
    return undefined
  }
}

/** The JSON object in what a model has answered, whatever words or marks stand around it. */
export function objectIn(answer: string): Record<string, unknown> | undefined {
  const value = parsedOrNothing(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
  return isRecord(value) ? value : undefined
}

/** What went wrong; not everything that is thrown is an error. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** For a log. */
export const stackOf = (error: unknown): string => (error instanceof Error && error.stack) || String(error)
