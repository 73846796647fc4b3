import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { codexConfig, ownPermissions, projectCodexConfig, tomlStr } from '#main/base/platform'
import type { LateOption } from '#main/base/processes'
import { objectOrEmpty } from '#shared/base'
import { commandWords, type HarnessId, OPENCODE_SESSION_RE, UUID } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { OpencodeChoice } from './choices/opencode.ts'
import { flag, type LaunchPart, quoted, type ShellKind, shellQuoted, word } from './launch-parts.ts'
import { parseOpencodeCommand } from './opencode-command.ts'

/** Instructions for an agent that works in its own copy of the project. */
export interface PromptFiles {
  plain: string
  /** the plain instructions with the naming prompt in front */
  withNaming: string
}

export interface AgentLaunchSpec {
  agent: string
  custom?: string
  /** the pane goes on with an earlier conversation; counts where no existing session is pinned */
  resume: boolean
  sessionId?: string
  sessionExists: boolean
  model?: string
  effort?: string
  permissionMode?: string
  /** Claude Code only */
  mcpConfig?: string
  /** Claude Code only */
  settingsFile?: string
  /** Codex only: the folder with the user's settings */
  codexHome: string
  /** Codex only: the profile of permissions with which it would go on in its session */
  codexProfile?: string
  /** Codex only: the pane's folder, where that is trusted and so may have settings of its own */
  cwd?: string
  /** Codex only; each is one TOML assignment */
  configOverrides: string[]
  promptFiles?: PromptFiles
  claudeResumeOptions?: string[]
  /** at which this Claude Code would end */
  unknownOptions?: LateOption[]
  harness?: HarnessId
  /** the pane runs OpenCode whatever its command is called */
  trustedHarness: boolean
  harnessMajor?: number
  /** OpenCode only: what no prompt was sent with yet */
  chosen?: OpencodeChoice
  /** the shell into which the command line is typed */
  shell: ShellKind
}

type LaunchSettings = Pick<AppSettings, 'claudeCmd' | 'codexCmd' | 'claudeEffort' | 'autoNameTerminal'>

const NO_PROCESS = ['browser', 'files', 'phone', 'media', 'community']

const joined = (parts: LaunchPart[]): string => parts.map(({ text }) => text).join(' ')
const values = (parts: LaunchPart[]): string[] => parts.map(({ value }) => value)

function safeSessionId(id: string | undefined): string {
  const trimmed = id?.trim() ?? ''
  return UUID.test(trimmed) ? trimmed : ''
}

/** These words go to the shell without quotes and may come from an agent or an extension. */
const plainWord = (value: string | undefined): string => (value && /^[A-Za-z0-9-]+$/.test(value) ? value : '')
const claudeEffort = (effort: string): string => (effort === 'ultra' ? 'max' : effort)

export const namePromptFile = (): string => join(homedir(), '.yeltocode', 'name-prompt.txt')

/** The user's own instructions by which Claude Code names its pane, where there are any. */
function autoNameFile({ autoNameTerminal }: LaunchSettings, fresh: boolean): string {
  const file = namePromptFile()
  return fresh && autoNameTerminal && existsSync(file) ? file : ''
}

const option = (name: string, value: string | undefined, form: (value: string) => LaunchPart): LaunchPart[] =>
  value?.trim() ? flag(name, form(value)) : []

/** Without a shell that reads the file, an early Claude Code does without: there it can update itself for the next start. */
function instructionParts(file: string | undefined, { unknownOptions, shell }: AgentLaunchSpec): LaunchPart[] {
  const name = '--append-system-prompt-file'
  if (!unknownOptions?.includes(name)) return option(name, file, (value) => quoted(value, shell))
  if (shell !== 'posix' && shell !== 'fish') return []
  return option('--append-system-prompt', file, (value) => word(`"$(cat ${quoted(value, shell).text})"`))
}

