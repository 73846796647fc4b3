import { isTyping, watchKeyboard } from '#pages/kit/keyboard'
import { getPopoutWorkspaceId, isPopoutWindow } from '#pages/kit/system'
import { openLink } from '#pages/model/browser'
import { useChromeStore } from '#pages/model/modes'
import { findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { gotoPane, gotoWorkspace, useStore } from '#pages/model/workspaces'
import { gotoAttention } from '#pages/window/workspaces'

const MINUTE_MS = 60_000

const placeOf = (paneId: string) => findPane(useStore.getState().workspaces, paneId)

/** Every window hears what follows. One of a single workspace leaves the others to the main window. */
const concerns = (workspaceId: string): boolean => (getPopoutWorkspaceId() ?? workspaceId) === workspaceId

/** To a pane, or to a workspace that another window can't show. */
function goto(id: string): void {
  const place = placeOf(id)
  if (!concerns(place?.workspace.id ?? id)) return
  if (place) gotoPane(place.workspace.id, id)
  else gotoWorkspace(id)
}

function followLink({ paneId, url }: { paneId?: string; url: string }): void {
  const { workspaces, activeWorkspaceId, poppedOut, setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
  const workspace = paneId ? placeOf(paneId)?.workspace : workspaces.find(({ id }) => id === activeWorkspaceId)
  if (!workspace) return
  const { id, archived } = workspace
  // Every window hears of the link: the one that shows the workspace opens it.
  if (isPopoutWindow() ? getPopoutWorkspaceId() !== id : poppedOut.includes(id)) return
  if (archived) setWorkspaceArchived(id, false)
  setActiveWorkspace(id)
  openLink(url, { paneId, workspaceId: id })
}

function showReturn({ since, awayMs }: { since: number; awayMs: number }): void {
  const { loaded, settings } = useSettingsStore.getState()
  const { returnScreen, returnAfterMin, onboarded } = settings
  const wanted = loaded && returnScreen !== false && onboarded !== false && useStore.getState().loaded
  if (wanted && awayMs >= Math.max(1, returnAfterMin ?? 3) * MINUTE_MS) {
    useChromeStore.getState().openReturn({ since, awayMs, manual: false })
  }
}

/** Acts on what the main process tells and no single view owns; the returned function ends it. */
export function followMainProcess(): () => void {
  const store = useStore.getState()
  // An event that arrives before `listPopouts` answers is newer than that answer.
  let popoutsKnown = false

  function callForHelp({ paneId, quiet }: { paneId: string; quiet?: boolean }) {
    const place = placeOf(paneId)
    if (quiet || !place || !concerns(place.workspace.id)) return
    if (!isTyping()) gotoPane(place.workspace.id, paneId)
  }

  const ends = [
    watchKeyboard(),
    yelto.onStateChanged(store.applyExternalState),
    yelto.onPopoutsChanged((ids) => {
      popoutsKnown = true
      store.setPoppedOut(ids)
    }),
    yelto.onNotifyGoto(goto),
    yelto.onNotifyGotoTarget(({ id, ...rest }) => isPopoutWindow() || gotoAttention({ ...rest, refId: id })),
    yelto.onOpenLink(followLink),
    yelto.onWindowReturned(showReturn),
    yelto.onBrowserPersist(({ paneId, tabs, activeIndex }) => {
      const place = placeOf(paneId)
      if (place) store.setPaneBrowserTabs(place.workspace.id, paneId, tabs ?? [], activeIndex ?? 0)
    }),
    yelto.onBrowserHumanRequest(callForHelp),
  ]
  yelto.listPopouts().then(
    (ids) => popoutsKnown || store.setPoppedOut(ids),
    () => {}, // The next event brings the list.
  )
  return () => {
    for (const end of ends) end?.()
  }
}
