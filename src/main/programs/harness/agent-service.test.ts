// The agent programs run in real panes; what they report and show becomes one status for each.

import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { claudeProjectDir, codexSessionIds, resetClaudeSessionCache } from '#main/programs/sessions'
import type { SpawnOptions } from '#main/programs/terminals'
import { type TestTerminals, testSettings } from '#main/programs/terminals/testing'
import type { AgentStatusEvent } from '#shared/programs/harness'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import { syncClaudeHooks } from './claude-hooks.ts'
import { AutoContinue } from './resume/auto-continue.ts'
import { CLAUDE, CODEX } from './screens/recorded.ts'
import type { Harness } from './subsystem.ts'
import { createTestHarness, receiveHooks } from './testing.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
const GREETINGS: Record<string, string> = { claude: 'SessionStart', custom: 'ready' }

let agents: AgentHome
let stopHooks: () => Promise<void>
let terminals: TestTerminals
let harness: Harness
let shell: ReturnType<typeof createTestHarness>['shell']
let statuses: AgentStatusEvent[]
/** the events that hooks and plugins have posted */
let posted: unknown[]

const completed = vi.spyOn(AutoContinue.prototype, 'completed')
const failure = vi.spyOn(AutoContinue.prototype, 'failure')

beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
  statuses = []
  posted = []
  failure.mockReset().mockReturnValue(false)
  completed.mockReset()

  ;({ terminals, harness, shell } = createTestHarness(testSettings({ shell: '/bin/bash', codexHooks: true })))
  terminals.stages.push(harness.stages.attach)
  harness.on('status', (record) => statuses.push(record))

  stopHooks = await receiveHooks(harness, agents.home, (event) => posted.push(event))
})

afterEach(async () => {
  await terminals.shutdown()
  // The next pane has the same id.
  await settled(() => expect(terminals.has('p')).toBe(false))
  terminals.mirror.drop('p')
  await stopHooks()
  vi.unstubAllEnvs()
  agents.remove()
})

const settled = (read: () => void) => vi.waitFor(read, { timeout: 12_000, interval: 50 })

async function start(pane: Partial<SpawnOptions>) {
  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'claude', ...pane }
  posted = []
  terminals.requests['pty:spawn'](options)
  await settled(() => expect(terminals.getBuffer(options.paneId)).toMatch(/shortcuts|ctrl\+p/))
  // The greeting comes in the background, and would overtake the posts of a prompt typed faster than a human can.
  const greeting = GREETINGS[options.agent]
  if (greeting) await settled(() => expect(posted).toContain(greeting))
}

async function restart(pane: Partial<SpawnOptions>) {
  terminals.requests['pty:kill']({ paneId: 'p' })
  await settled(() => expect(terminals.has('p')).toBe(false))
  await start({ resume: true, ...pane })
}

/** As the human does. */
const type = (data: string) => terminals.requests['pty:input']({ paneId: 'p', data, binary: false })
const isNow = (status: string) => settled(() => expect(harness.statusOf('p')).toBe(status))
const answered = (text: string) =>
  settled(() =>
    expect(statuses.filter(({ completion }) => completion).map(({ completion }) => completion?.text)).toEqual([text]),
  )

test('Claude Code works, asks, works again and answers once; Esc ends a turn as well', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  type('спроси ls; думай 60\r')
  await isNow('waiting')
  expect(harness.requests['attention:list']()).toMatchObject([
    { id: 'w-pane:p', title: 'Claude Code', reason: 'waiting' },
  ])
  await settled(() => expect(terminals.getBuffer('p')).toContain('Do you want to proceed?'))
  type('1')
  await isNow('working')
  expect(harness.requests['attention:list']()).toEqual([])
  await settled(() => expect(posted).toContain('PostToolUse'))
  type('\x1b')
  await settled(() => expect(statuses.at(-1)?.event).toBe('Interrupted'))

  type('ответь 42\r')
  await answered('42')
  expect(await harness.requests['pane:lastResponse']('p')).toBe('42')

  resetClaudeSessionCache()
  await restart({ agentSessionId: SESSION })
  expect(agents.runs('claude')[1]?.args).toEqual(['--resume', SESSION])
  expect(harness.requests['agent:statuses']()).toEqual([])
})

