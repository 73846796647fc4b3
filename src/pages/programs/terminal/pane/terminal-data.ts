// What the widget sends besides keys, and what of a program's output can be seen.

/** SGR, decimal and X10 form. */
const MOUSE_REPORT_RE = /\x1b\[(?:<?\d+;\d+;\d+[Mm]|M[\s\S]{3})/g
/** Focus, cursor position, device attributes, and device control strings. */
const ANSWER_RE = /\x1b\[[IO]|\x1b\[\??\d+;\d+R|\x1b\[[?>]?[\d;]*c|\x1bP[\s\S]*?\x1b\\/g

/** Nothing but mouse reports. */
export const isMouseReport = (data: string): boolean =>
  data.startsWith('\x1b') && data.replace(MOUSE_REPORT_RE, '') === ''

/** The mouse moves with a button held down. */
export const reportsDrag = (data: string): boolean => /^\x1b\[(?:<(?:3[2-9]|[45]\d|6[0-3]);|M[@-_])/.test(data)

/** A mouse report in the X10 form has one byte for each number, also beyond column 95, where it is no UTF-8. */
export const isBinaryReport = (data: string): boolean => isMouseReport(data) && /[\x80-\xff]/.test(data)

/** Something that the widget tells the program by itself, not a key of the user. */
export const isTerminalReport = (data: string): boolean =>
  data.startsWith('\x1b') && data.replace(MOUSE_REPORT_RE, '').replace(ANSWER_RE, '') === ''

const INVISIBLE = [/\x1b\][\s\S]*?(?:\x07|\x1b\\|$)/g, /\x1b\[[0-?]*[ -/]*[@-~]/g, /\x1b[\s\S]/g, /[\x00-\x20\x7f]/g]

/** How many characters of some output leave a mark on the screen. */
export const visibleChars = (data: string): number =>
  INVISIBLE.reduce((text, pattern) => text.replace(pattern, ''), data).length

/**
 * Requests that a program waits to have answered: device attributes, status and cursor reports, window reports,
 * version, keyboard protocol and mode requests; colours; settings and capabilities.
 */
const TERMINAL_QUERY = /\x1b\[[?>=]?[\d;]*(?:[cntqu]|\$p)|\x1b\](?:\d+;)+\?|\x1bP[$+]q/

export const needsTerminalReply = (data: string): boolean => TERMINAL_QUERY.test(data)
