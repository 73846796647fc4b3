// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { showFile } from '#pages/model/files'
import { WorkspaceVisibility } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { useFiles } from './documents.ts'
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

test('a file of an agent’s copy, which lies beside the project, is followed, and its draft stays within reach', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800)
  let mtime = 1
  fakeBridge({
    fsTree: async () => [],
    fsWatch: async () => {},
    fsUnwatch: async () => {},
    fsStat: async () => ({ exists: true, kind: 'file', mtime }),
    fsRead: async (path) => ({ ok: true, path, size: 1, mtime, binary: true }),
  })
  useStore.setState({ workspaces: [workspace('shop'), workspace('other')] })
  const draft = { text: 'mine', saved: '', mtime: 1 }
  const paths = ['/shop-worktrees/1/cart.ts', '/other/own.ts']
  useFiles.setState({ docs: Object.fromEntries(paths.map((path) => [path, { path, ...draft }])) })
  showFile('p', '/shop-worktrees/1/logo.bin')
  await renderPage(
    <FilesPane pane={pane('p', { agent: 'files' })} workspaceId="shop" root="/shop" active onFocus={() => {}} />,
  )
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  await pass(100)
  mtime = 2
  await pass(2500)
  expect(useFiles.getState().docs['/shop-worktrees/1/logo.bin']?.mtime).toBe(2)
  expect(document.querySelector('.files-document .files-name')?.textContent).toContain('/shop-worktrees/1')
  expect([...document.querySelectorAll('.files-row')].map((row) => row.textContent)).toEqual(['cart.ts •'])

  // In the project, but its watch tells nothing of what tools write.
  act(() => showFile('p', '/shop/out/plot.bin'))
  await pass(100)
  mtime = 3
  await pass(2500)
  expect(useFiles.getState().docs['/shop/out/plot.bin']?.mtime).toBe(3)
})

test('a draft of an agent’s copy that has gone is not saved there anew: the user hears where the project has the file', async () => {
  const fsWrite = vi.fn(async () => ({ ok: true, mtime: 2 }) as const)
  const path = '/shop-worktrees/p-0123456789ab/cart.ts'
  let inProject = { exists: true, isDir: false, path: '/shop/cart.ts' }
  fakeBridge({
    fsTree: async () => [],
    fsWatch: async () => {},
    fsUnwatch: async () => {},
    fsStat: async () => ({ exists: false }),
    fsRead: async () => ({ ok: false, path, size: 0, mtime: 0, error: 'ENOENT', missing: true }),
    pathResolve: async () => inProject,
    fsWrite,
  })
  useStore.setState({ workspaces: [workspace('shop')] })
  useFiles.setState({ docs: { [path]: { path, text: 'mine', saved: '', mtime: 1 } } })
  showFile('p', path)
  await renderPage(
    <FilesPane pane={pane('p', { agent: 'files' })} workspaceId="shop" root="/shop" active onFocus={() => {}} />,
  )
  await press('Создать файл заново')
  expect(screen.getByRole('alertdialog').textContent).toContain('/shop/cart.ts')
  await press('Закрыть')
  expect(fsWrite).not.toHaveBeenCalled()

  // The agent had made it, and the project has none.
  inProject = { exists: false, isDir: false, path: '' }
  await press('Создать файл заново')
  expect(fsWrite).toHaveBeenCalledOnce()
})

test('a page that an agent has made opens from its source in the browser, as it was saved', async () => {
  fakeBridge({ fsTree: async () => [], fsWatch: async () => {}, fsUnwatch: async () => {} })
  const files = pane('p', { agent: 'files' })
  useStore.setState({ workspaces: [workspace('shop', [files])], activeWorkspaceId: 'shop' })
  const read = { text: '', saved: '', mtime: 1 }
  const docs = ['/shop/Мой расчёт.html', '/shop/draft.htm', '/shop/cart.ts'].map((path) => ({ path, ...read }))
  docs[1]!.text = 'mine'
  useFiles.setState({ docs: Object.fromEntries(docs.map((doc) => [doc.path, doc])) })
  await renderPage(<FilesPane pane={files} workspaceId="shop" root="/shop" active onFocus={() => {}} />)
  const button = () => screen.queryByRole('button', { name: 'Открыть страницу' })
  const browsers = () => useStore.getState().workspaces[0]!.panes.flatMap(({ browser }) => browser?.tabs ?? [])
  act(() => showFile('p', '/shop/cart.ts'))
  expect(button()).toBeNull()
  act(() => showFile('p', '/shop/draft.htm'))
  await press('Открыть страницу')
  expect(browsers()).toEqual([])
  act(() => showFile('p', '/shop/Мой расчёт.html'))
  await press('Открыть страницу')
  expect(browsers()).toEqual([{ url: `file:///shop/${encodeURIComponent('Мой расчёт')}.html`, own: true }])
})
