import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { QUIT_DEADLINES } from '#main/base/subsystem'
import { type QuitPlan, runQuit } from './quit.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function plan(parts: Partial<QuitPlan>) {
  const log: string[] = []
  const started = Date.now()
  const note = (text: string) => log.push(`${text}@${Date.now() - started}`)
  const full: QuitPlan = {
    hide: () => {},
    kills: [],
    saves: [],
    sweep: [{ name: 'sweep', run: () => note('sweep') }],
    finals: [{ name: 'final', run: () => note('final') }],
    exit: (code) => note(`exit ${code}`),
    log: (step, error) => note(`${step}: ${(error as Error).message}`),
    ...parts,
  }
  return { full, log }
}

const never = () => new Promise(() => {})
const fail = (text: string) => () => {
  throw new Error(text)
}

test('steps that never finish delay the exit only to their deadlines', async () => {
  const { full, log } = plan({
    kills: [{ name: 'pty', run: never }],
    saves: [{ name: 'mirror', run: never }],
    finals: [{ name: 'mark', run: never }],
  })
  const done = runQuit(full)
  await vi.advanceTimersByTimeAsync(10_000)
  await done
  expect(log).toEqual(['sweep@1200', 'exit 0@3400'])
})

test('failures are logged under their names and stop nothing', async () => {
  const { full, log } = plan({
    hide: fail('no windows'),
    kills: [{ name: 'chats', run: fail('sync') }],
    saves: [{ name: 'state', run: async () => fail('async')() }],
  })
  await runQuit(full)
  expect(log).toEqual(['hide: no windows@0', 'chats: sync@0', 'state: async@0', 'sweep@0', 'final@0', 'exit 0@0'])
})

test('the hard deadline ends the process once, whatever the plan still does', async () => {
  const { full, log } = plan({ kills: [{ name: 'pty', run: never }] })
  const done = runQuit(full, { ...QUIT_DEADLINES, hardMs: 500 })
  await vi.advanceTimersByTimeAsync(10_000)
  await done
  expect(log).toEqual(['exit 0@500'])
})
