import { join } from 'node:path'
import { claudeHome, codexConfig } from '#main/base/platform'
import { codexHome, opencodeSettings, readOpencodeFile } from '#main/programs/sessions'
import { objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import type { HarnessId } from '#shared/programs/harness'
import { isNameBegun } from './typed-line.ts'

const ENTER = '\r'
export const CTRL_ENTER = '\x1b[13;5u'
/** Enter with other keys held. */
const HELD_ENTER = /^\x1b(?:\r|\[13;\d+u)$/
const HELD: Readonly<Record<string, number>> = { shift: 1, alt: 2, meta: 2, opt: 2, option: 2, ctrl: 4, control: 4 }

type Env = Readonly<Record<string, string | undefined>>

/** As it is, or with comments; nothing of a missing or damaged file. */
const jsonIn = (folder: string, name: string) => readOpencodeFile(join(folder, name)) ?? {}

/** The keys by which each program sends, as its settings name them. Nothing at all means that the user has changed none. */
const CHOSEN: Partial<Record<HarnessId, (env: Env) => unknown[]>> = {
  claude(env) {
    const { bindings } = jsonIn(env.CLAUDE_CONFIG_DIR || claudeHome(), 'keybindings.json')
    const chat = onlyObjects(bindings).filter(({ context }) => context === 'Chat')
    const own: Record<string, unknown> = Object.assign({}, ...chat.map((each) => objectOrEmpty(each.bindings)))
    const usual = ['enter', 'ctrl+enter'].filter((key) => !(key in own))
    return [...Object.keys(own).filter((key) => own[key] === 'chat:submit'), ...usual]
  },
  codex(env) {
    const { keymap } = objectOrEmpty(codexConfig(codexHome(env)).tui)
    return [objectOrEmpty(objectOrEmpty(keymap).composer).submit].flat()
  },
  opencode(env) {
    const folder = opencodeSettings({ ...process.env, ...env })
    const files = ['tui.json', 'tui.jsonc'].map((name) => jsonIn(folder, name))
    return files.flatMap(({ keybinds }) => textOrEmpty(objectOrEmpty(keybinds).input_submit).split(','))
  },
}

/** What a terminal sends for a key such as "ctrl+enter"; nothing for one that isn't Enter, or that the system may not hand on. */
function sequenceOf(key: unknown): string | undefined {
  const [name = '', ...held] = textOrEmpty(key).trim().toLowerCase().split(/[+-]/).reverse()
  if (!/^(?:enter|return)$/.test(name) || !held.every((each) => each in HELD)) return undefined
  const sum = held.reduce((before, each) => before + (HELD[each] ?? 0), 0)
  if (sum === 0) return ENTER
  if (sum === 2) return `\x1b${ENTER}`
  // Windows would hand it on letter by letter.
  return process.platform === 'win32' ? undefined : `\x1b[13;${sum + 1}u`
}

/** The keys by which the user sends in place of Enter, with which he begins a new line; none where Enter sends, as usual. */
export function ownSendKeys(harness: HarnessId | undefined, env: Env = {}, text = ''): readonly string[] {
  // For the name of a command the others open a list, in which only Enter chooses.
  if (harness !== 'claude' && isNameBegun(text)) return []
  const chosen = (harness && CHOSEN[harness]?.(env)) ?? []
  const keys = chosen.flatMap((key) => sequenceOf(key) ?? [])
  return keys.includes(ENTER) ? [] : keys
}

/** What the human typed, with an Enter where he has pressed such a key. */
export const withEnter = (data: string, ownKeys: () => readonly string[]): string =>
  HELD_ENTER.test(data) && ownKeys().includes(data) ? ENTER : data
