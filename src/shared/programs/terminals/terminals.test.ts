import headless from '@xterm/headless'
import { describe, expect, test } from 'vitest'
import { resizeForFullRepaint, tagSnapshotSize, untagSnapshot } from './index.ts'

const tag = (size: string) => `\x1b]7787;size=${size}\x07`

test.each([
  { text: `${tag('80x24')}body`, size: { cols: 80, rows: 24 }, body: 'body' },
  { text: `${tag('1x5')}body`, size: undefined, body: 'body' },
  { text: `${tag('12345x5')}body`, size: undefined, body: `${tag('12345x5')}body` },
  { text: `x${tag('80x24')}`, size: undefined, body: `x${tag('80x24')}` },
])('the size tag of $text', ({ text, size, body }) => {
  expect(untagSnapshot(text)).toEqual({ size, body })
})

test('a text never carries two tags', () => {
  expect(tagSnapshotSize(`${tag('80x24')}body`, 100, 30)).toBe(`${tag('100x30')}body`)
})

describe('a program that redraws its screen after each resize', () => {
  const write = (term: headless.Terminal, text: string) => new Promise<void>((done) => term.write(text, done))
  const frame = (rows: number) =>
    `\x1b[H\x1b[J${Array.from({ length: rows - 2 }, (_, row) => `row ${row}`).join('\r\n')}`

  test.each([{ windowsPty: {} }, { windowsPty: { backend: 'conpty' as const, buildNumber: 22621 } }])(
    'leaves no copies of it in the history ($windowsPty)',
    async ({ windowsPty }) => {
      const term = new headless.Terminal({ cols: 80, rows: 20, allowProposedApi: true, windowsPty })
      await write(term, `${'old\r\n'.repeat(30)}${frame(20)}`)
      for (const rows of [30, 20, 30, 20, 30]) {
        resizeForFullRepaint(term, 80, rows)
        await write(term, frame(rows))
      }
      const { active } = term.buffer
      const lines = Array.from({ length: active.length }, (_, row) => active.getLine(row)?.translateToString(true))
      expect(lines.filter((line) => line === 'row 3')).toHaveLength(1)
      expect(term.options.windowsPty).toEqual(windowsPty)
    },
  )

  test('and could not be started leaves the message and the prompt on a smaller screen', async () => {
    const term = new headless.Terminal({ cols: 80, rows: 30, allowProposedApi: true })
    await write(term, 'claude: command not found\r\n$ ')
    resizeForFullRepaint(term, 80, 12)
    await write(term, 'ls')
    const { active } = term.buffer
    const shown = [0, 1].map((row) => active.getLine(active.viewportY + row)?.translateToString(true))
    expect(shown).toEqual(['claude: command not found', '$ ls'])
  })
})