test('a pane goes on in the branch that the user has begun in Claude Code', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  type('ответь 42\r')
  await answered('42')
  type('/branch\r')
  const BRANCHED = /new one \(([\w-]+)\)/
  await settled(() => expect(terminals.getBuffer('p')).toMatch(BRANCHED))
  const [, sessionId] = BRANCHED.exec(terminals.getBuffer('p')) ?? []
  await settled(() => expect(shell.inPage).toHaveBeenCalledWith('bindCodexSession', { paneId: 'p', sessionId }))
})

test('an agent that was told to leave is not taken for lost, unlike one that breaks off', async () => {
  await syncClaudeHooks(true)
  const told = vi.fn()
  harness.on('unanswered', told)
  await start({ paneId: 'q' })
  await start({})
  terminals.sendText('p', '/exit', true)
  await settled(async () => expect(await harness.prompts.agentEnded('p')).toBe(true))
  terminals.sendText('q', 'выйди 1', true)
  await settled(() => expect(told).toHaveBeenCalledWith('q', 'lost'))
  expect(told).toHaveBeenCalledOnce()
})

test.each([
  ['asks', `read -s -p 'Enter passphrase for id_ed25519: ' secret; echo`, 'Enter passphrase for id_ed25519:'],
  [
    'opens a program with the whole screen, as tmux,',
    `printf '\\033[?1049h\\033[?2004h$ '; read secret; printf '\\033[?1049l'`,
    'Командная строка при запуске открыла другую программу. Агент запустится, когда вы из неё выйдете',
  ],
])('a start script that %s makes the pane wait for the human, and nothing else answers it', async (_, ask, text) => {
  appendFileSync(join(agents.home, '.bash_profile'), `${ask}; echo "$secret" > secret; sleep 1\n`)
  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'claude' }
  terminals.requests['pty:spawn'](options)
  await isNow('waiting')
  expect(harness.requests['attention:list']()).toMatchObject([{ text }])
  expect(await harness.prompts.submit('p', 'ответь 42')).toMatchObject({ ok: false, until: 'answered' })
  expect(harness.statusOf('p')).toBe('waiting')
  // Who quits now loses nothing.
  expect(harness.atWork(() => false)).toEqual([])
  type('geheim\r')
  await settled(() => expect(harness.requests['attention:list']()).toEqual([]))
  // The agent is still to come.
  expect(await harness.prompts.submit('p', 'ответь 42')).toEqual({ ok: true })
  expect(readFileSync(join(agents.project, 'secret'), 'utf8')).toBe('geheim\n')
})

test.each<[string, Partial<SpawnOptions>]>([
  ['Claude Code', { agentSessionId: SESSION }],
  ['OpenCode', { agent: 'custom', customCommand: 'opencode', engineId: 'opencode' }],
])('what %s has finished while the application was gone is told once it is back', async (_, pane) => {
  await syncClaudeHooks(true)
  await start(pane)
  await stopHooks()
  type('ответь 42\r')
  await settled(() => expect(terminals.mirror.screen('p')).toMatch(/42.*42/s))
  // Claude Code closes the turn in its session file only when its hooks are through.
  const ends = () => agents.runs().flatMap((run) => run.events().filter(({ event }) => event === 'finished'))
  await settled(() => expect(ends()).toHaveLength(1))
  expect(statuses).toEqual([])

  const printed = { buffer: terminals.getBuffer('p'), sizes: [] }
  terminals.adopt('p', printed, '')
  harness.leftAtWork('p')
  await answered('42')
  expect(statuses).toMatchObject([{ status: 'idle' }])
  expect(await harness.requests['pane:lastResponse']('p')).toBe('42')
})

/** A turn of Claude Code ends while the application is gone, which then comes back. */
async function endUnseen(prompt: string, shown: string) {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  await stopHooks()
  type(`${prompt}\r`)
  await settled(() => expect(terminals.mirror.screen('p')).toContain(shown))
  expect(statuses).toEqual([])
  terminals.adopt('p', { buffer: terminals.getBuffer('p'), sizes: [] }, '')
  harness.leftAtWork('p')
}

