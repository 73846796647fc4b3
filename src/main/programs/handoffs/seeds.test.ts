import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { createEvents } from '#shared/base'
import { createSeeds } from './seeds.ts'

const PLAIN = { agent: 'custom', seedPrompt: 'продолжай' } as const
const STRICT = { ...PLAIN, seedReadyRequired: true }
const MINUTE = 60_000

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function createPane() {
  const events = createEvents<{ output: [string, string] }>('test')
  const pane = { alive: true, shows: '' as '' | 'dialog' | 'prompt' }
  /** what happened, with its second */
  const log: string[] = []
  const note = (what: string) => log.push(`${Date.now() / 1000} ${what}`)
  const seeds = createSeeds({
    clock: systemClock,
    has: () => pane.alive,
    onOutput: (listener) => events.on('output', listener),
    async submit(_, prompt, { signal, onWait }) {
      if (signal?.aborted) return { ok: false, reason: 'остановлено' }
      if (pane.shows === 'dialog') onWait?.('вопрос')
      note(prompt)
      return { ok: true }
    },
    seedReady: () => pane.shows === 'prompt',
    seedBlocked: () => pane.shows === 'dialog',
    shellPrompts: [/^\S+@\S+.*[$>]$/],
    warn: (_, message) => note(message.split(' ').slice(0, 3).join(' ')),
  })
  return { pane, log, seeds, print: (data: string, paneId = 'p') => events.emit('output', paneId, data) }
}

test.each([
  ['a prompt', ['привет\r\n\x1b[1m❯\x1b[0m \x1b]0;заголовок окна\x07'], ['1.5 продолжай']],
  ['the alternate screen, in two pieces', ['\x1b[?10', '49h рамка'], ['1.5 продолжай']],
  ['no prompt', ['загрузка'], ['30 продолжай', '30 CLI не подтвердил']],
  ['a shell', ['me@host ~>'], ['30 панель не приняла']],
  ['a shell after the alternate screen', ['\x1b[?1049h', '\x1b[?1049l\r\nme@host:~$ '], ['30 панель не приняла']],
])('a plain seed for a pane that shows %s', async (_, output, expected) => {
  const { seeds, print, log } = createPane()
  seeds.stashSeed('p', PLAIN)
  const delivered = seeds.deliverSeed({ paneId: 'p', agent: 'custom' })
  for (const piece of output) print(piece)
  print('\n❯', 'another')
  await vi.runAllTimersAsync()
  await delivered
  expect(await seeds.deliverSeed({ paneId: 'p', agent: 'custom' })).toBe(false)
  expect(log).toEqual(expected)
})

test('a plain seed that has waited for an answer was not sent blindly', async () => {
  const { seeds, log, pane } = createPane()
  pane.shows = 'dialog'
  seeds.stashSeed('p', PLAIN)
  void seeds.deliverSeed({ paneId: 'p', agent: 'custom' })
  await vi.runAllTimersAsync()
  expect(log).toEqual(['30 Ответьте на вопрос', '30 продолжай'])
})

test('a seed waits for quiet, and is dropped with its program', async () => {
  const { seeds, print, log, pane } = createPane()
  seeds.stashSeed('p', PLAIN)
  const typed = seeds.deliverSeed({ paneId: 'p', agent: 'custom' })
  for (let second = 0; second < 5; second++) {
    print('❯')
    await vi.advanceTimersByTimeAsync(1000)
  }
  pane.alive = false
  await vi.runAllTimersAsync()
  expect([await typed, log]).toEqual([false, []])
})

test.each([
  [5 * MINUTE, '320.25 продолжай'],
  [11 * MINUTE, '600 История перенесена, но'],
])('a strict seed behind a question that stays for %i ms', async (openMs, end) => {
  const { seeds, log, pane } = createPane()
  pane.shows = 'dialog'
  seeds.stashSeed('p', STRICT)
  void seeds.deliverSeed({ paneId: 'p', agent: 'custom' })
  await vi.advanceTimersByTimeAsync(openMs)
  pane.shows = ''
  await vi.advanceTimersByTimeAsync(20_000)
  pane.shows = 'prompt'
  await vi.runAllTimersAsync()
  expect(log).toEqual(['1.5 Ответьте на вопрос', end])
})

test('a seed outlasts a start that did not happen, but not a later hand-off', async () => {
  const { seeds, log } = createPane()
  seeds.stashSeed('old', PLAIN)
  vi.advanceTimersByTime(11 * MINUTE)
  for (const paneId of ['p', 'moved']) seeds.stashSeed(paneId, PLAIN)
  seeds.stashSeed('moved', { agent: 'claude' })
  for (const paneId of ['old', 'p', 'moved']) seeds.noteNotRestarted(paneId)
  expect(log).toEqual(['660 панель не перезапускалась'])
})

test('a strict seed that the user forestalls is not typed', async () => {
  const { seeds, log, pane } = createPane()
  for (const paneId of ['waiting', 'p']) seeds.stashSeed(paneId, STRICT)
  seeds.stashSeed('plain', PLAIN)
  const typed = seeds.deliverSeed({ paneId: 'p', agent: 'custom' })
  expect(['waiting', 'p', 'plain'].map(seeds.willContinue)).toEqual([true, true, false])
  await vi.advanceTimersByTimeAsync(1000)
  pane.shows = 'prompt'
  for (const paneId of ['waiting', 'p']) seeds.dropSeed(paneId)
  await vi.runAllTimersAsync()
  expect([
    await typed,
    await seeds.deliverSeed({ paneId: 'waiting', agent: 'custom' }),
    seeds.willContinue('p'),
    log,
  ]).toEqual([false, false, false, []])
})

test('a seed is for the program that it was made for', async () => {
  const { seeds, print, log } = createPane()
  seeds.stashSeed('p', PLAIN)
  const deliveries = [seeds.deliverSeed({ paneId: 'p', agent: 'claude' })]
  print('❯')
  await vi.runAllTimersAsync()
  expect(log).toEqual([])
  deliveries.push(seeds.deliverSeed({ paneId: 'p', agent: 'custom' }))
  print('❯')
  await vi.runAllTimersAsync()
  expect([await Promise.all(deliveries), log]).toEqual([[false, true], [expect.stringContaining('продолжай')]])
})
