import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { StartStage } from '#shared/programs/harness'
import { asksInRow } from './readiness.ts'
import { StartStages } from './start-stages.ts'

/** What the pane shows from a moment on, counted from its launch command. */
interface Sight {
  at: number
  screen?: string
  ready?: boolean | null
  asks?: boolean
  atShell?: boolean
  lacksLine?: boolean
}

const sight = { screen: '', ready: false as boolean | null, asks: false, atShell: true, lacksLine: false }
const listening = vi.fn()
let isTaking: boolean
let isPromptDue: boolean
let isListening: boolean
let isEnding: boolean
let stages: StartStages

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  Object.assign(sight, { screen: '', ready: false, asks: false, atShell: true, lacksLine: false })
  isTaking = false
  isPromptDue = false
  isListening = false
  isEnding = false
  listening.mockClear()
  stages = new StartStages({
    rows: () => sight.screen.split('\n'),
    isEnding: () => isEnding,
    probe: {
      promptReady: () => sight.ready,
      asksHuman: () => sight.asks,
      asksInRow: (_paneId, atShell) => asksInRow(sight.screen.split('\n'), atShell),
      holdsLaunch: () => asksInRow(sight.screen.split('\n'), true),
      lacksInputLine: () => sight.lacksLine,
      atShell: async () => sight.atShell,
      isShellPane: (paneId) => paneId === 'shell',
    },
    prompts: {
      noteListening: listening,
      isListening: () => isListening,
      isTaking: () => isTaking,
      isPromptDue: () => isPromptDue,
      endAnswer() {},
    },
    clock: systemClock,
  })
})
afterEach(() => void vi.useRealTimers())

function show(sights: readonly Sight[]) {
  for (const { at, ...seen } of sights) {
    setTimeout(() => {
      Object.assign(sight, seen)
      stages.noteOutput('p')
    }, at)
  }
}

/** The stages that a page hears of within three minutes, each with its second. */
async function heard(paneId = 'p'): Promise<string[]> {
  const seen: string[] = []
  const follow = async () => {
    let stage: StartStage = 'starting'
    while (stage !== 'ready' && stage !== 'ended') {
      stage = await stages.next(paneId, stage)
      seen.push(`${stage} ${Math.round(Date.now() / 1000)}`)
    }
  }
  void follow()
  await vi.advanceTimersByTimeAsync(180_000)
  return seen
}

const ECHO = { at: 50, screen: '$ agent' }
const RUNS = { at: 100, atShell: false }
/** Of the program's screen we know the input line alone. */
const UNDRAWN = { ready: null, lacksLine: true }

test.each<[what: string, sights: Sight[], stages: string[]]>([
  ['shows its input line', [ECHO, RUNS, { at: 2000, screen: '❯', ready: true }], ['ready 3']],
  ['is silent for long before', [ECHO, RUNS, { at: 60_000, screen: '❯', ready: true }], ['ready 61']],
  [
    'asks something first',
    [ECHO, RUNS, { at: 2000, screen: 'Trust?', asks: true }, { at: 40_000, screen: '❯', ready: true, asks: false }],
    ['asking 2', 'starting 40', 'ready 41'],
  ],
  [
    'wants a login that we know by its words',
    [ECHO, RUNS, { at: 2000, screen: '> 1. Sign in with ChatGPT' }, { at: 9000, screen: '›', ready: true }],
    ['asking 2', 'starting 9', 'ready 10'],
  ],
  ['shows something that we can’t read', [ECHO, RUNS, { at: 2000, screen: 'Wähle' }], ['drawing 2', 'asking 8']],
  [
    'shows several such screens',
    [
      ECHO,
      RUNS,
      { at: 2000, screen: 'Wähle' },
      { at: 9000, screen: 'Wähle weiter' },
      { at: 9500, screen: '' },
      { at: 20_000, screen: '❯', ready: true },
    ],
    ['drawing 2', 'asking 8', 'starting 20', 'ready 21'],
  ],
  [
    'shows one that never stands still, and ends',
    [
      ECHO,
      RUNS,
      ...Array.from({ length: 30 }, (_, second) => ({ at: 2000 + 1000 * second, screen: `Lade ${second}` })),
      { at: 40_000, screen: '$', atShell: true },
    ],
    ['drawing 2', 'asking 12', 'ended 43'],
  ],
  [
    'leaves its question in view',
    [ECHO, RUNS, { at: 2000, screen: 'Trust?', asks: true }, { at: 9000, screen: 'Trust?\n$', atShell: true }],
    ['asking 2', 'ended 12'],
  ],
  [
    'takes its time after a question',
    [
      ECHO,
      RUNS,
      { at: 2000, screen: 'Trust?', asks: true },
      { at: 60_000, screen: '', asks: false },
      { at: 65_000, screen: '❯', ready: true },
    ],
    ['asking 2', 'drawing 60', 'starting 65', 'ready 66'],
  ],
  ['never shows anything', [ECHO, RUNS], ['asking 120']],
  ['is not found', [ECHO, { at: 100, screen: '$ agent\nagent: command not found\n$' }], ['ended 3']],
  ['ends at once', [ECHO, RUNS, { at: 2000, screen: 'No network\n$', atShell: true }], ['ended 5']],
  ['is one whose screen tells nothing', [{ ...ECHO, ready: null }, RUNS], ['ready 1']],
  [
    'shows no more than its input line, and that late on a busy machine',
    [{ ...ECHO, ...UNDRAWN }, RUNS, { at: 14_000, screen: '>', lacksLine: false }],
    ['drawing 14', 'ready 16'],
  ],
  [
    'asks for trust in place of its first input line',
    [
      { ...ECHO, ...UNDRAWN },
      RUNS,
      { at: 8000, screen: '>', lacksLine: false },
      { at: 8900, screen: 'Do you trust this folder?', asks: true },
      { at: 20_000, screen: '>', asks: false },
      { at: 20_900, screen: 'How do you want to sign in?', asks: true },
    ],
    ['drawing 8', 'asking 9', 'drawing 20', 'asking 21'],
  ],
  [
    'is as late in a pane that changes its size meanwhile',
    [
      { ...ECHO, ...UNDRAWN },
      RUNS,
      { at: 1500, screen: 'yesterday\n$ agent' },
      { at: 14_000, screen: '>', lacksLine: false },
    ],
    ['drawing 14', 'ready 16'],
  ],
  [
    'shows something else there',
    [{ ...ECHO, ...UNDRAWN }, RUNS, { at: 2000, screen: 'Welcome' }],
    ['drawing 2', 'ready 8'],
  ],
  ['is up at once, and has no such line', [{ ...ECHO, ...UNDRAWN }, RUNS], ['ready 30']],
  [
    'asks in a row before that line',
    [{ ...ECHO, ...UNDRAWN }, RUNS, { at: 2000, screen: 'Add to .gitignore? (Y)es/(N)o [Yes]:' }],
    ['drawing 2', 'ready 3'],
  ],
])('a program that %s', async (_what, sights, expected) => {
  stages.begin('p')
  stages.launched('p')
  show(sights)
  expect(await heard()).toEqual(expected)
  expect(listening).toHaveBeenCalledTimes(expected.at(-1)?.startsWith('ready') && sight.ready ? 1 : 0)
})

