/** Shorter ones would be found in every word. */
const SHORTEST_EXTRA = 3

const WINDOWS_HOME = /[a-z]:\\(?:Users|Documents and Settings)\\[^\\\s"'<>|]+/gi
const UNIX_HOME = /\/(?:home|Users)\/[^/\s"'<>]+/g
const PRIVATE_ADDRESS = /\b(?:(?:10|127)\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}\b/g

/** Hides home folders, private addresses and the `extra` strings: project roots, the user's home and name. */
export function scrubPaths(text: string, extra: readonly string[] = []): string {
  return (
    extra
      .filter(({ length }) => length >= SHORTEST_EXTRA)
      // A project's root goes whole before the home folder that holds it.
      .sort((a, b) => b.length - a.length)
      .reduce((scrubbed, hidden) => scrubbed.replaceAll(hidden, '…'), text)
      .replace(WINDOWS_HOME, '~')
      .replace(UNIX_HOME, '~')
      .replace(PRIVATE_ADDRESS, '[адрес]')
  )
}

/** The places that `scrubPaths` would change. */
export function findPaths(text: string, extra: readonly string[] = []): { start: number; end: number }[] {
  const words = extra.filter(({ length }) => length >= SHORTEST_EXTRA)
  const patterns = [WINDOWS_HOME, UNIX_HOME, PRIVATE_ADDRESS]
  return [
    ...words.flatMap((word) => {
      const places: { start: number; end: number }[] = []
      for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) {
        places.push({ start: at, end: at + word.length })
      }
      return places
    }),
    ...patterns.flatMap((pattern) =>
      [...text.matchAll(pattern)].map(({ 0: found, index }) => ({ start: index, end: index + found.length })),
    ),
  ]
}

/** The summary of a workspace that a user shares. */
export interface WorkCard {
  project?: string
  emoji?: string
  agents: readonly { kind: string; status: string; title?: string }[]
  /** In fractions of the workspace. */
  layout?: readonly { x?: number; y?: number; w?: number; h?: number; kind?: string }[]
  note?: string
  stack?: readonly string[]
}

const MOST_PANES = 32
const MOST_STACK = 8

const fraction = (value: number | undefined): number =>
  Number.isFinite(value) ? Math.round(Math.min(Math.max(0, Number(value)), 1) * 1000) / 1000 : 0

/** A new card of the fields named here and no others. It hides paths; secrets are for `maskSecrets`, before. */
export function scrubWorkCard(card: WorkCard, extra: readonly string[] = []): WorkCard {
  // Cut last: half a path would no longer be recognised.
  const clean = <Text extends string | undefined>(text: Text, most: number) =>
    text && scrubPaths(text, extra).slice(0, most)
  return {
    project: clean(card.project, 80) || 'Проект',
    emoji: card.emoji?.slice(0, 16),
    agents: card.agents
      .slice(0, MOST_PANES)
      .map(({ kind, status, title }) => ({ kind, status, title: clean(title, 60) })),
    layout: card.layout?.slice(0, MOST_PANES).map(({ x, y, w, h, kind }) => ({
      x: fraction(x),
      y: fraction(y),
      w: fraction(w),
      h: fraction(h),
      kind: String(kind ?? '').slice(0, 12),
    })),
    note: clean(card.note, 280),
    stack: card.stack?.slice(0, MOST_STACK).map((name) => clean(name, 24)),
  }
}