test.each([
  [true, { status: 'working' }],
  [false, { status: 'waiting', error: 'Ход оборвался ошибкой API' }],
])('a turn that broke off while the application was gone is tried again (%s)', async (isTaken, now) => {
  failure.mockReturnValue(isTaken)
  await endUnseen('упади', 'Unable to connect')
  await settled(() => expect(failure).toHaveBeenCalled())
  const text = expect.stringContaining('Unable to connect')
  expect(failure).toHaveBeenCalledWith('p', text, 'unreachable', expect.anything())
  expect(statuses.at(-1)).toMatchObject(now)
})

test('a usage limit at which a turn has ended while the application was gone is told once it is back', async () => {
  await endUnseen('лимит 5:00 PM', 'hit your 5-hour limit')
  await settled(() => expect(statuses.at(-1)).toMatchObject({ status: 'waiting', error: 'Кончился лимит подписки' }))
  expect(failure).not.toHaveBeenCalled()
})

test('a failed turn of Claude Code waits for its continuation, and tells when that is given up', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  failure.mockReturnValue(true)
  type('упади\r')
  await settled(() => expect(failure).toHaveBeenCalled())
  expect(harness.statusOf('p')).toBe('working')
  const reminder = { event: 'Notification', notificationType: 'idle_prompt', firedAt: Date.now() }
  harness.hooks.claude({ paneId: 'p', ...reminder })
  failure.mock.calls[0]?.[3]?.(false)
  expect(statuses.at(-1)).toMatchObject({ event: 'StopFailure' })
  expect(harness.statusOf('p')).not.toBe('working')

  failure.mockReturnValue(false)
  harness.hooks.claude({ paneId: 'p', event: 'StopFailure', error: 'server_error', firedAt: Date.now() })
  expect(statuses.at(-1)).toMatchObject({ status: 'waiting', error: 'Ход оборвался ошибкой API' })
})

test('Codex: screen and hooks make one status, and its session is learned', async () => {
  await start({ agent: 'codex' })
  expect(await harness.requests['pane:awaitReady']('p')).toBe(true)
  expect(harness.statusOf('p')).toBeUndefined() // it has finished nothing yet
  type('спроси; думай 1; ответь 42\r')
  await isNow('waiting')
  expect(harness.atWork(() => false)).toEqual(['p'])
  const asks = { title: 'Codex', text: expect.stringMatching(/^Would you like to run.* npm test$/) }
  await settled(() => expect(harness.requests['attention:list']()).toMatchObject([asks]))
  await settled(() => expect(terminals.getBuffer('p')).toContain('Yes, proceed'))
  type('1')
  await answered('42')
  // the screen may show the turn for a moment after the hook has told of the question
  expect(statuses.map(({ status }) => status).join()).toMatch(/^working,(?:.+,)?waiting,working,idle(?:,idle)?$/)
  await settled(() =>
    expect(shell.inPage).toHaveBeenCalledWith('bindCodexSession', {
      paneId: 'p',
      sessionId: expect.stringMatching(/^[0-9a-f-]{36}$/),
    }),
  )
  expect(completed).toHaveBeenCalledWith('p')

  type('упади\r')
  await settled(() =>
    expect(failure).toHaveBeenCalledWith('p', expect.stringMatching(/^stream/), 'unreachable', expect.any(Function)),
  )

  const [agentSessionId = ''] = await codexSessionIds()
  await restart({ agent: 'codex', agentSessionId })
  expect(agents.runs('codex')[1]?.args.slice(-2)).toEqual(['resume', agentSessionId])
})

test('a turn of Codex whose answer is reported before its screen is read does not count as cut off', () => {
  let alive = true
  terminals.takeBackend({ has: () => alive, shutdown: () => (alive = false) } as never)
  const heard = vi.fn()
  harness.on('status', heard)
  harness.hooks.codex({ paneId: 'p', type: 'hook', event: 'UserPromptSubmit' })
  harness.hooks.codex({ paneId: 'p', type: 'agent-turn-complete', threadId: SESSION, turnId: 't', text: '42' })
  expect(heard.mock.calls).toMatchObject([
    [{ status: 'working' }, 'codex'],
    [{ status: 'idle', completion: { text: '42' } }, 'codex'],
  ])
})

