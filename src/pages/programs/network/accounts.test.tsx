// @vitest-environment happy-dom
import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import type { NetSnapshot } from '#shared/programs/network'
import { Accounts } from './accounts.tsx'

const snapshot = {
  accounts: [{ id: 'claude:2', provider: 'claude', name: 'Рабочий' }],
  policy: { mode: 'system' },
  proxies: [],
  tunnels: [],
  encrypted: true,
} as unknown as NetSnapshot

test.each([
  ['the one on screen', [], 'b', 'b'],
  ['the one on screen, though it has a window of its own', ['b'], 'b', 'b'],
  ['one of this window, when the one on screen has no folder', ['a'], 'none', 'b'],
  ['one in a window of its own, when there is no other', ['a', 'b'], 'none', 'a'],
])('the login of an account opens in a workspace: %s', async (_, poppedOut, activeWorkspaceId, wanted) => {
  const workspaces = [workspace('none', [], { root: '' }), workspace('a'), workspace('b')]
  useStore.setState({ workspaces, activeWorkspaceId, poppedOut })
  const raiseWorkspace = vi.fn()
  fakeBridge({ raiseWorkspace, netLoginCommand: async () => ({ command: 'claude setup-token', title: 'Вход' }) })
  const closed = vi.fn()
  await renderPage(<Accounts snapshot={snapshot} onClose={closed} />)
  await press('Войти')
  const at = useStore.getState().workspaces.find(({ panes }) => panes.length > 0)
  expect([at?.id, at?.panes[0]?.accountId, closed.mock.calls.length]).toEqual([wanted, 'claude:2', 1])
  expect(raiseWorkspace.mock.calls).toEqual(poppedOut.includes(wanted) ? [[wanted]] : [])
})

test('the model router asks for the account of the application, the programs for their own', async () => {
  const accounts = ['claude:default', 'claude:router'].map((id) => ({
    id,
    provider: 'claude',
    name: id,
    builtin: true,
  }))
  const page = await renderPage(<Accounts snapshot={{ ...snapshot, accounts } as NetSnapshot} onClose={vi.fn()} />)
  expect(Array.from(page.querySelectorAll('.net-state'), ({ textContent }) => textContent)).toEqual([
    'вход не найден — программа предложит его сама',
    'войдите в аккаунт YeltoCode',
  ])
})

test('an Enter that is held adds one account', async () => {
  const netAddAccount = vi.fn(async () => 'claude:3')
  fakeBridge({ netAddAccount })
  await renderPage(<Accounts snapshot={snapshot} onClose={vi.fn()} />)
  const field = screen.getByLabelText('Название аккаунта')
  for (const repeat of [false, true, true]) {
    await act(async () => void fireEvent.keyDown(field, { key: 'Enter', repeat }))
  }
  expect(netAddAccount).toHaveBeenCalledOnce()
})
