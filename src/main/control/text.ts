const MAX_LENGTH = 2000

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** Outside text that is typed into a terminal or shown as a title: one line without control characters. */
export const sanitize = (text: string): string => oneLine(text.replace(/[\x00-\x1f\x7f]/g, ' ')).slice(0, MAX_LENGTH)
