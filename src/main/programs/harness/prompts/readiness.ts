import { shellAsks, showsPicture, showsShortened } from '#shared/programs/terminals'
import { blockingDialog } from '../screens/blocking-dialog.ts'
import { claudeAsksToChoose, claudeInputBox, claudeInputLine } from '../screens/claude.ts'
import type { GoalStop } from '../screens/codex.ts'
import { GENERIC_INPUT, genericAsks } from '../screens/generic.ts'
import { PROGRAM_SCREENS, screenOf } from '../screens/programs.ts'
import { filled, type Rows } from '../screens/rows.ts'
import type { ShortPastes } from './typed-line.ts'

export type InputState = 'free' | 'draft' | 'blocked'

/** Whether the screen shows the program ready for input; null when it can't be told from the program's screen. */
export const promptReadyFor = (harness: string | undefined, rows: Rows): boolean | null =>
  screenOf(harness)?.ready(rows) ?? null

/** What the program's input box holds; null when it can't be told. */
export function inputStateFor(harness: string | undefined, rows: Rows, undimmed: Rows): InputState | null {
  const empty = screenOf(harness)?.inputEmpty(rows, undimmed)
  if (empty === undefined) return null
  if (empty === null) return 'blocked'
  return empty ? 'free' : 'draft'
}

/** What became of an Enter whose text still stands in the input box; nothing when the screen doesn't tell. */
export const lastEnter = (harness: string | undefined, rows: Rows) => screenOf(harness)?.lastEnter?.(rows)

/** Whether the program says that the human has put a prompt aside. */
export const holdsPrompt = (harness: string | undefined, rows: Rows): boolean =>
  screenOf(harness)?.holdsPrompt?.(rows) ?? false

/** What has stopped the program's goal, unless the user did. */
export const goalStopped = (harness: string | undefined, rows: Rows): GoalStop | undefined =>
  screenOf(harness)?.goalStopped?.(rows)

/** Whether the program is ready and its input box holds exactly this text; only where the screen tells both. */
export const restsWith = (harness: string | undefined, rows: Rows, undimmed: Rows, text: string): boolean =>
  promptReadyFor(harness, rows) === true && screenOf(harness)?.inputText?.(rows, undimmed) === text

const INPUT_ROWS = 8

/** Whether an input line of this look holds the text, as far as it fits into one row. */
function isInLine(look: RegExp, rows: Rows, text: string): boolean {
  const [typed = ''] = text.trim().split('\n')
  const shown = filled(rows)
    .slice(-INPUT_ROWS)
    .flatMap((row) => look.exec(row)?.[1]?.trim() || [])
  return typed !== '' && shown.some((line) => line.startsWith(typed) || typed.startsWith(line))
}

/**
 * Whether an Enter sends what the input box holds, and answers nothing, though the screen shows a question: the box stands
 * below it or, where we can't read the program's screen, the question is only a numbered list that was typed there.
 */
export function boxBesideQuestion(harness: string | undefined, rows: Rows, typed: string): boolean {
  const screen = screenOf(harness)
  if (screen) return screen.boxBesideQuestion?.(rows) ?? false
  return harness !== undefined && /^\d+[.)]\s/.test(typed) && isInLine(GENERIC_INPUT, rows, typed)
}

/** Whether a shell holds the text: its last row is the prompt with the text behind it, or the end of a text of several rows. */
export function isInShell(rows: Rows, text: string): boolean {
  const row = filled(rows).at(-1)?.trim() ?? ''
  const typed = text.trim().split('\n').at(-1)?.trim() ?? ''
  return row !== '' && typed !== '' && (row.endsWith(typed) || typed.endsWith(row))
}

/**
 * Whether the program's input line holds what the human typed, as far as it fits into one row. `rows`: those of the screen
 * without what is dim.
 */
export function showsTyped(harness: string, rows: Rows, text: string, screenRows = rows): boolean {
  // What was sent stands in the conversation as in the input line.
  if (inputStateFor(harness, screenRows, rows) === 'free') return false
  // A command of the user's own may show anything.
  const isUnread = !screenOf(harness) && harness !== 'generic'
  const look = isUnread ? GENERIC_INPUT : screenOf(harness)?.inputRow
  return look !== undefined && isInLine(look, rows, text)
}

