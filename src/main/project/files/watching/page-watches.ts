import type { AppPage } from '#desktop'
import { assertPlainPath } from '#main/base/path-guards'
import { FsWatchHub, type HubDeps } from './hub.ts'

type Page = Pick<AppPage, 'on' | 'send'>

/** Which page watches which roots. A page's watches end with its document, whether it asks for that or not. */
export function createPageWatches(watchTree: HubDeps['watchTree']) {
  /** A root stands in the list once for each of the page's watches. */
  const fsWatchers = new Map<Page, string[]>()
  const hub = new FsWatchHub({
    watchTree,
    emit(change) {
      for (const [page, roots] of fsWatchers) if (roots.includes(change.root)) page.send('fs:changed', change)
    },
  })

  function rootsOf(page: Page): string[] {
    const known = fsWatchers.get(page)
    if (known) return known
    const roots: string[] = []
    const dropFsWatches = () => {
      for (const end of ends) end()
      for (const root of roots) hub.unwatch(root)
      fsWatchers.delete(page)
    }
    const ends = [
      page.on('destroyed', dropFsWatches),
      page.on('navigated', ({ sameDocument }) => sameDocument || dropFsWatches()),
    ]
    fsWatchers.set(page, roots)
    return roots
  }

  return {
    watch(root: string, page: Page): Promise<void> {
      const folder = assertPlainPath(root)
      rootsOf(page).push(folder)
      return hub.watch(folder)
    },
    unwatch(root: string, page: Page): void {
      const folder = assertPlainPath(root)
      const roots = fsWatchers.get(page)
      if (!roots?.includes(folder)) return
      roots.splice(roots.indexOf(folder), 1)
      hub.unwatch(folder)
    },
  }
}
