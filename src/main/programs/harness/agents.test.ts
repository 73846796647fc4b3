// The three agent programs, started in a real shell as a pane starts them, report to a control service.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SpawnExtras, SpawnOptions } from '#main/programs/terminals'
import { createTestTerminals, type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import { newOpencodeSessionId } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { type AgentHome, type AgentProgram, createAgentHome } from '../../../../tests/agents/home.ts'
import { syncClaudeHooks } from './claude-hooks.ts'
import { launchServices } from './launch-services.ts'
import { awaitOpencodeVersion } from './opencode-version.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'

type Post = Record<string, unknown>

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

let agents: AgentHome
let server: Server
let posts: Post[]
let terminals: TestTerminals | undefined

beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
  vi.stubEnv('CLAUDECODE', '1')

  posts = []
  server = createServer(async (request, answer) => {
    const pieces = await request.toArray()
    if (request.headers['x-yelto-token'] === 'secret') {
      posts.push({ path: request.url, ...JSON.parse(Buffer.concat(pieces).toString()) })
    }
    answer.end('{"ok":true}')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  mkdirSync(join(agents.home, '.yeltocode'))
  writeFileSync(join(agents.home, '.yeltocode/control.json'), JSON.stringify({ port, token: 'secret' }))
})

afterEach(async () => {
  await terminals?.shutdown()
  server.closeAllConnections()
  server.close()
  vi.unstubAllEnvs()
  agents.remove()
})

const settled = <T>(read: () => T) => vi.waitFor(read, { timeout: 20_000, interval: 50 })
const runOf = (program: AgentProgram, nth = 0) =>
  settled(() => agents.runs(program)[nth] ?? expect.fail(`${program} has not started`))

/** Starts a pane and answers what types into its agent. */
async function start(
  options: Partial<SpawnOptions>,
  settings: Partial<AppSettings> = {},
  added: Partial<SpawnExtras> = {},
) {
  const current = createTestTerminals([], {
    settings: testSettings({ shell: '/bin/bash', autoNameTerminal: false, ...settings }),
    buildSpawnSpec: createBuildSpawnSpec(launchServices({ storedSecretEnv: () => ({}) })),
  })
  terminals = current
  current.stages.push({
    name: 'test',
    run({ options: { ...pane }, extras }) {
      Object.assign(extras, added)
      return awaitOpencodeVersion(pane)
    },
  })
  current.requests['pty:spawn']({ paneId: 'p1', workspaceId: 'w1', cwd: agents.project, agent: 'claude', ...options })
  return async (text: string) => {
    await settled(() => expect(current.getBuffer('p1')).toMatch(/shortcuts|ctrl\+p/))
    current.requests['pty:input']({ paneId: 'p1', data: `${text}\r`, binary: false })
  }
}

/** Answers the question on the screen. */
async function allow() {
  await settled(() => expect(terminals?.getBuffer('p1')).toMatch(/Yes, proceed|Allow once/))
  terminals?.requests['pty:input']({ paneId: 'p1', data: '\r', binary: false })
}

test('Claude Code gets its session, reports its turn and goes on with the session later', async () => {
  await syncClaudeHooks(true)
  const pane: Partial<SpawnOptions> = { agentSessionId: SESSION, model: 'opus', effort: 'ultra' }
  const type = await start(pane)
  const first = await runOf('claude')
  expect(first.args).toEqual(['--session-id', SESSION, '--model', 'opus', '--effort', 'max'])
  expect(first.env).toMatchObject({
    TERM: 'xterm-256color',
    CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1',
    YELTO_BROWSER_TOKEN: '',
    YELTO_PANE_ID: 'p1',
  })
  expect(first.env).not.toHaveProperty('CLAUDECODE')

  await type('инструмент ls; ответь 42')
  const reported = ['PostToolUse', 'PreToolUse', 'SessionStart', 'Stop', 'UserPromptSubmit']
  await settled(() => expect(posts.map(({ event }) => event).sort()).toEqual(reported))
  expect(posts.find(({ event }) => event === 'Stop')).toMatchObject({
    path: '/hook/claude',
    paneId: 'p1',
    workspaceId: 'w1',
    sessionId: SESSION,
    lastAssistantMessage: '42',
    hasBackgroundWork: false,
    subagent: false,
  })

  await terminals?.shutdown()
  await start({ ...pane, resume: true }, {}, { sessionExists: true })
  expect((await runOf('claude', 1)).args).toEqual(['--resume', SESSION, '--model', 'opus', '--effort', 'max'])
})

test('Codex reports its turns and its hooks, and the program that the user had named still runs', async () => {
  const told = join(agents.home, 'told')
  const callback = join(agents.home, "it's mine.sh")
  writeFileSync(callback, `#!/bin/sh\necho "$1 $2" >> '${told}'\n`, { mode: 0o755 })
  mkdirSync(join(agents.home, '.codex'))
  writeFileSync(join(agents.home, '.codex/config.toml'), `notify = [${JSON.stringify(callback)}, "a"]\n`)

  // longer than a terminal takes as one line
  const skills = `skills.config=[${`{path="${'x'.repeat(500)}",enabled=false},`.repeat(10)}]`
  const type = await start({ agent: 'codex' }, { codexHooks: true }, { configOverrides: [skills] })
  await type('спроси; ответь 42')
  await allow()
  await settled(() => expect(posts.some(({ type: kind }) => kind === 'agent-turn-complete')).toBe(true))

  const run = await runOf('codex')
  expect(run.events().filter(({ event }) => event === 'untrusted hook')).toEqual([])
  expect(posts.filter(({ type: kind }) => kind === 'hook').map(({ event }) => event)).toEqual([
    'UserPromptSubmit',
    'PermissionRequest',
    'PostToolUse',
    'Stop',
  ])
  // the thread in which Codex finds a title ends as well, and is nobody's turn
  const turns = posts.filter(({ type: kind }) => kind === 'agent-turn-complete')
  expect(turns).toEqual([expect.objectContaining({ path: '/hook/codex', paneId: 'p1', text: '42' })])
  await settled(() => expect(readFileSync(told, 'utf8').trim().split('\n')).toHaveLength(2))
  expect(readFileSync(told, 'utf8')).toContain(`a {"type":"agent-turn-complete","thread-id":"${turns[0]?.threadId}"`)
})

test('OpenCode runs the pane’s session and its plugin reports it', async () => {
  const session = newOpencodeSessionId()
  const type = await start({ agent: 'custom', customCommand: 'opencode', agentSessionId: session })
  await type('спроси; ответь 42')
  await allow()
  // posts overtake each other: all that came before the last one are waited for
  await settled(() => expect(posts.find(({ status }) => status === 'idle')?.seq).toBe(posts.length))

  const run = await runOf('opencode')
  expect(run.args).toEqual(['--standalone', '--session', session])
  expect(posts.toSorted((a, b) => Number(a.seq) - Number(b.seq))).toMatchObject([
    { path: '/hook/opencode', event: 'ready', sessionID: session, pinned: session, paneId: 'p1' },
    { event: 'session.execution.started', status: 'working' },
    { event: 'session.renamed', title: 'спроси; ответь 42' },
    { event: 'permission.asked', status: 'waiting', message: 'shell npm test' },
    { event: 'permission.replied', status: 'working' },
    { event: 'session.execution.succeeded', status: 'idle', text: '42' },
  ])
  expect(existsSync(join(agents.home, '.yeltocode/opencode/yelto-status/index.js'))).toBe(true)
})
