/** The value that stands in double quotes in a `.env` file. Keys from Windows have both characters at the end of a line. */
export const inDoubleQuotes = (written: string): string =>
  written.replaceAll(/(?:\\r)?\\n/g, '\n').replaceAll('\\"', '"')

const QUOTED = /^\s*(?:"(?:[^"\\]|\\.)*"|'[^']*')/s

/** What stands after the "=" in a `.env` file: a remark after a blank ends a value of one line, unless quotes hold it. */
export function withoutRemark(written: string): string {
  const quoted = QUOTED.exec(written)?.[0] ?? ''
  const rest = written.slice(quoted.length).trimEnd()
  return (quoted + rest.replace(/^(.*?)[ \t]#.*$/, '$1')).trim()
}
