import { expect, test } from 'vitest'
import { ScreenChanges } from './screen-changes.ts'

test.each<[string, lengths: number[], key: boolean, isNew: boolean]>([
  ['a cursor that blinks', [120, 120, 120], false, false],
  ['another screen', [9000], false, true],
  ['rows that slide to new places', Array(10).fill(550), false, true],
  ['a whole frame, of which nobody knows what is new', [1000], true, true],
])('%s: H.264 frames of %j bytes', (_, lengths, key, isNew) => {
  const changes = new ScreenChanges()
  const take = (length: number, isKey: boolean) =>
    changes.take({ kind: 'h264', data: new Uint8Array(length), key: isKey, pts: 0 })
  take(20_000, true)
  const before = changes.picture
  for (const length of lengths) take(length, key)
  expect(changes.picture !== before).toBe(isNew)
})
