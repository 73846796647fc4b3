const LONGEST_PREVIEW = 280

/** A task as one short line. */
export function promptPreview(text: string) {
  const line = text.replace(/[\s\u0000-\u001f\u007f]+/g, ' ').trim()
  return line.length > LONGEST_PREVIEW ? `${line.slice(0, LONGEST_PREVIEW - 1)}…` : line
}
