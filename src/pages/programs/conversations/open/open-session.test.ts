// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press } from '#pages/kit/ui/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { sameFolder } from '#shared/base'
import { type ConversationLink, failedSync, type SessionListRow } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import type { Pane, Workspace } from '#shared/window/state'
import { openSessionAs } from './open-session.ts'

const initial = useStore.getState()
const respawn = vi.fn(() => true)
const handoff = vi.fn()

const workspace = (id: string, panes: Partial<Pane>[] = [], more: Partial<Workspace> = {}): Workspace => ({
  id,
  name: `Проект ${id}`,
  root: `/work/${id}`,
  panes: panes.map((pane, index) => ({ id: `${id}${index}`, title: 'x', agent: 'claude', ...pane })),
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})
const session: SessionListRow = { id: 's', provider: 'claude', title: 'Вход', conversationId: 'c', mtime: 1, size: 1 }
const held = { agentSessionId: 's', conversationId: 'c' }

const setUp = (...workspaces: Workspace[]) =>
  useStore.setState({ ...initial, workspaces, activeWorkspaceId: workspaces[0]?.id }, true)
const here = () => useStore.getState().workspaces[0]!
const panesOf = (id: string) => useStore.getState().workspaces.find((each) => each.id === id)?.panes
const open = (provider: ProviderId, more: Partial<SessionListRow> = {}, options = {}) =>
  openSessionAs({ ...session, ...more }, provider, here(), respawn, options)

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge({ sessionHandoff: handoff, ptyHas: async () => true, raiseWorkspace: vi.fn() })
  handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c', warnings: ['без вложений'] })
  useAgentStatusStore.getState().applyAll([])
})

test('the pane that holds the conversation comes forward', async () => {
  setUp(workspace('a', [{}, held]))
  expect(await open('claude')).toEqual({ ok: true })
  expect(here()).toMatchObject({ activePaneId: 'a1', panes: { length: 2 } })
  expect(handoff).not.toHaveBeenCalled()
})

test('an idle pane changes its program, a busy one does not', async () => {
  setUp(workspace('a', [held]))
  useAgentStatusStore.getState().apply({ paneId: 'a0', status: 'waiting', event: 'Notification', ts: 1 })
  expect(await open('codex')).toMatchObject({ ok: false, error: expect.stringContaining('Дождитесь') })
  // That is when the user takes his conversation elsewhere.
  const error = 'Кончился лимит подписки'
  useAgentStatusStore.getState().apply({ paneId: 'a0', status: 'waiting', event: 'StopFailure', error, ts: 2 })
  expect(await open('codex')).toEqual({ ok: true, warnings: ['без вложений'] })
  expect(here().panes).toMatchObject([{ agent: 'codex', agentSessionId: 'new', conversationId: 'c' }])
  expect(respawn).toHaveBeenCalledWith('a0')
  expect(handoff.mock.calls[0]?.[0]).toMatchObject({ to: 'codex', paneId: 'a0', cwd: '/work/a' })
})

test('a pane of the same kind may run another program', async () => {
  setUp(workspace('a', [{ ...held, agent: 'custom', customCommand: 'aider' }]))
  expect(await open('opencode')).toMatchObject({ ok: true })
  expect(here().panes).toMatchObject([{ agentSessionId: 'new', customCommand: expect.stringContaining('opencode') }])
  expect(await open('opencode')).toEqual({ ok: true })
  expect(handoff).toHaveBeenCalledOnce()
})

test('a pane of another workspace is left alone until the user agrees', async () => {
  setUp(workspace('a'), workspace('b', [held], { archived: true }))
  const elsewhere = { workspaceId: 'b', workspaceName: 'Проект b', archived: true, switchAgent: false }
  expect(await open('claude')).toEqual({ ok: false, elsewhere })
  expect(await open('claude', {}, { allowElsewhere: true })).toEqual({ ok: true })
  expect(useStore.getState()).toMatchObject({ activeWorkspaceId: 'b', workspaces: [{}, { archived: false }] })
})

