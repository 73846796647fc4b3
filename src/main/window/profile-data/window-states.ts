import type { AppPage } from '#desktop'
import { joinStates, type LoadedState, type MainWindowState } from '#shared/window/state'

/** Windows take up each other's changes within milliseconds: only one that hangs is further behind. */
const KEPT = 20

const mainWindowPart = ({ activeWorkspaceId }: MainWindowState): MainWindowState => ({ activeWorkspaceId })

interface Numbered {
  state: LoadedState
  /** Every change up to this one is in it. */
  revision: number
}

/**
 * The state as all windows know it. Each saves the whole of it, also by itself, such as when an agent begins to work.
 * Two that do so in the same moment know nothing of each other's change, and both changes must hold.
 */
export class WindowStates {
  private readonly recent: Numbered[] = []
  /** From what each page goes on, unless it takes up the state of another. */
  private readonly known = new WeakMap<AppPage, Numbered>()

  /** What a page begins with once any page has loaded it. */
  load(page: AppPage): LoadedState | undefined {
    const newest = this.recent.at(-1)
    if (newest) this.known.set(page, newest)
    return newest?.state
  }

  /** The state was read from the disk for this page. */
  begin(state: LoadedState, page: AppPage): LoadedState {
    if (this.recent.length === 0) this.recent.push({ state, revision: 0 })
    return this.load(page)!
  }

  /**
   * `takenUp`: the revision that the page took up since its last save. `isMain`: it is that of the main window, whose own
   * part no other page changes. `joined`: the page itself lacks a part of the state.
   */
  save(
    saved: LoadedState,
    takenUp: number | undefined,
    page: AppPage,
    isMain: boolean,
  ): Numbered & { joined: boolean } {
    const newest = this.recent.at(-1)
    const state = isMain ? saved : { ...saved, ...mainWindowPart(newest?.state ?? {}) }
    const base = takenUp === undefined ? this.known.get(page) : this.recent.find(({ revision }) => revision === takenUp)
    const joined = base !== undefined && base.revision !== newest?.revision
    const next = {
      state: joined ? { ...state, ...joinStates(base.state, state, newest!.state) } : state,
      revision: (newest?.revision ?? 0) + 1,
    }
    this.recent.push(next)
    if (this.recent.length > KEPT) this.recent.shift()
    this.known.set(page, joined ? { state, revision: base.revision } : next)
    return { ...next, joined }
  }
}
