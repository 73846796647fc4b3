import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { learnShellHomes } from '#main/base/platform'
import type { Launch } from '#main/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createAccountStage } from './account-stage.ts'
import { createCodexProviders } from './codex-providers.ts'

const SESSION = '01a2b3b3-52cb-7f31-a306-5a84c06ade0e'

type Answer = { sessionId?: string; error?: string } | undefined

test.each<[string, string, Answer, string]>([
  ['goes along into the store of the new account', 'second', { sessionId: 'new' }, 'new'],
  ['stays when it cannot be carried, and the pane tells why', 'second', { error: 'занята' }, SESSION],
  ['is left alone in the store that has it', 'first', undefined, SESSION],
  ['is left alone when nothing was said in it yet', 'empty', undefined, SESSION],
  ['of the main account, whose home nobody has named, goes along', 'unnamed', { sessionId: 'new' }, 'new'],
  ['goes along when the start files of the user’s shell name another folder', 'renamed', { sessionId: 'new' }, 'new'],
  ['goes on in another session when the last one is locked for the account', 'locked', { sessionId: 'new' }, 'new'],
])('the conversation of a Codex pane %s', async (_case, store, answer, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'account-'))
  onTestFinished(() => removeFolder(folder))
  const day = join(folder, 'first/sessions/2026/03/05')
  mkdirSync(day, { recursive: true })
  const error = { message: '{"error":{"message":"The encrypted content gAAA could not be verified."}}' }
  const refused = JSON.stringify({ type: 'event_msg', payload: { type: 'task_complete', turn_id: 't1', error } })
  writeFileSync(join(day, `rollout-1-${SESSION}.jsonl`), store === 'locked' ? `${refused}\n` : '')

  const home = join(folder, store === 'locked' ? 'first' : store)
  const main = join(folder, 'first')
  if (store === 'unnamed') vi.stubEnv('CODEX_HOME', main)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const place of store === 'renamed' ? [main, home] : []) void learnShellHomes({ CODEX_HOME: place })
  onTestFinished(() => learnShellHomes({}))
  const from = { provider: 'codex', sessionId: SESSION, home: store === 'empty' ? join(folder, 'third') : main }
  const entry = { ...from, home: ['unnamed', 'renamed'].includes(store) ? undefined : from.home }
  const options = { paneId: 'p1', agent: 'codex', agentSessionId: SESSION, conversationId: 'c_00000001' }
  const handoff = vi.fn(async () => answer)
  const inPage = fakePage()
  const notePane = vi.fn()
  const conversations = { getLink: async () => ({ links: [entry] }), handoff }
  const providers = createCodexProviders(join(folder, 'providers.json'), () => 'codex')
  const stage = createAccountStage({ conversations: conversations as never, inPage, notePane, providers })
  await stage.run({ options, extras: { env: { CODEX_HOME: home } } } as unknown as Launch)

  const request = { conversationId: 'c_00000001', to: 'codex', paneId: 'p1', env: { CODEX_HOME: home }, from }
  if (store === 'locked') Object.assign(request, { fork: true, crossAccount: true })
  expect(handoff.mock.calls).toEqual(answer ? [[request]] : [])
  expect(options.agentSessionId).toBe(expected)
  const bound = ['bindCodexSession', { paneId: 'p1', sessionId: 'new', goesOn: true }]
  expect(inPage.mock.calls).toEqual(answer?.sessionId ? [bound] : [])
  expect(notePane.mock.calls).toEqual(answer?.error ? [['p1', 'Беседа осталась в прежнем аккаунте: занята']] : [])
})

test('the conversation of a Codex pane goes on in another session once the user has replaced its model provider', async () => {
  const home = mkdtempSync(join(tmpdir(), 'account-'))
  onTestFinished(() => removeFolder(home))
  mkdirSync(join(home, 'sessions/2026/03/05'), { recursive: true })
  const handoff = vi.fn(async () => ({ sessionId: 'new' }))
  const link = { links: [{ provider: 'codex', sessionId: SESSION, home }] }
  /** How a session that was begun with one provider goes on after a start of the application, with another one set up. */
  async function goesOn(begun: string, config: string, command = 'codex') {
    const meta = { type: 'session_meta', payload: { id: SESSION, model_provider: begun } }
    writeFileSync(join(home, `sessions/2026/03/05/rollout-1-${SESSION}.jsonl`), `${JSON.stringify(meta)}\n`)
    writeFileSync(join(home, 'config.toml'), config)
    const stage = createAccountStage({
      conversations: { getLink: async () => link, handoff } as never,
      inPage: fakePage(),
      notePane: vi.fn(),
      providers: createCodexProviders(join(home, 'providers.json'), () => command),
    })
    const options = { paneId: 'p1', agent: 'codex', agentSessionId: SESSION, conversationId: 'c_00000001' }
    await stage.run({ options, extras: { env: { CODEX_HOME: home } } } as unknown as Launch)
    return options.agentSessionId
  }
  // Only an alias of his has named this one.
  expect(await goesOn('work', '')).toBe(SESSION)
  expect(await goesOn('openai', '')).toBe(SESSION)
  expect(await goesOn('openai', 'model_provider = "gateway"')).toBe('new')
  expect(handoff).toHaveBeenCalledWith(expect.objectContaining({ fork: true, crossAccount: true }))
  expect(await goesOn('gateway', 'model_provider = "gateway"')).toBe(SESSION)
  expect(await goesOn('work', 'model_provider = "gateway"')).toBe(SESSION)
  expect(await goesOn('openai', 'model_provider = ')).toBe(SESSION)
  // He has moved it into a profile, and then gives that up.
  writeFileSync(join(home, 'work.config.toml'), 'model_provider = "gateway"')
  expect(await goesOn('gateway', '', 'codex --profile work')).toBe(SESSION)
  expect(await goesOn('openai', '', 'codex --profile work')).toBe('new')
  expect(await goesOn('gateway', '')).toBe('new')
})

