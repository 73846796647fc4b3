import { isAbsolute, relative } from 'node:path'
import {
  CLAUDE_HOOK,
  changeClaudeSettings,
  claudeHome,
  commandLine,
  globalPath,
  installNodeScript,
  nodeCommand,
  UnreadableClaudeSettings,
} from '#main/base/platform'
import { isRecord, listOrEmpty } from '#shared/base'
import { platform } from '#shared/platform'
import { compareVersions } from '#shared/programs/engines'
import { literal } from './launch-parts.ts'
import hookScript from './scripts/claude-hook.mjs?raw'

type JsonObject = Record<string, unknown>

/** What the hook script posts to the control service for each hook event of Claude Code. */
export interface ClaudeHookPost {
  event: string
  paneId: string
  workspaceId: string
  message: string
  transcriptPath: string
  lastAssistantMessage: string
  /** agents that work on after the turn; background shells don't count */
  hasBackgroundWork: boolean
  /** how many the agent has, with those that rest */
  teammates: number
  /** a timer, or anything in the background, will begin a turn by itself */
  goesOnLater: boolean
  subagent: boolean
  /** which one */
  agentId: string
  /** when the script started; orders the posts, which may overtake each other */
  stopStartedAt: number
  firedAt: number
  error: string
  notificationType: string
  sessionId: string
  /** in which Claude Code was started */
  folder: string
  source: string
  /** of Claude Code itself; 0 where it does not tell */
  pid: number
}

export const HOOK_EVENTS = [
  'UserPromptSubmit',
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'PermissionRequest',
  'PermissionDenied',
  'Stop',
  'StopFailure',
  'Notification',
  'SessionStart',
  'PreCompact',
  'TeammateIdle',
] as const
type HookEvent = (typeof HOOK_EVENTS)[number]

/**
 * The first Claude Code that knows the event. Before 2.1.101 an unknown one makes it pass over the user's whole settings,
 * with all that he has forbidden there.
 */
const KNOWN_SINCE: Partial<Record<HookEvent, string>> = {
  PermissionRequest: '2.0.45',
  PostToolUseFailure: '2.0.56',
  StopFailure: '2.1.78',
  PermissionDenied: '2.1.88',
  TeammateIdle: '2.1.101',
}

const eventsKnownTo = (version: string) =>
  HOOK_EVENTS.filter((event) => compareVersions(version, KNOWN_SINCE[event] ?? '') >= 0)

/** Claude Code does not wait for these. */
const ASYNC_EVENTS: readonly HookEvent[] = [
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'PermissionDenied',
  'SessionStart',
]
export const runsInBackground = (event: string): boolean => ASYNC_EVENTS.some((known) => known === event)

export const hookScriptPath = (): string => globalPath(CLAUDE_HOOK)

const commandsOf = (entry: unknown): unknown[] => listOrEmpty(isRecord(entry) ? entry.hooks : undefined)

const isYeltoCmd = (command: unknown): boolean =>
  isRecord(command) && typeof command.command === 'string' && command.command.includes(CLAUDE_HOOK)

/**
 * The settings hold for all of the user's terminals: outside our panes nothing is started. On Windows either Git Bash or
 * PowerShell reads the command, whichever there is. To the first, all up to the second double quote that has no backslash
 * is one text; to the second, the text is only that backslash, and a comment begins behind its own part.
 */
export function hookCommand(words: readonly string[], isWindows = platform.isWindows): string {
  const inShell = `[ -z "$YELTO_PANE_ID" ] || ${commandLine(words)}`
  if (!isWindows) return inShell
  return `set x "\\"; if ($env:YELTO_PANE_ID) { & ${words.map(literal.powershell).join(' ')} } #"; ${inShell}`
}

export function yeltoHookEntry(event: HookEvent) {
  const command = hookCommand([...nodeCommand(hookScriptPath()), event])
  return { hooks: [{ type: 'command', command, ...(runsInBackground(event) && { async: true }) }] }
}

/** The entries of one event without our commands; the user's keep their order and their place. */
const withoutYelto = (list: readonly unknown[]): unknown[] =>
  list.flatMap((entry) => {
    const commands = commandsOf(entry)
    const others = commands.filter((command) => !isYeltoCmd(command))
    if (others.length === commands.length) return [entry]
    return others.length > 0 ? [{ ...(entry as JsonObject), hooks: others }] : []
  })

function hasRightEntry(list: readonly unknown[], event: HookEvent): boolean {
  const own = list.flatMap(commandsOf).filter(isYeltoCmd)
  return own.length === 1 && JSON.stringify(own[0]) === JSON.stringify(yeltoHookEntry(event).hooks[0])
}

/** `version`: of Claude Code, where it is known. */
export function applyYeltoHooks(
  settings: JsonObject,
  enable: boolean,
  version?: string,
): { settings: JsonObject; changed: boolean } {
  const hooks: JsonObject = isRecord(settings.hooks) ? { ...settings.hooks } : {}
  let changed = false
  const put = (event: string, list: unknown[]) => {
    if (list.length > 0) hooks[event] = list
    else delete hooks[event]
    changed = true
  }

  const wanted = enable ? (version ? eventsKnownTo(version) : HOOK_EVENTS) : []
  // Events that an earlier version used are cleaned as well.
  for (const event of Object.keys(hooks).filter((name) => !wanted.some((known) => known === name))) {
    const list = listOrEmpty(hooks[event])
    if (list.flatMap(commandsOf).some(isYeltoCmd)) put(event, withoutYelto(list))
  }
  for (const event of wanted) {
    const list = listOrEmpty(hooks[event])
    if (!hasRightEntry(list, event)) put(event, [...withoutYelto(list), yeltoHookEntry(event)])
  }

  if (!changed) return { settings, changed }
  const { hooks: _old, ...others } = settings
  return { settings: Object.keys(hooks).length > 0 ? { ...settings, hooks } : others, changed }
}

/** A process with a data folder of its own leaves the user's real Claude Code alone. */
export function ownsClaudeHooks(dataDirOverride: string | undefined, home: string): boolean {
  const folder = dataDirOverride?.trim()
  if (!folder) return true
  const inside = relative(folder, home)
  return !isAbsolute(inside) && inside.split(/[\\/]/)[0] !== '..'
}

/**
 * Brings the hook script and Claude Code's settings into the wanted state; never fails. Nothing is waited for before
 * the changes take their place in the queue: of two calls the later one must have the last word.
 */
export async function syncClaudeHooks(
  enable: boolean,
  claudeVersion?: () => Promise<string | undefined>,
): Promise<void> {
  const revise = async (current: JsonObject) => {
    const version = enable ? await claudeVersion?.() : undefined
    const { settings, changed } = applyYeltoHooks(current, enable, version)
    return changed ? settings : undefined
  }
  try {
    if (enable) installNodeScript(hookScriptPath(), hookScript)
    if (ownsClaudeHooks(process.env.YELTO_DATA_DIR, claudeHome())) await changeClaudeSettings(revise)
  } catch (error) {
    const reason =
      error instanceof UnreadableClaudeSettings
        ? 'settings.json Claude нечитаем, хуки не ставим'
        : 'не удалось синхронизировать хуки Claude'
    console.error(`[agent-status] ${reason}:`, error)
  }
}
