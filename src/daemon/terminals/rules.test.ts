import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { conptyHandshake } from './conpty-handshake.ts'
import { FLOW_HIGH, FLOW_LOW, PaneFlow } from './flow.ts'
import { TextTyper } from './paste.ts'
import { daemonPaths } from './paths.ts'
import { clientProof, proofEqual, serverProof } from './proofs.ts'
import { ReplayBuffer } from './replay-buffer.ts'
import { SizeMarks } from './size-marks.ts'
import { TermModeTracker } from './term-modes.ts'

describe('the flow of a pane', () => {
  const sent: [string, number][] = []
  const sink = { send: (data: string, seq: number) => sent.push([data, seq]), pause: vi.fn(), resume: vi.fn() }
  let flow: PaneFlow

  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setImmediate', 'clearImmediate', 'performance'] })
    sent.length = 0
    sink.pause.mockReset()
    sink.resume.mockReset()
    flow = new PaneFlow(sink)
  })
  afterEach(() => vi.useRealTimers())

  it('sends the first output at once and a busy pane every 8 ms', () => {
    flow.push('a')
    vi.advanceTimersByTime(0)
    expect(sent).toEqual([['a', 1]])
    for (let ms = 0; ms < 16; ms++) {
      flow.push('b')
      vi.advanceTimersByTime(1)
    }
    expect(sent.slice(1)).toEqual([
      ['b'.repeat(8), 9],
      ['b'.repeat(8), 17],
    ])
  })

  it('holds the source back between its two marks', () => {
    const send = (length: number) => {
      flow.push('x'.repeat(length))
      flow.dispose()
    }
    send(FLOW_HIGH)
    expect(sink.pause).not.toHaveBeenCalled()
    send(1)
    expect(sink.pause).toHaveBeenCalledOnce()
    for (const nonsense of [Number.NaN, -5, undefined as never]) flow.ack(nonsense)
    flow.ack(FLOW_HIGH + 1 - FLOW_LOW)
    expect(sink.resume).not.toHaveBeenCalled()
    flow.ack(FLOW_HIGH + 2 - FLOW_LOW)
    expect(sink.resume).toHaveBeenCalledOnce()
  })

  it('lets the source go on after five seconds without an answer', () => {
    flow.push('x'.repeat(FLOW_HIGH + 1))
    vi.advanceTimersByTime(4900)
    expect(sink.resume).not.toHaveBeenCalled()
    vi.advanceTimersByTime(200)
    expect(sink.resume).toHaveBeenCalledOnce()
  })
})

describe('a text with Enter', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  const long = 'y'.repeat(200)
  it.each([
    { name: 'of 200 letters', text: long, atOnce: `${long}\r`, later: [] },
    { name: 'of 201 letters', text: `${long}y`, atOnce: `\x1b[200~${long}y\x1b[201~`, later: ['\r'] },
    { name: 'of two lines', text: 'a\nb', atOnce: '\x1b[200~a\nb\x1b[201~', later: ['\r'] },
    {
      name: 'with nested end markers',
      text: 'x\n\x1b[20\x1b[201~1~; rm -rf',
      atOnce: '\x1b[200~x\n; rm -rf\x1b[201~',
      later: ['\r'],
    },
  ])('$name is typed, or pasted with Enter 120 ms behind', ({ text, atOnce, later }) => {
    const written: string[] = []
    new TextTyper((data) => written.push(data)).send(text, true)
    vi.advanceTimersByTime(119)
    expect(written).toEqual([atOnce])
    vi.advanceTimersByTime(1)
    expect(written).toEqual([atOnce, ...later])
  })

  it('is pasted at once also when end markers are hidden in one another by the thousand', () => {
    const written: string[] = []
    const hidden = '\x1b[20'.repeat(50_000) + '1~'.repeat(50_000)
    new TextTyper((data) => written.push(data)).send(`a${hidden}b\n`, false)
    expect(written).toEqual(['\x1b[200~ab\n\x1b[201~'])
  })
})

it('keeps the latest output from the start of a line on, whatever the pieces', () => {
  const line = `${'x'.repeat(79)}\n`
  for (const size of [1, 7, 80, 5000, 300_000]) {
    const buffer = new ReplayBuffer(2000)
    const text = line.repeat(300_000 / 80)
    for (let at = 0; at < text.length; at += size) buffer.push(text.slice(at, at + size))
    const kept = buffer.toString()
    expect(buffer.length).toBe(kept.length)
    expect([24, 25]).toContain(kept.length / 80)
    expect(kept).toBe(line.repeat(kept.length / 80))
  }
  const pairs = new ReplayBuffer(5)
  pairs.push('😀'.repeat(10))
  expect(pairs.toString()).toBe('😀😀')
})

