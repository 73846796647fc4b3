// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { reportInView } from './in-view.ts'

test('the pane of the workspace that was shown last is out of view on every other screen', () => {
  const told = vi.fn()
  fakeBridge({ reportInView: told })
  const panes = [{ id: 'p', title: 'p', agent: 'claude' as const }]
  const workspace = { id: 'w', name: 'w', root: '/w', layout: null, createdAt: 1, updatedAt: 1, panes }
  const atWork = () => {
    useStore.setState({ loaded: true, workspaces: [workspace], activeWorkspaceId: 'w', screen: 'workspace' })
    useChromeStore.setState({ mode: 'code' })
    useSettingsOpen.setState({ open: false, peek: false })
  }
  atWork()
  const end = reportInView()
  for (const leave of [
    () => useStore.setState({ screen: 'dashboard' }),
    () => useChromeStore.setState({ mode: 'chat' }),
    () => useSettingsOpen.setState({ open: true }),
  ]) {
    expect(told).toHaveBeenLastCalledWith('p')
    leave()
    expect(told).toHaveBeenLastCalledWith('')
    atWork()
  }
  end()
})
