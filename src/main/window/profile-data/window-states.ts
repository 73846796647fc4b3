import type { AppPage } from '#desktop'
import { joinStates, type LoadedState, type MainWindowState } from '#shared/window/state'

/** Windows take up each other's changes within milliseconds, but one that hangs gets those of minutes when it goes on. */
const KEPT = 500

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
  /** What each page saved last, from which it goes on unless it has taken up the state of another since. */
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

  /** A change that no page makes. Nothing before the first page has loaded the state. */
  change(by: (state: LoadedState) => LoadedState): Numbered | undefined {
    const newest = this.recent.at(-1)
    if (!newest) return
    const changed = { state: by(newest.state), revision: newest.revision + 1 }
    this.recent.push(changed)
    return changed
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
    const revision = (newest?.revision ?? 0) + 1
    // A window that hung has taken up what nobody remembers any more.
    const base = this.recent.find((one) => one.revision === takenUp) ?? this.known.get(page)
    const joined = base !== undefined && base.revision !== newest?.revision
    const next = joined ? { ...state, ...joinStates(base.state, state, newest!.state) } : state
    // What hasn't changed is kept only once.
    const kept = newest && !joined ? { ...state, ...joinStates(newest.state, state, newest.state) } : next
    this.recent.push({ state: kept, revision })
    if (this.recent.length > KEPT) this.recent.shift()
    this.known.set(page, joined ? { state, revision: base.revision } : { state: kept, revision })
    return { state: next, revision, joined }
  }
}