test.each([
  ['/work/B/', 'b', undefined],
  ['/work/a/web', 'a', '/work/a/web'],
  ['/work/old', 'a', '/work/old', 'Беседа продолжится в своей папке /work/old, а не в «Проект a».'],
  ['/elsewhere', 'a', '/elsewhere', 'Беседа продолжится в своей папке /elsewhere, а не в «Проект a».'],
])('a session of %s opens in workspace %s, which says if it works elsewhere', async (cwd, place, paneCwd, ...told) => {
  setUp(workspace('a'), workspace('old', [], { archived: true }), workspace('b'))
  const answer = await open('claude', { cwd, conversationId: '' })
  expect(answer.openedIn?.workspaceId).toBe(place === 'a' ? undefined : place)
  expect(answer.warnings).toEqual(told)
  expect(panesOf(place)).toMatchObject([{ agentSessionId: 's' }])
  expect(panesOf(place)?.[0]?.cwd).toBe(paneCwd)
})

test('a session that began further down in a copy of the project is one of its own', async () => {
  const folder = '/work/a-worktrees/p-1/web'
  fakeBridge({ parallelPlaceToGoOn: async () => ({ folder, project: '/work/a/web' }) })
  setUp(workspace('a'))
  expect(await open('claude', { cwd: folder, conversationId: '' })).toEqual({ ok: true, warnings: [] })
  expect(panesOf('a')).toMatchObject([{ cwd: folder }])
})

test.each([
  ['/work/a-worktrees/gone', '/work/a', undefined, []],
  ['/work/x-worktrees/gone/web', '/work/x/web', '/work/x/web', [expect.stringContaining('в своей папке /work/x/web')]],
  ['/old/project', '', undefined, [expect.stringContaining('/old/project больше нет')]],
])('a session of %s, which is no more, goes on where there is a folder', async (cwd, place, paneCwd, told) => {
  fakeBridge({ sessionHandoff: handoff, parallelPlaceToGoOn: async () => ({ folder: place, project: place }) })
  setUp(workspace('a'))
  const { warnings } = await open('claude', { cwd })
  expect(warnings).toEqual([...told, 'без вложений'])
  expect(panesOf('a')).toMatchObject([{ agentSessionId: 'new' }])
  expect(panesOf('a')?.[0]?.cwd).toBe(paneCwd)
})

test('a session of an agent’s copy goes on there, in the workspace of its project unless the copy has its own', async () => {
  const folder = '/work/b-worktrees/p-1'
  fakeBridge({ sessionHandoff: handoff, parallelPlaceToGoOn: async () => ({ folder, project: '/work/b' }) })
  setUp(workspace('a'), workspace('b'))
  expect(await open('claude', { cwd: folder })).toMatchObject({ openedIn: { workspaceId: 'b' } })
  expect([panesOf('a'), panesOf('b')]).toMatchObject([[], [{ cwd: folder }]])

  setUp(workspace('a'), workspace('b'), workspace('copy', [], { root: folder }))
  expect(await open('claude', { cwd: folder })).toMatchObject({ openedIn: { workspaceId: 'copy' } })
})

test('a conversation that has moved into a copy since it was listed goes on there', async () => {
  const copy = '/work/a-worktrees/p-1'
  fakeBridge({ sessionHandoff: handoff, parallelPlaceToGoOn: async (folder) => ({ folder, project: '/work/a' }) })
  const links = [{ provider: 'opencode', sessionId: 'new', cwd: copy, state: 'ok' }]
  handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c', link: { links } })
  setUp(workspace('a'))
  await open('opencode', { provider: 'opencode', cwd: '/work/a' })
  expect(here().panes).toMatchObject([{ agentSessionId: 'new', cwd: copy }])
})

test.each([
  ['codex', 'the one it was listed from', [], 'codex:2'],
  ['codex', 'the one that ran it last', [{ provider: 'codex', sessionId: 's', accountId: 'codex:3' }], 'codex:3'],
  ['claude', 'the one that ran it last', [{ provider: 'claude', sessionId: 's', accountId: 'work' }], 'work'],
] as const)('a session of %s opens with its account: %s', async (provider, _case, links, accountId) => {
  setUp(workspace('a'))
  handoff.mockResolvedValueOnce({ ok: true, sessionId: 's', conversationId: 'c', warnings: [], link: { links } })
  await open(provider, { provider, accountId: 'codex:2' })
  expect(here().panes).toMatchObject([{ agent: provider, agentSessionId: 's', accountId }])
})

