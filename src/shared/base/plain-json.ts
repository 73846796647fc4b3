/** A string that is cut off goes to the end: from each quote in it the rest of the text would be searched anew. */
const STRING = String.raw`"[^"\\]*(?:\\[^][^"\\]*)*(?:"|\\?$)`
const COMMENTS = new RegExp(String.raw`${STRING}|//[^\n]*|/\*[^]*?(?:\*/|$)`, 'g')
const LAST_COMMAS = new RegExp(String.raw`${STRING}|,(?=\s*[}\]])`, 'g')

const keepStrings = (match: string) => (match.startsWith('"') ? match : '')

/** JSON as people and editors write it, without its comments and the commas too many, which the parser rejects. */
export const plainJson = (text: string): string =>
  text
    .replace(/^\uFEFF/, '')
    .replace(COMMENTS, keepStrings)
    .replace(LAST_COMMAS, keepStrings)