function claudeParts(settings: LaunchSettings, spec: AgentLaunchSpec): LaunchPart[] {
  const inQuotes = (value: string) => quoted(value, shell)
  const { sessionExists, promptFiles, claudeResumeOptions = [], shell } = spec
  const id = safeSessionId(spec.sessionId)
  const fresh = id ? !sessionExists : !spec.resume

  const naming = autoNameFile(settings, fresh)
  const prompt = naming ? (promptFiles?.withNaming ?? naming) : promptFiles?.plain
  const session = () => {
    if (id) return flag(sessionExists ? '--resume' : '--session-id', word(id))
    return fresh ? [] : [word('-c')]
  }
  const instructions = instructionParts(prompt, spec)
  const effort = spec.unknownOptions?.includes('--effort')
    ? ''
    : claudeEffort(plainWord(spec.effort || settings.claudeEffort))
  return [
    word(settings.claudeCmd),
    ...(fresh ? [...instructions, ...session()] : [...session(), ...claudeResumeOptions.map(word), ...instructions]),
    ...option('--model', spec.model, inQuotes),
    ...option('--effort', effort, word),
    ...option('--permission-mode', plainWord(spec.permissionMode), word),
    ...option('--mcp-config', spec.mcpConfig, inQuotes),
    ...option('--settings', spec.settingsFile, (value) => shellQuoted(value, shell)),
  ]
}

const CODEX_SANDBOXES = new Map([
  ['acceptEdits', 'workspace-write'],
  ['plan', 'read-only'],
  // Where it may write, it asks only when it wants out of there.
  ['default', 'read-only'],
])

/** Codex goes on in no session whose profile of permissions is deleted, unless it is told what counts now. */
function rightsForLostProfile({ codexProfile: name = ':', codexHome, cwd }: AgentLaunchSpec): Record<string, unknown> {
  if (name.startsWith(':')) return {}
  // The first one is for all users of the machine.
  const configs = [codexConfig('/etc/codex'), codexConfig(codexHome), ...(cwd ? [projectCodexConfig(cwd)] : [])]
  if (configs.some(({ permissions }) => Object.hasOwn(objectOrEmpty(permissions), name))) return {}
  const { default_permissions, sandbox_mode } =
    configs.findLast((config) => config.default_permissions || config.sandbox_mode) ?? {}
  if (default_permissions) return { default_permissions }
  return { sandbox_mode: sandbox_mode ?? (cwd ? 'workspace-write' : 'read-only') }
}

/** What the user keeps from Codex by a profile of his own, a sandbox would let it read again, and so would some conversations. */
function codexPermissionFlags(spec: AgentLaunchSpec) {
  const { permissionMode: mode = '', codexHome, cwd, sessionExists, resume, shell } = spec
  if (mode === 'bypassPermissions') return [word('--dangerously-bypass-approvals-and-sandbox')]
  const sandbox = CODEX_SANDBOXES.get(mode)
  const place = { home: codexHome, project: cwd, readOnly: sandbox === 'read-only' }
  const own = sandbox || sessionExists || resume ? ownPermissions(place) : undefined
  const rights = own ?? (sandbox ? {} : rightsForLostProfile(spec))
  const settings = Object.entries(rights).map(([key, value]) => `${key}=${tomlStr(value)}`)
  return [
    ...(sandbox && mode !== 'plan' ? flag('-a', word('on-request')) : []),
    ...(sandbox && !own ? flag('-s', word(sandbox)) : []),
    ...settings.flatMap((text) => flag('-c', shellQuoted(text, shell))),
  ]
}

/** Codex tells its session and the conversation's name in the window title. */
function codexTitle({ autoNameTerminal }: LaunchSettings): LaunchPart {
  const items = ['app-name', 'thread-id', ...(autoNameTerminal ? ['thread-title'] : [])]
  const value = `tui.terminal_title=${JSON.stringify(items)}`
  return { value, text: `'${value}'` }
}

