import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { limitOutputCost } from './output-limits.ts'
import { nextParseStep } from './parse-step.ts'

const MOST = 2 ** 31 - 1

async function print(output: string, limited = true) {
  const term = new headless.Terminal({ cols: 20, rows: 4, scrollback: 2000, allowProposedApi: true })
  if (limited) limitOutputCost(term)
  const titles: string[] = []
  term.onTitleChange((title) => titles.push(title))
  await new Promise<void>((done) => term.write(output, done))
  const { active } = term.buffer
  const lines = Array.from({ length: active.length }, (_, at) => active.getLine(at)!.translateToString(true))
  return { term, titles, screen: { lines, cursor: [active.cursorX, active.cursorY] } }
}

test.each([...'STLMIZ'])('the largest count of CSI %s does what a large one does without limits', async (final) => {
  const output = (count: number) => `a\r\nb\r\nc\r\nd\x1b[2;10H\x1b[${count}${final}!`
  expect((await print(output(MOST))).screen).toEqual((await print(output(500), false)).screen)
  expect((await print(output(2))).screen).toEqual((await print(output(2), false)).screen)
})

test.each([
  ['a repeat fills a line at most', `x\x1b[${MOST}b`, ['x'.repeat(20), 'x', '', '']],
  ['a cell keeps its first marks', `a${'\u0301'.repeat(30_000)}b`, [`a${'\u0301'.repeat(15)}b`, '', '', '']],
  ['the longest emoji stays whole', '🏴\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}', undefined],
  ['erasing above the last cell goes on', 'a\x1b[4;20H\x1b[1J\x1b[?1J\x1b[Hb', ['b', '', '', '']],
])('%s', async (_, output, lines) => {
  expect((await print(output)).screen.lines).toEqual(lines ?? [output, '', '', ''])
})

test.each([
  ['a blank that is erased again', `${'x'.repeat(20)} \r\x1b[Kabc`, true],
  ['a row that was made shorter', `${'x'.repeat(20)} \r\x1b[K\x1b[A\x1b[19C\x1b[K\x1b[B\r\x1b[Kabc`, false],
  ['text that is erased', `${'x'.repeat(20)}old\r\x1b[Kabc`, false],
  ['a cursor that only moves there', `${'x'.repeat(20)}abc\x1b[A\r\r\n`, true],
  ['a whole row that is written above it', `${'x'.repeat(20)}abc\x1b[A\r${'y'.repeat(20)}\r\nabc`, false],
  ['a shorter line that is written above it', `${'x'.repeat(20)}abc\x1b[A\r\x1b[Ky\r\nabc`, false],
  ['a line that just fits now', `${'x'.repeat(20)}y\x1b[A\r${'x'.repeat(19)}\x1b[K\r\n\r\x1b[Kabc`, false],
])('whether a line goes on behind %s', async (_, output, goesOn) => {
  const { term, screen } = await print(output)
  expect([term.buffer.active.getLine(1)?.isWrapped, screen.lines[1]]).toEqual([goesOn, 'abc'])
})

test('a line goes on behind a cursor that moves past a wide character without room', async () => {
  const { term } = await print(`${'x'.repeat(19)}字\x1b[A\r\r\n`)
  expect(term.buffer.active.getLine(1)?.isWrapped).toBe(true)
})

test('a row that goes on is erased up to its end', async () => {
  const { term } = await print(`${'x'.repeat(20)} \r\x1b[44m\x1b[K`)
  expect(term.buffer.active.getLine(1)?.getCell(19)?.getBgColor()).toBe(4)
})

test('a title of a megabyte is dropped, and the next one is heard', async () => {
  expect((await print(`\x1b]0;${'x'.repeat(1e6)}\x07\x1b]2;work\x07`)).titles).toEqual(['work'])
})

test.each([
  ['many links in one place', '\x1b]8;;https://a.example\x07a\r'.repeat(1500)],
  ['one link that never ends', `\x1b]8;;https://a.example\x07${'a\r\n'.repeat(1500)}`],
])('%s leave a thousand markers', async (_, output) => {
  expect((await print(output)).term.markers).toHaveLength(1000)
})

test.each([
  ['colours and moves', '\x1b[38;5;75mtext\x1b[2;1H\x1b[K', 3],
  ['resets', '\x1bc', 63],
  ['scrolls in their one-character form', '\x9b9S', 63],
])('the steps through a thousand %s', (_, piece, count) => {
  const output = piece.repeat(1000)
  const steps: string[] = []
  for (let at = 0; at < output.length; at += steps.at(-1)!.length) steps.push(nextParseStep(output, at))
  expect(steps.join('')).toBe(output)
  expect(steps).toHaveLength(count)
})
