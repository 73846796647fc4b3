import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AccountUse } from '#shared/programs/limits'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createRefusals } from './refusals.ts'

const HOUR = 3_600_000
const MAIN = { provider: 'claude', model: 'sonnet' } as const
const WORK = { provider: 'claude', accountId: 'claude:work' } as const
const nobody = () => undefined
let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'refusals-'))
  vi.useFakeTimers({ toFake: ['Date'], now: 10 * HOUR })
})
afterEach(() => {
  vi.useRealTimers()
  removeFolder(folder)
})

test('who has refused is remembered until his reset, also by the next run', async () => {
  const path = join(folder, 'refusals.json')
  const before = createRefusals(path, nobody)
  before.note(WORK, 15 * HOUR, 'one')
  before.note({ provider: 'claude', model: 'Opus' }, 90 * HOUR)
  // Some limits have no end; the same notice may come again and again.
  before.note({ provider: 'codex' }, undefined, 'org')
  vi.setSystemTime(10.5 * HOUR)
  before.note({ provider: 'codex' }, undefined, 'org')
  await before.settled()

  const refusals = createRefusals(path, nobody)
  const ends = () =>
    [WORK, MAIN, { ...MAIN, model: 'claude-opus-5' }, { provider: 'codex' } as const].map(refusals.endOf)
  expect(ends()).toEqual([15 * HOUR, undefined, 90 * HOUR, 11 * HOUR])
  vi.setSystemTime(15 * HOUR)
  expect(ends()).toEqual([undefined, undefined, 90 * HOUR, undefined])
})

test('whose limit a notice on the screen tells of', () => {
  const refusals = createRefusals(join(folder, 'refusals.json'), nobody)
  refusals.note(WORK, 15 * HOUR)
  refusals.note({ ...MAIN, model: 'Opus' }, 20 * HOUR)
  const isOfOthers = (use: AccountUse, hour: number) => refusals.isOfOthers(use, hour * HOUR)
  expect([isOfOthers(WORK, 15), isOfOthers(MAIN, 15.1), isOfOthers(MAIN, 16)]).toEqual([false, true, false])
  expect([isOfOthers(MAIN, 20), isOfOthers({ ...MAIN, model: 'opus' }, 20)]).toEqual([true, false])
})

test('an account that serves again has no limit any more', () => {
  const refusals = createRefusals(join(folder, 'refusals.json'), nobody)
  refusals.note(WORK, 15 * HOUR)
  refusals.note({ ...WORK, model: 'Opus' }, 15 * HOUR)
  refusals.served({ ...WORK, model: 'sonnet' })
  expect([refusals.endOf(WORK), refusals.endOf({ ...WORK, model: 'opus' })]).toEqual([undefined, 15 * HOUR])
})

test('whoever is signed in to Codex next has none of the limits of the account before', async () => {
  const path = join(folder, 'refusals.json')
  let now: string | undefined = 'first'
  const before = createRefusals(path, () => now)
  before.note({ provider: 'codex' }, 15 * HOUR, 'turn')
  now = 'second'
  // A pane that has not been started anew since.
  before.note({ provider: 'codex', signedInAs: 'first' }, 16 * HOUR, 'other turn')
  await before.settled()

  const refusals = createRefusals(path, () => now)
  const ends = ['first', 'second', undefined].map((name) => {
    now = name
    return refusals.endOf({ provider: 'codex' })
  })
  expect(ends).toEqual([16 * HOUR, undefined, 16 * HOUR])
  // The conversation still tells of it when it goes on in the other account.
  const isItsOwn = ['first', 'second'].map((signedInAs) =>
    refusals.note({ provider: 'codex', signedInAs }, 15 * HOUR, 'turn'),
  )
  expect(isItsOwn).toEqual([true, false])
})
