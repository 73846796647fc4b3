// Every file that starts programs. A project may bring a stranger's programs, plugins and settings, so for each start it is
// decided in which folder it runs, and what keeps the project's own from running there before the user trusts it.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** In the application's own folders, or in the user's home where the folder doesn't matter to the answer. */
const ELSEWHERE = `
  account/device-id chats/engines/program copies/schedules one-shot/start one-shot/claude-brain runs/decision/vuzu
  desktop/browser/browser-program desktop/browser/engine desktop/browser/holder desktop/system/opener
  desktop/web/process discovery/probe/probe discovery/probe/process discovery/registry/search engines/detection
  executor-client/process global-agent/brain global-agent/tool-free workspace-agents/brains harness/models/discover
  hosting/ssh/run limits/conversation http/system-proxy install/fetching network/tunnels/engine network/tunnels/engine-process
  ocr/result own-agent/runs/runs phone/android/scrcpy/server phone/ios/background phone/tools/run
  processes/claude-caps platform/profile-process platform/programs sessions/open-files sign-in/subsystem
  sessions/codex/first-start shared/platform/deps terminals/daemon-link voice/whisper/runner
`

/** In a project's folder, and why nothing of the project runs by it. */
const IN_PROJECTS = {
  'chats/engines/claude/process': 'agent programs leave out the settings of a project that is not trusted',
  'chats/engines/codex/connection': 'the same',
  'chats/engines/codex/exec': 'the same',
  'chats/engines/opencode/server': 'the same',
  'daemon/terminals/process': 'the agent programs ask for trust themselves; for OpenCode and for git launch stages do',
  'files/git-grep': 'git only reads, and its file monitor is off',
  'git/process': 'hooks, filters and other programs that the repository names are switched off',
  'items/claude-program': 'Claude Code’s commands for plugins and servers start none of them',
  'items/import/apply': 'the same',
  'setup/git': 'git only looks for a repository; it works in one of our own',
  'processes/program': 'its callers decide: each has a line here',
  'processes/watchdog': 'a fixed script of the system’s shell',
  'sessions/opencode/run': 'OPENCODE_DISABLE_PROJECT_CONFIG, and a PATH without shims that the project could steer',
  'tasks/commands/command': 'the user has written or confirmed the command',
}

const OWN_START = /from '(?:node:child_process|node-pty)'|\bnew StdioClientTransport\b|extends StdioClientTransport\b/
/** Functions that start programs in the folder that their caller names. */
const BY_OTHERS =
  /^import \{[^}]*\b(?:startProgram|runToEnd|ClaudeBrain|codexTurn|outputOf|programVersion)\b[^}]*\} from '#main\//m

test('for every start of a program it is decided what a project may have run by it', () => {
  const source = join(import.meta.dirname, '../../..')
  const starts = readdirSync(source, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.endsWith('.ts') && !/\btest(?:ing|-\w+)?\.ts$/.test(file))
    .filter((file) => {
      const text = readFileSync(join(source, file), 'utf8')
      return OWN_START.test(text) || BY_OTHERS.test(text)
    })
  const decided = [...ELSEWHERE.trim().split(/\s+/), ...Object.keys(IN_PROJECTS)]
  const isAt = (file: string) => (place: string) => `/${file}`.endsWith(`/${place}.ts`)
  expect(starts.filter((file) => !decided.some(isAt(file)))).toEqual([])
  expect(decided.filter((place) => !starts.some((file) => isAt(file)(place)))).toEqual([])
})
