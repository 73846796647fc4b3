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
