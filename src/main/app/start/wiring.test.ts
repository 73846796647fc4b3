// What the subsystems hear of each other. The types do not notice a listener that is left out; these tests do.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type AppPage, createMemoryDesktop, type MemoryDesktop, type MemoryWindow, type PageMessages } from '#desktop'
import { claudeHome, configuration, yeltoPath } from '#main/base/platform'
import type { Conversations } from '#main/programs/conversations'
import type { Handoffs } from '#main/programs/handoffs'
import type { Harness } from '#main/programs/harness'
import type { Sleep } from '#main/programs/sleep'
import { seemingTerminals } from '#main/programs/terminals/testing'
import { platform, type RunningProcess } from '#shared/platform'
import type { AppSettings } from '#shared/programs/settings'
import type { PtyExitEvent, SpawnOptions } from '#shared/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { runStart } from './start.ts'
import { startPlan } from './start-plan.ts'
import { createSubsystems, type Subsystems } from './subsystems.ts'
import { quitAll } from './testing.ts'

const PANE = 'p1'
const SESSION = '11111111-2222-4333-8444-555555555555'
const CONVERSATION = 'c_00000001'
const PAGE = {} as AppPage
const MINUTE = 60_000
const RULE = '─'.repeat(40)
const CLAUDE_WORKS = ['✽ Sprouting…', RULE, '❯ ', RULE, ''].join('\r\n')

let folder: string
let app: Subsystems
/** The present one, and those that it took the place of. */
const started: Subsystems[] = []
let harness: Harness
let sleep: Sleep
let conversations: Conversations | undefined
let table: PageMessages
let desktop: MemoryDesktop
const quit = vi.fn()
/** the panes that have a process */
const running = new Set<string>()

async function start() {
  await conversations?.flushLinks()
  app = createSubsystems({ dist: folder, userData: folder }, { quitting: () => false, quit, leave() {} })
  started.push(app)
  harness = app.all.find((subsystem): subsystem is Harness => 'hooks' in subsystem)!
  sleep = app.all.find((subsystem): subsystem is Sleep => 'tick' in subsystem)!
  conversations = app.all.find((subsystem): subsystem is Conversations => 'flushLinks' in subsystem)
  await app.shell.openDesktop(async ({ messages }) => {
    table = messages
    desktop = createMemoryDesktop()
    return desktop
  })
  app.terminals.takeBackend(seemingTerminals(running))
}

