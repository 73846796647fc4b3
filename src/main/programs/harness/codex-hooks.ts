import { commandLine, globalPath, installNodeScript, nodeCommand, tomlStr } from '#main/base/platform'
import { platform, sha256 } from '#shared/platform'
import type { AgentStatus } from '#shared/programs/harness'
import hookScript from './scripts/codex-hook.mjs?raw'

/** The hook events of Codex that we listen to: the key under which Codex keeps their state, and what each means. */
const CODEX_HOOK_EVENTS = [
  { name: 'UserPromptSubmit', key: 'user_prompt_submit', status: 'working' },
  { name: 'PermissionRequest', key: 'permission_request', status: 'waiting' },
  { name: 'PostToolUse', key: 'post_tool_use', status: 'working' },
  { name: 'Stop', key: 'stop', status: 'idle' },
] as const satisfies readonly { name: string; key: string; status: AgentStatus }[]

export const codexHookStatus = (event: string): AgentStatus | undefined =>
  CODEX_HOOK_EVENTS.find(({ name }) => name === event)?.status

interface CodexHook {
  name: string
  key: string
  command: string
  /** Codex runs it only at a start of this kind. */
  matcher?: string
}

/** The hash by which Codex recognises a trusted hook. The keys of the hashed objects must be sorted. */
function codexHookHash({ key, command, matcher }: CodexHook): string {
  const hook = { async: false, command, timeout: 600, type: 'command' }
  const identity = JSON.stringify({ event_name: key, hooks: [hook], matcher })
  return `sha256:${sha256(identity)}`
}

/** Codex names hooks from its command line by a file that does not exist. */
const codexHookStateKey = (key: string, windows: boolean): string =>
  `${windows ? 'C:<session-flags>config.toml' : '/<session-flags>/config.toml'}:${key}:0:0`

function codexHookOverrides(hooks: readonly CodexHook[], windows: boolean): string[] {
  const state = hooks.map(
    (hook) => `${tomlStr(codexHookStateKey(hook.key, windows))}={trusted_hash=${tomlStr(codexHookHash(hook))}}`,
  )
  return [
    ...hooks.map(({ name, command, matcher }) => {
      const which = matcher ? `matcher=${tomlStr(matcher)},` : ''
      return `hooks.${name}=[{${which}hooks=[{type="command",command=${tomlStr(command)}}]}]`
    }),
    `hooks.state={${state.join(',')}}`,
  ]
}

/**
 * The overrides that make Codex report its turns, and tell a conversation that goes on what the file says. None when they
 * can't be had: then the screen tells the status.
 */
export function codexHooksFor({ turns, resumeNoteFile }: { turns: boolean; resumeNoteFile?: string }): string[] {
  if (!turns && !resumeNoteFile) return []
  try {
    const script = globalPath('yelto-codex-hook.mjs')
    installNodeScript(script, hookScript)
    const command = (...args: string[]) => commandLine([...nodeCommand(script), ...args])
    const hooks: CodexHook[] = turns
      ? CODEX_HOOK_EVENTS.map(({ name, key }) => ({ name, key, command: command(name) }))
      : []
    if (resumeNoteFile) {
      const name = 'SessionStart'
      hooks.push({ name, key: 'session_start', matcher: 'resume', command: command(name, resumeNoteFile) })
    }
    return codexHookOverrides(hooks, platform.isWindows)
  } catch (error) {
    console.warn('[codex-hooks] Could not install hook bridge; screen status only', error)
    return []
  }
}
