import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { PaneDraft } from '#shared/programs/terminals'
import { setPaneHarness } from '../pane-harness.ts'
import { CODEX, GEMINI, OPENCODE } from '../screens/recorded.ts'
import { PromptDelivery } from './delivery.ts'
import { createReadinessProbe } from './probe.ts'
import {
  asksInRow,
  goalStopped,
  type InputState,
  shortPastes,
  showsBarePrompt,
  showsPart,
  showsTyped,
} from './readiness.ts'
import { CTRL_ENTER } from './send-key.ts'

/** The program finishes an answer. */
const ANSWER = '• Готово'
const blank = { ready: null as boolean | null, input: null as InputState | null, output: '' }
const undisturbed = {
  harness: 'claude',
  rows: [] as string[],
  asksHuman: false,
  besideQuestion: false,
  asksForTrust: false,
  offScreen: false,
  lacksInputLine: false,
  lastEnter: undefined as 'taken' | 'kept' | undefined,
  ownSendKeys: [] as string[],
  atShell: false as boolean | undefined,
  isShellPane: false,
  takesPastes: true,
  box: '',
  typedLines: 'на экране',
}
const screen = { ...blank, ...undisturbed }
let typed: { at: number; text: string; enter: boolean }[]
let prompts: PromptDelivery
/** from when to when the human's keys had to wait */
let held: [from: number, to: number, isAsked?: boolean] | undefined
/** what the program does with an Enter */
let onEnter: () => void
/** the screen comes up to date with what was printed */
let onParsed: () => void

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  Object.assign(screen, blank, undisturbed)
  typed = []
  held = undefined
  onEnter = () => {
    if (screen.input) screen.output += '.'
  }
  onParsed = () => {}
  prompts = new PromptDelivery(
    {
      promptReady: () => screen.ready,
      inputState: () => screen.input,
      asksInRow: (_paneId, atShell) => asksInRow(screen.rows, atShell),
      holdsLaunch: () => asksInRow(screen.rows, true),
      showsBarePrompt: () => showsBarePrompt(screen.rows),
      showsTyped: (_paneId, text) => showsTyped('opencode', screen.rows, text),
      typedLines: () => screen.typedLines,
      shortPastes: () => shortPastes(screen.harness, screen.rows),
      asksHuman: () => screen.asksHuman,
      async asksForTrust() {
        onParsed()
        return screen.asksForTrust
      },
      boxBesideQuestion: () => screen.besideQuestion,
      holdsPrompt: () => false,
      goalStopped: () => goalStopped(screen.harness, screen.rows),
      showsPart: () => showsPart(screen.rows),
      lastEnter: () => screen.lastEnter,
      ownSendKeys: () => screen.ownSendKeys,
      restsWith: (_paneId, text) => !screen.asksHuman && screen.box === text,
      readBuffer: () => screen.output,
      offScreen: () => screen.offScreen,
      lacksInputLine: () => screen.lacksInputLine,
      atShell: async () => screen.atShell,
      inFullScreen: async () => false,
      withPathQuoted: async (_paneId, text) => text,
      isShellPane: () => screen.isShellPane,
    },
    systemClock,
    {
      takesPastes: () => screen.takesPastes,
      typeText: (_paneId, text) => typed.push({ at: Date.now(), text, enter: false }) > 0,
      sendBy(_paneId, key) {
        onEnter()
        return typed.push({ at: Date.now(), text: key, enter: true }) > 0
      },
      sendCommands: (_paneId, text, enter) => typed.push({ at: Date.now(), text: `${text} (commands)`, enter }) > 0,
      sendText(_paneId, text, enter) {
        if (enter) onEnter()
        return typed.push({ at: Date.now(), text, enter }) > 0
      },
      holdKeys(_paneId, isAsked) {
        const from = Date.now()
        return async () => {
          held ??= [from, Date.now(), isAsked()]
        }
      },
    },
  )
})
afterEach(() => void vi.useRealTimers())

const OK = { ok: true }
const refused = (reason: string) => expect.objectContaining({ ok: false, reason: expect.stringContaining(reason) })

/** The answer and when it came. */
async function timed<T>(running: Promise<T>): Promise<[T, number]> {
  const answer = running.then((value): [T, number] => [value, Date.now()])
  await vi.advanceTimersByTimeAsync(60_000)
  return answer
}

test.each([
  { name: 'a screen with a prompt', set: () => Object.assign(screen, { ready: true }), answer: [true, 2500] },
  {
    name: 'a screen that never shows one',
    set: () => Object.assign(screen, { ready: false }),
    answer: [false, 19_800],
  },
  { name: 'output that never changes', set: () => Object.assign(screen, { output: '$' }), answer: [true, 2700] },
  { name: 'no output at all', set: () => {}, answer: [false, 20_000] },
  {
    name: 'output that falls quiet',
    set: () => setTimeout(() => Object.assign(screen, { output: 'ready' }), 5000),
    answer: [true, 6300],
  },
  {
    name: 'a program that has printed nothing yet, until its input line stands',
    set() {
      Object.assign(screen, { output: '$ gemini', lacksInputLine: true })
      setTimeout(() => Object.assign(screen, { output: '>', lacksInputLine: false }), 8000)
    },
    answer: [true, 9300],
  },
  {
    name: 'a program without such a line',
    set: () => Object.assign(screen, { output: '$ amp', lacksInputLine: true }),
    answer: [true, 10_500],
  },
  { name: 'a hook', set: () => setTimeout(() => prompts.noteAgentEvent('p'), 4000), answer: [true, 4000] },
  { name: 'the end of the process', set: () => setTimeout(() => prompts.forgetPane('p'), 4000), answer: [true, 4000] },
])('waits for readiness: $name', async ({ set, answer }) => {
  set()
  expect(await timed(prompts.waitForReady('p'))).toEqual(answer)
})

