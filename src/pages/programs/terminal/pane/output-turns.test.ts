// @vitest-environment happy-dom
import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseInTurns } from './output-turns.ts'

const PIECE = 'a line of a flood\r\n'.repeat(1700)

test('terminals take turns, the one with the keyboard first, and each keeps its own order', async () => {
  // Each look at the clock takes a millisecond, whatever the machine does meanwhile.
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => ++now)
  const parsed: string[] = []
  const open = (name: string) => {
    const textarea = document.createElement('textarea')
    document.body.append(textarea)
    const term = Object.assign(new headless.Terminal({ allowProposedApi: true }), { textarea }) as unknown as Terminal
    const { dispose: end } = parseInTurns(term)
    let count = 0
    const write = (text: string) => {
      const label = `${name}${count++}`
      return new Promise((done) => term.write(text, () => done(parsed.push(label))))
    }
    return { textarea, write, end }
  }
  const [left, right, typed, closed] = [open('l'), open('r'), open('t'), open('c')]
  typed.textarea.focus()
  const floods = Array.from({ length: 30 }, () => [left.write(PIECE), right.write(PIECE)]).flat()
  void closed.write('never')
  closed.end()
  await floods[0]
  const before = parsed.length
  await Promise.all([typed.write('echo'), ...floods])
  expect(parsed).toHaveLength(61)
  expect(parsed[before]).toBe('t0')
  const of = (name: string) => parsed.filter((label) => label.startsWith(name))
  for (const name of ['l', 'r']) expect(of(name)).toEqual(Array.from({ length: 30 }, (_, n) => `${name}${n}`))
  // Neither flood waits for the end of the other.
  expect(parsed.indexOf('r0')).toBeLessThan(parsed.indexOf('l5'))
  expect(parsed.indexOf('l0')).toBeLessThan(parsed.indexOf('r5'))
})

test('after a key the other terminals wait for its echo, or for 20 ms when none comes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const open = () => {
    const term = new headless.Terminal({ allowProposedApi: true }) as unknown as Terminal
    const turns = parseInTurns(term)
    onTestFinished(turns.dispose)
    return { turns, write: (text: string) => new Promise<void>((done) => term.write(text, done)) }
  }
  const [typed, flooded] = [open(), open()]
  for (const end of [typed.turns.noteDrawn, () => vi.advanceTimersByTime(20)]) {
    const before = flooded.turns.progress.parsed
    typed.turns.noteKey()
    const flood = flooded.write('flood')
    await typed.write('x')
    expect(flooded.turns.progress.parsed).toBe(before)
    end()
    await flood
  }
})

test('a terminal draws what follows an output that made it fail', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const term = new headless.Terminal({ allowProposedApi: true }) as unknown as Terminal
  onTestFinished(parseInTurns(term).dispose)
  term.parser.registerCsiHandler({ final: 'y' }, () => {
    throw new Error('broken')
  })
  const write = (text: string) => new Promise<void>((done) => term.write(text, done))
  await Promise.all([write('one \x1b[y lost'), write('two')])
  expect(term.buffer.active.getLine(0)?.translateToString(true)).toBe('one two')
})
