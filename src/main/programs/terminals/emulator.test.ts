import { expect, test, vi } from 'vitest'
import { createEmulator, screenRows } from './emulator.ts'

test('text that the emulator fails on does not keep it from what follows', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { term, parse } = createEmulator({ cols: 20, rows: 1, scrollback: 0 })
  term.parser.registerEscHandler({ final: 'z' }, () => {
    throw new Error('сломано')
  })
  for (const text of ['\x1bz', '\x1bz', '\x1b[mnext']) parse(text)
  expect(screenRows(term)).toEqual(['next'])
  expect(log).toHaveBeenCalledOnce()
})

test.each([
  {
    what: 'a full-screen program, whatever it draws with next',
    text: '$ vim\x1b[?1049h\x1b[Hplain\r\n\x1b[7;41mbar',
    looks: ['p', 'b inverse coloured', '! inverse coloured'],
  },
  { what: 'bold text behind dim', text: '\r\n\x1b[2m>\x1b[0;1;4m b', looks: ['', '> dim', '! bold'] },
  { what: 'a colour of the same numbers', text: '\r\n>\x1b[38;2;9;1;22m b', looks: ['', '>', '!'] },
])('a restored screen looks as before: $what', ({ text, looks }) => {
  const size = { cols: 6, rows: 2, scrollback: 0 }
  const shown = createEmulator(size)
  shown.parse(text)
  const { term, parse } = createEmulator(size)
  parse(`${shown.serialize({ scrollback: 0, excludeAltBuffer: false })}!`)
  const lookAt = (row: number, column: number) => {
    const cell = term.buffer.active.getLine(row)?.getCell(column)
    const marks = {
      bold: cell?.isBold(),
      dim: cell?.isDim(),
      inverse: cell?.isInverse(),
      coloured: cell?.isBgPalette(),
    }
    return [cell?.getChars(), ...Object.entries(marks).flatMap(([name, is]) => (is ? name : []))].join(' ')
  }
  expect([lookAt(0, 0), lookAt(1, 0), lookAt(1, 3)]).toEqual(looks)
})
