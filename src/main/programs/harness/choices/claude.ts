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

/** The screen shows that a model or an effort was chosen; the session's file tells which. */
export const CLAUDE_CHOSEN = /^\s*⎿\s+(?:Set (?:model|effort)|Effort level)/

const MODEL = /^Set model to (.+?)(?: with (\w+) effort)?(?: and saved\b.*| for this session\b.*)?$/s
const EFFORT = /^(?:Set effort level to|Effort level set to) (\w+)/
const OUTPUT = /^<local-command-stdout>([\s\S]*)<\/local-command-stdout>$/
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

/** What the human chose by commands of Claude Code since then, by the end of its session's file. */
export function claudeChoices(lines: readonly string[], since: number): AgentOpts {
  const chosen: AgentOpts = {}
  let asked = ''
  for (const line of lines) {
    if (!line.includes('<command-name>/model<') && !line.includes('<local-command-stdout>')) continue
    const { type, timestamp, message, content: own } = objectOrEmpty(parsedOrNothing(line))
    if ((type !== 'user' && type !== 'system') || !(Date.parse(textOrEmpty(timestamp)) >= since)) continue
    const content = textOrEmpty(objectOrEmpty(message).content) || textOrEmpty(own)
    const command = COMMAND.exec(content)
    if (command) asked = command[1]?.trim() ?? ''
    const said = stripVTControlCharacters(OUTPUT.exec(content)?.[1] ?? '').replaceAll('`', '')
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
