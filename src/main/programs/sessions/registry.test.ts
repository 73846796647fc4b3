import { expect, it, vi } from 'vitest'
import { type AdapterProbe, agentForProvider, type ProviderId } from '#shared/programs/sessions'
import { contextFor, createSessionRegistry, providerForAgent } from './registry.ts'
import type { SessionAdapter } from './types.ts'

it('knows whose conversation a pane holds', () => {
  const ofCommand = (customCommand: string) => providerForAgent('custom', customCommand)
  expect(
    ['/usr/bin/OpenCode --standalone', 'cd api && opencode', 'FAST=1 npx -y opencode@latest'].map(ofCommand),
  ).toEqual(['opencode', 'opencode', 'opencode'])
  // An editor may edit a file of that name.
  expect(['aider', 'vim opencode.json'].map(ofCommand)).toEqual(['generic', 'generic'])
  expect(providerForAgent('codex')).toBe('codex')
  expect(providerForAgent('new')).toBeUndefined()
  expect(() => providerForAgent('shell')).toThrow('у панели «shell» нет беседы: переносить нечего')
  expect(['claude', 'opencode', 'generic'].map((id) => agentForProvider(id as ProviderId))).toEqual([
    'claude',
    'custom',
    'custom',
  ])
})

it('gives a call its place', () => {
  vi.stubEnv('HOME', '/home/u')
  vi.stubEnv('YELTO_PROFILE', 'default')
  const env = { CLAUDE_CONFIG_DIR: '', CODEX_HOME: '/c' }
  expect(contextFor('claude', { cwd: '/p', env })).toEqual({ home: '/home/u/.claude', cwd: '/p', env, cmd: 'claude' })
  expect(contextFor('codex', { cwd: '/p', env, accountId: 'a', cmds: { codex: 'cx' } })).toMatchObject({
    home: '/c',
    accountId: 'a',
    cmd: 'cx',
  })
  expect(contextFor('generic', { cwd: '/p' })).toEqual({ home: '/p', cwd: '/p', env: {}, cmd: '' })
  vi.unstubAllEnvs()
})

it('asks all programs and takes a failure for an answer', async () => {
  const adapter = (provider: ProviderId, probe: () => Promise<AdapterProbe>) =>
    ({ caps: { provider }, probe }) as unknown as SessionAdapter
  const there = async () => ({ available: true })
  const { adapterFor, availableProviders, probeProviders } = createSessionRegistry({
    claude: adapter('claude', there),
    codex: adapter('codex', () => Promise.reject(new Error('нет'))),
    opencode: adapter('opencode', there),
    generic: adapter('generic', async () => ({ available: false })),
  })
  const rows = await probeProviders({ cwd: '/p' })
  expect(rows.map(({ provider }) => provider)).toEqual(['claude', 'codex', 'opencode', 'generic'])
  expect(rows[1]).toMatchObject({ available: false, note: 'нет' })
  expect((await availableProviders({ cwd: '/p' })).map(({ provider }) => provider)).toEqual(['claude', 'opencode'])
  expect(adapterFor('toString').caps.provider).toBe('generic')
})
