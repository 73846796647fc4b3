import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { type Harness, marksOf } from '#main/programs/harness'
import { createPaneHands, type PaneHands } from '#main/programs/pane-hands'
import { appendTermDebug } from '#main/programs/terminals'
import {
  createTestTerminals,
  TestPage,
  type TestTerminals,
  testSettings,
  until,
} from '#main/programs/terminals/testing'
import { platform } from '#shared/platform'
import type { AgentStatus } from '#shared/programs/harness'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { childFree, type PaneFacts, PaneSleeper } from './pane-sleeper.ts'
import { createSleep, type Sleep } from './subsystem.ts'

const PANE = `sleeper-${process.pid}`
const IDLE_MIN = 5
const folder = mkdtempSync(join(tmpdir(), 'sleep-'))
const history = join(folder, 'scrollback', `${PANE}.ans`)

let settings: ReturnType<typeof testSettings>
let page: TestPage
let terminals: TestTerminals
let paneHands: PaneHands
let sleeping: Sleep
let draft: string | undefined
let aside: string
/** what the user runs in the pane besides its agent */
let program: string | undefined
/** by the screen, whatever the hooks say */
let isAtWork: boolean
/** its turn has lost the connection */
let isBrokenOff: boolean
/** the agent, which leaves the pane to a shell */
let hasLeft: boolean
let answer: string
let given: (string | undefined)[]
const attentionPush = vi.fn()
let behind: string[]
let status: AgentStatus
let skippedMs = 0
let report: (event: { paneId: string; status: AgentStatus }) => void
let hook: (post: {
  paneId: string
  event: string
  transcriptPath: string
  goesOnLater?: boolean
  folder?: string
  sessionId?: string
}) => void

const createSleeper = (over = terminals) =>
  createSleep({
    settings,
    shell: { broadcast: (channel, payload) => page.page.send(channel, payload) },
    terminals: over,
    network: { on: () => () => {}, panesBehind: () => behind },
    harness: {
      on(event, listener) {
        if (event === 'claudeHook') hook = listener as unknown as typeof hook
        else if (event === 'status') report = listener as unknown as typeof report
        return () => {}
      },
      statusOf: () => status,
      showsWork: () => isAtWork,
      awaitsAnswer: () => false,
      sessionOf: () => undefined,
      willContinue: () => isBrokenOff,
      userProgram: async () => program,
      agentLeft: async () => hasLeft,
      lastExchange: async () => ({ ask: '', answer }),
      attention: { attentionPush },
      prompts: {
        hasDraft: () => draft !== undefined,
        draftOf: () => draft,
        promptAside: () => aside,
        asksHuman: () => false,
        promptReady: () => true,
      },
    },
    paneHands,
    limitFallback: { isWaiting: () => false },
    continuation: { isRunning: () => false, restart: async () => true },
  })
const asleepAfterRestart = () => createSleeper(createTestTerminals([])).requests['pane:isAsleep'](PANE)

async function submit(text: string) {
  await paneHands.ensure(PANE)
  return terminals.sendText(PANE, text, true)
}

/** The agent's own processes name the pane; `job` is what it runs besides. */
function start(job = '', agent = 'claude') {
  terminals.requests['pty:spawn']({
    paneId: PANE,
    workspaceId: 'w1',
    cwd: folder,
    agent,
    customCommand: `echo hello; ${job} read answer; echo "got $answer"; read end; : ${PANE}`,
    cols: 80,
    rows: 24,
  })
  if (agent === 'claude') hook({ paneId: PANE, event: 'SessionStart', transcriptPath: '' })
}

/** What an agent runs before anybody writes to it are its tool servers. */
const write = () => terminals.requests['pty:input']({ paneId: PANE, data: 'x', binary: false })

