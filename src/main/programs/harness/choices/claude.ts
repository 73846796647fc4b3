import { stripVTControlCharacters } from 'node:util'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AgentOpts } from '#shared/window/state'
import { claudeInputBox } from '../screens/claude.ts'
import { isRule, type Rows } from '../screens/rows.ts'

/** What the line below the input box calls the modes. */
const MODES: readonly [RegExp, string][] = [
  [/⏸ manual mode on/, 'default'],
  [/⏵⏵ accept edits on/, 'acceptEdits'],
  [/⏸ plan mode on/, 'plan'],
  [/⏵⏵ auto mode on/, 'auto'],
  [/⏵⏵ don't ask on/, 'dontAsk'],
  [/⏵⏵ bypass permissions on/, 'bypassPermissions'],
]

/** The rights with which Claude Code works now; only what stands below its input box is its own word. */
export function claudeMode(rows: Rows): string | undefined {
  if (!claudeInputBox(rows)) return undefined
  const below = rows.slice(rows.findLastIndex(isRule) + 1).join('\n')
  return MODES.find(([name]) => name.test(below))?.[1]
}

/**
 * The screen shows that a model, an effort or a folder was chosen; the session's file tells which. Edits are told in similar
 * words: "Added 3 lines".
 */
export const CLAUDE_CHOSEN = /^\s*⎿\s+(?:Set (?:model|effort)|Effort level|(?:Added|Removed)(?! \d))|^❯\s\/permissions/

const MODEL = /^Set model to (.+?)(?: with (\w+) effort)?(?: and saved\b.*| for this session\b.*)?$/s
const EFFORT = /^(?:Set effort level to|Effort level set to) (\w+)/
const OUTPUT = /^<local-command-stdout>([\s\S]*)<\/local-command-stdout>$/
const FOLDER =
  /^(?:Added (?:directory )?(.+) (?:as a working directory|to workspace) for this session|Removed directory (.+) from workspace)/gm
const COMMAND = /^<command-name>\/model<\/command-name>[\s\S]*<command-args>(.*?)<\/command-args>/

const effortOf = (word = ''): string => (HARNESS_CAPS.claude.efforts.some((effort) => effort === word) ? word : '')

/** The commands name models by their versions, such as "Opus 5.6 (1M context)"; the program takes the family's name. */
function modelOf(name: string, asked: string): string {
  if (/\(default\)|^default\b/i.test(name)) return ''
  if (asked && asked !== 'default') return asked
  const family = /^[A-Za-z]+(?= \d)/.exec(name)?.[0].toLowerCase()
  if (!family) return name
  return /1M context/i.test(name) ? `${family}[1m]` : family
}

/** The commands that the human gave Claude Code since then, and their output. */
const commandsIn = (lines: readonly string[], since: number): string[] =>
  lines.flatMap((line) => {
    if (!line.includes('<command-name>/model<') && !line.includes('<local-command-stdout>')) return []
    const { type, timestamp, message, content } = objectOrEmpty(parsedOrNothing(line))
    if ((type !== 'user' && type !== 'system') || !(Date.parse(textOrEmpty(timestamp)) >= since)) return []
    return textOrEmpty(objectOrEmpty(message).content) || textOrEmpty(content)
  })

const outputIn = (content: string): string => stripVTControlCharacters(OUTPUT.exec(content)?.[1] ?? '')

/**
 * The folders that the human has let Claude Code work in "for this session", and those that he took back, in their order. Only
 * what the program itself has written counts: a prompt may hold the same words, and come from another agent.
 */
export function claudeFolders(lines: readonly string[], since: number): { folder: string; isAdded: boolean }[] {
  const own = lines.filter((line) => line.includes('"rowSource":"local"'))
  return commandsIn(own, since).flatMap((content) =>
    Array.from(outputIn(content).matchAll(FOLDER), ([, added, removed = '']) => ({
      folder: added ?? removed,
      isAdded: added !== undefined,
    })),
  )
}

/** What the human chose by commands of Claude Code since then, by the end of its session's file. */
export function claudeChoices(lines: readonly string[], since: number): AgentOpts {
  const chosen: AgentOpts = {}
  let asked = ''
  for (const content of commandsIn(lines, since)) {
    const command = COMMAND.exec(content)
    if (command) asked = command[1]?.trim() ?? ''
    const said = outputIn(content).replaceAll('`', '')
    const [, model, withEffort] = MODEL.exec(said) ?? []
    if (model) {
      chosen.model = modelOf(model, asked)
      asked = ''
    }
    const effort = withEffort ?? EFFORT.exec(said)?.[1]
    if (effort) chosen.effort = effortOf(effort)
  }
  return chosen
}
