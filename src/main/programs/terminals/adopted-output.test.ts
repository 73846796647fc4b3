import { expect, it } from 'vitest'
import { outputSinceSave } from './adopted-output.ts'

const since = (buffer: string, savedTo: number) => outputSinceSave({ buffer, sizes: [], savedTo }, '').buffer

it('repeats a full-screen program from its beginning, and all else from the save on', () => {
  expect(since('one two', 3)).toBe(' two')
  expect(since('one\x1b[?25;1049hframe', 17)).toBe('\x1b[?25;1049hframe')
  expect(since('one\x1b[?1049hframe\x1b[?1049l two', 24)).toBe(' two')
})

it('is not held up by a sequence that has no end', () => {
  const endless = `\x1b[?${'47;'.repeat(80_000)}`
  expect(since(`a${endless}`, 1)).toBe(endless) // takes minutes when each number is tried
})
