import unicode11 from '@xterm/addon-unicode11'
import headless, { type ITerminalAddon } from '@xterm/headless'
import { expect, test, vi } from 'vitest'
import { speedUpPlainText } from './plain-print.ts'

const TEXTS = [
  'a',
  'word ',
  'lqk',
  'слово',
  '├─',
  '𝐀',
  '日本',
  '😀',
  '\u0301',
  '\u200d',
  'x'.repeat(11),
  '\r\n',
  '\r',
  '\b',
]
const CSI = [
  '31;44m',
  '0m',
  '4:3m',
  '4h',
  '4l',
  '?7l',
  '?7h',
  '?1049h',
  '?1049l',
  '2;3r',
  'r',
  'H',
  '3D',
  '2C',
  'A',
  '3b',
]
const OTHERS = ['\x1b(0', '\x1b(B', '\x1b]8;;https://example.com\x07', '\x1b]8;;\x07', '\x1b[!p']
const PIECES = [...TEXTS, ...TEXTS, ...CSI.map((rest) => `\x1b[${rest}`), ...OTHERS]

interface Core {
  writeSync(text: string): void
  buffer: { x: number; y: number; lines: { _array: unknown[] } }
  _inputHandler: { print(): void; onRequestRefreshRows(listener: (...rows: number[]) => void): void }
}

function createTerminal() {
  const term = new headless.Terminal({ cols: 12, rows: 4, scrollback: 2, allowProposedApi: true, logLevel: 'off' })
  term.loadAddon(new unicode11.Unicode11Addon() as unknown as ITerminalAddon)
  term.unicode.activeVersion = '11'
  const { _core: core } = term as unknown as { _core: Core }
  let redrawn: number[] = []
  core._inputHandler.onRequestRefreshRows((...rows) => {
    redrawn = rows
  })
  return { term, core, state: () => JSON.stringify([core.buffer.x, core.buffer.y, core.buffer.lines._array, redrawn]) }
}

test('any output leaves the same cells, cursor and rows to draw as without the short way', () => {
  const [fast, usual] = [createTerminal(), createTerminal()]
  speedUpPlainText(fast.term)
  let seed = 1
  const nextPiece = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return PIECES[seed % PIECES.length]!
  }
  for (let write = 0; write < 10_000; write++) {
    const output = nextPiece() + nextPiece()
    for (const { core } of [fast, usual]) core.writeSync(output)
    expect(fast.state(), JSON.stringify(output)).toBe(usual.state())
  }
})

test('coloured text in any narrow script takes the short way', () => {
  const { term, core } = createTerminal()
  const usualWay = vi.spyOn(core._inputHandler, 'print')
  speedUpPlainText(term)
  core.writeSync('\x1b[32m✓\x1b[m да ─ yes')
  expect(term.buffer.active.getLine(0)?.translateToString(true)).toBe('✓ да ─ yes')
  expect(usualWay).not.toHaveBeenCalled()
})
