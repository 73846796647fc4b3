import { expect, it } from 'vitest'
import type { Pane, Workspace } from '#shared/window/state'
import {
  cleanCodexPaneTitle,
  codexPlaceholder,
  firstGrapheme,
  normalizeWorkspaces,
  patchPane,
  patchWorkspace,
  pruneMainCanvas,
  recoverCodexPaneSessions,
  reuseUnchangedWorkspaces,
} from './index.ts'

const UUID = '0195f0a0-1111-7222-8333-444455556666'
const pane = (id: string, extra: Partial<Pane> = {}): Pane => ({ id, title: id, agent: 'shell', ...extra })
const workspace = (id: string, panes: Pane[], extra: Partial<Workspace> = {}): Workspace => ({
  id,
  name: `Проект ${id}`,
  root: '/p',
  panes,
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...extra,
})
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value))

it('replaces only what changed', () => {
  const list = [workspace('A', [pane('a'), pane('b')]), workspace('B', [pane('c')])]
  const next = patchWorkspace(list, 'A', (ws) => patchPane(ws, 'a', (p) => ({ ...p, title: 'новый' })))
  expect(next[1]).toBe(list[1])
  expect(next[0]?.panes[1]).toBe(list[0]?.panes[1])
  expect(next[0]?.panes[0]?.title).toBe('новый')
  expect(next[0]?.updatedAt).toBeGreaterThan(1)
  expect(patchWorkspace(list, 'none', (ws) => ({ ...ws }))).toBe(list)
})

it('repairs what it loads', () => {
  const [ws] = normalizeWorkspaces([
    workspace('A', [pane('a'), pane('b'), pane('c', { agent: 'codex', title: UUID })], {
      layout: undefined as unknown as null,
    }),
  ])
  expect(ws?.layoutMode).toBe('split')
  expect(ws?.panes.map((p) => Object.values(p.geom ?? {}))).toEqual([
    [30, 30, 580, 380, 1],
    [634, 30, 580, 380, 2],
    [30, 434, 580, 380, 3],
  ])
  expect(ws?.panes[2]?.title).toBe('Codex · Проект A')
  expect(ws?.layout).toMatchObject({ direction: 'column', children: [{ type: 'split' }, { paneId: 'c' }] })
  const [locked] = normalizeWorkspaces([
    workspace('A', [
      pane('a', { geom: { x: 0, y: 0, w: 9, h: 9, z: 7 } }),
      pane('b', { agent: 'codex', title: UUID, titleLocked: true }),
    ]),
  ])
  expect(locked?.panes[1]).toMatchObject({ title: UUID, geom: { z: 8 } })
  expect(normalizeWorkspaces(undefined)).toEqual([])
})

it.each([
  ['  Чинит\u200b  тесты \u2802\u2810 ', 'Чинит тесты'],
  ['\u0007\u2802', null],
  [UUID, null],
  ['я'.repeat(90), 'я'.repeat(80)],
  ['🙂'.repeat(90), '🙂'.repeat(80)],
])('cleans the Codex title %j', (raw, title) => {
  expect(cleanCodexPaneTitle(raw)).toBe(title)
})

it('knows titles that wait for a better one, and emoji made of parts', () => {
  expect([UUID, 'Codex', 'Codex · X', 'Codex · Y'].map((title) => codexPlaceholder(title, 'X'))).toEqual([
    true,
    true,
    true,
    false,
  ])
  expect([firstGrapheme('👨‍👩‍👧!'), firstGrapheme('слово'), firstGrapheme('')]).toEqual(['👨‍👩‍👧', 'с', ''])
})

it('keeps the objects of everything that another window left alone', () => {
  const own = normalizeWorkspaces([workspace('A', [pane('a'), pane('b')]), workspace('B', [pane('c')])])
  expect(reuseUnchangedWorkspaces(own, copy(own))).toBe(own)
  const received = copy(own)
  received[0]!.panes[0]!.title = 'новый'
  const next = reuseUnchangedWorkspaces(own, received)
  expect(next[0]).not.toBe(own[0])
  expect(next[0]?.panes[0]?.title).toBe('новый')
  expect(next[0]?.panes[1]).toBe(own[0]?.panes[1])
  expect(next[0]?.layout).toBe(own[0]?.layout)
  expect(next[1]).toBe(own[1])
})

it('finds a lost Codex session only where there is no doubt', async () => {
  const codex = (id: string, title: string, extra: Partial<Pane> = {}) => pane(id, { agent: 'codex', title, ...extra })
  const session = (n: number, title: string, cwd?: string) => ({
    provider: 'codex',
    id: UUID.replace(/.$/, `${n}`),
    title,
    cwd,
  })
  const panes = [
    codex('one', 'Починить вход через почту'),
    codex('twin1', 'Обновить все зависимости'),
    codex('twin2', 'Обновить все зависимости'),
    codex('short', 'Тесты'),
    codex('taken', 'Разобрать журнал ошибок'),
    codex('owner', 'x', { agentSessionId: session(3, '').id }),
    codex('byId', `${session(4, '').id} старое имя`),
    codex('elsewhere', 'Собрать выпуск для Windows', { cwd: '/broken' }),
  ]
  const rows = [
    session(1, 'Починить  вход через почту', '/P/'),
    session(2, 'Обновить все зависимости'),
    session(3, 'Разобрать журнал ошибок'),
    session(4, 'что угодно'),
    session(5, 'Тесты'),
  ]
  const asked: string[] = []
  const [found] = await recoverCodexPaneSessions([workspace('A', panes)], async (folder) => {
    asked.push(folder)
    if (folder === '/broken') throw new Error('нет папки')
    return rows
  })
  expect(asked).toEqual(['/p', '/broken'])
  expect(Object.fromEntries(found!.panes.map((p) => [p.id, p.agentSessionId]))).toEqual({
    one: rows[0]?.id,
    twin1: undefined,
    twin2: undefined,
    short: undefined,
    taken: undefined,
    owner: rows[2]?.id,
    byId: rows[3]?.id,
    elsewhere: undefined,
  })
})

it('drops main canvas items without a live pane', () => {
  const geom = { x: 0, y: 0, w: 1, h: 1, z: 1 }
  const item = (workspaceId: string, paneId: string) => ({ workspaceId, paneId, geom })
  const list = [workspace('A', [pane('a')]), workspace('B', [pane('b')], { archived: true })]
  expect(pruneMainCanvas([item('A', 'a'), item('A', 'gone'), item('B', 'b')], list)).toEqual([item('A', 'a')])
})
