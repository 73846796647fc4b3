import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { savedClaudeJobs } from './saved-jobs.ts'

const JOB = { id: '17edf78b', cron: '3 9 * * *', createdBySessionId: 's1', createdByPid: 7 }

test.each([
  { of: 'the session itself', session: { sessionId: 's1', pid: 8 }, count: 1 },
  { of: 'the conversation before "/clear"', session: { sessionId: 's2', pid: 7 }, count: 1 },
  { of: 'another session', session: { sessionId: 's2', pid: 8 }, count: 0 },
  { of: 'whoever, without an owner', session: { sessionId: 's1' }, tasks: [{ id: 'a' }], count: 0 },
])('a saved job of $of counts $count times', async ({ session, tasks = [JOB], count }) => {
  const folder = mkdtempSync(join(tmpdir(), 'saved-jobs-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, '.claude'))
  writeFileSync(join(folder, '.claude/scheduled_tasks.json'), JSON.stringify({ tasks }))
  expect(await savedClaudeJobs({ folder, ...session })).toBe(count)
})