test('who waits for a pane that is gone gets an answer', async () => {
  vi.setSystemTime(10_000)
  const answered = vi.fn()
  void stages.next('p', 'ready').then(answered)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(answered).not.toHaveBeenCalled()
  stages.end('p')
  await vi.advanceTimersByTimeAsync(0)
  expect(answered.mock.calls).toEqual([['ended']])
})

test('before the launch command nothing on the screen counts; a shell takes keys right after it', async () => {
  Object.assign(sight, { screen: 'the program before', ready: true, atShell: false })
  for (const paneId of ['p', 'shell']) stages.begin(paneId)
  setTimeout(() => stages.launched('p'), 10_000)
  setTimeout(() => stages.launched('shell'), 10_000)
  const [agent, shell] = [heard('p'), heard('shell')]
  expect([await agent, await shell]).toEqual([['ready 11'], ['ready 10']])
})

test("a question of the shell's start script gets the keys, however long the answer takes", async () => {
  stages.begin('p')
  stages.spawned('p')
  show([
    { at: 1000, screen: '[oh-my-zsh] Would you like to update? [Y/n] ' },
    { at: 60_000, screen: '$ agent', atShell: false },
    { at: 62_000, screen: '❯', ready: true },
  ])
  setTimeout(() => stages.launched('p'), 60_200)
  expect(await heard()).toEqual(['asking 1', 'starting 60', 'ready 63'])
})

test('a program that is at work from its start on takes keys', async () => {
  stages.begin('p')
  stages.launched('p')
  show([ECHO, RUNS, { at: 1000, screen: 'Working… ❯' }])
  setTimeout(() => {
    isListening = true
  }, 2000)
  expect(await heard()).toEqual(['drawing 1', 'ready 2'])
})

test('a launch of which nobody tells holds the keys only for a while', async () => {
  Object.assign(sight, { ready: true, atShell: false })
  for (const paneId of ['p', 'silent']) stages.begin(paneId)
  show([{ at: 1000, screen: 'a note of the launch' }])
  setTimeout(() => {
    for (const paneId of ['p', 'silent']) stages.spawned(paneId)
  }, 10_000)
  show([
    { at: 12_000, screen: '$' },
    { at: 13_000, screen: '❯' },
  ])
  const [printing, silent] = [heard('p'), heard('silent')]
  expect([await printing, await silent]).toEqual([['ready 25'], ['ready 131']])
})

test('a program that runs is ready, but for its questions and while it takes a prompt in', async () => {
  expect(await stages.next('p')).toBe('ready')
  isTaking = true
  setTimeout(() => {
    isTaking = false
  }, 2000)
  expect(await heard()).toEqual(['ready 2'])
  isPromptDue = true
  expect(await stages.next('p')).toBe('ready')
  expect(await stages.next('p', undefined, true)).toBe('starting')
  sight.asks = true
  expect(await stages.next('p', 'starting', true)).toBe('asking')
})

test('a program that is being ended takes nothing more, whoever opens its pane', async () => {
  isEnding = true
  expect(await stages.next('p')).toBe('starting')
  setTimeout(() => {
    isEnding = false
  }, 3000)
  expect(await heard()).toEqual(['ready 3'])
})