test('a conversation that comes back to a program goes on there with the account that it had', async () => {
  setUp(workspace('a', [{ agent: 'codex', conversationId: 'c', accountId: 'codex:2' }]))
  const links = [{ provider: 'claude', sessionId: 's', accountId: 'work' }]
  handoff.mockResolvedValueOnce({ ok: true, sessionId: 's', conversationId: 'c', warnings: [], link: { links } })
  await open('claude')
  expect(here().panes).toMatchObject([{ agent: 'claude', agentSessionId: 's', accountId: 'work' }])
})

test.each([
  ['nowhere else', 'claude', {}, ['handoff']],
  ['in a pane of a program that it had left', 'codex', {}, ['sync c', 'handoff']],
  ['in a terminal, in a program that it had left', 'claude', { behind: true }, ['sync c', 'handoff']],
] as const)('what was said %s since the last move is taken along', async (_where, provider, row, expected) => {
  const steps: string[] = []
  fakeBridge({
    async sessionSync(id) {
      steps.push(`sync ${id}`)
      return failedSync(id, 'nothing', '')
    },
    sessionHandoff(request) {
      steps.push('handoff')
      return handoff(request)
    },
  })
  setUp(workspace('a'))
  expect(await open(provider, { ...row, lastLaunch: { provider, sessionId: 'x', at: 1 } })).toMatchObject({ ok: true })
  expect(steps).toEqual(expected)
})

test('whoever opens a conversation that has parted reads that a branch was made', async () => {
  const parted = { ...failedSync('c', 'diverged', 'Отделена ветка.'), forkedTo: 'c2' }
  fakeBridge({ sessionHandoff: handoff, sessionSync: async () => parted })
  setUp(workspace('a'))
  const { warnings } = await open('codex', { lastLaunch: { provider: 'codex', sessionId: 'x', at: 1 } })
  expect(warnings).toEqual(['Отделена ветка.', 'без вложений'])
})

test.each([
  ['the session that the row shows opens, when that was a terminal', 'claude', 'c2'],
  ['what was said last opens, when that was a pane', 'codex', 'c'],
] as const)('of a conversation that went on in two programs, %s', async (_name, launched, conversationId) => {
  const sessionSync = async () => ({ ...failedSync('c', 'diverged', 'Отделена ветка.'), forkedTo: 'c2' })
  const sessionLinks = async () => ({ links: [{ provider: 'claude', sessionId: 's' }] }) as ConversationLink
  fakeBridge({ sessionHandoff: handoff, sessionSync, sessionLinks })
  setUp(workspace('a'))
  await open('claude', { behind: true, lastLaunch: { provider: launched, sessionId: 'x', at: 1 } })
  expect(handoff).toHaveBeenCalledWith(expect.objectContaining({ conversationId }))
})

test('a hand-off that fails or is given up changes nothing', async () => {
  setUp(workspace('a', [held]))
  handoff.mockResolvedValueOnce({ ok: false, error: 'Файл занят' })
  expect(await open('codex')).toEqual({ ok: false, error: 'Файл занят' })
  expect(await open('codex', {}, { cancelled: () => true })).toEqual({ ok: false, cancelled: true })
  fakeBridge()
  expect(await open('codex')).toMatchObject({
    ok: false,
    error: expect.stringContaining('обновления'),
  })
  expect(here().panes).toMatchObject([{ agent: 'claude', agentSessionId: 's' }])
  expect(respawn).not.toHaveBeenCalled()
})

