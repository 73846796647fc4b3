import { foldSpaces } from '#shared/base'

const TITLE_LENGTH = 80

const CONTROL_AND_INVISIBLE = /[\u0000-\u001f\u007f\u200b-\u200f\u202a-\u202e\u2060-\u206f]/g
/** Codex shows its spinner at the end of the window title. */
const SPINNER = /[\u2800-\u28ff]+$/

export const UUID_RE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** Cut by whole characters: half of a pair would not survive the way to the file. */
export const cutTitle = (title: string): string =>
  title.length <= TITLE_LENGTH ? title : Array.from(title).slice(0, TITLE_LENGTH).join('')

/** A title taken from Codex without what only its window title needs; null when no title is left. */
export function cleanCodexPaneTitle(raw: string): string | null {
  const title = foldSpaces(raw.replace(CONTROL_AND_INVISIBLE, '').trimEnd().replace(SPINNER, ''))
  return title === '' || UUID_RE.test(title) ? null : cutTitle(title)
}

export const codexTitleFor = (workspaceName: string): string => `Codex · ${workspaceName}`

/** Whether a Codex pane still waits for a real title. */
export const codexPlaceholder = (title: string, workspaceName: string): boolean =>
  cleanCodexPaneTitle(title) === null || title === 'Codex' || title === codexTitleFor(workspaceName)

/** The first character as people see it, such as a family emoji made of several code points. */
export function firstGrapheme(text: string): string {
  if (typeof Intl.Segmenter !== 'function') return Array.from(text)[0] ?? ''
  for (const { segment } of new Intl.Segmenter(undefined, { granularity: 'grapheme' }).segment(text)) return segment
  return ''
}
