// @vitest-environment happy-dom
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { pane } from '#pages/model/workspaces/testing'
import { CLAUDE_ROUTER_ID, type NetSnapshot } from '#shared/programs/network'
import { PaneHead } from './pane-head.tsx'

test('the head of a pane names the account that was chosen for it, and from when it counts', async () => {
  const account = { provider: 'claude', builtin: false, proxyId: '', strict: false, ready: true } as const
  const accounts = [
    { ...account, id: 'work', name: 'Рабочий' },
    { ...account, id: CLAUDE_ROUTER_ID, name: 'Yelto Router', builtin: true },
  ]
  fakeBridge({ netSnapshot: async () => ({ accounts, policy: {}, behind: [] }) as unknown as NetSnapshot })
  const { noteLaunch } = usePaneRuntimeStore.getState()
  noteLaunch('p', {})
  await renderPage(
    <PaneHead workspaceId="w" pane={pane('p', { agent: 'claude', accountId: 'work' })} status="idle" menu={() => []}>
      {null}
    </PaneHead>,
  )
  const told = async () => {
    fireEvent.pointerEnter(screen.getByText('Рабочий'))
    return (await screen.findByRole('tooltip')).textContent
  }
  expect(await told()).toMatch(/^После перезапуска будет работать в аккаунте «Рабочий»/)
  fireEvent.pointerLeave(screen.getByText('Рабочий'))
  await act(async () => noteLaunch('p', { accountId: 'work' }))
  expect(await told()).toMatch(/^Работает в аккаунте «Рабочий»/)
  await renderPage(
    <PaneHead
      workspaceId="w"
      pane={pane('q', { agent: 'claude', accountId: CLAUDE_ROUTER_ID })}
      status="idle"
      menu={() => []}
    >
      {null}
    </PaneHead>,
  )
  expect(screen.getByText('Yelto Router')).toBeTruthy()
})