test('a program that was ready once and reports by itself is not waited for again', async () => {
  screen.ready = true
  await timed(prompts.waitForReady('p'))
  prompts.noteAgentEvent('p')
  const asked = Date.now()
  expect(await timed(prompts.waitForReady('p'))).toEqual([true, asked])
})

test('a new shell takes each line as soon as it shows its prompt', async () => {
  Object.assign(screen, { atShell: true, isShellPane: true, rows: ['the last one $'], output: 'Welcome' })
  prompts.noteLaunching('p')
  prompts.noteStart('p')
  setTimeout(() => {
    screen.rows = ['Welcome']
    prompts.noteLaunched('p')
  }, 500)
  setTimeout(() => Object.assign(screen, { rows: ['Welcome', '$ '] }), 1000)
  const echo = setInterval(() => Object.assign(screen, { output: `${screen.output}.` }), 200)
  onTestFinished(() => clearInterval(echo))
  for (const line of ['cd shop', 'npm test']) void prompts.submit('p', line)
  await vi.advanceTimersByTimeAsync(4000)
  const lines = typed.filter(({ enter }) => !enter)
  expect(lines.map(({ text }) => text)).toEqual(['cd shop (commands)', 'npm test (commands)'])
  expect(lines[0]?.at).toBeGreaterThanOrEqual(1000)
})

test('a new program that still asks for trust gets no task, and the sender hears why', async () => {
  Object.assign(screen, { ready: false, asksHuman: true })
  expect(await timed(prompts.submit('p', 'задача'))).toEqual([refused('открыт список или диалог'), 1800])
  expect(typed).toEqual([])
})

test('a prompt follows once the program is at work with the one before', async () => {
  Object.assign(screen, { ready: true, input: 'free' })
  // The first prompt goes from the box two seconds later.
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 100)
  setTimeout(() => Object.assign(screen, { ready: false, input: 'free' }), 2500)
  const both = ['раз', 'два'].map((text) => prompts.submit('p', text, { skipWait: true }))
  await vi.advanceTimersByTimeAsync(1000)
  expect([typed.length, prompts.isTaking('p')]).toEqual([2, true])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await Promise.all(both)).toEqual([OK, OK])
  expect(typed.map(({ text }) => text)).toEqual(['раз', '', 'два', ''])
  expect(typed[2]?.at).toBeGreaterThanOrEqual(2500)
  expect(prompts.isTaking('p')).toBe(false)
})

test.each([
  ['the human has', false, async () => prompts.noteTyped('p', 'вопрос\r')],
  ['the application has', false, () => prompts.submit('p', 'вопрос', { skipWait: true })],
  ['the human has, if that gives the program nothing to do,', true, async () => prompts.noteTyped('p', '/model\r')],
])('a text for the time after the turn comes behind what %s just sent', async (_who, isTaken, send) => {
  const options = { skipWait: true, afterTurn: true }
  void send()
  const early = prompts.submit('p', 'задача', options)
  await vi.advanceTimersByTimeAsync(2500)
  expect(await early).toEqual(isTaken ? OK : refused('ещё не готова'))
  await vi.advanceTimersByTimeAsync(3000)
  expect((await timed(prompts.submit('p', 'задача', options)))[0]).toEqual(OK)
})

test('a program that was told to end is waited for no longer than its shell takes to come', async () => {
  screen.input = 'free'
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 100)
  onEnter = () => void setTimeout(() => Object.assign(screen, { input: 'blocked' }), 200)
  const given = prompts.submit('p', '/exit', { skipWait: true })
  await vi.advanceTimersByTimeAsync(2000)
  expect([await given, prompts.isTaking('p')]).toEqual([OK, true])
  screen.atShell = true
  await vi.advanceTimersByTimeAsync(300)
  expect(prompts.isTaking('p')).toBe(false)
})

test('text and Enter go apart, and between two prompts comes what the human has typed', async () => {
  const skipWait = true
  const both = Promise.all([
    prompts.submit('p', 'раз\nдва\x1b[201~\x03', { skipWait }),
    prompts.submit('p', 'три', { skipWait }),
  ])
  expect(await timed(both)).toEqual([[OK, OK], 1350])
  expect(typed).toEqual([
    { at: 0, text: 'раз\nдва[201~', enter: false },
    { at: 450, text: '', enter: true },
    { at: 900, text: 'три', enter: false },
    { at: 1350, text: '', enter: true },
  ])
  expect(held).toEqual([0, 900, false])
})

test.each([
  ['!!! Срочно: почини вход', ' !!! Срочно: почини вход'],
  ['!npm test', '!npm test'],
  ['почини вход\nсмотри @src/login.ts', 'почини вход\nсмотри @src/login.ts '],
  ['смотри @src/login.ts и почини', 'смотри @src/login.ts и почини'],
  ['напиши на ivan@mail.ru', 'напиши на ivan@mail.ru'],
  ['возьми $imagegen', 'возьми $imagegen '],
  ['каталог C:\\app\\', 'каталог C:\\app\\ '],
  ['/clear', '/clear'],
])('an agent program gets "%s" so that its Enter sends it, and a shell as it is', async (text, given) => {
  await timed(prompts.submit('p', text, { skipWait: true }))
  expect(prompts.writtenTo('p')).toEqual([given])
  Object.assign(screen, { atShell: true, isShellPane: true })
  await timed(prompts.submit('p', text, { skipWait: true }))
  expect(typed.map((each) => each.text)).toEqual([given, '', `${text} (commands)`, ''])
})

