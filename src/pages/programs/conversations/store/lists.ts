import { knows, ofWindow } from '#pages/kit/system'
import { messageOf, objectOrEmpty, sameFolder, without } from '#shared/base'
import type { SessionList } from '#shared/programs/conversations'
import type { Workspace } from '#shared/window/state'
import { BRIDGE_UNAVAILABLE, type SessionListEntry, useSessionStore } from './store.ts'

/** A younger list is shown without asking again: that is what makes a prefetch worth its while. */
const LIST_AGE_MS = 4000
const MAX_EXTRA_ROOTS = 12

export interface SessionPrefs {
  onlyHere: boolean
  background: boolean
  /** "all", or the program whose rows are shown. */
  filter: string
}

export function readSessionPrefs(): SessionPrefs {
  const { onlyHere, background, filter } = objectOrEmpty(ofWindow.readJson('yelto.sessions.prefs'))
  return {
    onlyHere: onlyHere !== false,
    background: background === true,
    filter: typeof filter === 'string' ? filter : 'all',
  }
}

export const writeSessionPrefs = (prefs: SessionPrefs): boolean =>
  ofWindow.write('yelto.sessions.prefs', JSON.stringify(prefs))

/** The other folders that a workspace's panes work in. */
export function paneRootsOf({ root, panes }: Workspace): string[] {
  const folders: string[] = []
  for (const { cwd } of panes) {
    if (cwd && ![root, ...folders].some((known) => sameFolder(known, cwd))) folders.push(cwd)
  }
  return folders.sort().slice(0, MAX_EXTRA_ROOTS)
}

export interface ListScope {
  root: string
  /** Of every project. */
  all?: boolean
  background?: boolean
  extraRoots?: string[]
}

export const sessionListKey = ({ root, all, background }: ListScope): string =>
  `${root}|${all ? 'all' : 'here'}${background ? '|bg' : ''}`

interface Load {
  done: Promise<void>
  /** The lists were invalidated after it had been asked for. */
  stale: boolean
}

const loads = new Map<string, Load>()

const requestOf = ({ root, all = false, background = false, extraRoots = [] }: ListScope) =>
  [root, all, { background, ...(!all && extraRoots.length > 0 && { extraRoots }) }] as const

const entryOf = (
  { sessions, exists, degraded, failed = [], hidden, partial }: SessionList,
  at: number,
): SessionListEntry => ({
  sessions,
  exists,
  degraded,
  failed,
  hiddenBackground: hidden?.background ?? 0,
  unreadable: hidden?.unreadable ?? 0,
  partial,
  at,
})

async function askForList(scope: ListScope): Promise<SessionList> {
  if (!knows('sessionList')) throw new Error(BRIDGE_UNAVAILABLE)
  return yelto.sessionList(...requestOf(scope))
}

/** A page without a list shows the last one that any page got, until its own is there. */
async function showLastList(scope: ListScope, key: string): Promise<void> {
  const { getState, setState } = useSessionStore
  if (key in getState().lists) return
  const last = await yelto.sessionLastList(...requestOf(scope))
  if (last) setState(({ lists }) => ({ lists: { [key]: entryOf(last, 0), ...lists } }))
}

/** Resolves when the list, or why there is none, is in the store. */
export async function loadSessions(scope: ListScope, force = false): Promise<void> {
  const key = sessionListKey(scope)
  const { getState, setState } = useSessionStore
  if (!force && Date.now() - (getState().lists[key]?.at ?? 0) < LIST_AGE_MS) return
  const running = loads.get(key)
  if (running) return running.stale ? running.done.then(() => loadSessions(scope)) : running.done

  setState(({ listLoading, listError }) => ({
    listLoading: { ...listLoading, [key]: true },
    listError: without(listError, key),
  }))
  const load: Load = {
    stale: false,
    // First the list that is there already: making a new one at the same time would hold it up.
    done: showLastList(scope, key)
      .catch(() => {})
      .then(() => askForList(scope))
      .then(
        (list) => setState(({ lists }) => ({ lists: { ...lists, [key]: entryOf(list, load.stale ? 0 : Date.now()) } })),
        (error) => setState(({ listError }) => ({ listError: { ...listError, [key]: messageOf(error) } })),
      )
      .finally(() => {
        loads.delete(key)
        setState(({ listLoading }) => ({ listLoading: without(listLoading, key) }))
      }),
  }
  loads.set(key, load)
  return load.done
}

/** The rows stay until they are replaced. With `bump` the open views ask again at once. */
export function invalidateSessions(bump = false): void {
  for (const load of loads.values()) load.stale = true
  useSessionStore.setState(({ lists, listsEpoch }) => ({
    lists: Object.fromEntries(Object.entries(lists).map(([key, entry]) => [key, { ...entry, at: 0 }])),
    listsEpoch: listsEpoch + Number(bump),
  }))
}

/** Warms the list that the panel would show. */
export function prefetchSessions(workspace: Workspace): void {
  if (!workspace.root) return
  const { onlyHere, background } = readSessionPrefs()
  void loadSessions({ root: workspace.root, all: !onlyHere, background, extraRoots: paneRootsOf(workspace) })
}
