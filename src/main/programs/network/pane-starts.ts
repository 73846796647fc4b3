import { fields, flag, idOrNothing, objectOrEmpty, textOrEmpty } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'

/** What another subsystem gives to the agents of a folder. */
export interface FolderChoice {
  root?: string
  /** Whose choice holds where the folder has none. */
  project?: string
  /** Names it; nothing when the folder had none. */
  chosen?: string
  /** The key ring was closed, and with it the keys of the library's servers. */
  lacksKeys?: boolean
}

/** What a pane's program was started with, as far as its way out and its account go. */
export interface PaneStart extends FolderChoice {
  /** The program, also where its pane is of the kind that runs just some command. */
  agent: string
  /** The account that the pane names. */
  named?: string
  /** The account that it uses. */
  accountId?: string
  /** The guard's name for its route and its login. */
  terms?: string
  /** Who was signed in to Codex, which keeps its account until its end. */
  signedInAs?: string
  /** The address of the tunnel that it uses. */
  proxy?: string
}

const startIn = fields<PaneStart>({
  agent: textOrEmpty,
  named: idOrNothing,
  accountId: idOrNothing,
  terms: idOrNothing,
  signedInAs: idOrNothing,
  proxy: idOrNothing,
  root: idOrNothing,
  project: idOrNothing,
  chosen: idOrNothing,
  lacksKeys: flag,
})

const normalize = (stored: unknown): Record<string, PaneStart> =>
  Object.fromEntries(Object.entries(objectOrEmpty(stored)).map(([paneId, start]) => [paneId, startIn(start)]))

/** How panes were started. Kept on disk, because the programs of panes outlive the application. */
export function createPaneStarts(path: string) {
  const file = atomicJsonFile<Record<string, PaneStart>>(path, { fallback: () => ({}), normalize, backup: false })
  const starts = new Map(Object.entries(file.loadSync()))
  const save = () => void file.keep(Object.fromEntries(starts))

  return {
    get: (paneId: string) => starts.get(paneId),
    entries: () => [...starts],
    note(paneId: string, start: PaneStart): void {
      starts.set(paneId, start)
      save()
    },
    forget(paneId: string): void {
      if (starts.delete(paneId)) save()
    },
    settled: () => file.flush(),
  }
}