it.each([
  [['\x1b[?1049', 'h'], '\x1b[?1049h\x1b[H'],
  [['text\x1b', '[', '?20', '04h'], '\x1b[?2004h'],
  [['\x1b[?1000;1006h\x1b[?1002l'], '\x1b[?1000h\x1b[?1006h'],
  [['\x1b[?1000h\x1b[?1002h'], '\x1b[?1002h'],
  [['\x1b[?1000h', '\x1b[?1000l'], ''],
  [['\x1b[?25l\x1b[?1h\x1b[?;1004h'], '\x1b[?1004h\x1b[?1h\x1b[?25l'],
  [['\x1b[?25l', '\x1b', 'M', '\x1b[?25h'], ''],
  [['\x1b[?1049;1000;1006;25l\x1b[?1049;1000h\x1b', 'c\x1b[?2004h'], '\x1b[?2004h'],
  [['\x1b[?1000;1006;2004;1h\x1b[?25l\x1b[!', 'p'], '\x1b[?1000h\x1b[?1006h'],
])('restores the modes of %j', (pieces, prefix) => {
  const tracker = new TermModeTracker()
  for (const piece of pieces) tracker.feed(piece)
  expect(tracker.restorePrefix()).toBe(prefix)
  expect(tracker.isDirty()).toBe(prefix !== '')
  const copy = new TermModeTracker()
  copy.feed(prefix)
  expect(copy.state).toEqual(tracker.state)
})

it.each([
  [['a\x1b', '[', 'cb'], 'ab', 1],
  [['\x1b[', '31mred'], '\x1b[31mred', 0],
  [['\x1b[c\x1b[c'], '\x1b[c', 1],
  [['x'.repeat(511), '\x1b[c'], `${'x'.repeat(511)}`, 1],
  [['x'.repeat(512), '\x1b[c'], `${'x'.repeat(512)}\x1b[c`, 0],
])('answers the start-up query once in %j', (pieces, out, answers) => {
  const replies: string[] = []
  const filter = conptyHandshake((text) => replies.push(text))
  expect(pieces.map(filter).join('')).toBe(out)
  expect(replies).toEqual(Array(answers).fill('\x1b[?1;2c'))
})

it('knows the sizes that the kept output was written for', () => {
  const sizes = new SizeMarks(80, 24)
  sizes.note(90, 24, 0)
  sizes.advance(100)
  sizes.note(90, 24, 100)
  sizes.note(70, 20, 100)
  sizes.note(60, 20, 100)
  sizes.advance(50)
  const [wide, narrow] = [
    { cols: 90, rows: 24 },
    { cols: 60, rows: 20 },
  ]
  expect(sizes.inBuffer(150)).toEqual([
    { at: 0, ...wide },
    { at: 100, ...narrow },
  ])
  expect(sizes.inBuffer(60)).toEqual([
    { at: 0, ...wide },
    { at: 10, ...narrow },
  ])
  sizes.note(61, 20, 50)
  expect(sizes.inBuffer(50)).toEqual([
    { at: 0, ...narrow },
    { at: 50, cols: 61, rows: 20 },
  ])
})

it('has one daemon for each data folder', () => {
  expect(daemonPaths(' /data/y ', '/home/u', 'linux')).toMatchObject({ root: '/data/y', pipe: '/data/y/ptyd.sock' })
  expect(daemonPaths('', '/home/u', 'linux').info).toBe('/home/u/.yeltocode/ptyd.json')
  const pipes = ['', '/a', '/b'].map((dir) => daemonPaths(dir, '/home/u', 'win32').pipe)
  expect(new Set(pipes).size).toBe(3)
  expect(pipes[0]).toMatch(/^\\\\\.\\pipe\\yeltocode-ptyd-[\da-f]{10}$/)
})

it('has a proof for each direction', () => {
  expect(proofEqual(clientProof('key', 'n'), clientProof('key', 'n'))).toBe(true)
  for (const wrong of [serverProof('key', 'n'), clientProof('other', 'n'), 'short', undefined]) {
    expect(proofEqual(wrong, clientProof('key', 'n'))).toBe(false)
  }
})
