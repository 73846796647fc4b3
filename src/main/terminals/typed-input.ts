const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\|$)|P[^\x1b]*(?:\x1b\\|$)|O[\s\S]|[\s\S])/g
const MOUSE_AND_FOCUS = /\x1b\[(?:<[\d;]*[Mm]|M[\s\S]{3}|[IO])/g

/** Keys that write, send or erase, as opposed to arrows and the like. */
export const typesText = (data: string): boolean =>
  /[^\x00-\x1f]|[\r\b]/.test(data.replace(MOUSE_AND_FOCUS, '').replace(ESCAPES, ''))

/** False for what a terminal reports by itself: mouse and focus. */
export const isTypedByHuman = (data: string): boolean => data.replace(MOUSE_AND_FOCUS, '') !== ''

export const sendsLine = (data: string): boolean => /[\r\n]/.test(data)
