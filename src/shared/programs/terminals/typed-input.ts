const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\|$)|P[^\x1b]*(?:\x1b\\|$)|O[\s\S]|[\s\S])/g
const MOUSE_AND_FOCUS = /\x1b\[(?:<[\d;]*[Mm]|M[\s\S]{3}|[IO])/g
/** Answers to a program's queries: version, colours, attributes, cursor position, modes, window size, key protocol. */
const REPLIES = /\x1b(?:[P\]][^\x07\x1b]*(?:\x07|\x1b\\)|\[[?>]?[\d;]+(?:[cnRt]|\$y)|\[\?\d+u)/g

/** Escape and Ctrl+C, with which the human stops a program. */
export const STOP_KEYS: readonly string[] = ['\x1b', '\x03']

/** Keys that write, send or erase, as opposed to arrows and the like. */
export const typesText = (data: string): boolean =>
  /[^\x00-\x1f]|[\r\b]/.test(data.replace(MOUSE_AND_FOCUS, '').replace(ESCAPES, ''))

/** False for what a terminal reports by itself: mouse, focus and replies. */
export const isTypedByHuman = (data: string): boolean => data.replace(MOUSE_AND_FOCUS, '').replace(REPLIES, '') !== ''

/** Reports that the human presses the left mouse button. */
export const clicks = (data: string): boolean => /\x1b\[<0;[\d;]+M/.test(data)

/** Reports that the human turns the wheel, in both forms. */
export const turnsWheel = (data: string): boolean => /^\x1b\[(?:<6[4-7];|M[`-c])/.test(data)
