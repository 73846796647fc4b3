// @vitest-environment happy-dom

import { act } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { WorkspaceVisibility } from '#pages/model/panes'
import { pane } from '#pages/model/workspaces/testing'
import { FilesPane } from './files-pane.tsx'

test('out of sight the tree lets changes pass, and catches up once it is seen', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const fsTree = vi.fn(async () => [])
  const main = fakeBridge({ fsTree, fsWatch: async () => {}, fsUnwatch: async () => {} })
  const show = (isSeen: boolean) =>
    renderPage(
      <WorkspaceVisibility value={isSeen}>
        <FilesPane pane={pane('p', { agent: 'files' })} workspaceId="w" root="/w" active onFocus={() => {}} />
      </WorkspaceVisibility>,
    )
  const readsAfter = async (step: () => unknown) => {
    fsTree.mockClear()
    await step()
    await act(() => vi.advanceTimersByTimeAsync(1000))
    return fsTree.mock.calls.length
  }
  const change = () => act(async () => main.emit('onFsChanged', { root: '/w', paths: ['/w/a'], ts: 1 }))
  expect(await readsAfter(() => show(true))).toBeGreaterThan(0)
  expect(await readsAfter(change)).toBe(1)
  await show(false)
  expect(await readsAfter(change)).toBe(0)
  expect(await readsAfter(() => show(true))).toBe(1)
})
