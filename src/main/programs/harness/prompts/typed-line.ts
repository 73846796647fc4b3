import { words } from '#shared/base'
import { emptyTyped, feedTyped, picturePaths, type TypedState } from '#shared/programs/terminals'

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

/** Whether the line ends in the beginning of a command's, a file's or a skill's name, which Tab completes. */
export const isNameBegun = (line: string): boolean => /^\/\S*$|(?:^|\s)[@$]\S*$/.test(line)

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
  /** A pasted picture came last, and a blank behind its path. */
  endsInPicture?: boolean
}

/** How a program shows long pastes and pictures in short. One Backspace takes each whole. */
export interface ShortPastes {
  /** The blank behind a pasted picture is not there before the next letter. */
  trimsPictures: boolean
}

const PASTE = /\x1b\[200~([\s\S]*?)\x1b\[201~/g
/** Shorter ones of a single line are shown whole. */
const LONG_LINE = 500
const BACKSPACE = /([\x7f\b])/

/** Long texts and paths of pictures. */
const shownInShort = (data: string): string[] =>
  [...data.matchAll(PASTE)]
    .map(([, text = '']) => text.replace(/\r\n?/g, '\n'))
    .flatMap((text) => (text.includes('\n') || text.length > LONG_LINE ? text : picturePaths(text)))

/** Without the paste that ends at the cursor; nothing when none does. */
function withoutPaste({ draft, behind = 0, submitted }: TypedState, pastes: readonly string[]): TypedState | undefined {
  const cursor = draft.length - behind
  const paste = pastes.find((text) => draft.endsWith(text, cursor))
  if (!paste) return undefined
  return { draft: draft.slice(0, cursor - paste.length) + draft.slice(cursor), behind, submitted }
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
  const pastes = [...(before.pastes ?? []), ...shownInShort(keys)]
  const short = pastes.length > 0 && BACKSPACE.test(keys) ? shortPastes() : undefined
  const isBlankOut = short?.trimsPictures && before.endsInPicture && keys.search(BACKSPACE) === 0
  const begun = isBlankOut ? feedTyped(before, '\x7f') : before
  const press = (typed: TypedState, key: string) =>
    (BACKSPACE.test(key) && withoutPaste(typed, pastes)) || feedTyped(typed, key)
  const { draft, behind } = short ? keys.split(BACKSPACE).reduce(press, begun) : feedTyped(before, keys)
  const rest = { submitted: [], ...(pastes.length > 0 && { pastes, endsInPicture: endsInPicture(keys) }) }
  if (draft.length > REMEMBERED) return { draft: draft.slice(0, REMEMBERED), ...rest }
  return { draft, behind, ...rest }
}
