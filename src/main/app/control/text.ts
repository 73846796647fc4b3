import { cut, foldSpaces } from '#shared/base'

const MAX_LENGTH = 2000

/** Outside text that is typed into a terminal or shown as a title: one line without control characters. */
export const sanitize = (text: string): string => cut(foldSpaces(text.replace(/[\x00-\x1f\x7f]/g, ' ')), MAX_LENGTH)
