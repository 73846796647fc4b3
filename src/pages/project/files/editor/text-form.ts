const BYTE_ORDER_MARK = '\uFEFF'

/** What a file's text has that the widget's has not: it holds plain lines, and both are put back for a save. */
export interface TextForm {
  mark: string
  lineBreak: string
}

const usesCrlf = (text: string): boolean => text.includes('\r\n') && !/(?<!\r)\n|\r(?!\n)/.test(text)

/** A text with mixed line breaks gets line feeds, but only when it is edited. */
export const formOf = (text: string): TextForm => ({
  mark: text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '',
  lineBreak: usesCrlf(text) ? '\r\n' : '\n',
})

/** The text as the widget holds it. */
export const plainLines = (text: string): string => text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')

/** The one replacement that turns a text into another, with what they share at both ends left alone. */
export function difference(before: string, after: string) {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before.charCodeAt(start) === after.charCodeAt(start)) start++
  let end = 0
  while (
    end < shorter - start &&
    before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)
  )
    end++
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) }
}
