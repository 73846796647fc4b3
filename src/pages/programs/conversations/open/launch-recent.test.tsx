// @vitest-environment happy-dom
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { LaunchRecent } from './launch-recent.tsx'

test('what a conversation lacks that goes on is told though its list goes with the launch screen', async () => {
  const row = { id: '1', conversationId: 'c_1', provider: 'claude', title: 'Вход', mtime: 1, size: 1 } as const
  const warnings = ['Прежней сессии больше нет']
  fakeBridge({
    sessionList: async () => ({ exists: true, degraded: false, sessions: [row] }),
    sessionHandoff: async () => ({ ok: true, conversationId: 'c_1', sessionId: '1', messages: 0, warnings }),
  })
  const home = workspace('w')
  useStore.setState({ workspaces: [home], activeWorkspaceId: 'w' })
  const page = await renderPage(<LaunchRecent workspace={home} />)
  await press(/^Вход/)
  expect((await screen.findByRole('alertdialog')).textContent).toContain('Что учесть: Прежней сессии больше нет')
  expect(page.textContent).not.toContain('Прежней')
})
