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

test('a full-screen program keeps its colours, whatever it draws with next', () => {
  const size = { cols: 6, rows: 2, scrollback: 0 }
  const shown = createEmulator(size)
  shown.parse('$ vim\x1b[?1049h\x1b[Hplain\r\n\x1b[7;41mbar')
  const { term, parse } = createEmulator(size)
  parse(`${shown.serialize({ scrollback: 0, excludeAltBuffer: false })}!`)
  const looks = [0, 1].map((row) =>
    [0, 3, 5].map((column) => {
      const cell = term.buffer.active.getLine(row)?.getCell(column)
      return `${cell?.getChars()}${cell?.isInverse() ? ' inverse' : ''}${cell?.isBgPalette() ? ' coloured' : ''}`
    }),
  )
  expect(looks).toEqual([
    ['p', 'i', ''],
    ['b inverse coloured', '! inverse coloured', ''],
  ])
})