test('a program that is held up reads the text before the Enter', async () => {
  screen.output = '❯ '
  setTimeout(() => Object.assign(screen, { output: '❯ задача' }), 2000)
  expect(await timed(prompts.submit('p', 'задача', { skipWait: true }))).toEqual([OK, 2700])
  expect(typed.map(({ at }) => at)).toEqual([0, 2700])
})

test('what a program at work draws meanwhile does not pass for the text', async () => {
  Object.assign(screen, { output: 'Working (1s)', input: 'free' })
  setTimeout(() => Object.assign(screen, { output: 'Working (2s)' }), 300)
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 2000)
  onEnter = () => Object.assign(screen, { input: 'free' })
  expect(await timed(prompts.submit('p', 'задача', { skipWait: true }))).toEqual([OK, 2700])
})

test.each([
  { enter: 'is read late', shows: [{ input: 'free' }], after: 9000, answer: OK, enters: 1 },
  { enter: 'waits for the servers', shows: [{ lastEnter: 'taken' }], after: 200, answer: OK, enters: 1 },
  { enter: 'became a line end', shows: [{ lastEnter: 'kept' }, { input: 'free' }], after: 200, answer: OK, enters: 2 },
  { enter: 'always becomes one', shows: [{ lastEnter: 'kept' }], after: 0, answer: refused('не взяла'), enters: 3 },
  { enter: 'became one late', shows: [{ lastEnter: 'kept' }, { input: 'free' }], after: 7000, answer: OK, enters: 2 },
  { enter: 'has no effect', shows: [{}], after: 200, answer: refused('не взяла'), enters: 1 },
])('a prompt counts as sent when it has left the box: its Enter $enter', async ({ shows, after, answer, enters }) => {
  screen.input = 'free'
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 100)
  onEnter = () => void setTimeout(() => Object.assign(screen, { output: `${Date.now()}` }, shows.shift()), after)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(answer)
  const pressed = typed.filter(({ enter }) => enter).map(({ at }) => at)
  expect(pressed).toHaveLength(enters)
  // He is not kept from typing until the end, and what he types at once doesn't count as one paste with our Enter.
  const typesFrom = held![1]
  expect(typesFrom - pressed[0]!).toBeLessThanOrEqual(2500)
  expect(typesFrom - pressed.findLast((at) => at < typesFrom)!).toBeGreaterThanOrEqual(450)
})

test('a prompt goes by the key by which the user sends, and by Enter if the program does not know that key yet', async () => {
  Object.assign(screen, { input: 'free', ownSendKeys: ['\x1b\r'], lastEnter: 'kept' })
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 100)
  onEnter = () =>
    Object.assign(screen, { output: `${Date.now()}`, input: typed.at(-1)?.text === '\x1b\r' ? 'free' : 'draft' })
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(OK)
  expect(typed.map(({ text }) => text)).toEqual(['задача', '\x1b\r', ''])
})

test('Ctrl+Enter is an Enter for the program unless its user sends by it', () => {
  const given = [[], ['\x1b\r'], [CTRL_ENTER]].map((ownSendKeys) => {
    Object.assign(screen, { ownSendKeys })
    return prompts.ctrlEnter('p')
  })
  expect(given).toEqual(['\r', '\r', CTRL_ENTER])
})

test('who stops a program that has not taken a prompt gets no further Enter', async () => {
  screen.input = 'free'
  setTimeout(() => prompts.noteTyped('p', '\x03'), 1000)
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 100)
  onEnter = () => Object.assign(screen, { output: `${Date.now()}`, lastEnter: 'kept' })
  await timed(prompts.submit('p', 'задача', { skipWait: true }))
  expect(typed.filter(({ enter }) => enter)).toHaveLength(1)
})

test.each([
  {
    state: { input: 'draft' },
    reason: 'в строке ввода терминала текст человека — задачу не печатаю, чтобы не склеить',
  },
  { state: { input: 'blocked' }, reason: 'в терминале открыт список или диалог — задачу не печатаю' },
  { state: { atShell: true }, reason: 'программа агента в терминале завершилась — задачу не печатаю' },
  {
    state: { atShell: true, rows: ['[oh-my-zsh] Would you like to update? [Y/n] '] },
    reason: 'в терминале открыт список или диалог — задачу не печатаю',
  },
])('types nothing: $reason', async ({ state, reason }) => {
  Object.assign(screen, state)
  expect(await timed(prompts.submit('p', 'задача', { skipWait: true }))).toEqual([refused(reason), 1800])
  expect(typed).toEqual([])
})

test.each([
  ['a shell', { atShell: true, isShellPane: true }, true],
  ['what takes no pastes in a shell, such as the shell of a server', { isShellPane: true, takesPastes: false }, true],
  ['an agent that was started in a shell', { isShellPane: true }, false],
  ['an agent that has not told yet that it takes pastes', { takesPastes: false }, false],
])('%s gets a text as commands or as a paste', async (_, state, asCommands) => {
  Object.assign(screen, state)
  await timed(prompts.submit('p', 'cd /\nls', { skipWait: true }))
  expect(typed[0]?.text).toBe(asCommands ? 'cd /\nls (commands)' : 'cd /\nls')
})

test('it minds a question, and a draft whose keys it has not seen', async () => {
  const submit = async () => (await timed(prompts.submit('p', 'задача', { skipWait: true })))[0].ok
  screen.asksHuman = true
  expect(await submit()).toBe(false)
  screen.asksHuman = false
  screen.input = 'draft'
  expect(await submit()).toBe(false)
  screen.input = 'free'
  expect(await submit()).toBe(true)
})

