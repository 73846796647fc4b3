import { commandLine, globalPath, installNodeScript, nodeCommand } from '#main/base/platform'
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

/** Without apostrophes, which an argument in single quotes could not hold. */
export const tomlStr = (text: string): string => JSON.stringify(text).replaceAll("'", '\\u0027')

/** The hash by which Codex recognises a trusted hook. The keys of the hashed objects must be sorted. */
function codexHookHash(key: string, command: string): string {
  const hook = { async: false, command, timeout: 600, type: 'command' }
  const identity = JSON.stringify({ event_name: key, hooks: [hook] })
  return `sha256:${sha256(identity)}`
}

/** Codex names hooks from its command line by a file that does not exist. */
const codexHookStateKey = (key: string, windows: boolean): string =>
  `${windows ? 'C:<session-flags>config.toml' : '/<session-flags>/config.toml'}:${key}:0:0`

function codexHookOverrides(commandFor: (event: string) => string, windows: boolean): string[] {
  const hooks = CODEX_HOOK_EVENTS.map(({ name, key }) => ({ name, key, command: commandFor(name) }))
  const state = hooks.map(
    ({ key, command }) =>
      `${tomlStr(codexHookStateKey(key, windows))}={trusted_hash=${tomlStr(codexHookHash(key, command))}}`,
  )
  return [
    ...hooks.map(({ name, command }) => `hooks.${name}=[{hooks=[{type="command",command=${tomlStr(command)}}]}]`),
    `hooks.state={${state.join(',')}}`,
  ]
}

/** The overrides that make Codex report its turns; none when they can't be had, and the screen tells the status. */
export function codexHooksFor(): string[] {
  try {
    const script = globalPath('yelto-codex-hook.mjs')
    installNodeScript(script, hookScript)
    return codexHookOverrides((event) => commandLine([...nodeCommand(script), event]), platform.isWindows)
  } catch (error) {
    console.warn('[codex-hooks] Could not install hook bridge; screen status only', error)
    return []
  }
}
