import { foldSpaces } from '#shared/base'

/** What was typed into a pane whose program can't take it yet. */
export interface TypedState {
  draft: string
  /** How much of the draft stands behind the cursor. */
  behind?: number
  /** Lines sent with Enter, oldest first. */
  submitted: string[]
  /** Some of it was typed for an agent: a shell would run it as commands. */
  forAgent?: boolean
}

/** The same without a view that holds it. All windows know it, and it outlives them. */
export interface LeftInput {
  typed: TypedState
  /** When its last line was sent. */
  at: number
  /** It comes behind what a view of the pane holds. Left out, a view has left it, and it goes first. */
  isLater?: boolean
  /** Lines that no program took: they wait for the user. */
  refused?: readonly Refused[]
}

/** Before the pane's id: what stood in its program at the end. It is kept apart from what waited for the program. */
export const BEGUN = 'begun:'

/** A line that the program did not take, and why. */
export interface Refused {
  text: string
  reason: string
}

/** What the user has typed into a pane's agent program and not sent. */
export interface PaneDraft {
  /** As far as his keys tell. */
  text: string
  /** The same by the screen, where the keys don't tell all: he has rearranged it, or began before the application started. */
  shown: string
  /** What he has sent during the turn, and the program would take up after it. */
  queued?: readonly string[]
}

/** The same for the input line of the next program, in the order in which he wrote it. */
export const behindQueued = (queued: readonly string[] = [], text = ''): string =>
  [...queued, text].filter(Boolean).join('\n')

/** Between these a program gets a text as one piece. */
export const PASTE_START = '\x1b[200~'
export const PASTE_END = '\x1b[201~'

/** What follows a "!" is run by an agent program's shell, but nobody means "!!! Срочно" so. */
export const notForShell = (text: string): string => (text.startsWith('!!') ? ` ${text}` : text)

/** Whether an agent program shows a long paste in short: "[Pasted text #1 +20 lines]". */
export const showsShortened = (text: string): boolean => /\[(?:Pasted|\.{3}Truncated)\s[^\]]+\]/i.test(text)

/** Codex numbers those of one size behind the mark. */
const PASTE_MARKS = /\[Pasted\s[^\]]+\](?:(?<=chars\]) #\d+)?/gi

/** By its size: Claude Code tells the line ends, OpenCode the lines, Codex the characters. */
function isMarkOf(mark: string, paste: string): boolean {
  const ends = paste.split('\n').length - 1
  const sizes = [`+${ends} lines`, `~${ends + 1} lines`, `${[...paste].length} chars`]
  const [, size] = /([+~]?\d+\s+\w+)\]/.exec(mark) ?? []
  // Claude Code tells none of a single line.
  return size ? sizes.includes(size.replace(/\s+/, ' ')) : ends === 0
}

/** Whether these words stand there; the lines may end elsewhere. */
export function showsWords(shown: string, text: string): boolean {
  return shown.replace(PASTE_MARKS, '').replace(/\s/g, '').includes(text.replace(/\s/g, ''))
}

/** Whether a paste stands there whole, though he may have changed a word of it. */
function isShownWhole(shown: string, paste: string): boolean {
  const half = paste.length / 2
  return showsWords(shown, paste.slice(0, half)) || showsWords(shown, paste.slice(half))
}

/** The text of the screen with these pastes, oldest first, in the place of their marks. */
export function withPastes(shown: string, pastes: readonly string[]): string {
  const left = pastes.filter((paste) => !isPicturePath(paste) && !isShownWhole(shown, paste))
  // Those that he has taken out again come before the ones that stand there.
  const whole = (shown.match(PASTE_MARKS) ?? []).toReversed().map((mark) => {
    const at = left.findLastIndex((paste) => isMarkOf(mark, paste) || isMarkOf(mark, paste.trim()))
    const [paste = mark] = at < 0 ? [] : left.splice(at, 1)
    return paste
  })
  return shown.replace(PASTE_MARKS, (mark) => whole.pop() ?? mark)
}

/** As agent programs show a picture whose path was pasted: "[Image #1]". */
const PICTURE_MARKS = /\[Image\s[^\]]+\] ?/gi
/** In quotes where they hold blanks. A pasted one may stand right behind a word. */
const PATHS = /"[^"\n]+"|(?:[a-z]:)?[\\/][^\s"]*/gi
/** A sentence may go on right behind a path without quotes. */
const PICTURE = /^(?:"[^"]+\.(?:png|jpe?g|gif|webp)"|[^"].*\.(?:png|jpe?g|gif|webp))/i