test('an input line that only its text tells from a hint is compared with what the human typed', async () => {
  const submit = async () => (await timed(prompts.submit('p', 'задача', { skipWait: true })))[0].ok
  prompts.noteTyped('p', '\x1b[Aпочини вхожд\x7f\x7f\x1b\r')
  screen.rows = ['  ┃ почини вхо', '  ┃']
  expect(await submit()).toBe(false)
  screen.rows = ['  ┃ Ask anything...', '  ┃']
  expect(await submit()).toBe(true)
})

const probeOf = (rows: string[], status?: AgentStatusEvent) =>
  createReadinessProbe({
    rows: () => rows,
    undimmed: () => rows,
    rowsToCursor: () => rows,
    typedLines: () => '',
    showsOtherSession: () => false,
    statusOf: () => status,
    readBuffer: () => '',
    fullScreen: () => false,
    sessionOf: () => undefined,
    afterParsed: (_paneId, action) => action(),
  })

const rule = '─'.repeat(20)

test.each([
  ['claude', (typed: string) => ['❯ почини вход', '', '● Готово', rule, `❯ ${typed}`, rule]],
  [
    'opencode',
    (typed: string) => [
      '  ┃  почини вход',
      '',
      '  ┃',
      `  ┃  ${typed}`,
      '  ┃',
      '  ┃  Build · Model',
      `  ╹${'▀'.repeat(20)}`,
    ],
  ],
] as const)('%s: what the conversation above an empty input box shows is no draft', (agent, rowsWith) => {
  setPaneHarness('p', { agent })
  onTestFinished(() => void setPaneHarness('p', undefined))
  const holds = ['', 'почини'].map((typed) => probeOf(rowsWith(typed)).showsTyped('p', 'почини'))
  expect(holds).toEqual([false, true])
})

test('a pane that waits for the human takes no prompt whatever it shows, unless its turn failed', () => {
  const waiting = { paneId: 'p', status: 'waiting', event: 'Notification', ts: 0 } as const
  expect(probeOf(CODEX.ready, waiting).asksHuman('p')).toBe(true)
  expect(probeOf(CODEX.ready, { ...waiting, error: 'Кончился лимит подписки' }).asksHuman('p')).toBe(false)
})

test('a program whose screen we know little of gets no Enter while it asks, and no text into a line of the human', () => {
  setPaneHarness('p', { agent: 'custom', customCommand: 'gemini' })
  onTestFinished(() => void setPaneHarness('p', undefined))
  const asks = Object.values(GEMINI).map((rows) => probeOf(rows).asksHuman('p'))
  expect(asks).toEqual([false, false, true, true])
  const starts = [['❯ gemini'], ...Object.values(GEMINI)].map((rows) => probeOf(rows).lacksInputLine('p'))
  expect(starts).toEqual([true, false, false, false, false])
  const holds = [GEMINI.ready, GEMINI.draft].map((rows) => probeOf(rows).showsTyped('p', '1. почини вход'))
  expect(holds).toEqual([false, true])
})

test('a numbered list that was typed into such a program is no question, and gets its Enter', () => {
  setPaneHarness('p', { agent: 'custom', customCommand: 'gemini' })
  onTestFinished(() => void setPaneHarness('p', undefined))
  const list = GEMINI.draft.flatMap((row) => (row.includes('1. ') ? [row, '   2. почини выход'] : row))
  const isSent = (rows: string[]) => probeOf(rows).boxBesideQuestion('p', '1. почини вход\n2. почини выход')
  expect([list, GEMINI.asking].map(isSent)).toEqual([true, false])
  // Once it is sent, the input line stands below it, whatever the program may do.
  const asks = ['>', '*'].map((mark) => probeOf([...list, ` ${mark}   Type your message`]).asksHuman('p'))
  expect(asks).toEqual([false, false])
})

test('a pane that had no screen when the prompt came is waited for once it has one', async () => {
  setTimeout(() => Object.assign(screen, { ready: false, output: '$' }), 1000)
  setTimeout(() => Object.assign(screen, { ready: true }), 9000)
  const [ready, at] = await timed(prompts.waitForReady('p'))
  expect([ready, at > 9000]).toEqual([true, true])
})

test.each([
  ['codex', CODEX.asking],
  ['opencode', OPENCODE.asking],
])('the question of a %s that the human started in a shell counts too', (_program, rows) => {
  expect(probeOf(rows).asksHuman('p')).toBe(true)
})

test('a pane whose agent is still to be started takes nothing, and only the human answers its shell', async () => {
  const taken = async () => (await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]
  prompts.noteLaunching('p')
  prompts.noteStart('p')
  Object.assign(screen, { atShell: true, rows: ['Enter passphrase for key: '] })
  expect(await taken()).toMatchObject({ ok: false, until: 'answered' })
  expect(await prompts.keysRefusal('p')).toContain('только он сам')
  screen.rows = ['$ ']
  expect([await prompts.agentEnded('p'), await taken()]).toEqual([false, refused('ещё не готова')])
  prompts.noteLaunched('p')
  expect([await prompts.agentEnded('p'), await taken()]).toEqual([true, refused('завершилась')])
  expect(typed).toEqual([])
})

test('the Enter does not answer a question that opens after the text', async () => {
  setTimeout(() => Object.assign(screen, { asksHuman: true }), 100)
  setTimeout(() => Object.assign(screen, { asksHuman: false }), 5000)
  expect(await timed(prompts.submit('p', 'задача', { skipWait: true }))).toEqual([OK, 5250])
  expect(typed.map(({ at }) => at)).toEqual([0, 5250])
})

test('a text that a question has taken in place of the input box does not count as sent', async () => {
  screen.input = 'free'
  setTimeout(() => Object.assign(screen, { asksHuman: true, input: 'blocked' }), 10)
  setTimeout(() => Object.assign(screen, { asksHuman: false, input: 'free' }), 5000)
  const [answer] = await timed(prompts.submit('p', 'задача', { skipWait: true }))
  expect(answer).toMatchObject({ ok: false, until: 'answered' })
  expect(typed.map(({ enter }) => enter)).toEqual([false])
})