/** Claude Code says so in the rules of its box, within which a tall prompt is scrolled. */
const MORE_LINES = /^─+ [↑↓] \d+ more ─+$/

/** Whether the input box shows a part of what it holds. */
export const showsPart = (rows: Rows): boolean => rows.some((row) => MORE_LINES.test(row.trim()))

/** Claude Code says so while the last long paste would be shown whole if it came again. */
const EXPANDS = /paste again to expand/i

/** How the input box shows a long paste or a picture in short; nothing where it shows none. */
export function shortPastes(harness: string | undefined, rows: Rows): ShortPastes | undefined {
  const { inputText, inputRow, trimsPictures = false, addsBlanks = false } = screenOf(harness) ?? {}
  const typedIn = (row: string) => inputRow?.exec(row)?.[1] ?? row
  const shown = inputText?.(rows, rows) ?? filled(rows).slice(-INPUT_ROWS).map(typedIn).join(' ')
  if (!showsShortened(shown) && !showsPicture(shown)) return undefined
  return { shown, trimsPictures, addsBlanks, expands: rows.some((row) => EXPANDS.test(row)) }
}

/**
 * Whether the last row asks something: a program without a screen of its own, as "rm -i" does, or a shell that starts, whose
 * prompt may end with a colon.
 */
export function asksInRow(rows: Rows, atShell = false): boolean {
  const last = filled(rows).at(-1) ?? ''
  return shellAsks(last) || (!atShell && /[?:]\s*$/.test(last))
}

/** Whether the last row is the prompt of a shell with nothing behind it. */
export const showsBarePrompt = (rows: Rows): boolean => /[$#%>❯➜»λ]\s*$/.test(filled(rows).at(-1) ?? '')

/** Whether the screen shows a question of the program, which an Enter would answer. */
export function asksHuman(harness: string | undefined, rows: Rows): boolean {
  const screen = screenOf(harness)
  return screen ? screen.status(rows) === 'waiting' : harness !== undefined && genericAsks(rows)
}

/** The agent program that a human started in a shell or by a command of his own, as far as its screen tells. */
export function shownHarness(rows: Rows): string | undefined {
  // Claude Code comes first: below its input line stands the same hint as in Codex.
  if (claudeInputBox(rows)) return 'claude'
  const shown = Object.entries(PROGRAM_SCREENS).find(([, { alwaysTells, status }]) => alwaysTells && status(rows))
  return shown?.[0] ?? (claudeAsksToChoose(rows) ? 'claude' : undefined)
}

/** The program whose screen this is: a command of the user's own may have started any. */
export const harnessOnScreen = (harness: string | undefined, rows: Rows): string | undefined =>
  screenOf(harness) ? harness : (shownHarness(rows) ?? harness)

/** Whether the rows lack the input line of a program that draws one at all times. */
export function offScreen(harness: string | undefined, rows: Rows): boolean {
  const screen = screenOf(harness)
  return screen?.alwaysTells === true && screen.status(rows) === undefined
}

/** Whether a program that we know, but not its screen, has drawn neither an input line nor a question yet. */
export function lacksInputLine(harness: string | undefined, rows: Rows): boolean {
  if (!harness || harness === 'generic' || screenOf(harness) || genericAsks(rows)) return false
  const typed = filled(rows)
    .slice(-INPUT_ROWS)
    .map((row) => GENERIC_INPUT.exec(`${row} `)?.[1])
  // The prompt of a shell may look the same, with the command that starts the program.
  return !typed.some((text) => text !== undefined && !text.includes(harness))
}

/** The same question after a restart, when any input line will do. */
export const promptReady = (agent: string, rows: Rows): boolean =>
  screenOf(agent)?.restarted(rows) ?? claudeInputLine(rows)

/** The program takes a prompt now: its input line shows, and no question stands there. */
export const continuationReady = (agent: string, rows: Rows): boolean =>
  !blockingDialog(rows.join('\n')) && promptReady(agent, rows)