test('a turn that began during the hand-off is not cut off', async () => {
  setUp(workspace('a', [held]))
  handoff.mockImplementationOnce(async () => {
    useAgentStatusStore.getState().apply({ paneId: 'a0', status: 'working', event: 'UserPromptSubmit', ts: 1 })
    return { ok: true, sessionId: 'new', conversationId: 'c' }
  })
  expect(await open('codex')).toMatchObject({ ok: false, error: expect.stringContaining('новый ход') })
  expect([here().panes[0]?.agent, respawn.mock.calls]).toEqual(['claude', []])
})

test('a pane in which a job of its agent runs on changes its program only when the user agrees', async () => {
  fakeBridge({
    sessionHandoff: handoff,
    ptyHas: async () => true,
    ptyJob: async () => 'node',
  })
  setUp(workspace('a', [held]))
  const answer = open('codex')
  await screen.findByRole('alertdialog')
  await press('Отмена')
  expect(await answer).toMatchObject({ ok: false, error: expect.stringContaining('отменено') })
  expect([here().panes[0]?.agent, handoff.mock.calls, respawn.mock.calls]).toEqual(['claude', [], []])
})

test('a pane that was closed during the hand-off gives way to a new one', async () => {
  setUp(workspace('a', [held]))
  handoff.mockImplementationOnce(async () => {
    useStore.getState().removePane('a', 'a0')
    return { ok: true, sessionId: 'new', conversationId: 'c' }
  })
  expect(await open('codex')).toMatchObject({ ok: true })
  expect(here().panes).toMatchObject([{ agent: 'codex', agentSessionId: 'new' }])
})

test('a session whose workspace was closed during the hand-off does not count as opened', async () => {
  setUp(workspace('a'))
  handoff.mockImplementationOnce(async () => {
    useStore.setState({ workspaces: [] })
    return { ok: true, sessionId: 'new', conversationId: 'c', warnings: [] }
  })
  expect(await open('codex')).toMatchObject({ ok: false, error: expect.stringContaining('закрыт') })
})

test('a running pane is restarted once its workspace shows it', async () => {
  fakeBridge({ sessionHandoff: handoff, ptyHas: async () => true })
  setUp(workspace('a'), workspace('b', [held]))
  respawn.mockReturnValueOnce(false).mockReturnValueOnce(false).mockReturnValueOnce(true)
  expect(await open('codex', {}, { allowElsewhere: true })).toMatchObject({ ok: true })
  expect(respawn).toHaveBeenCalledTimes(3)
})

test.each<[string, string, string | undefined, string[]]>([
  ['the main window', '#popout=a', undefined, ['main p', 'restart b0']],
  ['another window of its own', '', 'отдельном', ['own b']],
  ['the archive', '#popout=a', undefined, ['main p']],
])('a window leaves the panes to %s that runs them, and leads there', async (place, hash, refused, steps) => {
  const sent: string[] = []
  fakeBridge({
    sessionHandoff: handoff,
    ptyHas: async () => true,
    notifyActivate: () => void sent.push('main p'),
    raiseWorkspace: (id) => void sent.push(`own ${id}`),
    paneRelaunch: async (id) => {
      sent.push(`restart ${id}`)
      return true
    },
  })
  location.hash = hash
  onTestFinished(() => {
    location.hash = ''
  })
  setUp(workspace('a'), workspace('b', [held], { archived: place === 'the archive' }))
  useStore.setState({ poppedOut: [hash ? 'a' : 'b'] })
  const answer = await open('codex', {}, { allowElsewhere: true })
  expect(answer).toMatchObject(refused ? { ok: false, error: expect.stringContaining(refused) } : { ok: true })
  expect([sent, panesOf('b')?.[0]?.agent]).toEqual([steps, refused ? 'claude' : 'codex'])
  expect(respawn).not.toHaveBeenCalled()

  // As the program that holds it, it only has to be shown.
  sent.length = 0
  expect(await open(refused ? 'claude' : 'codex', {}, { allowElsewhere: true })).toEqual({ ok: true })
  expect(sent).toEqual(steps.slice(0, 1))
})

test('paths are the same whatever their slashes and letter case', () => {
  expect(sameFolder('C:\\Work\\\\Shop\\', 'c:/work/shop')).toBe(true)
  expect(sameFolder('', '')).toBe(false)
})
