/** A serialised screen with the size it was drawn for, when its text said so. */
export interface SizedText {
  size?: { cols: number; rows: number }
  body: string
}

const SIZE_TAG = /^\x1b\]7787;size=(\d{1,4})x(\d{1,4})\x07/

/** Takes the size tag off a serialised screen; the body can be written into a terminal of that size. */
export function untagSnapshot(text: string): SizedText {
  const tag = SIZE_TAG.exec(text)
  if (!tag) return { body: text }
  const body = text.slice(tag[0].length)
  const cols = Number(tag[1])
  const rows = Number(tag[2])
  return cols >= 2 && rows >= 1 ? { size: { cols, rows }, body } : { body }
}

/** Heads a serialised screen with the size it was drawn for, in place of a tag it already has. */
export const tagSnapshotSize = (text: string, cols: number, rows: number): string =>
  `\x1b]7787;size=${cols}x${rows}\x07${untagSnapshot(text).body}`

/** Stands between restored history and the new process, in the window and in the saved history alike. */
export const RESTORED_SEPARATOR = '\r\n\x1b[2m─── история прошлой сессии выше · перезапуск ───\x1b[0m\r\n'