test.each([
  ['claude', CLAUDE],
  ['codex', CODEX],
] as const)('a tool that %s runs beside an open question does not hide it', (agent, screens) => {
  let alive = true
  terminals.takeBackend({ has: () => alive, shutdown: () => (alive = false) } as never)
  const rows = vi.spyOn(terminals.mirror, 'rows')
  const report = (event: string, firedAt: number) => harness.hooks[agent]({ paneId: 'p', type: 'hook', event, firedAt })
  report('PermissionRequest', Date.now() - 5000)
  rows.mockReturnValue(screens.asking)
  report('PostToolUse', Date.now() - 1000)
  // Claude Code takes the next prompt beside its question.
  if (agent === 'claude') report('UserPromptSubmit', Date.now() - 900)
  expect(harness.statusOf('p')).toBe('waiting')
  rows.mockReturnValue(screens.working)
  report('PostToolUse', Date.now())
  expect(harness.statusOf('p')).toBe('working')
  rows.mockRestore()
})

test.each([
  ['a key', () => type('1')],
  ['the mouse', () => type('\x1b[<0;5;7M')],
  ['the keys of an agent', () => terminals.write('p', '1')],
  ['the text of an agent', () => terminals.sendText('p', '1', false)],
])('a question that follows at once on one that %s has answered calls the user too', async (_way, answer) => {
  let alive = true
  const backend = { has: () => alive, write() {}, sendText: () => true, shutdown: () => (alive = false) }
  terminals.takeBackend(backend as never)
  const [rule, inner] = ['─'.repeat(60), '╌'.repeat(60)]
  const draw = (...screen: string[]) =>
    terminals.emitPty('pty:data', { paneId: 'p', data: `\x1b[H\x1b[J${screen.join('\r\n')}` })
  const show = (command: string) =>
    draw(rule, ' Bash command', inner, ` ${command}`, inner, ' Do you want to proceed?', ' ❯ 1. Yes')
  const asked = vi.fn()
  harness.on('attention', ({ text }) => asked(text))
  const report = (event: string, message = '') =>
    harness.hooks.claude({ paneId: 'p', event, message, firedAt: Date.now() })
  report('UserPromptSubmit')
  report('PermissionRequest', 'Bash ls')
  show('ls')
  await settled(() => expect(terminals.mirror.screen('p')).toContain('proceed?'))
  answer()
  report('PermissionRequest', 'Bash rm')
  show('rm')
  report('PostToolUse')
  await settled(() => expect(asked.mock.calls).toEqual([['Bash ls'], ['Bash command rm Do you want to proceed?']]))
  expect(statuses.map(({ status }) => status)).toEqual(['working', 'waiting', 'working', 'waiting'])
  type('\x1b[B')
  const redraws = [
    () => show('rm'),
    // Its answer of before is no question that stands open.
    () => draw('● Do you want to run it?', '', '❯ да', '', '✽ Sprouting…', '', rule, '❯ ', rule),
  ]
  for (const redraw of redraws) {
    redraw()
    await new Promise<unknown>((read) => terminals.mirror.on('screen', read))
    expect(asked).toHaveBeenCalledTimes(2)
  }
})

/** Codex had written the end of its turn, which is read only now. */
function tellLate(at: Date, end: object) {
  const sessions = join(agents.home, '.codex', 'sessions')
  const file = readdirSync(sessions, { recursive: true, encoding: 'utf8' }).find((path) => path.endsWith('.jsonl'))!
  const payload = { type: 'task_complete', turn_id: 'late', last_agent_message: null, ...end }
  const line = { timestamp: at.toISOString(), type: 'event_msg', payload }
  appendFileSync(join(sessions, file), `${JSON.stringify(line)}\n`)
}

