// @vitest-environment happy-dom
import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'
import { parseInTurns } from './output-turns.ts'

const PIECE = 'a line of a flood\r\n'.repeat(1700)

test('terminals take turns, the one with the keyboard first, and each keeps its own order', async () => {
  const parsed: string[] = []
  const open = (name: string) => {
    const textarea = document.createElement('textarea')
    document.body.append(textarea)
    const term = Object.assign(new headless.Terminal({ allowProposedApi: true }), { textarea }) as unknown as Terminal
    const end = parseInTurns(term, () => {})
    let count = 0
    const write = (text: string) => {
      const label = `${name}${count++}`
      term.write(text, () => parsed.push(label))
    }
    return { textarea, write, end }
  }
  const [left, right, typed, closed] = [open('l'), open('r'), open('t'), open('c')]
  typed.textarea.focus()
  for (let n = 0; n < 30; n++) for (const one of [left, right]) one.write(PIECE)
  closed.write('never')
  closed.end()
  await vi.waitFor(() => expect(parsed.length).toBeGreaterThan(0), { interval: 0 })
  const before = parsed.length
  typed.write('echo')
  await vi.waitFor(() => expect(parsed).toHaveLength(61), { interval: 1 })
  expect(parsed[before]).toBe('t0')
  const of = (name: string) => parsed.filter((label) => label.startsWith(name))
  for (const name of ['l', 'r']) expect(of(name)).toEqual(Array.from({ length: 30 }, (_, n) => `${name}${n}`))
  // Neither flood waits for the end of the other.
  expect(parsed.indexOf('r0')).toBeLessThan(parsed.indexOf('l5'))
  expect(parsed.indexOf('l0')).toBeLessThan(parsed.indexOf('r5'))
})
