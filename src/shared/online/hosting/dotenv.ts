/** The value that stands in double quotes in a `.env` file. Keys from Windows have both characters at the end of a line. */
export const inDoubleQuotes = (written: string): string =>
  written.replaceAll(/(?:\\r)?\\n/g, '\n').replaceAll('\\"', '"')
