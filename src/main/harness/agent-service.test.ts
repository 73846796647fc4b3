// The agent programs run in real panes; what they report and show becomes one status for each.
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  claudeSessionExists,
  codexSessionIds,
  findCodexRollout,
  opencodeMajorSync,
  repairCodexSessionProvider,
  resetClaudeSessionCache,
} from '#main/sessions'
import { createTerminals, PtyManager, type SpawnOptions } from '#main/terminals'
import { normalizeSettings } from '#shared/settings'
import { type AgentHome, createAgentHome } from '../../../tests/agents/home.ts'
import { type AgentService, createAgentService } from './agent-service.ts'
import { syncClaudeHooks } from './claude-hooks.ts'
import { screenLines } from './screens/rows.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'
import type { AgentListeners } from './status/neighbours.ts'
import type { AgentStatusEvent } from './status/types.ts'

// programs start slowly when many tests run at once
vi.setConfig({ testTimeout: 40_000 })

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
const GREETINGS: Record<string, string> = { claude: 'SessionStart', custom: 'ready' }

let agents: AgentHome
let server: Server
let backend: PtyManager
let service: AgentService
let statuses: AgentStatusEvent[]
/** the events that hooks and plugins have posted */
let posted: unknown[]

const noted = vi.fn()
const completed = vi.fn()
const turnStatus = vi.fn()
const failure = vi.fn<AgentListeners['autoContinue']['failure']>()
const nothing = () => {}

beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
  statuses = []
  posted = []
  failure.mockReset().mockReturnValue(false)
  noted.mockReset()
  completed.mockReset()
  turnStatus.mockReset()

  const settings = normalizeSettings({ shell: '/bin/bash', codexHooks: true })
  const pages = { broadcast: nothing }
  service = createAgentService({
    broadcast(channel, payload) {
      if (channel === 'agent:status') statuses.push(payload as AgentStatusEvent)
    },
    alive: (paneId) => backend.has(paneId),
    readBuffer: (paneId) => backend.getBuffer(paneId),
    rows: (paneId) => screenLines(terminals.mirror.screen(paneId)),
    notePane: noted,
    trackMirror: (paneId, harness) => terminals.mirror.trackHarness(paneId, harness),
    codexSessionRef: (paneId) => terminals.mirror.codexSessionRef(paneId),
    deliveries: { title: noted, codexSession: noted, opencodeSession: noted },
    noteClaudeSession: noted,
    listeners: {
      autoContinue: { prompted: nothing, completed, forget: nothing, failure },
      turnResume: { status: turnStatus, exited: nothing, interrupted: nothing },
    },
  })
  const terminals = createTerminals({ pages, backend: () => backend, screens: service.screens })
  terminals.mirror.setHarnessObserver(service.runtime)
  backend = new PtyManager({
    emit: terminals.emitPty,
    getSettings: () => settings,
    buildSpawnSpec: createBuildSpawnSpec({
      claudeSessionExists,
      findCodexRollout,
      repairCodexSessionProvider,
      opencodeMajorSync,
    }),
  })

  server = createServer(async (request, answer) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString())
    const [, program] = /^\/hook\/(claude|codex|opencode)$/.exec(request.url ?? '') ?? []
    service.hooks[program as keyof AgentService['hooks']](body)
    posted.push(body.event)
    answer.end('{"ok":true}')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  mkdirSync(join(agents.home, '.yeltocode'))
  writeFileSync(join(agents.home, '.yeltocode/control.json'), JSON.stringify({ port, token: 'secret' }))
})

afterEach(async () => {
  await backend.shutdown()
  service.panes.paneEnded('p', 'exited')
  server.closeAllConnections()
  server.close()
  vi.unstubAllEnvs()
  agents.remove()
})

const settled = (read: () => void) => vi.waitFor(read, { timeout: 12_000, interval: 50 })

async function start(pane: Partial<SpawnOptions>) {
  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'claude', ...pane }
  posted = []
  service.panes.attach(options)
  backend.spawn(options, { env: {}, settingsEnv: {}, extensionConfigOverrides: [] })
  await settled(() => expect(backend.getBuffer('p')).toMatch(/shortcuts|ctrl\+p/))
  // It comes in the background, and would overtake the posts of a prompt that is typed faster than a human can.
  const greeting = GREETINGS[options.agent]
  if (greeting) await settled(() => expect(posted).toContain(greeting))
}

async function restart(pane: Partial<SpawnOptions>) {
  backend.kill('p')
  await settled(() => expect(backend.has('p')).toBe(false))
  service.panes.paneEnded('p', 'exited')
  await start({ resume: true, ...pane })
}

/** As the human does. */
function type(keys: string) {
  service.panes.input('p', keys)
  backend.write('p', keys)
}
const isNow = (status: string) => settled(() => expect(service.statuses.agentStatusOf('p')).toBe(status))
const answered = (text: string) =>
  settled(() =>
    expect(statuses.filter(({ completion }) => completion).map(({ completion }) => completion?.text)).toEqual([text]),
  )