beforeAll(() => {
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + skippedMs)
  vi.stubEnv('HOME', folder)
  vi.stubEnv('YELTO_DATA_DIR', folder)
  mkdirSync(join(folder, '.yeltocode'))
})
beforeEach(() => {
  page = new TestPage()
  draft = undefined
  aside = ''
  program = ''
  isAtWork = false
  isBrokenOff = false
  hasLeft = false
  answer = ''
  given = []
  behind = []
  status = 'idle'
  settings = testSettings({ agentStatusHooks: true, paneSleepMin: IDLE_MIN, paneSleepVisible: true })
  terminals = createTestTerminals([page])
  paneHands = createPaneHands({
    runsIn: async () => '',
    shell: {
      inPage: fakePage({
        ensurePane({ draft: begun }) {
          given.push(begun)
          start()
          return { ok: true, spawned: true }
        },
      }),
    },
    terminals,
    harness: {
      statusOf: () => status,
      awaitsAnswer: () => false,
      queuedIn: async () => [],
      prompts: {
        submit: async (paneId: string, text: string) => ({ ok: terminals.sendText(paneId, text, true) }),
        begunText: () => draft ?? '',
      } as unknown as Harness['prompts'],
    },
  })
  sleeping = createSleeper()
})
afterEach(async () => {
  await terminals.shutdown()
  rmSync(join(folder, 'asleep-panes.json'), { force: true })
})
afterAll(async () => {
  await appendTermDebug({}) // behind every line that is still on its way into the folder
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const shows = (text: string) => until(() => terminals.mirror.screen(PANE).includes(text))
const alive = () => terminals.has(PANE)

/** However slow the machine is, an agent is idle for so long only after this. */
const passIdleTime = () => {
  skippedMs += IDLE_MIN * 60_000
}

/** The first pass sees the pane, the second finds it idle for long enough. */
async function idle() {
  await sleeping.tick()
  passIdleTime()
  return sleeping.tick()
}

test('an idle pane falls asleep with its history saved, sleeps through a restart, and wakes for a prompt', async () => {
  start()
  await shows('hello')
  terminals.requests['pty:watch'](PANE, page.page)
  terminals.requests['pane:shown']([PANE], page.page)
  expect(await idle()).toEqual([PANE])
  expect(page.payloads('pane:sleep')).toEqual([PANE])
  await until(() => !alive())
  // Again, for a view that was opened while the program was ending.
  expect(page.payloads('pane:sleep')).toEqual([PANE, PANE])
  expect(page.payloads('pty:exit')).toEqual([])
  expect(readFileSync(history, 'utf8')).toContain('hello')
  expect(sleeping.requests['pane:isAsleep'](PANE)).toBe(true)

  expect(asleepAfterRestart()).toBe(true)
  expect(await submit('prompt')).toBe(true)
  await shows('got prompt')
  expect(asleepAfterRestart()).toBe(false)
})

test('the picture of a full-screen program stays when it falls asleep, also for the next window', async () => {
  start(`printf '\\033[?1049h\\033[Hconversation'; trap "printf '\\033[?1049lbye'; exit" HUP TERM;`)
  await shows('conversation')
  terminals.requests['pty:watch'](PANE, page.page)
  terminals.requests['pane:shown']([PANE], page.page)
  expect(await idle()).toEqual([PANE])
  await until(() => !alive())
  expect(terminals.mirror.screen(PANE)).toMatch(/^conversation\s*$/)
  expect(await terminals.requests['scrollback:load'](PANE)).toMatch(/hello.*conversation/s)
})

test.each([
  { shown: 'the end', history: ['start', 'end', 'end'] },
  { shown: '● the start\\r\\n  the end', history: ['start', 'end'] },
])('an answer can be read while its agent sleeps, which showed: $shown', async ({ shown, history }) => {
  answer = '**the start**\n\nthe end'
  start(`printf '\\033[?1049h\\033[H${shown}';`)
  await shows('the end')
  expect(await idle()).toEqual([PANE])
  await until(() => !alive())
  const saved = await terminals.requests['scrollback:load'](PANE)
  expect(saved.match(/(?<=the )(?:start|end)/g)).toEqual(history)
})

test('an agent whose answer the user scrolls stays awake', async () => {
  start()
  await shows('hello')
  await sleeping.tick()
  passIdleTime()
  const turnWheel = (data: string) => terminals.requests['pty:input']({ paneId: PANE, data, binary: false })
  turnWheel('\x1b[<64;5;5M')
  expect(await sleeping.tick()).toEqual([])
  turnWheel('\x1b[<35;5;5M') // only moves the mouse
  passIdleTime()
  expect(await sleeping.tick()).toEqual([PANE])
})

test.each([
  { name: 'connected by hand', footer: 'for shortcuts     /rc active' },
  { name: 'connected always', file: '.claude/settings.json', choice: true },
  { name: 'connected always, by an earlier version', file: '.claude.json', choice: true },
  { name: 'not connected any more', file: '.claude.json', choice: false, sleeps: true },
])('an agent that hears the phone stays awake: $name', async ({ footer = 'hello', file, choice, sleeps = false }) => {
  if (file) {
    mkdirSync(join(folder, '.claude'), { recursive: true })
    writeFileSync(join(folder, file), JSON.stringify({ remoteControlAtStartup: choice }))
    onTestFinished(() => rmSync(join(folder, file)))
  }
  start(`echo '${footer}';`)
  await shows(footer)
  expect(await idle()).toEqual(sleeps ? [PANE] : [])
})

test('an agent with a job in the background stays awake', async () => {
  start(`sh -c 'echo job; sleep 100' &`)
  await shows('job')
  write()
  expect(await idle()).toEqual([])
  expect(alive()).toBe(true)
})

test('an agent stays awake with a job that has got the number of a process from before its first prompt', async () => {
  start(`sh -c 'echo job; sleep 100' &`)
  await shows('job')
  const table = (await platform.processTable()) ?? []
  const earlier = table.map((row) => ({ ...row, ppid: 1 }))
  const look = vi.spyOn(platform, 'processTable').mockResolvedValueOnce(earlier)
  onTestFinished(() => look.mockRestore())
  report({ paneId: PANE, status: 'working' })
  expect(await idle()).toEqual([])
  expect(alive()).toBe(true)
})

test('the tool servers of an agent that nobody has used let it sleep', async () => {
  start(`sh -c 'echo server; sleep 100' &`)
  await shows('server')
  expect(await idle()).toEqual([PANE])
})

describe.runIf(process.platform === 'linux')('what an agent has sent away', () => {
  const startAway = async (job: string) => {
    start(`(${marksOf(PANE).join(' ')} setsid bash -c 'echo job; ${job}' &);`)
    await shows('job')
  }

  test('a job keeps it awake, and is told', async () => {
    await startAway('sleep 100; true')
    write()
    expect([await idle(), alive()]).toEqual([[], true])
    const told = async () => expect(await sleeping.requests['pty:job'](PANE)).toBe('sleep')
    await vi.waitFor(told, { timeout: 10_000 })
    expect(await sleeping.running(() => true)).toEqual([[PANE, 'sleep']])
    expect(await sleeping.running((paneId) => paneId !== PANE)).toEqual([])
  })

  test('a command of its turn is not told beside that, unlike what an earlier turn has left or what computes', async () => {
    await startAway('sleep 100; true')
    write()
    status = 'working'
    const told = () => sleeping.requests['pty:job'](PANE)
    expect(await told()).toBe('')
    hook({ paneId: PANE, event: 'Stop', transcriptPath: '', goesOnLater: true })
    await vi.waitFor(async () => expect(await told()).toBe('sleep'), { timeout: 10_000 })

    const system = platform as Required<typeof platform>
    const training = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
    const looks = [
      vi.spyOn(system, 'computingIn').mockResolvedValue([{ ...training, computedMs: 1 }]),
      vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true),
    ]
    onTestFinished(() => {
      for (const look of looks) look.mockRestore()
    })
    expect(await told()).toBe('python3')
  })

  test("the user's own job from before he has started an agent in his terminal is told, also during a turn", async () => {
    start(`set -m; env ${marksOf(PANE).join(' ')} bash -c 'set -m; sleep 100 & echo job; read answer';`)
    await shows('job')
    const look = vi.spyOn(platform, 'processTable')
    onTestFinished(() => look.mockRestore())
    report({ paneId: PANE, status: 'working' })
    await look.mock.results[0]?.value
    for (status of ['idle', 'working'] as const) expect(await sleeping.requests['pty:job'](PANE)).toBe('sleep')
  })

  test('its own server is no job', async () => {
    await startAway('exec -a "opencode serve --stdio" sleep 100')
    expect(await sleeping.requests['pty:job'](PANE)).toBe('')
    expect(await idle()).toEqual([PANE])
  })
})

test('what Claude Code has left going after its turn is told until it ends, or Claude Code leaves', async () => {
  start()
  await shows('hello')
  const stop = (goesOnLater: boolean) => hook({ paneId: PANE, event: 'Stop', transcriptPath: '', goesOnLater })
  const told = () => sleeping.running(() => true)
  stop(true)
  expect(await sleeping.requests['pty:job'](PANE)).toBe('работа в фоне')
  expect(await told()).toEqual([[PANE, 'работа в фоне']])
  hasLeft = true
  expect(await told()).toEqual([])
  hasLeft = false
  stop(false)
  expect(await told()).toEqual([])
})

test.each([
  ['its turn', 'Stop'],
  ['a restart', 'SessionStart'],
])('a daily job that Claude Code has saved is told and keeps it awake after %s', async (_, event) => {
  const file = join(folder, '.claude/scheduled_tasks.json')
  mkdirSync(join(folder, '.claude'), { recursive: true })
  writeFileSync(file, JSON.stringify({ tasks: [{ cron: '0 9 * * *', createdBySessionId: 's1' }] }))
  onTestFinished(() => rmSync(file))
  start()
  await shows('hello')
  hook({ paneId: PANE, event, transcriptPath: '', folder, sessionId: 's1' })
  await vi.waitFor(async () => expect(await sleeping.requests['pty:job'](PANE)).toBe('работа в фоне'))
  expect(await idle()).toEqual([])
})

test.each<[string | undefined, unknown[]]>([
  ['vim', [[PANE, 'vim']]],
  [undefined, [[PANE, undefined]]],
  ['tmux: client', []],
  ['less', []],
])('of %s in a terminal the user hears before he ends it when work would end with it', async (name, told) => {
  start()
  await shows('hello')
  program = name
  expect(await sleeping.running(() => true)).toEqual(told)
})

test.each([
  ['a prompt that was not sent', () => (draft = 'half')],
  ['a prompt that the user has put aside', () => (aside = 'half')],
  ['an editor that the user has opened in its shell', () => (program = 'vim')],
  ['a turn of which no hook tells', () => (isAtWork = true)],
  [
    'a conversation that Claude Code does not save',
    () => hook({ paneId: PANE, event: 'Stop', transcriptPath: join(folder, 'none.jsonl') }),
  ],
  ['a loop of Claude Code', () => hook({ paneId: PANE, event: 'Stop', transcriptPath: '', goesOnLater: true })],
])('%s keeps an idle agent awake', async (_what, hold) => {
  start()
  await shows('hello')
  hold()
  expect(await idle()).toEqual([])
  expect(alive()).toBe(true)
})

test('what is submitted while the pane is falling asleep keeps it awake', async () => {
  start()
  await shows('hello')
  await sleeping.tick()
  passIdleTime()
  const savePanes = terminals.files.savePanes.bind(terminals.files)
  vi.spyOn(terminals.files, 'savePanes').mockImplementation(async (paneIds) => {
    await savePanes(paneIds)
    expect(await submit('prompt')).toBe(true)
  })
  expect(await sleeping.tick()).toEqual([])
  await shows('got prompt')
  expect(asleepAfterRestart()).toBe(false)
})

test('a window that does not let go of a hidden pane keeps it awake', async () => {
  settings.adoptLoaded({ ...settings.current(), paneSleepVisible: false })
  start()
  await shows('hello')
  terminals.requests['pty:watch'](PANE, page.page)
  expect(await idle()).toEqual([])
  expect(alive()).toBe(true)
  const log = join(folder, '.yeltocode', 'term-debug.log')
  await until(() => existsSync(log) && readFileSync(log, 'utf8').includes('окно не отпустило панель'))
})

test('a hidden pane that the user brings into view while it falls asleep sleeps there', async () => {
  start()
  await shows('hello')
  terminals.requests['pty:watch'](PANE, page.page)
  page.onEvent = (channel) => {
    if (channel === 'pane:sleep') terminals.requests['pane:shown']([PANE], page.page)
  }
  expect(await idle()).toEqual([PANE])
  await until(() => !alive())
  expect(page.payloads('pty:exit')).toEqual([])
})

test('an agent whose account was changed rests only until its next request, which goes to a new program', async () => {
  settings.adoptLoaded({ ...settings.current(), paneSleepMin: 0 })
  start()
  await shows('hello')
  expect(await idle()).toEqual([])
  behind = [PANE]
  expect(await sleeping.tick()).toEqual([PANE])
  await until(() => !alive())
  behind = []
  expect(await submit('prompt')).toBe(true)
  await shows('got prompt')
})

test('a prompt that follows the change of an account at once goes to a new program, also after a limit', async () => {
  start()
  await shows('hello')
  terminals.on('spawned', () => (behind = []))
  status = 'waiting'
  behind = [PANE]
  const ended = vi.fn()
  terminals.on('suspended', ended)
  expect(await paneHands.submit(PANE, 'prompt')).toEqual({ ok: true })
  expect(ended).toHaveBeenCalledOnce()
  await shows('got prompt')
})

test('after the change of an account a line that was begun waits in a new program', async () => {
  start()
  await shows('hello')
  terminals.on('spawned', () => (behind = []))
  behind = [PANE]
  draft = 'half a line'
  expect(await sleeping.tick()).toEqual([PANE])
  await until(() => given.length > 0 && alive())
  expect(given).toEqual(['half a line'])
  expect(sleeping.requests['pane:isAsleep'](PANE)).toBe(false)
})

test('the window that shows a line that was begun restarts the program itself', async () => {
  start()
  await shows('hello')
  terminals.requests['pty:watch'](PANE, page.page)
  behind = [PANE]
  draft = 'half a line'
  expect(await sleeping.tick()).toEqual([PANE])
  expect([page.payloads('pane:restart'), page.payloads('pane:sleep')]).toEqual([[PANE], []])
})

test('where the program runs a job besides, the change of an account offers its restart, and again after a turn', async () => {
  start(`sh -c 'echo job; sleep 100' &`)
  await shows('job')
  write()
  attentionPush.mockClear()
  behind = [PANE]
  for (let turn = 0; turn < 2; turn++) report({ paneId: PANE, status })
  await until(() => attentionPush.mock.calls.length > 0)
  await sleeping.tick()
  expect(attentionPush.mock.calls).toEqual([[expect.objectContaining({ refId: PANE })]])
  report({ paneId: PANE, status })
  await until(() => attentionPush.mock.calls.length === 2)
  expect(alive()).toBe(true)
})

test('what another Codex of the user’s runs keeps none on the way out of before', async () => {
  const other = spawn('bash', ['-c', `exec -a codex bash -c 'sleep 100 & echo job; wait'`], { detached: true })
  onTestFinished(() => void process.kill(-other.pid!))
  await once(other.stdout, 'data')
  start('', 'codex')
  await shows('hello')
  behind = [PANE]
  expect(await sleeping.tick()).toEqual([PANE])
})

test.each([
  { name: 'after the change of a proxy', anew: true },
  { name: 'after no change', changed: [], anew: false },
  { name: 'beside a job', job: `sh -c 'echo job; sleep 100' &`, anew: false },
  { name: 'with a line that nobody can read', begun: '', anew: false },
  { name: 'where the user goes on himself', brokenOff: false, anew: false },
])('whether a turn that lost its connection goes on in a new program: $name', async (now) => {
  start(now.job)
  await shows(now.job ? 'job' : 'hello')
  write()
  status = 'working'
  draft = now.begun
  isBrokenOff = now.brokenOff ?? true
  behind = now.changed ?? [PANE]
  expect(await sleeping.goOnAnew(PANE)).toBe(now.anew)
})

test('a prompt that begins right after the turn in which an account was changed is carried out', async () => {
  start()
  await shows('hello')
  const ended = vi.fn()
  terminals.on('suspended', ended)
  behind = [PANE]
  report({ paneId: PANE, status: 'idle' })
  expect(await sleeping.tick()).toEqual([])
  status = 'working'
  report({ paneId: PANE, status })
  expect(await paneHands.submit(PANE, 'prompt')).toEqual({ ok: true })
  await shows('got prompt')
  expect(ended).not.toHaveBeenCalled()
  status = 'idle'
  report({ paneId: PANE, status })
  await until(() => !alive())
})

const resting: PaneFacts = {
  paneId: 'p',
  agent: 'claude',
  status: 'idle',
  shown: false,
  busy: false,
  brokenOff: false,
  hooked: true,
  behind: false,
  stillMs: Number.POSITIVE_INFINITY,
  resumable: true,
}

test.each([
  { name: 'idle', facts: {}, due: true },
  { name: 'new, with hooks', facts: { status: undefined }, due: true },
  { name: 'new, without hooks', facts: { status: undefined, hooked: false }, due: false },
  { name: 'idle by its screen, without hooks', facts: { hooked: false }, due: false },
  { name: 'at work', facts: { status: 'working' as const }, due: false },
  { name: 'waiting for something of its own', facts: { busy: true }, due: false },
  { name: 'Codex', facts: { agent: 'codex' }, due: false },
  { name: 'shown', facts: { shown: true }, due: true },
  { name: 'shown, where shown panes stay awake', facts: { shown: true }, sleepsShown: false, due: false },
  { name: 'idle where no pane sleeps', facts: {}, idleMs: 0, due: false },
  { name: 'just typed into', facts: {}, typed: true, due: false },
])('whether a pane is due: $name', ({ facts, sleepsShown = true, idleMs = 1000, typed = false, due }) => {
  let now = 0
  const sleeper = new PaneSleeper({
    now: () => now,
    idleMs: () => idleMs,
    sleepsShown: () => sleepsShown,
    panes: () => [{ ...resting, ...facts }],
    processTable: async () => [],
    startedElsewhere: async () => new Set(),
    holdsUnsaved: () => false,
    hearsPhone: async () => false,
    sleep: async () => {},
    log() {},
  })
  expect(sleeper.due()).toEqual([])
  now = 1000
  if (typed) sleeper.touch('p')
  expect(sleeper.due()).toEqual(due ? ['p'] : [])
})

test.each([
  { name: 'at rest', due: true },
  { name: 'just come to rest', facts: { stillMs: 500 }, due: false },
  { name: 'with a turn that will be tried again', facts: { brokenOff: true }, due: false },
  { name: 'just typed into', typed: true, due: false },
  { name: 'Codex', facts: { agent: 'codex' }, due: true },
  { name: 'Codex, its session unknown', facts: { agent: 'codex', resumable: false }, due: false },
  { name: 'OpenCode', facts: { agent: 'opencode' }, due: true },
  { name: 'any other program', facts: { agent: 'custom' }, due: false },
])('whether a pane with the account of before is due: $name', ({ facts = {}, typed = false, due }) => {
  const sleeper = new PaneSleeper({
    now: () => 5000,
    idleMs: () => 0,
    sleepsShown: () => true,
    panes: () => [{ ...resting, behind: true, ...facts }],
    processTable: async () => [],
    startedElsewhere: async () => new Set(),
    holdsUnsaved: () => false,
    hearsPhone: async () => false,
    sleep: async () => {},
    log() {},
  })
  if (typed) sleeper.touch('p')
  expect(sleeper.due()).toEqual(due ? ['p'] : [])
})

test.each([
  { name: 'no process of the pane', rows: ['claude'], free: false },
  { name: 'its browser bridge', rows: ['claude --mcp P1.json', 'node bridge P1'], free: true },
  {
    name: 'a console host',
    rows: ['claude --mcp p1.json', String.raw`\??\C:\Windows\System32\conhost.exe 0x4`],
    free: true,
  },
  { name: 'nothing, known by its session', rows: ['claude --resume S1'], free: true },
  { name: 'a server', rows: ['claude --mcp p1.json', 'node server.js'], free: false },
  { name: 'a connection to the phone', rows: ['claude --remote-control --mcp p1.json'], free: false },
  { name: 'a messenger', rows: ['claude --channels plugin:chat --mcp p1.json'], free: false },
  { name: 'a tool server of the user', rows: ['claude --mcp p1.json', 'npm exec files'], before: 3, free: true },
  { name: 'nothing, for a new Codex', agent: 'codex', rows: ['node /usr/bin/codex -c x', '/opt/codex'], free: true },
  { name: 'nothing, for a new OpenCode', agent: 'opencode', rows: ['/bin/opencode', 'opencode serve'], free: true },
  { name: 'a server of a new Codex', agent: 'codex', rows: ['/usr/bin/codex', 'node /codex/server.js'], free: false },
])('what else the agent runs: $name', ({ rows, before, free, agent }) => {
  const table = rows.map((cmd, index) => ({ pid: index + 2, ppid: index + 1, cmd }))
  expect(childFree(table, { paneId: 'p1', agent, sessionId: 's1', before: (pid) => before === pid })).toBe(free)
})
