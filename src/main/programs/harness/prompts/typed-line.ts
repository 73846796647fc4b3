import { words } from '#shared/base'
import {
  emptyTyped,
  feedTyped,
  isPicturePath,
  notForShell,
  picturePaths,
  showsWords,
  type TypedState,
} from '#shared/programs/terminals'

/** Shift+Enter, and a line end inside a paste, begin a new line of the same draft. */
const NEW_LINES = /\x1b\r|\x1b\[200~[\s\S]*?\x1b\[201~/g
const CTRL_C = '\x03'
/** Enter, Ctrl+C and Ctrl+U. */
const EMPTYING = ['\r', CTRL_C, '\x15']
/** Of a long paste, which goes along when the program starts anew. */
const REMEMBERED = 500_000

/** All control keys but those that delete a letter, and new lines. */
const EDITING = /[\x01-\x07\t\v-\x1f]/

/** Whether the human sends his line, and does not only begin a new one in it. */
export const sendsLine = (data: string): boolean => data.replace(NEW_LINES, '').includes('\r')

/** Of a file or a skill, at the end of a line. */
const BEGUN_NAME = /(?:^|\s)[@$]\S*$/

/** Whether the line ends in the beginning of a command's, a file's or a skill's name, which Tab completes. */
export const isNameBegun = (line: string): boolean => /^\/\S*$/.test(line) || BEGUN_NAME.test(line)

/**
 * The text with the blanks that let an agent program take it for a prompt. An Enter right behind a name would only complete
 * that, and behind a "\" begin a new line.
 */
export function asPrompt(text: string): string {
  const end = BEGUN_NAME.test(text) || text.endsWith('\\') ? ' ' : ''
  return notForShell(text) + end
}

/** Commands of the agent programs that only show or set something. */
const IDLE_COMMANDS = words(`
  add-dir agents approvals config context copy cost diff effort experimental export extra-usage fast feedback help hooks
  ide keybindings keymap login logout mcp memory model output-style permissions personality plugins privacy-settings
  release-notes reload-plugins rename sandbox skills stats status stop theme upgrade usage vim
`)

/** Such commands too, but their beginnings run others: "/cle" is "/clear". */
const IDLE_IN_FULL = ['apps', 'clean', 'debug-config', 'ps']

/** Whether the line gives an agent program something to do. Enter also runs a command of which only the beginning stands there. */
export function givesWork(line: string): boolean {
  const text = line.trim()
  const [, name = ''] = /^\/([\w-]+)(?:\s|$)/.exec(text) ?? []
  const isBegun = (command: string) => command.startsWith(name) && command[name.length] !== '-'
  const isIdle = IDLE_IN_FULL.includes(name) || (name.length > 2 && IDLE_COMMANDS.some(isBegun))
  return text !== '' && !isIdle
}

/** Whether the line tells an agent program to end. */
export const tellsToLeave = (line: string): boolean => /^(?:\/(?:exit?|quit?)|exit|quit|:q)$/.test(line.trim())

/** Whether only the screen tells what the line holds: the human has recalled, completed or rearranged it since it began. */
export function isEdited(before: boolean, data: string): boolean {
  const keys = data.replace(NEW_LINES, '')
  const emptied = Math.max(...EMPTYING.map((key) => keys.lastIndexOf(key)))
  return (before && emptied < 0) || EDITING.test(keys.slice(emptied + 1))
}

/** A line that the human has not sent yet. */
export interface BegunLine extends TypedState {
  /** What he has pasted into it, as far as a program may show it in short. */
  pastes?: readonly string[]
  /** How many of these have the blank in the draft that their program has added. */
  spaced?: number
  /** A pasted picture came last, and a blank behind its path. */
  endsInPicture?: boolean
}

/** How a program shows long pastes and pictures in short. Its keys take each for one character. */
export interface ShortPastes {
  /** What the input box shows. */
  shown: string
  /** The blank behind a pasted picture is not there before the next letter. */
  trimsPictures: boolean
  /** Behind a paste the program adds a blank. */
  addsBlanks: boolean
  /** The last long paste is shown whole when it comes again, and not added. */
  expands: boolean
}

const PASTE = /\x1b\[200~([\s\S]*?)\x1b\[201~/g
/** Every program shows a single line whole that is no longer. */
const SHORT_LINE = 150
/** In longer ones no program looks for pictures. */
const LONG_LINE = 500
const BACKSPACE = /[\x7f\b]/
/** Keys that delete or go somewhere else. */
const MOVING = /[\x01-\x1f\x7f]/

/** Long texts and paths of pictures. */
const shownInShort = (data: string): string[] =>
  [...data.matchAll(PASTE)]
    .map(([, text = '']) => text.replace(/\r\n?/g, '\n'))
    .flatMap((text) => {
      if (text.includes('\n') || text.length > LONG_LINE) return text
      const paths = picturePaths(text)
      return paths.length === 0 && text.length > SHORT_LINE ? text : paths
    })

/** The first of the characters that stand for pastes. No text uses them. */
const FOLDED = 0x10f000
const FOLDS = /[\u{10f000}-\u{10fffd}]/gu

function changed({ draft, behind = 0, submitted }: TypedState, change: (text: string) => string): TypedState {
  const cursor = draft.length - behind
  const after = change(draft.slice(cursor))
  return { draft: change(draft.slice(0, cursor)) + after, behind: after.length, submitted }
}

/** The line after keys for which each paste that is shown in short is one character. */
function feedFolded(line: BegunLine, keys: string, { shown, addsBlanks }: ShortPastes): TypedState {
  const { pastes = [], spaced = 0 } = line
  const folds = pastes
    .map((paste, at) => ({ paste, blank: addsBlanks && at >= spaced && !isPicturePath(paste) ? ' ' : '' }))
    .filter(({ paste }) => !showsWords(shown, paste))
    // A path may also stand in a longer one.
    .toSorted((one, other) => other.paste.length - one.paste.length)
  const fold = (text: string) =>
    folds.reduce(
      (rest, { paste, blank }, at) => rest.replace(paste, () => String.fromCodePoint(FOLDED + at) + blank),
      text,
    )
  const unfold = (text: string) =>
    text.replace(FOLDS, (sign) => folds[(sign.codePointAt(0) ?? 0) - FOLDED]?.paste ?? sign)
  return changed(feedTyped(changed(line, fold), keys), unfold)
}

/** The line after a paste that only has the same one before it shown whole: the cursor then stands behind that. */
function afterSamePaste(line: BegunLine, pasted: readonly string[], { shown }: ShortPastes): BegunLine | undefined {
  const last = line.pastes?.findLast((paste) => !isPicturePath(paste) && !showsWords(shown, paste))
  if (last === undefined || !pasted.includes(last)) return undefined
  return { ...line, behind: line.draft.length - line.draft.lastIndexOf(last) - last.length }
}

function endsInPicture(keys: string): boolean {
  const [, pasted = ''] = /\x1b\[200~([^\x1b]*) \x1b\[201~$/.exec(keys) ?? []
  return picturePaths(pasted).some((path) => pasted.endsWith(path))
}

/** What the human has written into an input line after more keys. `shortPastes`: nothing where the program shows none. */
export function afterKeys(
  line: BegunLine | undefined,
  data: string,
  shortPastes: () => ShortPastes | undefined = () => undefined,
): BegunLine {
  const stopped = data.lastIndexOf(CTRL_C)
  const before: BegunLine = (stopped < 0 && line) || emptyTyped()
  const keys = data.slice(stopped + 1)
  const { pastes: known = [], spaced } = before
  const pasted = shownInShort(keys)
  const pastes = [...known, ...pasted]
  const isPlain = !MOVING.test(keys.replace(NEW_LINES, '')) && !pasted.some((paste) => known.includes(paste))
  const short = known.length > 0 && !isPlain ? shortPastes() : undefined
  const shownWhole = short?.expands && afterSamePaste(before, pasted, short)
  if (shownWhole) return shownWhole
  const isBlankOut = short?.trimsPictures && before.endsInPicture && keys.search(BACKSPACE) === 0
  const begun = isBlankOut ? feedTyped(before, '\x7f') : before
  const { draft, behind } = short ? feedFolded({ ...before, ...begun }, keys, short) : feedTyped(before, keys)
  const inShort = { pastes, spaced: short ? known.length : spaced, endsInPicture: endsInPicture(keys) }
  const rest = { submitted: [], ...(pastes.length > 0 && inShort) }
  if (draft.length > REMEMBERED) return { draft: draft.slice(0, REMEMBERED), ...rest }
  return { draft, behind, ...rest }
}
