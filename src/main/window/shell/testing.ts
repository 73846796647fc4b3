import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { createMemoryDesktop, type MemoryWindow } from '#desktop'
import type { Settings } from '#main/base/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { AtWork } from './questions-at-end.ts'
import { createShell } from './subsystem.ts'

/** The shell on a desktop in memory, with its main window open. */
export async function createTestShell(
  settings: Settings,
  quit = () => {},
  workspaceIds?: ReadonlySet<string>,
  atWork: Partial<AtWork> = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'))
  const life = { quitting: () => false, quit, leave() {} }
  const shell = createShell({
    userData: folder,
    settings,
    life,
    atWork: {
      agents: () => [],
      forget: () => false,
      programs: async () => [],
      chats: () => [],
      tasks: () => [],
      downloads: () => [],
      publications: () => [],
      profiles: () => [],
      mayLeavePages: async () => true,
      ...atWork,
    },
  })
  onTestFinished(async () => {
    await shell.placesSaved()
    removeFolder(folder)
  })
  const desktop = createMemoryDesktop()
  await shell.openDesktop(async () => desktop)
  shell.openWindows(workspaceIds)
  return { folder, shell, desktop, main: desktop.windows.list()[0] as MemoryWindow }
}