test('where a question leaves the input box in place, the text is sent beside it and the question stays', async () => {
  screen.input = 'free'
  setTimeout(() => Object.assign(screen, { asksHuman: true, input: 'draft' }), 100)
  setTimeout(() => Object.assign(screen, { besideQuestion: true }), 500)
  expect(await timed(prompts.submit('p', 'задача', { skipWait: true }))).toEqual([OK, 750])
  expect(typed.map(({ enter }) => enter)).toEqual([false, true])
})

test('nor one that is printed already, but that the screen does not show yet', async () => {
  setTimeout(() => (onParsed = () => Object.assign(screen, { asksHuman: true })), 100)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(refused('задала вопрос'))
  expect(typed.map(({ enter }) => enter)).toEqual([false])
})

test('the application leaves a question about trust to the human, also when it opens after the text', async () => {
  const submit = async () => (await timed(prompts.submit('p', 'yes', { skipWait: true })))[0]
  setTimeout(() => Object.assign(screen, { asksForTrust: true }), 100)
  const refusal = refused('ответить может только он сам')
  expect([await submit(), await submit()]).toEqual([refusal, refusal])
  expect(typed.map(({ enter }) => enter)).toEqual([false])
})

test('a screen without a prompt gets nothing, one that cannot tell gets the text in the end', async () => {
  screen.ready = false
  expect(await timed(prompts.submit('p', 'задача'))).toEqual([refused('ещё не готова'), 19_800])
  screen.ready = null
  expect((await timed(prompts.submit('p', 'задача')))[0]).toEqual(OK)
  expect(typed).toHaveLength(2)
})

test('a program that is ending gets no prompt, which its shell would run', async () => {
  screen.offScreen = true
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toMatchObject({ ok: false })
  expect(typed).toEqual([])

  Object.assign(screen, undisturbed)
  setTimeout(() => Object.assign(screen, { atShell: true }), 100)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(refused('завершилась'))
  expect(typed.map(({ enter }) => enter)).toEqual([false])
})

test('nothing is typed, and no Enter pressed, while the system does not tell whether the agent is still there', async () => {
  const submit = async () => (await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]
  screen.atShell = undefined
  expect([await submit(), typed]).toEqual([refused('не сообщила'), []])
  screen.atShell = false
  setTimeout(() => Object.assign(screen, { atShell: undefined }), 100)
  expect(await submit()).toMatchObject({ ok: false, typed: true })
  expect(typed).toMatchObject([{ text: 'задача', enter: false }])
})

test('the Enter for a program that was restarted meanwhile does not go to the new one', async () => {
  setTimeout(() => prompts.forgetPane('p'), 100)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(refused('завершилась'))
  expect(typed.map(({ enter }) => enter)).toEqual([false])
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(OK)
})

test("the human's keys wait until the Enter is out, but not when he is asked something", async () => {
  const submit = () => timed(prompts.submit('p', 'задача', { skipWait: true }))
  await submit()
  expect([typed.map(({ at }) => at), held]).toEqual([
    [0, 450],
    [0, 900, false],
  ])
  held = undefined
  const from = Date.now()
  setTimeout(() => Object.assign(screen, { asksHuman: true }), 100)
  setTimeout(() => Object.assign(screen, { asksHuman: false }), 5000)
  await submit()
  expect(held).toEqual([from, from + 750, true])
})

