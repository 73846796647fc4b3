import { beforeEach, expect, test } from 'vitest'
import { buildGrid } from '#pages/model/layout'
import { useAgentStatusStore } from '#pages/model/statuses'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { Pane } from '#shared/window/state'
import { paneShare, workCard } from './cards.ts'

const panes = (count: number) => Array.from({ length: count }, (_, at) => pane(`p${at}`))

beforeEach(() => {
  useAgentStatusStore.getState().applyAll([{ paneId: 'p1', status: 'working', event: '', ts: 1 }])
})

test('a card shows who works, and where', () => {
  // Cut before the @, it would show its password to all: nothing else tells that this is one.
  const title = 'Чинит заказы и доставку, их база - postgres://admin:Zima2026@db.shop.ru'
  const shared = [pane('p0', { agent: 'phone' }), pane('p1', { agent: 'claude', title })]
  expect(workCard(workspace('w', shared, { name: '', emoji: '🦊' }), { note: 'Почти готово' })).toEqual({
    project: 'Проект',
    emoji: '🦊',
    agents: [
      { kind: 'other', status: 'idle', title: 'p0' },
      { kind: 'claude', status: 'working', title },
    ],
    layout: [
      { x: 0, y: 0, w: 0.5, h: 1, kind: 'phone' },
      { x: 0.5, y: 0, w: 0.5, h: 1, kind: 'claude' },
    ],
    note: 'Почти готово',
  })
})

test('of many panes sixteen are named, and all have their place', () => {
  const all = panes(20)
  const layout = buildGrid(all.map(({ id }) => id))
  const card = workCard(workspace('w', all, { layout }))
  expect(card.agents).toHaveLength(16)
  expect(card.layout?.map(({ kind }) => kind)).toEqual([...Array(16).fill('shell'), ...Array(4).fill('terminal')])
})

test.each<[Partial<Pane>, { agent: string; title: string }]>([
  [
    { agent: 'codex', title: 'Тесты' },
    { agent: 'codex', title: 'Тесты' },
  ],
  [
    { agent: 'media', title: '' },
    { agent: 'other', title: 'Панель' },
  ],
])('a room sees of %j only %j', (given, seen) =>
  expect(paneShare(pane('p', given))).toEqual({ ...seen, status: 'idle', host: 'device' }),
)
