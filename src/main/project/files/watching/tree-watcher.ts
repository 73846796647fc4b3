import { type FSWatcher, watch } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf, serialQueue } from '#shared/base'
import { isMissing, requireDisk } from '#shared/platform'
import { isNoise } from '../names.ts'

/** Watches are shared by all programs of the user: a home folder opened as a project must not take them all. */
const MOST_FOLDERS = 20_000

/** Of git's own folder only what tells of a commit, another branch or a changed index. Its other folders are huge. */
const GIT_STATE = /^(?:HEAD|index|MERGE_HEAD|refs|reftable|rebase-merge)(?:[\\/]|$)/

/** Whether a path below this root is of no interest. */
const quietIn = (root: string) =>
  basename(root) === '.git'
    ? (name: string) => name !== '' && (!GIT_STATE.test(name) || name.endsWith('.lock'))
    : isNoise

export interface TreeListener {
  /** `name` is relative to the root; empty when the system does not say what changed. */
  changed(name: string): void
  /** Nothing more will be noticed: the root is gone, or the system gave up. */
  lost(): void
}

export interface TreeWatcher {
  /** Changes from then on are noticed. */
  ready: Promise<void>
  close(): void
}

/** macOS and Windows watch a whole tree at the cost of one folder. */
function watchAtOnce(root: string, { changed, lost }: TreeListener): TreeWatcher {
  const isQuiet = quietIn(root)
  const watcher = watch(root, { recursive: true, persistent: false }, (_, name) => {
    if (!isQuiet(name ?? '')) changed(name ?? '')
  }).on('error', lost)
  return { ready: Promise.resolve(), close: () => watcher.close() }
}

interface Folder {
  /** Relative to the root. */
  path: string
  /** Absent once it is closed. */
  watcher?: FSWatcher
  children: Map<string, Folder>
  /** Names that came or went, and have not been looked at yet. */
  unsettled: Set<string>
}

/** Linux needs a watch for each folder. Node would put one on every folder of node_modules too, so they are set here. */
function watchByFolder(root: string, { changed, lost }: TreeListener): TreeWatcher {
  /** One look at the disk at a time: a checkout must not keep other requests from it. */
  const work = serialQueue()
  const isQuiet = quietIn(root)
  let count = 0
  let warned = false

  function open(path: string): Folder {
    if (count >= MOST_FOLDERS) throw new Error(`больше ${MOST_FOLDERS} папок`)
    const folder: Folder = { path, children: new Map(), unsettled: new Set() }
    folder.watcher = watch(join(root, path), { persistent: false }, (event, name) => heard(folder, event, name ?? ''))
    folder.watcher.on('error', lost)
    count++
    return folder
  }

  function close(folder: Folder): void {
    if (folder.watcher) count--
    folder.watcher?.close()
    folder.watcher = undefined
    folder.children.forEach(close)
  }

  function openChild(parent: Folder, name: string): Folder[] {
    try {
      const child = open(join(parent.path, name))
      parent.children.set(name, child)
      return [child]
    } catch (error) {
      // A folder that has gone again is no failure, and the others are watched all the same.
      if (warned || isMissing(error)) return []
      warned = true
      console.warn(`[files] в ${root} видны не все изменения:`, messageOf(error))
      return []
    }
  }

  /** Each folder is watched before it is read, so nothing slips between. What a new one holds is a change too. */
  async function descend(folders: Folder[], isNew: boolean): Promise<void> {
    for (const folder of folders) {
      const entries = await readdir(join(root, folder.path), { withFileTypes: true }).catch(() => [])
      if (!folder.watcher) return
      for (const entry of entries) {
        const path = join(folder.path, entry.name)
        if (!(isNew || entry.isDirectory()) || isQuiet(path)) continue
        if (isNew) changed(path)
        if (entry.isDirectory()) folders.push(...openChild(folder, entry.name))
      }
    }
  }

  /** A folder under a known name may be another one, and the old watch would be blind to it. */
  async function settle(parent: Folder, name: string): Promise<void> {
    parent.unsettled.delete(name)
    const facts = await lstat(join(root, parent.path, name)).catch(() => undefined)
    if (!parent.watcher) return
    const known = parent.children.get(name)
    if (known) close(known)
    parent.children.delete(name)
    if (facts?.isDirectory()) await descend(openChild(parent, name), true)
    // The system tells of the end of a watched folder as if it were a name inside it.
    else if (!facts && parent === top && name === basename(root)) lost()
  }

  function heard(folder: Folder, event: string, name: string): void {
    const path = name && join(folder.path, name)
    if (isQuiet(path)) return
    changed(path)
    if (event !== 'rename' || !name || folder.unsettled.has(name)) return
    folder.unsettled.add(name)
    void work.run(() => settle(folder, name))
  }

  const top = open('')
  return { ready: work.run(() => descend([top], false)), close: () => close(top) }
}

const watchNow = process.platform === 'linux' ? watchByFolder : watchAtOnce

/** Reports the changes below a folder, noise left out. One that cannot be watched is lost. */
export function watchTree(root: string, listener: TreeListener): TreeWatcher {
  let watcher: TreeWatcher | undefined
  let isClosed = false
  async function start() {
    await requireDisk(root)
    if (isClosed) return
    watcher = watchNow(root, listener)
    await watcher.ready
  }
  return {
    ready: start().catch(() => {
      if (!isClosed) listener.lost()
    }),
    close() {
      isClosed = true
      watcher?.close()
    },
  }
}