const ASKED = { asksHuman: true, input: 'blocked' as const }
const LONG_PASTE = '\x1b[200~раз\rдва\rтри\x1b[201~'
const RULE = '─'.repeat(40)
const boxWith = (...rows: string[]) => ({ input: 'draft' as const, rows: [RULE, ...rows, RULE] })
test.each<[string, (string | Partial<typeof screen>)[], PaneDraft]>([
  ['what he typed', ['почини вхож', '\x7fд'], { text: 'почини вход', shown: '' }],
  [
    'where to read what he typed before the application started',
    [{ input: 'draft' }],
    { text: '', shown: 'на экране' },
  ],
  ['the same when he goes on there', [{ input: 'draft' }, ' вход'], { text: ' вход', shown: 'на экране' }],
  ['no list that covers the line', [{ offScreen: true }, '\x1b[B'], { text: '', shown: '' }],
  ...[{ offScreen: true }, { rows: ['───', '❯ раз', '─── ↓ 16 more ───'] }].map(
    (tall): [string, (string | object)[], PaneDraft] => [
      `what he typed of a prompt that is taller than its box: ${Object.keys(tall)}`,
      ['раз\x1b\rдва', '\x1b[A', tall],
      { text: 'раз\nдва', shown: '' },
    ],
  ),
  ['where to read what he rearranged', ['почии', '\x1b[D', 'н'], { text: 'почини', shown: 'на экране' }],
  [
    'a line in which Enter has completed a name',
    ['глянь @app', '\r', ' и почини', { input: 'draft', typedLines: 'глянь src/app.ts и почини' }],
    { text: 'глянь @app  и почини', shown: 'глянь src/app.ts и почини' },
  ],
  [
    'the same with what the screen shows in short, also when he has looked at the name first',
    [
      `${LONG_PASTE} глянь @app`,
      '\r',
      { input: 'draft', typedLines: '[Pasted text #1 +2 lines] глянь src/app.ts и' },
      'и',
    ],
    { text: 'раз\nдва\nтри глянь @app и', shown: 'раз\nдва\nтри глянь src/app.ts и' },
  ],
  [
    'the lines above one that he has erased',
    ['раз\x1b\rдва', '\x15', 'три', { input: 'draft', typedLines: 'раз\nтри' }],
    { text: 'три', shown: 'раз\nтри' },
  ],
  [
    'only what he typed since he sent a line that ends in a name',
    ['глянь @src/app.ts', '\r', { input: 'free' }, 'ещё', { input: 'draft', typedLines: 'ещё' }],
    { text: 'ещё', shown: '' },
  ],
  ['nothing after he has sent it', ['почини', '\x1b[D', '\r', { input: 'free' }], { text: '', shown: '' }],
  ['nothing of a shell', [{ isShellPane: true }, 'ls', '\x1b[D'], { text: '', shown: '' }],
  [
    'no password that the shell behind the program is given',
    [{ input: 'blocked', rows: ['[sudo] password for anna: '] }, 'hunter2'],
    { text: '', shown: '' },
  ],
  [
    'no answer that he gave before',
    [ASKED, '1', { asksHuman: false, input: 'free' }, 'почини'],
    { text: 'почини', shown: '' },
  ],
  ['no choice from a list', [{ input: 'blocked' }, '2', { input: 'free' }, 'почини'], { text: 'почини', shown: '' }],
  [
    'nothing of a paste that he has erased',
    ['глянь ', LONG_PASTE, boxWith('❯ глянь [Pasted text #1 +2 lines]'), '\x7f', boxWith('❯ глянь'), 'вход\x7fы'],
    { text: 'глянь вхоы', shown: '' },
  ],
  // In Claude Code the blank behind a picture comes with the next letter.
  ...[
    ['claude', '', '\x7f'],
    ['claude', 'ы', '\x7f\x7f\x7f'],
    ['codex', '', '\x7f\x7f'],
  ].map(([harness = '', more = '', keys = '']): [string, (string | object)[], PaneDraft] => [
    `nothing of a picture that he has taken out of ${harness} by ${keys.length} keys`,
    [
      { harness },
      'глянь ',
      `\x1b[200~"/a b/1.png" \x1b[201~${more}`,
      boxWith('❯ глянь [Image #1]'),
      ...keys,
      boxWith('❯ глянь'),
      'вход',
    ],
    { text: 'глянь вход', shown: '' },
  ]),
  [
    'a paste that the program shows whole, letter by letter',
    [LONG_PASTE, boxWith('❯ раз', '  два', '  три'), '\x7f\x7f'],
    { text: 'раз\nдва\nт', shown: '' },
  ],
  [
    'the rest of a short paste beside a long one that the program shows in short',
    [LONG_PASTE, '\x1b[200~кот\rпёс\x1b[201~', boxWith('❯ [Pasted text #1 +2 lines]кот', '  пёс'), '\x7f'],
    { text: 'раз\nдва\nтрикот\nпё', shown: '' },
  ],
  [
    'a long paste once that came twice to be shown whole',
    [
      'глянь ',
      LONG_PASTE,
      { input: 'draft', rows: [...boxWith('❯ глянь [Pasted text #1 +2 lines] и').rows, '  paste again to expand'] },
      ' и',
      LONG_PASTE,
      boxWith('❯ глянь раз', '  два', '  три и'),
      '!',
    ],
    { text: 'глянь раз\nдва\nтри! и', shown: '' },
  ],
  // It adds a blank behind the paste.
  ...[
    { keys: 'и\x7f\x7f', text: 'глянь раз\nдва\nтри' },
    { keys: '\x7f\x7f', text: 'глянь ' },
  ].map(({ keys, text }): [string, (string | object)[], PaneDraft] => [
    `a paste in OpenCode after ${keys.length} keys`,
    [
      { harness: 'opencode' },
      'глянь ',
      LONG_PASTE,
      { input: 'draft', rows: ['  ┃  глянь [Pasted ~3 lines]', '  ┃'] },
      ...keys,
    ],
    { text, shown: '' },
  ]),
  [
    'what he typed before a paste in a prompt that is taller than its box',
    [
      'вот лог',
      LONG_PASTE,
      boxWith('❯ вот лог[Pasted text #1 +2 lines]'),
      ...['\x1b[D', ': ', '\x1b[H', '\x1b[3~'],
      { rows: ['───', '❯ от лог: [Pasted text #1 +2 lines]', '─── ↓ 16 more ───'] },
    ],
    { text: 'от лог: раз\nдва\nтри', shown: '' },
  ],
  [
    'that only the screen has a line around a paste from before the application started',
    [{ input: 'draft', typedLines: '[Pasted text #1 +2 lines] вход' }, ' вход'],
    { text: '', shown: '[Pasted text #1 +2 lines] вход' },
  ],
  ['what waits behind a question', ['почини', ASKED, '\x1b[B', '\r'], { text: 'почини', shown: '' }],
])('a pane whose program starts anew learns %s', async (_, steps, draft) => {
  Object.assign(screen, { input: 'free' })
  for (const step of steps) {
    if (typeof step === 'string') prompts.noteTyped('p', step)
    else {
      Object.assign(screen, step)
      vi.advanceTimersByTime(2000)
    }
  }
  // What he typed has been drawn.
  if (draft.text && !screen.asksHuman) screen.input = 'draft'
  expect(prompts.draftFor('p')).toEqual(draft)
})

test.each([
  ['a prompt that the human has recalled still has its picture', ['\x1b[A'], '/p/1.png почини'],
  [
    'the same words with another picture keep that one when he moves in them',
    ['\x1b[200~/p/2.png \x1b[201~', 'почини', '\x1b[D'],
    '/p/2.png почини',
  ],
])('%s', (_, next, begun) => {
  screen.input = 'free'
  for (const keys of ['\x1b[200~/p/1.png \x1b[201~', 'почини', '\r', ...next]) prompts.noteTyped('p', keys)
  Object.assign(screen, { input: 'draft', typedLines: '[Image #1] почини' })
  expect(prompts.begunText('p')).toBe(begun)
})

