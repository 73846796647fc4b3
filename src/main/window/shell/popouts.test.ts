import { expect, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import { createTestShell } from './testing.ts'

/** An application with a pop-out of a workspace that was made after the start. */
async function withPopout() {
  const quit = vi.fn()
  const opened = await createTestShell(createSettingsInForce(), quit, new Set(['old']))
  const { windows, places } = opened.shell.ui()
  windows.openPopout('new')
  const popout = opened.desktop.windows.list().at(-1) as MemoryWindow
  return { ...opened, windows, quit, popout, kept: () => places.loadPopouts().map(({ workspaceId }) => workspaceId) }
}

test('a pop-out keeps its place when another main window opens beside it', async () => {
  const { main, windows, quit, popout, kept } = await withPopout()
  popout.page.unsaved = ['/project/notes.md']
  main.close()
  await vi.waitFor(() => expect(windows.main()).toBeDefined())
  expect(quit).not.toHaveBeenCalled()
  expect(kept()).toEqual(['new'])
})

test('pop-outs come back when the whole desktop went away, and not when the user closed them', async () => {
  const { desktop, windows, kept } = await withPopout()
  await desktop.close()
  expect(kept()).toEqual(['new'])

  windows.openMain()
  windows.openPopout('new')
  await windows.closePopout('new')
  expect(kept()).toEqual([])
})