/** A pane starts only a program that is there, also where its process only seems to run. */
function installPrograms() {
  const programs = join(folder, 'bin')
  mkdirSync(programs)
  for (const name of ['claude', 'codex', 'aider']) writeFileSync(join(programs, name), '', { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`)
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'wiring-'))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('YELTO_DATA_DIR', folder)
  vi.stubEnv('CLAUDE_CONFIG_DIR', '')
  installPrograms()
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  await start()
})
afterEach(async () => {
  vi.useRealTimers()
  exit()
  await Promise.all(started.splice(0).map(quitAll))
  vi.restoreAllMocks()
  quit.mockClear()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  removeFolder(folder)
})

const ask = (channel: string, ...args: unknown[]) => table.request(PAGE, channel, args)
const type = (data: string) => ask('pty:input', { paneId: PANE, data })
const eventually = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })
const hook = (event: string) => harness.hooks.claude({ paneId: PANE, event })
const parsed = () => new Promise<void>((resolve) => app.terminals.mirror.afterParsed(PANE, resolve))

async function spawn(options: Partial<SpawnOptions> = { agent: 'claude', agentSessionId: SESSION }) {
  const spawned = new Promise((resolve) => app.terminals.on('spawned', resolve))
  await ask('pty:spawn', { paneId: PANE, cwd: folder, conversationId: CONVERSATION, ...options })
  await spawned
  await nextTurn()
}

function print(data: string) {
  app.terminals.output.emitPty('pty:data', { paneId: PANE, data })
  return parsed()
}

function exit(how?: Partial<PtyExitEvent>) {
  running.delete(PANE)
  app.terminals.output.emitPty('pty:exit', { paneId: PANE, exitCode: 0, ...how })
}

function adopt(buffer: string) {
  running.add(PANE)
  app.terminals.adopt(PANE, { buffer, sizes: [] }, '')
  return parsed()
}

test('the hooks of Claude Code fit the version that only the user’s shell finds', async () => {
  mkdirSync(join(folder, 'tools'))
  writeFileSync(join(folder, 'tools/claude'), '#!/bin/sh\necho "2.0.44 (Claude Code)"\n', { mode: 0o755 })
  // Many a shell takes its time.
  writeFileSync(join(folder, '.bash_profile'), 'sleep 1; export PATH="$HOME/tools:$PATH"\n')
  vi.stubEnv('SHELL', '/bin/bash')
  vi.stubEnv('PATH', '/usr/bin:/bin')
  const steps = ['login-shell', 'environment', 'keychain', 'settings', 'hooks']
  const plan = startPlan(app, { dist: folder, userData: folder }, async () => createMemoryDesktop())
  await runStart(
    plan.filter(({ name }) => steps.includes(name)),
    (_, error) => expect.fail(String(error)),
  )
  const { hooks } = JSON.parse(readFileSync(join(claudeHome(), 'settings.json'), 'utf8'))
  expect(['Stop' in hooks, 'PermissionRequest' in hooks]).toEqual([true, false])
})

test.each([
  { name: 'was lost with the daemon', interrupted: true as const, goesOn: true },
  { name: 'ended', interrupted: undefined, goesOn: false },
])('the turn of a program that $name goes on in the next one: $goesOn', async ({ interrupted, goesOn }) => {
  await spawn()
  hook('UserPromptSubmit')
  exit({ interrupted })
  await spawn()
  expect(app.continuation.isRunning(PANE)).toBe(goesOn)
  await type('\x1b[A')
  expect(app.continuation.isRunning(PANE)).toBe(goesOn)
  await type('x')
  expect(app.continuation.isRunning(PANE)).toBe(false)
})

test('an agent that the user stops while an update is prepared does not go on after it', async () => {
  const goesOn = () => existsSync(yeltoPath('resume-turns.json'))
  await spawn()
  hook('UserPromptSubmit')
  await print(CLAUDE_WORKS)
  expect([app.continuation.freeze(), goesOn()]).toEqual([1, true])
  await type('\x1b')
  await print(
    ['\x1b[2J\x1b[H❯ почини', '  ⎿  Interrupted · What should Claude do instead?', RULE, '❯ ', RULE].join('\r\n'),
  )
  await eventually(() => expect(goesOn()).toBe(false))
})

test('a lost turn does not go on in another conversation that the pane has got since', async () => {
  await spawn()
  hook('UserPromptSubmit')
  exit({ interrupted: true })
  await ask('pane:fresh', PANE, false)
  await spawn({ agent: 'claude', agentSessionId: SESSION.replace('1', '2'), conversationId: 'c_00000002' })
  expect(app.continuation.isRunning(PANE)).toBe(false)
})

test('a lost turn does not go on behind what the user has sent while its program started', async () => {
  vi.spyOn(harness.prompts, 'submit').mockResolvedValue({ ok: true })
  await spawn()
  hook('UserPromptSubmit')
  exit({ interrupted: true })
  await spawn()
  expect(app.continuation.isRunning(PANE)).toBe(true)
  expect(await ask('pane:submit', PANE, 'стой, сначала почини вход')).toEqual({ ok: true })
  expect(app.continuation.isRunning(PANE)).toBe(false)
})

test('a pane that the user goes on in himself is not told to go on at a later start, however late he did', async () => {
  const { seeds } = app.all.find((subsystem): subsystem is Handoffs => 'seeds' in subsystem)!
  /** By the note that the pane then gets. */
  async function waitsForStart() {
    await print('\x1b[2J\x1b[H')
    seeds.noteNotRestarted(PANE)
    await parsed()
    return app.terminals.mirror.screen(PANE)?.includes('не перезапускалась')
  }
  await spawn()
  seeds.stashSeed(PANE, { agent: 'claude', agentSessionId: SESSION, seedPrompt: 'Продолжай', seedReadyRequired: true })
  vi.advanceTimersByTime(11 * MINUTE)
  expect(await waitsForStart()).toBe(true)
  hook('UserPromptSubmit')
  expect(await waitsForStart()).toBe(false)
})

test('who chooses in Claude Code to wait for the end of its limit keeps the offer of the application', async () => {
  const limited = ["⎿  You've hit your session limit", '']
  const menu = ['What do you want to do?', '', '❯ 1. Stop and wait for limit to reset', '  2. Upgrade your plan', '']
  const offers = async () => ((await ask('limits:fallbackList')) as unknown[]).length
  vi.spyOn(console, 'warn').mockImplementation(() => {}) // the programs that are to tell their limits are empty files
  await spawn()
  await print([...limited, ...menu, 'Enter to confirm · Esc to cancel'].join('\r\n'))
  await vi.waitUntil(async () => (await offers()) === 1, { timeout: 10_000 })
  await type('\r')
  expect(await offers()).toBe(1)
  await print(`\x1b[2J\x1b[H${[...limited, RULE, '❯ ', RULE].join('\r\n')}`)
  await vi.waitUntil(() => !harness.prompts.asksHuman(PANE), { timeout: 10_000 })
  await type('\r')
  expect(await offers()).toBe(0)
})

test('a turn is offered after a crash, unless its program has survived', async () => {
  await spawn()
  hook('UserPromptSubmit')
  await start()
  app.continuation.loadInterruptedTurns()
  expect(await ask('turns:offer')).toHaveLength(1)
  await adopt('')
  expect(await ask('turns:offer')).toEqual([])
})

test.each(['before', 'after'])(
  'a working agent that is adopted %s the workspaces are read counts as working',
  async (order) => {
    const workspaces = [{ id: 'w1', root: folder, panes: [{ id: PANE, agent: 'claude' }] }]
    writeFileSync(app.stored.state.statePath(), JSON.stringify({ workspaces }))
    vi.useRealTimers()
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
    if (order === 'after') await app.stored.loadWorkspaces()
    await adopt(CLAUDE_WORKS)
    await vi.advanceTimersByTimeAsync(5000)
    if (order === 'before') await app.stored.loadWorkspaces()
    await vi.advanceTimersByTimeAsync(3000)
    expect(harness.statusOf(PANE)).toBe('working')
  },
)

test('a pane that sleeps keeps its status and its session, one that ends does not', async () => {
  const forget = vi.spyOn(harness.prompts, 'forgetPane')
  await spawn()
  hook('Stop')
  app.terminals.suspend(PANE, false)
  exit()
  expect([harness.statusOf(PANE), harness.sessionOf(PANE)]).toEqual(['idle', SESSION])
  // The next program of the pane is not ready for a prompt just because this one was.
  expect(forget).toHaveBeenCalledTimes(1)
  await spawn()
  exit()
  expect([harness.statusOf(PANE), harness.sessionOf(PANE)]).toEqual([undefined, undefined])
  expect(forget).toHaveBeenCalledTimes(2)
})

test.each([
  ['aider', ['другое окно: python3']],
  // It begins anew with the next start.
  ['npm run dev', []],
])('who quits is asked about what the agent of a pane has left running: %s', async (customCommand, told) => {
  vi.spyOn(platform, 'backgroundJobs').mockResolvedValue([{ pid: 7, name: 'python3' } as RunningProcess])
  app.shell.openWindows(undefined)
  await spawn({ agent: 'custom', customCommand })
  await print('> ')
  desktop.dialogs.answer.button = () => 0
  const [main] = desktop.windows.list() as MemoryWindow[]
  main?.page.emit('closeRefused')
  await eventually(() => expect(quit).toHaveBeenCalled())
  expect(desktop.dialogs.boxes.map(({ detail }) => detail?.split('\n')[0])).toEqual(told)
})

test('a pane holds its conversation in the stored links until its program ends', async () => {
  const holderAtQuit = async () => {
    await app.all
      .flatMap(({ quit }) => quit?.saves ?? [])
      .find(({ name }) => name === 'links')
      ?.run()
    return JSON.parse(readFileSync(yeltoPath('sessions', 'links.json'), 'utf8')).conversations[CONVERSATION].paneId
  }
  await spawn()
  expect(await holderAtQuit()).toBe(PANE)
  exit()
  expect(await holderAtQuit()).toBeUndefined()
})

/** Lets so many minutes pass, and answers whether the pane falls asleep then. It takes five by default. */
async function fallsAsleepAfter(minutes: number) {
  vi.spyOn(platform, 'processTable').mockResolvedValue([{ pid: 2, ppid: 1, cmd: `claude ${PANE}` }])
  await sleep.tick()
  vi.advanceTimersByTime(minutes * MINUTE)
  return (await sleep.tick()).includes(PANE)
}

test('typing keeps an idle agent awake', async () => {
  await spawn()
  hook('Stop')
  expect(await fallsAsleepAfter(4)).toBe(false)
  // What is begun and stays there keeps it awake for good.
  await type('x')
  await type('\x7f')
  expect(await fallsAsleepAfter(4)).toBe(false)
  expect(await fallsAsleepAfter(2)).toBe(true)
})

test.each(['slept', 'ended'])(
  'after a program that %s, the next one sleeps only when its own hooks report',
  async (how) => {
    await spawn()
    hook('SessionStart')
    if (how === 'slept') expect(await fallsAsleepAfter(6)).toBe(true)
    exit()
    await spawn()
    expect(await fallsAsleepAfter(6)).toBe(false)
    hook('SessionStart')
    expect(await fallsAsleepAfter(6)).toBe(true)
  },
)

test('a turn that lost the network is left to the human once he types', async () => {
  await spawn()
  harness.hooks.claude({ paneId: PANE, event: 'StopFailure', error: 'server_error' })
  expect(harness.willContinue(PANE)).toBe(true)
  await type('x')
  expect(harness.willContinue(PANE)).toBe(false)
})

test('a periodic save waits for a pause in the typing', async () => {
  const serialize = vi.spyOn(app.terminals.mirror, 'serializeIfChanged')
  await spawn({ agent: 'shell' })
  await print('$ ')
  await type('x')
  const saved = app.terminals.files.savePeriodic()
  await nextTurn()
  expect(serialize).not.toHaveBeenCalled()
  vi.advanceTimersByTime(MINUTE)
  await saved
  expect(serialize).toHaveBeenCalledOnce()
})

test('a pane that slept through a restart is awake once a page starts it', async () => {
  writeFileSync(yeltoPath('asleep-panes.json'), JSON.stringify([PANE]))
  await start()
  expect(await ask('pane:isAsleep', PANE)).toBe(true)
  await spawn()
  expect(JSON.parse(readFileSync(yeltoPath('asleep-panes.json'), 'utf8'))).toEqual([])
})

test.each([
  { by: 'the human', enter: () => type('\r') },
  { by: 'the application', enter: () => app.terminals.sendText(PANE, 'почини', true) },
])('an Enter of $by starts the turn of a program that reports none', async ({ enter }) => {
  await spawn({ agent: 'custom', customCommand: 'aider' })
  await enter()
  await print('Thinking\r\n')
  await eventually(() => expect(harness.statusOf(PANE)).toBe('working'))
})

const hooksOfClaude = () => readFile(join(claudeHome(), 'settings.json'), 'utf8').catch(() => '')

test('saved settings reach what runs already', async () => {
  const depth = vi.spyOn(app.terminals.mirror, 'setScrollback')
  const rescale = vi.spyOn(app.shell.ui().scale, 'refreshWindowScales')
  const { scaleOnShrink } = (await ask('settings:load')) as AppSettings
  await ask('settings:save', { scrollback: 7000, scaleOnShrink: !scaleOnShrink, agentStatusHooks: false })
  expect(depth).toHaveBeenLastCalledWith(7000)
  expect(rescale).toHaveBeenCalledOnce()
  await ask('settings:save', { agentStatusHooks: true })
  await vi.waitUntil(async () => (await hooksOfClaude()).includes('yelto-hook'), { timeout: 10_000 })
  await ask('settings:save', { agentStatusHooks: false })
  await vi.waitUntil(async () => !(await hooksOfClaude()).includes('yelto-hook'), { timeout: 10_000 })
})

test('the first pane is reported with the consent of the user', async () => {
  const fetch = vi.fn(async (_url: string, _init: RequestInit) => Response.json({ success: true }))
  vi.stubGlobal('fetch', fetch)
  vi.spyOn(configuration, 'apiBase', 'get').mockReturnValue('https://usage.invalid')
  await start()
  await ask('settings:save', { telemetryOptIn: true })
  await spawn({ agent: 'shell' })
  await eventually(() => expect(existsSync(join(folder, 'funnel.json'))).toBe(true))
  expect(fetch.mock.calls[0]![1].body).toContain('first_pane_spawned')
})
