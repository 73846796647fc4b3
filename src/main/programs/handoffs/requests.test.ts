import { tmpdir } from 'node:os'
import { basename } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import type { Conversations } from '#main/programs/conversations'
import type { SessionList } from '#shared/programs/conversations'
import type { Pane } from '#shared/window/state'
import { sessionRequests } from './requests.ts'
import type { CodexAccounts } from './session-list.ts'

const ID = 'c_00000001'

afterEach(() => void vi.restoreAllMocks())

function serve(conversations: object, accounts: object = { listAccountsSync: () => [] }, panes: Partial<Pane>[] = []) {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const all = { prepareHandoffRequest: async (raw: unknown) => raw, ...conversations } as Conversations
  return sessionRequests(
    all,
    { stashSeed() {} },
    accounts as CodexAccounts,
    ({ agent, accountId = '' }) => ({ [agent]: accountId }),
    async () => panes as Pane[],
  )
}

test.each([
  [new Error("ENOENT: no such file, open 'a'"), /^Файла этой сессии ещё нет/],
  [new Error(' '), /^неизвестная ошибка$/],
  [' диск полон ', /^диск полон$/],
])('the failure %j reaches the page as an answer', async (failure, text) => {
  const fail = () => Promise.reject(failure)
  const requests = serve({
    planHandoff: fail,
    handoff: fail,
    transferCopy: fail,
    repairConversation: fail,
    setLabel: fail,
    lists: { listAllSessions: fail },
  })
  const failed = { ok: false, code: 'failed', conversationId: ID, error: expect.stringMatching(text), warnings: [] }
  const request = { conversationId: ID, to: 'codex', fromPaneId: 'p1' }
  for (const channel of ['session:plan', 'session:handoff', 'session:transfer'] as const) {
    expect(await requests[channel](request)).toMatchObject({ ...failed, messages: 0 })
  }
  expect(await requests['session:transfer']({ conversationId: ID })).toMatchObject({ code: 'no-source' })
  expect(await requests['session:repair'](ID)).toMatchObject({ ...failed, delivered: [] })
  expect(await requests['session:label'](ID, {})).toBe(false)
  expect(await requests['session:list']('/shop', true, {})).toEqual({ exists: false, sessions: [], degraded: true })
})

test('a conversation goes to where the account of the pane will look for it', async () => {
  const planHandoff = vi.fn()
  const request = { to: 'codex', accountId: 'work', env: { CODEX_HOME: '/of/what/the/pane/runs/now' } }
  await serve({ planHandoff })['session:plan'](request as never)
  expect(planHandoff).toHaveBeenCalledWith({ ...request, env: { codex: 'work' } })
})

test.each([
  ['the program that has ended in it', 'custom', 'aider'],
  ['the program of the pane that was dropped onto it', 'shell', 'goose'],
] as const)('a pane gets the conversation for %s', async (_, agent, customCommand) => {
  const transferCopy = vi.fn(async () => ({ ok: false }))
  const panes = [
    { id: 'to', agent, customCommand: 'aider' },
    { id: 'from', agent: 'custom', customCommand: 'goose' } as const,
  ]
  const requests = serve({ transferCopy }, undefined, panes)
  await requests['session:transfer']({ to: 'generic', paneId: 'to', fromPaneId: 'from' })
  expect(transferCopy).toHaveBeenCalledWith(expect.objectContaining({ customCommand }))
})

test('the store of each further Codex account is listed too, and its rows name it', async () => {
  const row = (provider: string, conversationId: string, mtime: number) => ({ provider, conversationId, mtime })
  const listAllSessions = async (_root: string, _all: boolean, { env }: { env?: object }) => ({
    sessions: [row('claude', 'both', 1), row('codex', env ? 'work' : 'own', env ? 3 : 2)],
    hidden: { background: 1, unreadable: env ? 2 : 0 },
  })
  const requests = serve(
    { lists: { listAllSessions } },
    {
      listAccountsSync: () => [
        { id: 'builtin', provider: 'codex', builtin: true },
        { id: 'unused', provider: 'codex' },
        { id: 'second', provider: 'claude' },
        { id: 'work', provider: 'codex' },
      ],
      codexHomeFor: (id: string) => (id === 'unused' ? '/no/such/home' : tmpdir()),
    },
  )
  const { sessions, hidden }: SessionList = await requests['session:list']('/shop', true, {})
  expect(sessions.map(({ conversationId, accountId }) => [conversationId, accountId])).toEqual([
    ['work', 'work'],
    ['own', undefined],
    ['both', undefined],
  ])
  expect(hidden).toEqual({ background: 1, unreadable: 2 })
  expect((await requests['session:lastList']('/shop', true, {}))?.sessions).toEqual(sessions)
  expect(await requests['session:lastList']('/other', true, {})).toBeNull()
})

test('of the copies of a project, those of its tasks keep none of the user’s worktrees out of the list', async () => {
  const { root, git } = testRepo({ 'a.txt': '' })
  const copies = {
    'check-0123456789ab': ['--detach'],
    'p-0123456789ab': ['-b', 'yelto/pane-0123456789ab'],
    't-0123456789ab': ['-b', 'yelto/task-1'],
    'yelto-wt-1': ['-b', 'yelto/wt-1'],
  }
  for (const [name, options] of Object.entries(copies)) {
    git('worktree', 'add', '-q', ...options, `${root}-worktrees/${name}`)
  }
  const listSessionsInRoots = vi.fn(async (_roots: string[]) => ({ sessions: [] }))
  const listed = async (background: boolean) => {
    await serve({ lists: { listSessionsInRoots } })['session:list'](root, false, { background })
    return listSessionsInRoots.mock.lastCall?.[0].slice(2).map((path) => basename(path))
  }
  expect(await listed(false)).toEqual(['yelto-wt-1', 'p-0123456789ab'])
  expect(await listed(true)).toHaveLength(4)
})
