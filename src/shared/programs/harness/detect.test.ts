import { describe, expect, it } from 'vitest'
import { HARNESS_CAPS, HARNESS_IDS, harnessCaps, harnessLabel } from './caps.ts'
import { customProgram, harnessOf, resumesConversation } from './detect.ts'
import { newOpencodeSessionId, OPENCODE_SESSION_RE } from './opencode-session.ts'

describe('harnessOf', () => {
  it.each([
    ['claude --resume x', undefined, 'generic'],
    ['', 'claude', 'generic'],
    ['npx opencode', undefined, 'opencode'],
    ['bunx opencode', undefined, 'opencode'],
    ['pnpm dlx opencode', undefined, 'opencode'],
    ['yarn exec opencode', undefined, 'opencode'],
    ['pnpm dlx', undefined, 'generic'],
    ['npx -y opencode', undefined, 'generic'],
    ['npx -y opencode', 'opencode', 'opencode'],
    ['"C:\\Program Files\\oc\\OpenCode.EXE" --standalone', undefined, 'opencode'],
    ['codex login', undefined, undefined],
    ['"C:\\bin\\codex.cmd" login', undefined, undefined],
    ['claude setup-token', undefined, undefined],
    ['', 'gemini', 'gemini'],
    ['', 'nobody', 'generic'],
    ['constructor', undefined, 'generic'],
  ])('a custom pane running %j with engine %j is %j', (customCommand, engineId, harness) => {
    expect(harnessOf({ agent: 'custom', customCommand, engineId })).toBe(harness)
  })

  it('knows agent kinds by themselves and gives none to other kinds', () => {
    expect(harnessOf({ agent: 'codex' })).toBe('codex')
    for (const agent of ['shell', 'browser', 'files', 'phone', 'media', 'community']) {
      expect(harnessOf({ agent, customCommand: 'opencode', engineId: 'opencode' })).toBeUndefined()
    }
    expect(harnessOf(undefined)).toBeUndefined()
  })
})

it.each([
  [{ agent: 'claude' }, true],
  [{ agent: 'custom', customCommand: 'opencode' }, true],
  [{ agent: 'custom', customCommand: 'gemini' }, false],
  [{ agent: 'custom', customCommand: 'npm run dev' }, false],
  [{ agent: 'shell' }, false],
])('a new program of %j goes on with its conversation: %s', (pane, resumes) => {
  expect(resumesConversation(pane)).toBe(resumes)
})

it.each([
  ["KEY='one secret' PORT=80 /bin/ssh prod", 'ssh'],
  ['$env:KEY="one secret"; npm run dev', 'npm'],
])('of the command %j only its program is named', (customCommand, program) => {
  expect(customProgram({ agent: 'custom', customCommand })).toBe(program)
})

describe('capability table', () => {
  it('has one row per id, in order, and answers unknown ids with the generic row', () => {
    expect(Object.keys(HARNESS_CAPS)).toEqual([...HARNESS_IDS])
    for (const id of HARNESS_IDS) expect(HARNESS_CAPS[id].id).toBe(id)
    expect(harnessCaps('toString').label).toBe('Другой CLI')
    expect(harnessLabel(undefined)).toBe('Терминал')
  })
})

it('makes OpenCode session ids that sort newest first', () => {
  const older = newOpencodeSessionId(1_700_000_000_000)
  const newer = newOpencodeSessionId(1_700_000_000_001)
  expect(older).toMatch(OPENCODE_SESSION_RE)
  expect(older).toHaveLength(30)
  expect(newer < older).toBe(true)
})
