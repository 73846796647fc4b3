// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { workspace } from '#pages/model/workspaces/testing'

beforeEach(() => sessionStorage.clear())

/** The modules of another page. */
async function openWindow() {
  vi.resetModules()
  fakeBridge({})
  const { useStore } = await import('#pages/model/workspaces')
  useStore.setState({ workspaces: [workspace('shop'), workspace('other')], activeWorkspaceId: 'other' })
  const files = await import('./index.ts')
  onTestFinished(files.shareShownFiles())
  return { ...files, useStore, shown: files.useShownFiles.getState }
}

test('a named line opens in the project of its file, and all windows show that file until its pane is gone', async () => {
  const main = await openWindow()
  main.openInFiles('/shop/src/a.ts', { line: 25 })
  const { workspaces, activeWorkspaceId, removePane } = main.useStore.getState()
  const paneId = workspaces[0]!.panes[0]!.id
  expect([activeWorkspaceId, main.shown()]).toEqual(['shop', { [paneId]: { path: '/shop/src/a.ts', line: 25 } }])

  const popout = await openWindow()
  await vi.waitFor(() => expect(popout.shown()).toEqual({ [paneId]: { path: '/shop/src/a.ts' } }))
  removePane('shop', paneId)
  await vi.waitFor(() => expect([main.shown(), popout.shown()]).toEqual([{}, {}]))
})

test('a file opens in a live workspace of its project, the shown one first, and what the user has put away stays there', async () => {
  const { homeOf, openInFiles, projectOf, useStore } = await openWindow()
  const shop = (id: string, archived?: true) => workspace(id, [], { root: '/shop', archived })
  useStore.setState({ workspaces: [shop('old', true), shop('first'), shop('second')], activeWorkspaceId: 'second' })
  const home = () => projectOf('/shop/src/a.ts')?.id
  expect(home()).toBe('second')
  // A chat of another workspace names it.
  expect(['first', 'old'].map((chats) => homeOf('/shop/src/a.ts', {}, chats))).toEqual(['first', 'first'])
  useStore.setState({ activeWorkspaceId: undefined })
  expect(home()).toBe('first')
  openInFiles('/shop/src/a.ts')
  expect(useStore.getState().workspaces.map(({ archived, panes }) => [!!archived, panes.length])).toEqual([
    [true, 0],
    [false, 1],
    [false, 0],
  ])
})