test.each([
  ['claude', 'думай 60', 'working'],
  ['codex', 'думай 60', 'working'],
  // The error of its turn goes along with it.
  ['codex', 'лимит 5:00 PM', 'waiting'],
] as const)('%s that is gone after "%s" neither works nor waits', async (agent, prompt, status) => {
  await syncClaudeHooks(true)
  await start({ agent, ...(agent === 'claude' && { agentSessionId: SESSION }) })
  type(`${prompt}\r`)
  await isNow(status)
  const killedAt = new Date()
  process.kill(agents.runs(agent).at(-1)!.pid, 'SIGKILL')
  await isNow('idle')
  if (status === 'waiting')
    tellLate(killedAt, { error: { message: 'You’ve hit your usage limit.', codex_error_info: 'usage_limit_exceeded' } })
  // What the agent left on the screen still says that it works, also when an editor that was opened there gives it back.
  const told = statuses.length
  type("printf '\\033[?1049h\\033[H'; sleep 1; printf '\\033[?1049lleft'\r")
  await settled(() => expect(terminals.mirror.screen('p')).toMatch(/^left/m))
  // Longer than a turn of which nobody tells has to be seen.
  await new Promise((done) => setTimeout(done, 2500))
  expect([harness.statusOf('p'), statuses.slice(told)]).toEqual(['idle', []])
})

test('OpenCode: the plugin takes over from the screen', async () => {
  await start({ agent: 'custom', customCommand: 'opencode' })
  type('спроси; думай 1; ответь 42\r')
  await isNow('waiting')
  expect(harness.requests['attention:list']()).toMatchObject([{ title: 'OpenCode', text: 'shell npm test' }])
  await settled(() => expect(terminals.getBuffer('p')).toContain('Allow once'))
  type('\r')
  await answered('42')
  expect(harness.statusOf('p')).toBe('idle')
  await settled(() =>
    expect(shell.inPage).toHaveBeenCalledWith('renamePane', { paneId: 'p', title: 'спроси; думай 1; ответь 42' }),
  )

  type('уточни Да или нет?\r')
  await isNow('waiting')
  expect(harness.requests['attention:list']()).toMatchObject([{ title: 'OpenCode', text: 'Да или нет?' }])
  await settled(() => expect(terminals.getBuffer('p')).toContain('esc dismiss'))
  type('\r')
  await isNow('idle')
})

test('a pane that asks something before its program starts waits for the user, and no turn of an agent ends', () => {
  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'codex' }
  const waiting = () => harness.attention.attentionList().map(({ title, text }) => [title, text])
  const answered = harness.askedBeforeStart(options, 'Доверяете папке «app»?')
  expect([harness.statusOf('p'), waiting()]).toEqual(['waiting', [['Codex', 'Доверяете папке «app»?']]])
  answered()
  expect([harness.statusOf('p'), waiting(), statuses]).toEqual([undefined, [], []])
  expect(shell.broadcast).toHaveBeenCalledWith('agent:status', expect.objectContaining({ paneId: 'p', status: 'idle' }))
})

