import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { boundsOf } from '../dialogs/dialog-window.ts'
import type { Clipboard, DesktopWindow, Displays, WindowOptions } from '../types.ts'
import type { WebHost } from '../web-types.ts'
import { createPartition, type EnginePartition } from './partition.ts'
import { createSealedPartition, NO_HANDLERS, sealedPage } from './sealed.ts'
import { openWebWindow } from './window.ts'

/** Room for it is left above a window. */
const TITLE_BAR = 40

export interface WebHostDeps {
  userData: string
  displays: Displays
  clipboard: Clipboard
  /** Makes a window that is none of the application's. */
  createWindow(options: WindowOptions): DesktopWindow
}

export function createWebHost({ userData, displays, clipboard, createWindow }: WebHostDeps): WebHost {
  const store = join(userData, 'partitions')
  const partitions = new Map<string, EnginePartition>()
  let sealed: EnginePartition | undefined
  // Sharp on the finest screen, wherever the window goes.
  const scaleFactor = () => Math.max(...displays.list().map((display) => display.scaleFactor))

  return {
    partition(name, rules) {
      if (!/^[\w-]+$/.test(name)) throw new Error(`Недопустимое имя хранилища: ${name}`)
      const partition =
        partitions.get(name) ?? createPartition({ folder: join(store, name), rules, scaleFactor, clipboard })
      partitions.set(name, partition)
      return partition
    },

    applyRules: async () => void (await Promise.all([...partitions.values()].map((each) => each.applyRules()))),

    sealedView(rules) {
      sealed ??= createSealedPartition({ folder: join(userData, 'sealed-pages'), scaleFactor, clipboard })
      return sealed.createView(NO_HANDLERS, sealedPage(rules))
    },

    openWindow: (view, options) =>
      openWebWindow(
        (own) => createWindow({ ...own, ...boundsOf(own, options.over, displays, TITLE_BAR) }),
        view,
        options,
      ),

    async stored() {
      const entries = await readdir(store, { withFileTypes: true }).catch(() => [])
      const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
      return Promise.all(names.map(async (name) => ({ name, usedAt: (await stat(join(store, name))).mtimeMs })))
    },

    close: async () =>
      void (await Promise.all([...partitions.values(), ...(sealed ? [sealed] : [])].map((each) => each.stop()))),
  }
}
