/** Codex names its sessions by itself; we learn which one a pane runs from the title that it gives its window. */
const HEAD = 'codex | '
const SEPARATOR = ' | '
const TITLE_LENGTH = 80

export const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i
/** What Codex prints of an id when the window is narrow. */
const SHORTENED_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{4,11}(?:\.\.\.|…)$/i
const LOOKS_LIKE_ID = /^[0-9a-f]{8}-[0-9a-f-]{12,}(?:\.\.\.|…)?$/i
const ELLIPSIS = /(?:\.\.\.|…)$/
const CONTROLS = /[\u0000-\u001f\u007f]/g
/** Zero-width characters and direction marks: they would make two different titles look alike. */
const INVISIBLE = /[\u200b-\u200f\u202a-\u202e\u2060-\u206f]/g

/** The title without the Braille characters that turn while Codex works. */
const withoutSpinner = (raw: string): string =>
  raw
    .replace(/\p{Script=Braille}/gu, '')
    .replace(/\s+\|/g, ' |')
    .trim()

const isCodexTitle = (title: string): boolean => title.slice(0, HEAD.length).toLowerCase() === HEAD

/** The session named by a window title, in lower case: its id, or the first part of it followed by an ellipsis. */
export function codexTerminalSessionRef(raw: string): string | undefined {
  const title = withoutSpinner(raw)
  if (!isCodexTitle(title)) return undefined
  const ref = title.split(SEPARATOR)[1] ?? ''
  return UUID.test(ref) || SHORTENED_ID.test(ref) ? ref.toLowerCase() : undefined
}

/** The session that a window title names in full. */
export function codexTerminalSessionId(raw: string): string | undefined {
  const ref = codexTerminalSessionRef(raw)
  return ref && UUID.test(ref) ? ref : undefined
}

/** What the conversation in the window is called. */
export function codexTerminalTitle(raw: string): string | undefined {
  const title = withoutSpinner(raw)
  if (!isCodexTitle(title)) return undefined
  const ref = codexTerminalSessionRef(raw)
  const rest = title.slice(HEAD.length + (ref?.length ?? 0))
  const name = (ref && rest.startsWith(SEPARATOR) ? rest.slice(SEPARATOR.length) : rest)
    .replace(CONTROLS, '')
    .replace(INVISIBLE, '')
    .replace(/\s+/g, ' ')
    .trim()
  return name && !LOOKS_LIKE_ID.test(name) ? name.slice(0, TITLE_LENGTH) : undefined
}

/** Codex may have cut the id in the title. */
export const startOfSessionId = (ref: string): string => ref.replace(ELLIPSIS, '')

/** The one known session that a reference from a title means; none when several begin alike. */
export function resolveCodexSessionRef(ref: string, ids: Iterable<string>): string | undefined {
  if (UUID.test(ref)) return ref.toLowerCase()
  if (codexTerminalSessionRef(HEAD + ref) !== ref) return undefined
  const prefix = startOfSessionId(ref)
  const matches = [...new Set(ids)].filter((id) => UUID.test(id) && id.toLowerCase().startsWith(prefix))
  return matches.length === 1 ? matches[0] : undefined
}
