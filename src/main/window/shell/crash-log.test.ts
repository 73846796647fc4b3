import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { createCrashLog } from './crash-log.ts'

let file: string
let clock: number

beforeEach(() => {
  file = join(mkdtempSync(join(tmpdir(), 'crash-')), 'crash.log')
  clock = Date.UTC(2026, 0, 1)
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

const lines = () => readFileSync(file, 'utf8').trimEnd().split('\n')

test('equal details are written once a minute, others at once, and never more than twenty', async () => {
  const { log } = createCrashLog(
    () => file,
    () => clock,
  )
  log('render-process-gone', { reason: 'crashed' })
  log('render-process-gone', { reason: 'crashed' })
  log('main-uncaught', 'Error: a\n  at b')
  await vi.waitFor(() => expect(lines()).toHaveLength(3))
  expect(lines()[0]).toBe('[2026-01-01T00:00:00.000Z] render-process-gone: {"reason":"crashed"}')
  for (let i = 0; i < 40; i++) log('flood', String(i))
  clock += 60_001
  log('render-process-gone', { reason: 'crashed' })
  await vi.waitFor(() => expect(lines().at(-1)).toMatch(/00:01:00.001Z\] render-process-gone/))
  expect(lines().filter((line) => line.includes('flood'))).toHaveLength(18)
})

test.each([
  [1_048_576, false],
  [1_048_577, true],
])('a log of %i bytes is moved aside: %s', async (size, moved) => {
  writeFileSync(file, Buffer.alloc(size, 'x'))
  await createCrashLog(() => file).rotate()
  expect(existsSync(file)).toBe(!moved)
  expect(existsSync(`${file}.1`) && statSync(`${file}.1`).size === size).toBe(moved)
})