test.each([
  ['has deleted words before it', ['Удали базу, почини: ', LONG_PASTE, '\x1b[H', '\x1b[3~'], 'почини: ', ''],
  [
    'has written more before it',
    ['почини: ', LONG_PASTE, '\x1b[H', 'Не трогай базу, '],
    'Не трогай базу, почини: ',
    '',
  ],
  ['has gone back over it by words', ['лог', LONG_PASTE, '\x1b[1;5D', '\x7f', 'б'], 'лоб', ''],
  ['has recalled it with its prompt', [LONG_PASTE, ' почини', '\r', '\x1b[A', ' вход'], '', ' почини вход'],
  ['has erased all behind it', [`${LONG_PASTE}\x1b\rпочини`, '\x15', 'вход'], '', '\nвход'],
])('a long paste is kept whole and in its place when the human %s', (_, keys, before, behind) => {
  screen.input = 'free'
  for (const data of keys) prompts.noteTyped('p', data)
  Object.assign(screen, { input: 'draft', typedLines: `${before}[Pasted text #1 +2 lines]${behind}` })
  expect(prompts.begunText('p')).toBe(`${before}раз\nдва\nтри${behind}`)
})

test.each([
  ['sends a line', 'почини вход', 'ещё', ['почини вход']],
  ['completes a name', 'почини @src', 'ещё', []],
])('a Tab in Codex that %s', (_, line, next, written) => {
  screen.input = 'free'
  prompts.noteTyped('p', line)
  screen.input = 'draft'
  prompts.noteTab('p')
  prompts.noteTyped('p', '\t')
  prompts.noteTyped('p', next)
  expect(prompts.writtenTo('p')).toEqual(written)
  expect(prompts.draftFor('p').text).toBe(written.length > 0 ? next : line + next)
})

test('a text that has waited behind a question is known though it comes right after the answer', () => {
  Object.assign(screen, ASKED)
  prompts.noteTyped('p', '\r')
  Object.assign(screen, { asksHuman: false, input: 'draft', rows: boxWith('❯ [Pasted text #1 +2 lines]').rows })
  prompts.endAnswer('p')
  prompts.noteTyped('p', LONG_PASTE)
  expect(prompts.draftFor('p')).toEqual({ text: 'раз\nдва\nтри', shown: '' })
})

test('a prompt of which the pane shows only the end is still there', () => {
  screen.input = 'free'
  prompts.noteTyped('p', 'длинный текст')
  screen.input = 'blocked'
  expect([prompts.hasDraft('p'), prompts.begunText('p')]).toEqual([true, 'длинный текст'])
})

test('what the human began just before, and no screen shows yet, is not glued to the prompt', async () => {
  prompts.noteTyped('p', 'почини')
  setTimeout(() => Object.assign(screen, { rows: ['  ┃ почини'] }), 200)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(refused('текст человека'))
  expect(typed).toEqual([])
})

test('the same when a busy program shows it late', async () => {
  Object.assign(screen, { input: 'free' })
  prompts.noteTyped('p', 'почини')
  setTimeout(() => Object.assign(screen, { input: 'draft' }), 2000)
  expect((await timed(prompts.submit('p', 'задача', { skipWait: true })))[0]).toEqual(refused('текст человека'))
  expect(typed).toEqual([])
})

test('a command that a busy program draws late gets its Enter all the same', async () => {
  setTimeout(() => Object.assign(screen, { box: '/reload-plugins' }), 2000)
  expect((await timed(prompts.submitCommand('p', '/reload-plugins')))[0]).toBe(true)
  expect(typed.map(({ text }) => text)).toEqual(['/reload-plugins', ''])
})

test.each([
  ['a program at rest takes it', {}, {}, [true, 350], ['/reload', '']],
  ['not behind a draft', { box: 'a draft' }, {}, [false, 0], []],
  ['not after a question that opens meanwhile', {}, { asksHuman: true }, [false, 350], ['/reload']],
  ['not with what the human adds', {}, { box: '/reload now' }, [false, 350], ['/reload']],
  ['not into a shell', {}, { atShell: true }, [false, 350], ['/reload']],
])('a command: %s', async (_name, before, after, answer, texts) => {
  Object.assign(screen, before)
  setTimeout(() => Object.assign(screen, { box: '/reload' }, after), 100)
  expect(await timed(prompts.submitCommand('p', '/reload'))).toEqual(answer)
  expect(typed.map(({ text }) => text)).toEqual(texts)
})

test.each<[string, string[], Partial<typeof screen>, boolean]>([
  ['a prompt that a busy program does not show yet', ['почини', '\r'], { input: 'free' }, true],
  ['a prompt that begins with a path', ['/usage/a.ts почини', '\r'], { input: 'free' }, true],
  ["a command of the user's own", ['/review', '\r'], { input: 'blocked' }, true],
  ['his own too, though another begins so', ['/release', '\r'], { input: 'blocked' }, true],
  ['a recalled prompt', ['\x1b[A', '\r'], { input: 'draft' }, true],
  ['an unreadable program', ['\r'], { input: null }, true],
  ['Enter alone', ['\r'], { input: 'free' }, false],
  ['a look at the limits', ['/usage', '\r'], { input: 'blocked' }, false],
  ['its first letters', ['/usa\r'], { input: 'blocked' }, false],
  ['another model', ['/model opus', '\r'], { input: 'free' }, false],
  ['other rights, for the night', ['/permissions', '\r'], { input: 'free' }, false],
  ['what still runs in the background', ['/ps', '\r'], { input: 'free' }, false],
  ['the end of that', ['/stop', '\r'], { input: 'free' }, false],
  ['a new conversation, by its first letters', ['/cle', '\r'], { input: 'free' }, true],
])('whether a line that the human sends gives the program something to do: %s', (_name, keys, shown, works) => {
  Object.assign(screen, shown)
  for (const data of keys) prompts.noteTyped('p', data)
  expect(prompts.hasSentWork('p')).toBe(works)
})