test('Claude Code works on at the next prompt when the answer before it is only found then', async () => {
  let alive = true
  terminals.takeBackend({ has: () => alive, shutdown: () => (alive = false) } as never)
  const transcriptPath = join(agents.home, 'session.jsonl')
  const post = (event: string, more = {}) =>
    harness.hooks.claude({ paneId: 'p', event, transcriptPath, firedAt: Date.now(), ...more })
  post('UserPromptSubmit')
  post('Stop', { lastAssistantMessage: '42', stopStartedAt: Date.now() })
  post('UserPromptSubmit')
  const timestamp = new Date(Date.now() + 1000).toISOString()
  const message = { role: 'assistant', stop_reason: 'end_turn', content: [{ type: 'text', text: '42' }] }
  const records = [
    { type: 'assistant', uuid: 'a', timestamp, message },
    { type: 'system', subtype: 'turn_duration', timestamp },
  ]
  writeFileSync(transcriptPath, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  await answered('42')
  expect(harness.statusOf('p')).toBe('working')
})

test('Claude Code has finished once its teammates rest, whom it still lists', () => {
  const post = (event: string, more = {}) => harness.hooks.claude({ paneId: 'p', event, ...more })
  const afterTurn = () => {
    post('Stop', { teammates: 2 })
    return harness.statusOf('p')
  }
  post('UserPromptSubmit')
  const course = [
    ['TeammateIdle', 'anna'],
    ['TeammateIdle', 'boris'],
    ['PreToolUse', 'anna'],
  ].map(([event = '', agentId]) => {
    post(event, { subagent: true, agentId })
    return afterTurn()
  })
  expect(course).toEqual(['working', 'idle', 'working'])
  post('TeammateIdle', { subagent: true, agentId: 'anna' })
  expect(afterTurn()).toBe('idle')
  // Other agents work beside them, and the team of the next program is another one.
  post('Stop', { teammates: 1, hasBackgroundWork: true })
  expect(harness.statusOf('p')).toBe('working')
  expect(afterTurn()).toBe('idle')
  post('Stop', { teammates: 1, pid: 7 })
  expect(harness.statusOf('p')).toBe('working')
})

test('what waits in Codex for the end of its turn goes along when its program ends, unless it was taken up', async () => {
  await start({ agent: 'codex' })
  type('думай 2; спроси ls\r')
  await isNow('working')
  const pasted = `Таблицу users\n${'не удаляй, '.repeat(30)}\nсделай миграцию`
  for (const keys of [`\x1b[200~${pasted}\x1b[201~`, '\r', 'думай 60', '\r', 'потом', '\r', 'нач']) {
    type(keys)
    await pause(200)
  }
  const left = async () => (await harness.leftTexts())[0]?.[1]
  await settled(async () => expect(await left()).toBe(`${pasted}\nдумай 60\nпотом\nнач`))
  await isNow('waiting')
  await settled(async () => expect(terminals.mirror.screen('p')).toContain('Would you like to run'))
  expect(await left()).toBe(`${pasted}\nдумай 60\nпотом\nнач`)
  // A key that follows the last one within a second belongs to the same line.
  await pause(1000)
  type('1')
  await settled(async () => expect(await left()).toBe('потом\nнач'))
  await restart({ agent: 'codex' })
  expect(await harness.leftTexts()).toEqual([])
})

test('what waits in Claude Code for the end of its turn goes along when its program ends', async () => {
  const transcriptPath = join(agents.home, 'session.jsonl')
  const queue = (operation: string, content: string) => ({ type: 'queue-operation', operation, content })
  const records = [
    { type: 'user', message: { content: 'Почини вход' } },
    queue('enqueue', 'Смотри:\n\n<pasted_content id="1">\n  a\n</pasted_content id="1">'),
    queue('enqueue', 'taken back'),
    queue('enqueue', '<task-notification>done</task-notification>'),
    queue('popAll', 'taken back'),
    queue('enqueue', 'Потом тесты'),
    queue('enqueue', '[Image #1] почему кнопка уехала?'),
  ]
  writeFileSync(transcriptPath, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  const paneId = 'p'
  harness.stages.attach.run({ options: { paneId, agent: 'claude' } } as Parameters<typeof harness.stages.attach.run>[0])
  harness.hooks.claude({ paneId, event: 'UserPromptSubmit', transcriptPath })
  for (const keys of ['\x1b[200~/p/1.png \x1b[201~', 'почему кнопка уехала?', '\r'])
    harness.prompts.noteTyped(paneId, keys)
  expect(await harness.leftTexts()).toEqual([['p', 'Смотри:\n\n  a\nПотом тесты\n/p/1.png почему кнопка уехала?']])
  harness.hooks.claude({ paneId, event: 'Stop', transcriptPath })
  expect(await harness.leftTexts()).toEqual([])
})

test('Codex tells of each turn that it begins for a goal', async () => {
  const began = vi.fn()
  harness.on('turnBegan', began)
  await start({ agent: 'codex' })
  type('/goal ответь 42\r')
  await settled(() => expect(began.mock.calls.length).toBeGreaterThan(1))
})

test('a prompt that the user has put aside in Claude Code goes along when its program ends, until he sends it', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  const shows = (text: RegExp) => settled(() => expect(terminals.mirror.screen('p')).toMatch(text))
  const press = async (keys: string, shown: RegExp) => {
    type(keys)
    await shows(shown)
  }
  const left = async () => [harness.prompts.promptAside('p'), await harness.leftTexts()]
  await press('почини вход', /^❯ почини вход/m)
  await press('\x13', /draft stashed/)
  expect(await left()).toEqual(['почини вход', [['p', 'почини вход']]])
  await press('спроси ls', /^❯ спроси ls/m)
  await press('\r', /Do you want to proceed/)
  await isNow('waiting')
  expect(await left()).toEqual(['почини вход', [['p', 'почини вход']]])
  await press('1', /^❯ почини вход/m)
  expect(await left()).toEqual(['', [['p', 'почини вход']]])
  await press('\r', /Готово: почини вход/)
  expect(await left()).toEqual(['', []])
})

test('a prompt that Claude Code has taken counts as sent though one that the user had put aside is back in its place', async () => {
  await syncClaudeHooks(true)
  await start({})
  type('почини вход')
  await settled(() => expect(terminals.mirror.screen('p')).toMatch(/^❯ почини вход/m))
  type('\x13')
  await settled(() => expect(terminals.mirror.screen('p')).toContain('draft stashed'))
  expect(await harness.prompts.submit('p', 'ответь 42')).toEqual({ ok: true })
  expect(harness.prompts.draftOf('p')).toBe('почини вход')
})

test('the last answer of a pane is that of its present program, and whole', async () => {
  const transcriptPath = join(agents.home, 'session.jsonl')
  const message = { role: 'assistant', content: [{ type: 'text', text: 'of Claude Code' }] }
  writeFileSync(transcriptPath, `${JSON.stringify({ type: 'assistant', message })}\n`)
  const become = (agent: string) =>
    harness.stages.attach.run({ options: { paneId: 'p', agent } } as Parameters<typeof harness.stages.attach.run>[0])
  become('claude')
  harness.hooks.claude({ paneId: 'p', event: 'UserPromptSubmit', transcriptPath })
  expect((await harness.lastExchange('p')).answer).toBe('of Claude Code')
  become('codex')
  expect((await harness.lastExchange('p')).answer).toBe('')
  let alive = true
  terminals.takeBackend({ has: () => alive, shutdown: () => (alive = false) } as never)
  const text = 'long '.repeat(1000).trim()
  harness.hooks.codex({ paneId: 'p', type: 'agent-turn-complete', threadId: SESSION, turnId: '1', text })
  expect((await harness.lastExchange('p')).answer).toBe(text)
})

test('what the user last asked a pane is known after a start of the application, before its program runs', async () => {
  const cwd = agents.project
  mkdirSync(claudeProjectDir(cwd), { recursive: true })
  const record = { type: 'user', message: { content: 'Выложи сайт' } }
  writeFileSync(join(claudeProjectDir(cwd), `${SESSION}.jsonl`), `${JSON.stringify(record)}\n`)
  expect(await harness.lastExchange('new', { agentSessionId: SESSION, cwd })).toEqual({
    ask: 'Выложи сайт',
    answer: '',
  })
})

test('what was begun in an input line before the application started goes along when its program ends', async () => {
  await start({ agent: 'codex' })
  expect(await harness.leftTexts()).toEqual([])
  // Nobody has noted these keys.
  terminals.sendText('p', 'почини вход', false)
  await settled(async () => expect(await harness.leftTexts()).toEqual([['p', 'почини вход']]))
})

test('what was written to a program that ends is also known when its last output is read later', async () => {
  await syncClaudeHooks(true)
  await start({ agentSessionId: SESSION })
  type('думай 60\r')
  await isNow('working')
  type('begun')
  await settled(() => expect(harness.prompts.begunText('p')).toBe('begun'))
  const transcriptPath = join(agents.home, 'queue.jsonl')
  writeFileSync(
    transcriptPath,
    `${JSON.stringify({ type: 'queue-operation', operation: 'enqueue', content: 'next' })}\n`,
  )
  harness.hooks.claude({ paneId: 'p', event: 'PreToolUse', transcriptPath })

  const reading = vi.spyOn(terminals.mirror, 'afterParsed').mockImplementation(() => {})
  const draft = harness.requests['pane:draft']('p')
  terminals.requests['pty:kill']({ paneId: 'p' })
  await settled(() => expect(terminals.has('p')).toBe(false))
  const [, read] = reading.mock.calls[0]!
  reading.mockRestore()
  read()
  expect(await draft).toMatchObject({ text: 'begun', queued: ['next'] })
})
