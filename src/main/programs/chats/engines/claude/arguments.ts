import type { LateOption } from '#main/base/processes'
import { words } from '#shared/base'
import { isModelName } from '#shared/programs/harness'
import type { ChatEngineConfig } from '../../engine.ts'

/** All that a read-only chat may use. */
export const CLAUDE_READ_TOOLS = ['Read', 'Glob', 'Grep', 'AskUserQuestion']

const MODES = ['default', 'manual', 'auto', 'dontAsk', 'acceptEdits', 'plan', 'bypassPermissions']
const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max']

/** The last pair sends permission requests to us; the tools for questions and plans exist only with it. */
const STREAMS = words(`
  -p --output-format stream-json --input-format stream-json --verbose --include-partial-messages
  --replay-user-messages --permission-prompt-tool stdio
`)
const READ_ONLY = [
  '--safe-mode',
  '--restricted',
  '--tools',
  CLAUDE_READ_TOOLS.join(','),
  '--disable-slash-commands',
  '--strict-mcp-config',
]

export const modeOf = (mode = ''): string => (MODES.includes(mode) ? mode : 'default')

const option = (name: string, value: string | false | undefined) => (value ? [name, value] : [])

/** `unknown`: options at which this Claude Code would end. `text`: the instructions where it takes no file of them. */
export function claudeChatArgs(
  config: ChatEngineConfig,
  sessionId: string,
  resume: boolean,
  unknown: readonly LateOption[] = [],
  text = '',
): string[] {
  const { readOnly, model, effort = '', maxTurns = 0, addDirs = [], untrustedDirs = [] } = config
  return [
    ...STREAMS,
    ...option('--permission-mode', readOnly ? 'plan' : modeOf(config.permissionMode)),
    ...option('--model', isModelName(model) && model),
    ...option('--effort', !unknown.includes('--effort') && EFFORTS.includes(effort) && effort),
    ...option('--max-turns', maxTurns >= 1 && String(Math.floor(maxTurns))),
    ...(readOnly ? READ_ONLY : config.bare ? ['--bare'] : []),
    ...option('--setting-sources', !config.trusted && 'user'),
    ...(unknown.includes('--append-system-prompt-file')
      ? option('--append-system-prompt', text)
      : option('--append-system-prompt-file', config.systemPromptFile)),
    ...option('--settings', config.settingsFile),
    ...option('--mcp-config', config.mcpConfigFile),
    ...(readOnly ? [] : addDirs.filter((folder) => !untrustedDirs.includes(folder))).flatMap((folder) =>
      option('--add-dir', folder.trim() && folder),
    ),
    ...option(resume ? '--resume' : '--session-id', sessionId),
  ]
}