test('Claude Code works, asks, works again and answers once; Esc ends a turn as well', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  type('спроси ls; думай 60\r')
  await isNow('waiting')
  expect(service.requests.attentionList()).toMatchObject([{ id: 'w-pane:p', title: 'Терминал', reason: 'waiting' }])
  await settled(() => expect(backend.getBuffer('p')).toContain('Do you want to proceed?'))
  type('1')
  await isNow('working')
  expect(service.requests.attentionList()).toEqual([])
  await settled(() => expect(posted).toContain('PostToolUse'))
  type('\x1b')
  await settled(() => expect(service.statuses.agentStatusEventOf('p')?.event).toBe('Interrupted'))

  type('ответь 42\r')
  await answered('42')
  expect(await service.requests.lastResponse('p')).toBe('42')

  resetClaudeSessionCache()
  await restart({ agentSessionId: SESSION })
  expect(agents.runs('claude')[1]?.args).toEqual(['--resume', SESSION])
  expect(service.requests.agentStatuses()).toEqual([])
})

test('a failed turn of Claude Code waits for its continuation, and tells when that is given up', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  failure.mockReturnValue(true)
  type('упади\r')
  await settled(() => expect(failure).toHaveBeenCalled())
  expect(service.statuses.agentStatusOf('p')).toBe('working')
  const reminder = { event: 'Notification', notificationType: 'idle_prompt', firedAt: Date.now() }
  service.hooks.claude({ paneId: 'p', ...reminder })
  failure.mock.calls[0]?.[3]?.()
  expect(statuses.at(-1)).toMatchObject({ event: 'StopFailure' })
  expect(service.statuses.agentStatusOf('p')).not.toBe('working')
})

test('Codex: screen and hooks make one status, and its session is learned', async () => {
  await start({ agent: 'codex' })
  await isNow('idle')
  type('спроси; думай 1; ответь 42\r')
  await isNow('waiting')
  expect(service.requests.attentionList()).toMatchObject([{ title: 'Codex', text: 'Codex ждёт разрешения' }])
  await settled(() => expect(backend.getBuffer('p')).toContain('Yes, proceed'))
  type('1')
  await answered('42')
  // the screen may show the turn for a moment after the hook has told of the question
  expect(statuses.map(({ status }) => status).join()).toMatch(/^idle,working,(?:.+,)?waiting,working,idle(?:,idle)?$/)
  expect(noted).toHaveBeenCalledWith('p', expect.stringMatching(/^[0-9a-f-]{36}$/))
  expect(completed).toHaveBeenCalledWith('p')

  type('упади\r')
  await settled(() => expect(failure).toHaveBeenCalledWith('p', expect.stringMatching(/^stream/), 'unreachable'))

  const [agentSessionId = ''] = await codexSessionIds()
  await restart({ agent: 'codex', agentSessionId })
  expect(agents.runs('codex')[1]?.args.slice(-2)).toEqual(['resume', agentSessionId])
})

test('a turn of Codex whose answer is reported before its screen is read does not count as cut off', () => {
  vi.spyOn(backend, 'has').mockReturnValue(true)
  service.screens.onCodexStatus('p', 'working')
  service.hooks.codex({ paneId: 'p', type: 'agent-turn-complete', threadId: SESSION, turnId: 't', text: '42' })
  service.screens.onCodexStatus('p', 'idle')
  expect(statuses.at(-1)?.completion?.text).toBe('42')
  expect(turnStatus).toHaveBeenLastCalledWith('p', 'idle', 'codex')
})

test.each(['claude', 'codex'] as const)('%s that breaks off in the middle of a turn works no more', async (agent) => {
  await syncClaudeHooks(true)
  await start({ agent, ...(agent === 'claude' && { agentSessionId: SESSION }) })
  type('думай 60\r')
  await isNow('working')
  process.kill(agents.runs(agent).at(-1)!.pid, 'SIGKILL')
  await isNow('idle')
  // What it left on the screen still says that it works.
  type('ls')
  await settled(() => expect(backend.getBuffer('p')).toMatch(/ls$/))
  await new Promise((done) => setTimeout(done, 1000))
  expect(service.statuses.agentStatusOf('p')).toBe('idle')
})

test('OpenCode: the plugin takes over from the screen', async () => {
  await start({ agent: 'custom', customCommand: 'opencode' })
  type('спроси; думай 1; ответь 42\r')
  await isNow('waiting')
  expect(service.requests.attentionList()).toMatchObject([{ title: 'OpenCode', text: 'bash npm test' }])
  type('\r')
  await answered('42')
  expect(service.statuses.agentStatusOf('p')).toBe('idle')
  await settled(() => expect(noted).toHaveBeenCalledWith('p', 'спроси; думай 1; ответь 42'))
})
