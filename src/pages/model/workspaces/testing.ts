import { vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { SessionListRow } from '#shared/programs/conversations'
import type { Pane, SavedState, StoredState, Workspace } from '#shared/window/state'
// Compiled with the test's file: on a busy machine that takes longer than one test may.
import './index.ts'

export const pane = (id: string, extra: Partial<Pane> = {}): Pane => ({ id, title: id, agent: 'shell', ...extra })

export const workspace = (id: string, panes: Pane[] = [], extra: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  root: `/${id}`,
  panes,
  layout: null,
  activePaneId: panes[0]?.id,
  createdAt: 1,
  updatedAt: 1,
  ...extra,
})

/** A page with a store of its own, and the main process as it looks from there. `popout`: the only workspace it shows. */
export async function openWindow(saved: StoredState = {}, sessions: Partial<SessionListRow>[] = [], popout?: string) {
  const location = { hash: popout ? `#popout=${popout}` : '' }
  vi.stubGlobal('location', location)
  vi.resetModules()
  const [store, model] = await Promise.all([import('./index.ts'), import('#pages/model/records')])
  const saves: SavedState[] = []
  const sent: string[] = []
  const note = (name: string) => (id: string) => {
    sent.push(`${name} ${id}`)
  }
  const events: [string, unknown][] = []
  fakeBridge({
    loadState: async () => ({ version: 1, workspaces: [], ...structuredClone(saved) }),
    saveState: async (state) => {
      saves.push(JSON.parse(JSON.stringify(state)))
    },
    markPaneFresh: (paneId, fresh) => note(fresh ? 'fresh' : 'goes on')(paneId),
    ptyKill: note('kill'),
    scrollbackDelete: note('forget'),
    browserDetach: note('detach'),
    browserClosePane: note('closeBrowser'),
    notifyActivate: note('main window to'),
    raiseWorkspace: note('raise'),
    sessionList: async () => ({ exists: true, degraded: false, sessions: sessions as SessionListRow[] }),
    statsRecord: (name, payload) => {
      events.push([name, payload])
    },
  })
  await store.useStore.getState().init()
  const ownBridge = yelto
  /** Windows of one test share the global scope, so the one that acts puts its own things there. */
  const get = () => {
    globalThis.yelto = ownBridge
    vi.stubGlobal('location', location)
    return store.useStore.getState()
  }
  return {
    ...store,
    model,
    get,
    saves,
    sent,
    events,
    ws: (id: string) => get().workspaces.find((one) => one.id === id)!,
    paneOf: (id: string) => model.findPane(get().workspaces, id)?.pane,
  }
}