export const showsPicture = (text: string): boolean => text.search(PICTURE_MARKS) >= 0

export const picturePaths = (text: string): string[] =>
  (text.match(PATHS) ?? []).flatMap((path) => PICTURE.exec(path)?.[0] ?? [])

export const isPicturePath = (text: string): boolean => picturePaths(text)[0] === text

/** The text of the screen with the paths of its pictures, which only the keys tell: no other program knows the marks. */
function withPictures(shown: string, text: string): string {
  const marks = shown.match(PICTURE_MARKS)
  if (!marks) return shown
  // One that he typed by hand is shown as it is.
  const paths = picturePaths(text).filter((path) => !shown.includes(path))
  // The last ones belong together: the keys may lack earlier pictures, or still have some that he has taken out.
  let at = paths.length - marks.length
  return shown.replace(PICTURE_MARKS, (mark) => {
    const path = paths[at++]
    return path ? `${path} ` : mark
  })
}

/** What stands in an input line, by its screen and by the keys of the user; nothing when neither has all of it. */
export const wholeDraft = ({ shown, text }: Pick<PaneDraft, 'shown' | 'text'>): string | undefined =>
  showsShortened(shown) ? text || undefined : withPictures(shown, text) || text

/** What a prompt and the same on a screen have in common: lines end elsewhere there, and pictures are shown in short. */
const bareWords = (text: string): string =>
  picturePaths(text)
    .reduce((rest, path) => rest.replace(path, ''), text)
    .replace(PICTURE_MARKS, '')
    .replace(/\s/g, '')

/** Whether an input line shows more before the typed text, at its end. */
export function showsMoreBefore(shown: string, typed: string): boolean {
  const [all, end] = [bareWords(shown), bareWords(typed)]
  return all.length > end.length && all.endsWith(end)
}

/**
 * The prompts of which a program shows these, as they were written; of a long one it shows the beginning, then " …". Each
 * stands for one that is shown: two may begin alike, or have only their pictures apart.
 */
export function asWritten(shown: readonly string[], written: readonly string[]): string[] {
  const left = [...written]
  const wholeOf = (prompt: string) => {
    const isCut = prompt.endsWith(' …')
    const words = bareWords(isCut ? prompt.slice(0, -1) : prompt)
    const at = left.findLastIndex((text) => (isCut ? bareWords(text).startsWith(words) : bareWords(text) === words))
    const [whole = prompt] = at < 0 ? [] : left.splice(at, 1)
    return whole
  }
  return shown.toReversed().map(wholeOf).toReversed()
}

export const emptyTyped = (): TypedState => ({ draft: '', submitted: [] })

const meantFor = (typed: TypedState, forAgent?: boolean): TypedState =>
  forAgent && (typed.draft || typed.submitted.length > 0) ? { ...typed, forAgent } : typed

/** Both as if they had been typed one after the other. */
export function followedBy(first: TypedState, later: TypedState = emptyTyped()): TypedState {
  const [line, ...lines] = later.submitted
  if (line === undefined && !later.draft) return first
  const draft = line === undefined ? first.draft + later.draft : later.draft
  const submitted = line === undefined ? first.submitted : [...first.submitted, first.draft + line, ...lines]
  return meantFor({ ...later, draft, submitted }, first.forAgent || later.forAgent)
}

/** One whole escape sequence, also one cut off by the end of the data. */
const ESC_SEQ = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][\s\S]*?(?:\x07|\x1b\\|$)|P[\s\S]*?(?:\x1b\\|$)|O[\s\S]|[\s\S])?/
const ESC_SEQ_HERE = new RegExp(ESC_SEQ, 'y')
const ESC_SEQS = new RegExp(ESC_SEQ, 'g')

/** Letters in a row: a long text key by key would take too long. */
const PLAIN_HERE = /[^\x00-\x1f\x7f]+/y

const lastChar = (text: string): number => /[\s\S]$/u.exec(text.slice(-2))?.[0].length ?? 0
const firstChar = (text: string): number => /^[\s\S]/u.exec(text)?.[0].length ?? 0
const dropLastChar = (text: string): string => text.slice(0, text.length - lastChar(text))

/** Looks from the end: a pattern would be tried at each letter, which takes minutes in a long text without blanks. */
function dropLastWord(text: string): string {
  const words = text.trimEnd()
  return words.slice(0, Math.max(...[' ', '\t', '\n'].map((blank) => words.lastIndexOf(blank))) + 1)
}

