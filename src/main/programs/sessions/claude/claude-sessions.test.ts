import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { projectKey } from './project-key.ts'
import { listClaudeSessions } from './project-sessions.ts'
import {
  claudeIndex,
  claudeSessionExists,
  claudeTranscriptPath,
  claudeTranscriptSize,
  locateClaudeSession,
  resetClaudeSessionCache,
} from './transcript-index.ts'

const ID = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
const CWD = '/home/u/my proj'

let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'claude-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 1_000_000 })
  resetClaudeSessionCache()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(home)
})

function write(path: string, text = '{}\n') {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}
const exists = () => claudeSessionExists(CWD, ID, home)
const locate = (fresh = false) => locateClaudeSession(ID, { home, cwd: CWD, fresh })

it.each([
  [CWD, '-home-u-my-proj'],
  ['C:\\Users\\u\\app', 'C--Users-u-app'],
  ['.', '-'],
  [`/${'a'.repeat(250)}`, `-${'a'.repeat(199)}-feo44x`],
])('the key of %s', (folder, key) => {
  expect(projectKey(folder)).toBe(key)
})

it('finds a session under the key of another folder, and remembers it for a while', () => {
  expect(exists()).toBe(false)
  const file = write(`projects/other/${ID}.jsonl`)
  expect(exists()).toBe(false) // the answer is as old as the question before
  resetClaudeSessionCache()
  expect(exists()).toBe(true)
  rmSync(file)
  expect(exists()).toBe(true)
  vi.setSystemTime(0) // the clock was set back
  vi.advanceTimersByTime(5001)
  expect(exists()).toBe(false)
  write(`projects/${projectKey(CWD)}/${ID}.jsonl`)
  expect(exists()).toBe(true)
})

it('never leaves its store', () => {
  write('secret.jsonl')
  mkdirSync(join(home, 'projects', projectKey(CWD)), { recursive: true })
  for (const id of ['', '.', '..', '../../secret', '..\\..\\secret']) {
    expect(claudeSessionExists(CWD, id, home)).toBe(false)
    expect(claudeTranscriptPath(home, CWD, id)).toBeUndefined()
  }
})

it('does not wait for the index when a session is new', async () => {
  const path = write(`projects/other/${ID}.jsonl`)
  expect(await locate(true)).toEqual({ transcript: false, traces: false })
  await claudeIndex(home) // which was begun
  expect(await locate(true)).toEqual({ transcript: true, path, traces: true })
  expect(await claudeTranscriptSize(ID, CWD, home)).toBe(3)
  expect(await claudeTranscriptSize('other-session', CWD, home)).toBe(0)
})

it('looks again for what an older index missed', async () => {
  mkdirSync(join(home, 'projects/other'), { recursive: true })
  expect(await locate()).toEqual({ transcript: false, traces: false })
  const path = write(`projects/other/${ID}.jsonl`)
  expect((await locate()).transcript).toBe(false)
  vi.advanceTimersByTime(5000)
  expect((await locate()).path).toBe(path)
})

it('sees that a session ran whose transcript is gone', async () => {
  write(`projects/other/${ID}/subagents/a.jsonl`)
  expect(await locate()).toEqual({ transcript: false, traces: true })
  resetClaudeSessionCache()
  removeFolder(join(home, 'projects'))
  write(`file-history/${ID}/a`)
  expect(await locate()).toEqual({ transcript: false, traces: true })
})

it('builds the index again when sessions were written meanwhile', async () => {
  const building = claudeIndex(home)
  write(`projects/other/${ID}.jsonl`)
  resetClaudeSessionCache()
  expect((await building).transcripts.get(ID)).toBe('other')
})

it('lists the sessions of a folder by their first prompts', async () => {
  expect(await listClaudeSessions(CWD)).toEqual({ exists: false, sessions: [] })
  const user = (content: unknown, more = {}) => `${JSON.stringify({ type: 'user', message: { content }, ...more })}\n`
  const dir = `.claude/projects/${projectKey(CWD)}`
  const prompts = [user('<command-name>'), user('x', { isMeta: true }), user([{ text: 'Почини\n\nвход' }, {}])]
  write(`${dir}/a.jsonl`, `{"gitBranch":"main"}\n${prompts.join('')}`)
  write(`${dir}/b.JSONL`, '{"cut')
  write(`${dir}/empty.jsonl`, '')
  const { exists: found, sessions } = await listClaudeSessions(CWD)
  expect(found).toBe(true)
  expect(sessions.toSorted((a, b) => (a.id < b.id ? -1 : 1))).toMatchObject([
    { id: 'a', title: 'Почини вход', gitBranch: 'main' },
    { id: 'b', title: '(без заголовка)' },
  ])
})