test('what the human has sent is known before his program shows it', () => {
  Object.assign(screen, { input: 'free' })
  for (const key of ['Продолж', 'а', 'й', '\r']) prompts.noteTyped('p', key)
  expect(prompts.sentLine('p')).toBe('Продолжай')
  prompts.noteTyped('p', 'п')
  expect(prompts.sentLine('p')).toBeUndefined()
})

test('the same of what the application sends', async () => {
  const works: boolean[] = []
  onEnter = () => {
    works.push(prompts.entersWork('p'))
    Object.assign(screen, { input: 'free', output: `${screen.output}.` })
  }
  Object.assign(screen, { input: 'draft', box: '' })
  setTimeout(() => Object.assign(screen, { box: '/reload-plugins' }), 100)
  await timed(prompts.submitCommand('p', '/reload-plugins'))
  await timed(prompts.submit('p', 'задача', { skipWait: true }))
  expect([works, prompts.entersWork('p')]).toEqual([[false, true], true])
})

test.each([
  ['задача', true, true],
  ['/usage', false, false],
  // Whoever ends the program relies on nothing that it had promised.
  ['/exit', true, false],
  ['quit', true, false],
  ['/exit-codes в README', true, true],
])('whether %j from the application is work, and begins a turn that the program reports', async (text, works, turn) => {
  const entered: boolean[][] = []
  onEnter = () => {
    entered.push([prompts.entersWork('p'), prompts.entersTurn('p', '')])
    Object.assign(screen, { input: 'free', output: `${screen.output}.` })
  }
  await timed(prompts.submit('p', text, { skipWait: true }))
  expect(entered).toEqual([[works, turn]])
  // Other agents may send a line in one piece.
  expect(prompts.entersTurn('p', text)).toBe(turn)
})

test.each<[string, string[], 'limit' | 'network', string]>([
  ['nothing else', [], 'limit', '/goal resume'],
  ['to see his limits and his goal, and to go on', ['/status', '/goal', 'продолжай'], 'network', '/goal resume'],
  ['more, which the same limit has refused', ['и почини вход'], 'limit', '/goal resume'],
  ['something else, which the network has stopped', ['почини вход'], 'network', 'Продолжай'],
  ['something else, which has been continued before', ['почини вход', 'Продолжай'], 'network', 'Продолжай'],
  ['something else, and for more after its answer', ['почини вход', ANSWER, 'и выход', '/goal'], 'limit', 'Продолжай'],
  ['something else, and then for the goal again', ['почини вход', ANSWER, '/goal resume'], 'limit', '/goal resume'],
])('a Codex whose goal has met a limit goes on as the user wants, who has asked for %s', (_what, lines, stop, text) => {
  const send = (line: string) => (line === ANSWER ? prompts.noteAnswered('p') : prompts.noteTyped('p', `${line}\r`))
  Object.assign(screen, { harness: 'codex', input: 'free', rows: CODEX.working })
  for (const line of ['и покрой users', ANSWER]) send(line)
  screen.rows = CODEX.goalAtLimit
  lines.forEach(send)
  expect(prompts.continuation('p', stop)).toBe(text)
})

test('a prompt that its program does not put aside, but sends with the next Enter, is not kept', () => {
  Object.assign(screen, { input: 'draft', typedLines: 'почини вход' })
  prompts.notePutAside('p')
  prompts.noteTyped('p', '\x13')
  prompts.noteTyped('p', '\r')
  Object.assign(screen, { input: 'free', typedLines: '' })
  // A slow program may still say that it has put it aside.
  expect(prompts.promptAside('p')).toBe('почини вход')
  vi.advanceTimersByTime(5000)
  expect(prompts.promptAside('p')).toBe('')
})

test('a prompt that was put aside is kept also where the program says so in other words', () => {
  Object.assign(screen, { input: 'draft', typedLines: 'почини вход' })
  prompts.notePutAside('p')
  prompts.noteTyped('p', '\x13')
  Object.assign(screen, { input: 'free', typedLines: '' })
  vi.advanceTimersByTime(5000)
  expect(prompts.promptAside('p')).toBe('почини вход')
  Object.assign(screen, { input: 'draft', typedLines: 'спроси ls' })
  prompts.noteTyped('p', '\r')
  Object.assign(screen, { input: 'free', typedLines: '' })
  expect(prompts.promptAside('p')).toBe('почини вход')
  // It is back after that prompt.
  Object.assign(screen, { input: 'draft', typedLines: 'почини вход' })
  expect(prompts.promptAside('p')).toBe('')
})

test('a prompt that comes back right after a quick answer is kept without that answer', () => {
  Object.assign(screen, { input: 'draft', typedLines: 'почини вход' })
  prompts.noteTyped('p', 'почини вход')
  prompts.notePutAside('p')
  Object.assign(screen, { input: 'free', typedLines: '' })
  for (const key of ['спроси', '\r', '1']) prompts.noteTyped('p', key)
  vi.advanceTimersByTime(5000)
  Object.assign(screen, { input: 'draft', typedLines: 'почини вход' })
  expect([prompts.promptAside('p'), prompts.draftOf('p')]).toEqual(['', 'почини вход'])
})
