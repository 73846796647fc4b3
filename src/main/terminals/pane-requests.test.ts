import { expect, test, vi } from 'vitest'
import type { PtyBackend } from './backend.ts'
import { type PaneNeighbours, passThrough } from './neighbours.ts'
import { createTestTerminals, TestPage } from './testing.ts'

function start(neighbours: Partial<PaneNeighbours> = {}) {
  const backend = {
    has: vi.fn(() => true),
    ack: vi.fn(),
    resetFlow: vi.fn(),
    write: vi.fn(),
    getBuffer: () => 'buffer',
  }
  const pages = [new TestPage(), new TestPage()] as const
  const terminals = createTestTerminals(() => backend as unknown as PtyBackend, [...pages], { neighbours })
  const print = (data: string, seq?: number) => terminals.emitPty('pty:data', { paneId: 't1', data, seq })
  return { ...terminals, backend, pages, print }
}

test('output goes to the pages that watch; what nobody watches is acknowledged at once', () => {
  const { pages, requests, backend, print } = start()
  const [first, second] = pages
  print('a', 1)
  print('note')
  expect(backend.ack.mock.calls).toEqual([['t1', 1]])
  requests.ptyWatch('t1', first.page)
  requests.ptyWatch('t1', second.page)
  print('b', 2)
  second.emit('destroyed')
  print('c', 3)
  expect(first.payloads('pty:data')).toHaveLength(2)
  expect(second.payloads('pty:data')).toHaveLength(1)
  expect(backend.ack).toHaveBeenCalledTimes(1)
  first.emit('navigated', { sameDocument: true })
  expect(backend.resetFlow).not.toHaveBeenCalled()
  first.emit('navigated', { sameDocument: false })
  expect(backend.resetFlow).toHaveBeenCalledWith('t1')
  print('d', 4)
  expect(backend.ack).toHaveBeenLastCalledWith('t1', 4)
})

test('a pane that prints is announced at most twice a second', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { pages, requests, print } = start()
  requests.ptyActivityWatch(true, pages[0].page)
  requests.ptyActivityWatch('yes', pages[1].page)
  for (const wait of [0, 200, 300, 1]) {
    vi.advanceTimersByTime(wait)
    print('.')
  }
  vi.useRealTimers()
  expect(pages[0].payloads('pty:activity')).toHaveLength(2)
  expect(pages[1].payloads('pty:activity')).toHaveLength(0)
})

test.each([
  { keys: 'a letter', data: 'a', touched: true, human: true, line: false },
  { keys: 'Enter', data: '\r', touched: true, human: true, line: true },
  { keys: 'an arrow key', data: '\x1b[A', touched: false, human: true, line: false },
  { keys: 'a paste', data: '\x1b[200~a\nb\x1b[201~', touched: true, human: true, line: true },
  { keys: 'a mouse report', data: '\x1b[<0;10;5M\x1b[<0;10;5m', touched: false, human: false, line: false },
  { keys: 'an old mouse report', data: '\x1b[M !!', touched: false, human: false, line: false },
  { keys: 'a focus report', data: '\x1b[I', touched: false, human: false, line: false },
])('$keys reaches the program and those whom it concerns', ({ data, touched, human, line }) => {
  const touch = vi.fn()
  const input = vi.fn()
  const giveUpContinuation = vi.fn()
  const { requests, backend } = start({
    sleeper: { ...passThrough.sleeper, touch },
    harness: { ...passThrough.harness, input },
    limits: { ...passThrough.limits, giveUpContinuation },
  })
  requests.ptyInput({ paneId: 't1', data })
  expect(backend.write).toHaveBeenCalledWith('t1', data)
  expect([touch, input, giveUpContinuation].map((told) => told.mock.calls.length > 0)).toEqual([touched, human, line])
})

test('input that is marked as binary reaches the program as one byte for each character', () => {
  const { requests, backend } = start()
  requests.ptyInput({ paneId: 't1', data: '\x1b[M \xc8!', binary: true })
  expect(backend.write).toHaveBeenCalledWith('t1', Buffer.from([27, 91, 77, 32, 200, 33]))
})

test.each([
  { name: 'a program that ended', neighbours: {}, reason: 'exited', announced: 1 },
  { name: 'a lost program', neighbours: {}, interrupted: true, reason: 'interrupted', announced: 1 },
  {
    name: 'a pane that sleeps',
    neighbours: { sleeper: { ...passThrough.sleeper, staysAsleep: () => true } },
    reason: undefined,
    announced: 0,
  },
  {
    name: 'the end of the application',
    neighbours: { app: { ...passThrough.app, quitting: () => true } },
    reason: undefined,
    announced: 0,
  },
])('the exit of $name', ({ neighbours, interrupted, reason, announced }) => {
  const paneEnded = vi.fn()
  const { emitPty, pages } = start({ ...neighbours, harness: { ...passThrough.harness, paneEnded } })
  emitPty('pty:exit', { paneId: 't1', exitCode: 0, interrupted })
  expect(paneEnded.mock.calls).toEqual(reason ? [['t1', reason]] : [])
  expect(pages[0].payloads('pty:exit')).toHaveLength(announced)
})

test('a snapshot names the last batch it holds, and the modes of the program', async () => {
  const { requests, backend, print } = start()
  print('\x1b[?1049h\x1b[?1003h\x1b[?2004hscreen', 5000)
  const snapshot = await requests.ptySnapshot('t1')
  expect(snapshot).toMatchObject({ seq: 5000, cols: 120, rows: 30 })
  expect(snapshot?.data).toMatch(/^\x1b\]7787;size=120x30\x07[\s\S]*screen[\s\S]*\x1b\[\?1003h\x1b\[\?2004h$/)
  expect(requests.ptyBuffer('t1')).toBe('\x1b[?1049h\x1b[H\x1b[?1003h\x1b[?2004hbuffer')
  backend.has.mockReturnValue(false)
  expect(await requests.ptySnapshot('t1')).toBeNull()
})

test.each([
  ['t1', ' '],
  ['t1', 'x'.repeat(100_001)],
  [7, 'text'],
  ['t1', undefined],
])('the prompt %s %.5s is refused', async (paneId, text) => {
  const submitPrompt = vi.fn(async () => true)
  const { requests } = start({ harness: { ...passThrough.harness, submitPrompt } })
  expect(await requests.paneSubmit(paneId, text)).toBe(false)
  expect(submitPrompt).not.toHaveBeenCalled()
})

test('malformed messages are dropped', () => {
  const { requests, backend, pages, mirror } = start()
  for (const message of [undefined, null, 'text', {}, { paneId: 7, data: 'a' }, { paneId: 't1', data: 7 }]) {
    requests.ptyInput(message)
    requests.ptyResize(message)
    requests.ptyKill(message && typeof message === 'object' && 'data' in message ? {} : message)
    requests.ptyAck(message)
    requests.ptySpawn(message && typeof message === 'object' && 'data' in message ? {} : message)
    requests.termDebug(message && typeof message === 'object' ? undefined : message)
  }
  requests.paneShown('t1', pages[0].page)
  expect(backend.write).not.toHaveBeenCalled()
  expect(backend.ack).not.toHaveBeenCalled()
  expect(mirror.all()).toEqual([])
})
