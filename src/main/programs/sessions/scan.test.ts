import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { fieldPrefix, lastActivity, mapLimit, readRange, readTailText } from './scan.ts'

it('bounds what is under way and keeps the order', async () => {
  let running = 0
  let most = 0
  const results = await mapLimit([5, 1, 4, 2, 3, 1], 3, async (ms, index) => {
    most = Math.max(most, ++running)
    await sleep(ms)
    running--
    return index
  })
  expect(results).toEqual([0, 1, 2, 3, 4, 5])
  expect(most).toBe(3)
  expect(await mapLimit([1], 0, async (n) => n)).toEqual([1])
  await expect(mapLimit([1, 2], 2, () => Promise.reject(new Error('no')))).rejects.toThrow('no')
})

it('reads parts of files', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'scan-'))
  const file = join(dir, 'f')
  writeFileSync(file, 'привет')
  expect(await readRange(file, -5, 4)).toBe('пр')
  expect(await readRange(file, 8, 100)).toBe('ет')
  expect(await readRange(join(dir, 'none'), 0, 0)).toBe('')
  expect(await readTailText(file, 12, 4)).toEqual({ text: 'ет', cut: true })
  expect((await readTailText(file, 12, 40)).cut).toBe(false)
  removeFolder(dir)
})

const at = (time: string) => `"timestamp":"${time}"`

it.each([
  ['a whole line', `{${at('2026-01-01T00:00:00Z')}}\n{"a":1}\n`, '2026-01-01T00:00:00Z'],
  [
    'the last time of a cut line',
    `x",${at('2026-01-02T00:00:00Z')},${at('2026-01-01T00:00:00Z')}}\n{}`,
    '2026-01-01T00:00:00Z',
  ],
  ['no time', `{"timestamp":"yesterday"}\n`, undefined],
])('takes for the last activity %s', (_what, tail, time) => {
  expect(lastActivity(tail)).toBe(time && Date.parse(time))
})

it.each([
  ['{"text":"a\\nb","x":1}', 'a\nb'],
  ['{"text":"a\\', 'a'],
  ['{"text":"a\\u04', 'a'],
  ['{"text":"C:\\\\"}', 'C:\\'],
  ['{"text":"C:\\\\u', 'C:\\u'],
  ['{"text": "a"}', ''],
  [`{"text":"${'x'.repeat(1000)}"}`, 'x'.repeat(400)],
])('reads the beginning of a field from %j', (line, value) => {
  expect(fieldPrefix(line, 'text')).toBe(value)
})