/** Adds to the given list: copying it for each line of a long paste would take seconds. */
function enter({ draft, submitted }: TypedState): TypedState {
  // A backslash at the end continues the line, as in the agent programs.
  if (draft.endsWith('\\')) return { draft: `${draft.slice(0, -1)}\n`, submitted }
  if (draft.trim()) submitted.push(draft)
  return { draft: '', submitted }
}

/** What a key makes of the text on both sides of the cursor; nothing when it does nothing to it. */
function edited(key: string, before: string, after: string): [before: string, after: string] | undefined {
  const movedTo = (at: number): [string, string] => [(before + after).slice(0, at), (before + after).slice(at)]
  switch (key) {
    case '\x7f':
    case '\b':
      return [dropLastChar(before), after]
    case '\x1b[3~':
      return [before, after.slice(firstChar(after))]
    case '\x15':
      return ['', after]
    case '\x17':
      return [dropLastWord(before), after]
    case '\x1b[D':
    case '\x1bOD':
      return movedTo(before.length - lastChar(before))
    case '\x1b[C':
    case '\x1bOC':
      return movedTo(before.length + firstChar(after))
    case '\x01':
    case '\x1b[H':
    case '\x1bOH':
    case '\x1b[1~':
      return movedTo(before.lastIndexOf('\n') + 1)
    case '\x05':
    case '\x1b[F':
    case '\x1bOF':
    case '\x1b[4~':
      return movedTo(before.length + (/^[^\n]*/.exec(after)?.[0].length ?? 0))
    default:
      return undefined
  }
}

const sides = ({ draft, behind = 0 }: TypedState): [before: string, after: string] => {
  const cursor = draft.length - behind
  return [draft.slice(0, cursor), draft.slice(cursor)]
}

function joined([before, after]: [before: string, after: string], { submitted }: TypedState): TypedState {
  return { draft: before + after, ...(after && { behind: after.length }), submitted }
}

function insert(state: TypedState, text: string): TypedState {
  const [before, after] = sides(state)
  return joined([before + text, after], state)
}

function typeKey(state: TypedState, key: string): TypedState {
  if (key === '\r') return enter(state)
  const next = edited(key, ...sides(state))
  if (next) return joined(next, state)
  return key === '\n' || key >= ' ' ? insert(state, key) : state
}

/** The state after some typed data, with the editing keys that agent programs and shells share. */
export function feedTyped(state: TypedState, data: string, forAgent = state.forAgent): TypedState {
  let next: TypedState = { ...state, submitted: [...state.submitted] }
  for (let at = 0; at < data.length; ) {
    if (data.startsWith(PASTE_START, at)) {
      const from = at + PASTE_START.length
      const end = data.indexOf(PASTE_END, from)
      const pasted = data.slice(from, end < 0 ? undefined : end).replace(/\r\n?/g, '\n')
      next = insert(next, pasted)
      at = end < 0 ? data.length : end + PASTE_END.length
    } else if (data.startsWith('\x1b\r', at)) {
      next = typeKey(next, '\n')
      at += 2
    } else if (data[at] === '\x1b') {
      ESC_SEQ_HERE.lastIndex = at
      const [sequence] = ESC_SEQ_HERE.exec(data) ?? ['\x1b']
      next = typeKey(next, sequence)
      at += sequence.length
    } else {
      PLAIN_HERE.lastIndex = at
      const [letters] = PLAIN_HERE.exec(data) ?? []
      next = letters ? insert(next, letters) : typeKey(next, data[at] ?? '')
      at += letters?.length ?? 1
    }
  }
  return meantFor(next, forAgent)
}

/** Whether the data types anything; keys that only move or interrupt wake no pane. */
export const wakesPane = (data: string): boolean =>
  /[^\x00-\x1f\x7f]/.test(data.replaceAll(PASTE_START, '').replaceAll(PASTE_END, '').replace(ESC_SEQS, ''))

/** Arrows, Esc, Tab and the like: they answer what a program shows, and nobody types them ahead. */
export const isBareKey = (data: string): boolean => /^(?:\t|\x1b(?:\[[\d;]*[A-Z~]|O[A-Z])?)$/.test(data)

const PREVIEW_CHARS = 60

/** Submitted lines and draft in one line; of a long one the end, where the user types. */
export function typedPreview({ submitted, draft }: TypedState): string {
  const text = foldSpaces([...submitted, draft].filter((line) => line.trim()).join(' ⏎ '))
  return text.length > PREVIEW_CHARS ? `…${text.slice(1 - PREVIEW_CHARS)}` : text
}
