/** The value that stands in double quotes in a `.env` file. */
export const inDoubleQuotes = (written: string): string => written.replaceAll('\\n', '\n').replaceAll('\\"', '"')