function codexParts(settings: LaunchSettings, spec: AgentLaunchSpec): LaunchPart[] {
  const id = safeSessionId(spec.sessionId)
  // A pane without a session never had a turn; one whose session is gone gets the list of the others.
  const list = id && spec.resume ? [word('resume')] : []
  // It would ask where to go on, and offer the folder of the session first, which may be gone.
  const resumed = id && spec.sessionExists ? [...flag('--cd', word('.')), word('resume'), word(id)] : list
  const overrides = spec.configOverrides.map((text) => text.trim()).filter(Boolean)
  return [
    word(settings.codexCmd),
    ...flag('-c', codexTitle(settings)),
    ...option('--model', spec.model, (value) => quoted(value, spec.shell)),
    ...option('-c', plainWord(spec.effort), (effort) => word(`model_reasoning_effort=${effort}`)),
    ...codexPermissionFlags(spec),
    ...overrides.flatMap((text) => flag('-c', shellQuoted(text, spec.shell))),
    ...resumed,
  ]
}

/** The launch of Claude Code or Codex; none for other panes and for a command of the user's own. */
function agentParts(settings: LaunchSettings, spec: AgentLaunchSpec): LaunchPart[] | undefined {
  if (spec.custom?.trim()) return undefined
  if (spec.agent === 'claude') return claudeParts(settings, spec)
  if (spec.agent === 'codex') return codexParts(settings, spec)
  return undefined
}

/** OpenCode 2.x makes the session that it is told to go on in; older ones, as one of unknown version may be, end at once. */
export const makesSessions = (opencodeMajor = 1): boolean => opencodeMajor >= 2

/** Nothing when the command does more than start OpenCode. Only `--standalone` is unknown to OpenCode 1.x. */
function opencodeParts(spec: AgentLaunchSpec): LaunchPart[] | undefined {
  const command = spec.custom?.trim() ?? ''
  const parsed = parseOpencodeCommand(command, { trusted: spec.trustedHarness })
  if (!parsed) return undefined
  const asWritten = command.match(/^(?:"[^"]*"|'[^']*'|\S+)/)?.[0] ?? parsed.bin
  const isNew = makesSessions(spec.harnessMajor)
  const pinned = spec.sessionId && OPENCODE_SESSION_RE.test(spec.sessionId) ? spec.sessionId : undefined
  // The conversation may have gone on in another session than the command names.
  const session = (spec.sessionExists ? pinned : undefined) ?? parsed.session ?? (isNew ? pinned : undefined)
  return [
    { value: parsed.bin, text: asWritten },
    ...(isNew ? [word('--standalone')] : []),
    ...(session ? flag('--session', word(session)) : spec.resume && !pinned ? [word('--continue')] : []),
    ...(spec.permissionMode === 'bypassPermissions' ? [word('--auto')] : []),
    // 2.x has no such option: there our plugin does it. 1.x always goes back to the model of the session's last prompt.
    ...(isNew ? [] : option('--agent', spec.chosen?.agent, word)),
  ]
}

const runsOpencode = ({ agent, harness }: AgentLaunchSpec): boolean => agent === 'custom' && harness === 'opencode'

/** What is typed into the pane's shell. */
export function launchCommand(settings: LaunchSettings, spec: AgentLaunchSpec): string | undefined {
  const rebuilt = runsOpencode(spec) ? opencodeParts(spec) : undefined
  if (rebuilt) return joined(rebuilt)
  const own = NO_PROCESS.includes(spec.agent) ? '' : spec.custom?.trim()
  if (own) return own
  const parts = agentParts(settings, spec)
  return parts && joined(parts)
}

/** A program, and options on which no shell would act. */
const PLAIN_COMMAND = /^\s*(?:"[^"]+"|[^\s"]+)(?:\s+(?:"[^"$%`]+"|'[^']+'|[\p{L}\p{N}_.:=,+@/\\-]+))*\s*$/u

/** The same launch for starting the program without a shell; nothing where the user's command needs one. */
export function launchArgv(settings: LaunchSettings, spec: AgentLaunchSpec): string[] | undefined {
  if (runsOpencode(spec)) {
    const parts = opencodeParts(spec)
    return parts && values(parts)
  }
  // The setting may hold options after the program.
  const [command = '', ...args] = values(agentParts(settings, spec) ?? [])
  return PLAIN_COMMAND.test(command) ? [...commandWords(command), ...args] : undefined
}
