// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useShownFiles } from '#pages/model/files'
import { useSettingsStore } from '#pages/model/settings'
import type { FsStatResult } from '#shared/project/files'
import { useFiles } from './documents.ts'
import { showEntryMenu } from './entry-menu.tsx'

const bridge = {
  fsStat: async (path: string): Promise<FsStatResult> =>
    path === '/w/src/a.ts' ? { exists: true, kind: 'file', mtime: 1 } : { exists: false },
  fsWrite: vi.fn(async () => ({ ok: true as const, mtime: 1 })),
  fsRename: vi.fn(async () => {}),
  fsMkdir: vi.fn(async () => {}),
}
const onOpen = vi.fn()
const onMade = vi.fn()

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
  useFiles.setState({ docs: {} })
})

const open = (path: string, isFolder: boolean) =>
  act(async () => showEntryMenu({ x: 1, y: 1 }, { path, isFolder }, onOpen, onMade))
const choose = (name: string) => act(async () => fireEvent.click(screen.getByRole('menuitem', { name })))
async function name(text: string) {
  const field = screen.getByRole('textbox', { name: 'Имя' })
  await act(async () => fireEvent.change(field, { target: { value: text } }))
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }))
}

test('a new file never takes the place of one that is there', async () => {
  await open('/w/src', true)
  await choose('Новый файл…')
  await name('a.ts')
  expect(screen.getByText('такое имя уже занято')).toBeTruthy()
  expect(bridge.fsWrite).not.toHaveBeenCalled()
  // Opened so, the file would have two drafts.
  for (const odd of ['../b.ts', './b.ts', 'x//b.ts', '/b.ts', 'b/']) await name(odd)
  expect([bridge.fsWrite.mock.calls, onMade.mock.calls]).toEqual([[], []])
  await name('b.ts')
  expect(bridge.fsWrite).toHaveBeenCalledExactlyOnceWith('/w/src/b.ts', '')
  expect(onOpen).toHaveBeenCalledWith('/w/src/b.ts', 'last')
  expect(onMade).toHaveBeenCalledOnce()
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('a new folder that the tree would hide is shown', async () => {
  const shown = () => useSettingsStore.getState().settings.filesShowHidden
  bridge.fsMkdir.mockImplementation(async () => void seen.push(shown()))
  const seen: boolean[] = []
  for (const made of ['docs', '.github/workflows']) {
    await open('/w/src', true)
    await choose('Новая папка…')
    await name(made)
  }
  expect(seen).toEqual([false, true])
})

test('a folder that gets another name takes along what any pane shows from it, and none with unsaved edits', async () => {
  const shown = (path: string) => ({ f1: { path }, f2: { path }, f3: { path: '/w/src2/a.ts' } })
  useShownFiles.setState(shown('/w/src/deep/a.ts'), true)
  await open('/w/src', true)
  await choose('Переименовать…')
  await name('lib')
  expect(bridge.fsRename).toHaveBeenCalledWith('/w/src', '/w/lib')
  expect(useShownFiles.getState()).toEqual(shown('/w/lib/deep/a.ts'))

  const draft = { path: '/w/lib/deep/a.ts', text: 'mine', saved: '', mtime: 1 }
  useFiles.setState({ docs: { [draft.path]: draft } })
  await open('/w/lib', true)
  await choose('Переименовать…')
  await choose('Удалить в корзину')
  expect(screen.queryByRole('textbox')).toBeNull()
  expect(screen.queryByText('Удалить «lib»?')).toBeNull()
})
