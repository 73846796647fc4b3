// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { takeHome } from '#pages/kit/keyboard'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { currentTerminalPane, inCurrent, workspaceInUse } from './index.ts'

test('commands and speech go where the user works, also on the main canvas', () => {
  fakeBridge({ statsRecord() {} })
  const shop = workspace('shop', [pane('claude', { agent: 'claude' }), pane('web', { agent: 'browser' })])
  useStore.setState({ workspaces: [workspace('blog', [pane('old')]), shop], activeWorkspaceId: 'blog' })
  const usedWith = (paneId: string, screen: 'canvas' | 'workspace') => {
    useStore.setState({ screen })
    const leave = takeHome({ paneId, focus() {} })
    const used = [workspaceInUse()?.id, currentTerminalPane()?.id]
    leave()
    return used
  }
  expect(usedWith('old', 'workspace')).toEqual(['blog', 'old'])
  expect(usedWith('claude', 'canvas')).toEqual(['shop', 'claude'])
  expect(usedWith('web', 'canvas')).toEqual(['shop', undefined])
  expect(usedWith('a chat', 'canvas')).toEqual(['blog', undefined])

  const leave = takeHome({ paneId: 'claude', focus() {} })
  inCurrent(({ id }) => expect(id).toBe('shop'))()
  leave()
  const { activeWorkspaceId, screen, workspaces } = useStore.getState()
  expect([activeWorkspaceId, screen, workspaces[1]?.activePaneId]).toEqual(['shop', 'workspace', 'claude'])
})