const forClaude = () =>
  createAccountStage({ conversations: {} as never, inPage: fakePage(), notePane: vi.fn(), providers: {} as never })

const AWAY = { CLAUDE_CODE_OAUTH_TOKEN: 'token', ANTHROPIC_BASE_URL: '' }

interface Resumed {
  model?: string
  extras?: object
  settings?: string
  from?: string
  /** the model of the account in which the pane was before */
  before?: string
}

test.each<[string, Resumed, string | undefined]>([
  ['goes on with its last model in an account', {}, 'opus'],
  ["goes on with its last model after another vendor's in an account", { before: 'vendor/other' }, 'opus'],
  ['keeps the model of its pane in an account', { model: 'sonnet' }, undefined],
  ['takes the model that the user has chosen for all in one', { settings: '{ "model": "haiku" }' }, undefined],
  ['starts also with settings that cannot be read, in an account', { settings: '{' }, undefined],
  ['is left alone in an account that is not signed in', { extras: { env: {} } }, undefined],
  ["asks for no model of another vendor's in an account", { extras: { env: AWAY }, from: 'glm-5' }, 'sonnet'],
])('a conversation of Claude Code %s by token', async (_, { model, extras, settings = '{}', from, before }, kept) => {
  const home = mkdtempSync(join(tmpdir(), 'account-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('CLAUDE_CONFIG_DIR', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const project = join(home, 'projects/-w')
  mkdirSync(project, { recursive: true })
  writeFileSync(join(home, 'settings.json'), settings)
  const said = (name: string, more = {}) => JSON.stringify({ type: 'assistant', message: { model: name }, ...more })
  const helper = said('claude-haiku-5', { isSidechain: true })
  const lines = [said('claude-sonnet-5'), said('claude-opus-5-6'), helper, said('gpt-6'), said('<synthetic>')]
  writeFileSync(join(project, `${SESSION}.jsonl`), from ? said(from) : lines.join('\n'))

  const options = { paneId: 'p1', agent: 'claude', agentSessionId: SESSION, cwd: '/w', model }
  const launch = { options, extras: { env: { CLAUDE_CODE_OAUTH_TOKEN: 'token' }, ...extras } } as unknown as Launch
  const stage = forClaude()
  if (before) await stage.run({ options, extras: { env: {}, model: before } } as unknown as Launch)
  await stage.run(launch)
  expect(launch.extras.model).toBe(kept)
})

test.each<[object, Record<string, string>, string]>([
  [{}, {}, 'default'],
  [{ model: 'haiku' }, {}, 'haiku'],
  [{ model: 'haiku', env: { ANTHROPIC_MODEL: 'gateway/m' } }, {}, 'gateway/m'],
  [{ model: 'haiku', env: { ANTHROPIC_MODEL: 'gateway/m' } }, { ANTHROPIC_MODEL: '' }, 'haiku'],
])(
  'a Claude Code that leaves the model of an account takes that of the settings %j with %j',
  async (settings, env, own) => {
    const home = mkdtempSync(join(tmpdir(), 'account-'))
    onTestFinished(() => removeFolder(home))
    vi.stubEnv('CLAUDE_CONFIG_DIR', home)
    vi.stubEnv('ANTHROPIC_MODEL', undefined)
    onTestFinished(() => void vi.unstubAllEnvs())
    writeFileSync(join(home, 'settings.json'), JSON.stringify(settings))
    const stage = forClaude()
    const modelIn = async (extras: { env: Record<string, string>; model?: string }) => {
      await stage.run({
        options: { paneId: 'p1', agent: 'claude', agentSessionId: SESSION, cwd: '/w' },
        extras,
      } as never)
      return extras.model
    }
    expect(await modelIn({ env: {}, model: 'vendor/other' })).toBe('vendor/other')
    // Also when it was started before without a turn.
    expect([await modelIn({ env }), await modelIn({ env })]).toEqual([own, own])
  },
)
