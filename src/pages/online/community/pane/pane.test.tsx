// @vitest-environment happy-dom

import { act, fireEvent, screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { isDisabled, press, renderPage } from '#pages/kit/ui/testing'
import { applyFrame, countUnread, useCommunity, useCommunityDock } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import type { Pane } from '#shared/window/state'
import { CommunityDock } from '../dock/dock.tsx'
import { CommunityPane, PaneBody } from './community-pane.tsx'
import { paneTabs } from './pane-tabs.ts'

const geom = { x: 0, y: 0, w: 1, h: 1, z: 0 }
const chatPane: Pane = { id: 'p', agent: 'community', title: 'Чат', geom }
const workspace = { id: 'w', name: 'w', root: '/w', panes: [chatPane], layout: null, createdAt: 1, updatedAt: 1 }
const panes = () => useStore.getState().workspaces[0]!.panes
const dock = useCommunityDock.getState
const shown = () =>
  within(screen.getByRole('radiogroup', { name: 'Раздел' })).getByRole('radio', { checked: true }).textContent

beforeEach(() => {
  fakeBridge({ rtRequest: async () => ({ ok: true, data: null }) })
  useStore.setState({ workspaces: [workspace], activeWorkspaceId: 'w', screen: 'workspace' })
  paneTabs.set('p')
  dock().setTab('chat')
  dock().pin(true)
})

test.each([
  [0, 720],
  [2000, 300],
  [890, 370],
])('the edge of the dock is drawn from 900 to %i: %i px wide', async (to, width) => {
  dock().setWidth(360)
  await renderPage(<CommunityDock />)
  fireEvent.pointerDown(screen.getByRole('separator'), { button: 0, clientX: 900 })
  await act(async () => {
    window.dispatchEvent(new PointerEvent('pointermove', { clientX: to, buttons: 1 }))
    window.dispatchEvent(new PointerEvent('pointerup'))
  })
  expect(dock().width).toBe(width)
})

test.each([
  [1024, true],
  [1440, false],
])('at the first start, in a window of %i px, the dock is folded: %s', async (width, collapsed) => {
  localStorage.clear()
  vi.stubGlobal('innerWidth', width)
  fakeBridge({ rtStatus: async () => ({ state: 'off' }) })
  vi.resetModules()
  const { useCommunityDock: fresh } = await import('#pages/model/community')
  await vi.waitFor(() => expect(fresh.getState()).toMatchObject({ pinned: true, collapsed }))
})

test('the dock never repeats the screen beside it, and keeps its own tab', async () => {
  await renderPage(<CommunityPane docked />)
  expect(shown()).toBe('Чат')
  await press('Во весь экран')
  expect([useStore.getState().screen, shown(), dock().tab]).toEqual(['messenger', 'Игры', 'chat'])
  expect(isDisabled(screen.getByRole('button', { name: 'Открепить' }))).toBe(true)
})

test('unpinned, it becomes the one pane that the workspace has for it; pinned, it leaves the workspace', async () => {
  await renderPage(<CommunityPane docked />)
  await press('Открепить')
  expect([dock().pinned, panes().length]).toEqual([false, 1])
  await renderPage(null)
  await renderPage(<CommunityPane pane={chatPane} workspaceId="w" />)
  fireEvent.click(screen.getByRole('radio', { name: 'Игры' }))
  await press('Закрепить')
  expect(dock()).toMatchObject({ pinned: true, collapsed: false, tab: 'games' })
  expect(panes()).toEqual([])
})

test('what comes while a maximised neighbour covers the chat is not read', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const chat = { id: 'd', kind: 'dm' as const, title: '', seq: 1, readSeq: 1 }
  useCommunity.setState({
    me: { id: 1, nick: 'anna' },
    status: { state: 'online' },
    chats: { d: chat },
    activeChat: 'd',
  })
  const maximize = (maximizedPaneId?: string) =>
    act(async () => useStore.setState({ workspaces: [{ ...workspace, maximizedPaneId }] }))
  await renderPage(<PaneBody pane={chatPane} workspaceId="w" root="/w" active onFocus={() => {}} />)
  await maximize('other')
  const msg = { chat: 'd', id: 'm', seq: 2, author: 2, text: 'ты тут?', at: 1 }
  await act(async () => applyFrame({ t: 'msg', msg }))
  expect(countUnread(useCommunity.getState().chats)).toBe(1)
  await maximize()
  expect(countUnread(useCommunity.getState().chats)).toBe(0)
})

test.each([
  [{ state: 'signin' }, 'Войдите в аккаунт YeltoCode, чтобы общаться.'],
  [{ state: 'off' }, 'Сообщество выключено в настройках.Включить'],
  [{ state: 'off', reason: 'Сообщество не настроено' }, 'Сообщество не настроено'],
  [{ state: 'offline', reason: 'Связь потеряна' }, 'Связь потеряна'],
  [{ state: 'connecting' }, 'Подключаемся…'],
] as const)('why there is no chat: %j', async (status, reason) => {
  useCommunity.setState({ status, me: null })
  const page = await renderPage(<CommunityPane docked />)
  expect(page.querySelector('.ui-state')?.textContent).toBe(reason)
})

test('who is signed in, though the service does not know that any more, is told to do it anew', async () => {
  fakeBridge({ rtRequest: async () => ({ ok: true, data: null }), accountGet: async () => ({ email: 'a@b.c' }) })
  useCommunity.setState({ status: { state: 'signin' }, me: null })
  const page = await renderPage(<CommunityPane docked />)
  expect(page.querySelector('.ui-state')?.textContent).toMatch('выйдите из аккаунта и войдите снова')
})
