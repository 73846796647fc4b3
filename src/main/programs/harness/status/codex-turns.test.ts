import { appendFileSync, mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createCodexTurns } from './codex-turns.ts'

const DAY = '2026/12/27'
const STARTED = Date.parse('2026-12-27T12:00:00Z')
const [FIRST, SECOND] = ['01a2b4d3-e759-7db2-b628-1fa75dfd6e49', '01a2b4d4-0c11-7db2-b628-1fa75dfd6e50']

let home: string
let now: number
let session: string
let told: string[]
let wasAtWork: boolean
/** What the last output has planned. */
let looksAgain: Set<() => void>
let turns: ReturnType<typeof createCodexTurns>

beforeEach(() => {
  vi.stubEnv('TZ', 'UTC')
  home = mkdtempSync(join(tmpdir(), 'codex-turns-'))
  now = STARTED
  session = FIRST.slice(0, 28)
  told = []
  wasAtWork = false
  looksAgain = new Set()
  turns = createCodexTurns({
    clock: {
      now: () => now,
      after(_ms, look) {
        looksAgain.add(look)
        return { cancel: () => looksAgain.delete(look) }
      },
    },
    homeOf: () => home,
    sessionRef: () => session,
    wasAtWork: () => wasAtWork,
    onSession: () => told.push('another session'),
    onFound: (_paneId, threadId) => told.push(threadId),
    onTurn: (_paneId, event) => told.push(`${event.kind} ${event.turnId}`),
  })
})
afterEach(() => {
  turns.forget('p')
  vi.unstubAllEnvs()
  removeFolder(home)
})

function write(id: string, file: string, ...events: [type: string, turnId: string, at?: number][]) {
  const path = join(home, 'sessions', DAY, `rollout-${file}-${id}.jsonl`)
  mkdirSync(dirname(path), { recursive: true })
  for (const [type, turn_id, at = now] of events) {
    const payload = { type, turn_id, last_agent_message: 'Готово' }
    const line = { timestamp: new Date(at).toISOString(), ordinal: 1, type: 'event_msg', payload }
    appendFileSync(path, `${JSON.stringify(line)}\n`)
  }
}
const printed = async (works: boolean, ...expected: string[]) => {
  now += 2000
  turns.printed('p', works)
  await vi.waitFor(() => expect(told).toEqual(expected))
  told.length = 0
}

test('of what was there before the program, nothing is told; then each turn, also in the file after a step back', async () => {
  write(FIRST, '1', ['task_complete', 'a', STARTED - 9000], ['task_started', 'b', STARTED - 8000])
  turns.follow('p', false)
  await printed(false, 'another session', FIRST)
  write(FIRST, '1', ['task_started', 'c'])
  await printed(true, 'started c')
  write(FIRST, '1', ['task_complete', 'c'], ['task_started', 'd'], ['task_complete', 'd'])
  await printed(true, 'ended c', 'started d', 'ended d')
  write(`${FIRST}_${SECOND}`, '2', ['task_started', 'e'])
  await printed(true, FIRST, 'started e')
})

test('a program that outlived the application goes on with the turn that it had begun', async () => {
  write(FIRST, '1', ['task_complete', 'a', STARTED - 9000], ['task_started', 'b', STARTED - 8000])
  turns.follow('p', true)
  await printed(true, 'another session', FIRST, 'started b')
})

test.each([true, false])('a turn that ended before the application was back is news: %s', async (isNews) => {
  wasAtWork = isNews
  write(FIRST, '1', ['task_started', 'a', STARTED - 9000], ['task_complete', 'a', STARTED - 8000])
  turns.follow('p', true)
  await printed(false, 'another session', FIRST, ...(isNews ? ['ended a'] : []))
})

test('the end of a turn is told that is written after the last output, and another session is followed', async () => {
  write(FIRST, '1', ['task_started', 'a'])
  turns.follow('p', false)
  await printed(true, 'another session', FIRST, 'started a')
  write(FIRST, '1', ['turn_aborted', 'a'])
  for (const look of looksAgain) look()
  await vi.waitFor(() => expect(told.splice(0)).toEqual(['aborted a']))

  session = SECOND
  await printed(false, 'another session')
  write(SECOND, '3', ['task_started', 'b'])
  await printed(true, SECOND, 'started b')
})
