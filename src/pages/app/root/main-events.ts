import { show } from '#pages/app/control'
import { endWriting, expectHome, isTyping, runCommand, watchKeyboard } from '#pages/kit/keyboard'
import { holdWindow, isPopoutWindow } from '#pages/kit/system'
import { watchPointer } from '#pages/kit/ui'
import { currentWorkspace } from '#pages/model/actions'
import { openLink } from '#pages/model/browser'
import { useChromeStore } from '#pages/model/modes'
import { activePaneId, findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { drawsWorkspace, gotoPane, gotoWorkspace, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { gotoAttention } from '#pages/window/workspaces'

const MINUTE_MS = 60_000
/** The window gets the focus a moment before or after it hears where to go. */
const LED_MS = 3000
/** When the user last chose on a notice where he comes back to. */
let ledAt = Number.NEGATIVE_INFINITY

const placeOf = (paneId: string) => findPane(useStore.getState().workspaces, paneId)

/** Who chose a place wants to see it, and not first what else has happened. */
function led(): void {
  ledAt = performance.now()
  // A notice leaves this window the keyboard, so that it hears of no other place.
  endWriting()
  useChromeStore.getState().closeReturn()
}

/** To a pane or a workspace. Every window hears this and the next two: the one that draws the workspace acts. */
function goto(id: string): void {
  const place = placeOf(id)
  if (!drawsWorkspace(place?.workspace.id ?? id)) return
  led()
  runCommand(() => (place ? gotoPane(place.workspace.id, id) : gotoWorkspace(id)))
}

function followLink({ paneId, url }: { paneId?: string; url: string }): void {
  // An address without a pane is the main window's.
  const workspaceId = paneId ? placeOf(paneId)?.workspace.id : shownWorkspaceId()
  if (!workspaceId || (paneId ? !drawsWorkspace(workspaceId) : isPopoutWindow())) return
  if (drawsWorkspace(workspaceId)) gotoWorkspace(workspaceId)
  openLink(url, { paneId, workspaceId })
}

function showReturn({ since, awayMs }: { since: number; awayMs: number }): void {
  if (performance.now() - ledAt < LED_MS) return
  const { loaded, settings } = useSettingsStore.getState()
  const { returnScreen, returnAfterMin, onboarded } = settings
  const wanted = loaded && returnScreen !== false && onboarded !== false && useStore.getState().loaded
  if (wanted && awayMs >= Math.max(1, returnAfterMin ?? 3) * MINUTE_MS) {
    useChromeStore.getState().openReturn({ since, awayMs, manual: false })
  }
}

/** Tells the keyboard at once which pane is the active one: a new one has yet to be drawn. */
function followActivePane(): () => void {
  const active = () => {
    const workspace = currentWorkspace()
    return workspace && activePaneId(workspace)
  }
  let before = active()
  return useStore.subscribe(() => {
    const now = active()
    if (now && now !== before) expectHome(now, before !== undefined && !placeOf(before))
    before = now
  })
}

/** Acts on what the main process tells and no single view owns; the returned function ends it. */
export function followMainProcess(): () => void {
  const store = useStore.getState()
  // An event that arrives before `listPopouts` answers is newer than that answer.
  let popoutsKnown = false
  let isAtWork = false

  function callForHelp({ paneId, quiet }: { paneId: string; quiet?: boolean }) {
    const place = placeOf(paneId)
    if (quiet || !place || !drawsWorkspace(place.workspace.id)) return
    if (!isTyping()) show(place.workspace.id, paneId)
  }

  const ends = [
    watchKeyboard(),
    watchPointer(),
    followActivePane(),
    yelto.onStateChanged(store.applyExternalState),
    yelto.onPopoutsChanged((ids) => {
      popoutsKnown = true
      store.setPoppedOut(ids)
    }),
    yelto.onNotifyGoto(goto),
    yelto.onNotifyGotoTarget(({ id, ...rest }) => {
      if (isPopoutWindow()) return
      led()
      runCommand(() => gotoAttention({ ...rest, refId: id }))
    }),
    yelto.onOpenLink(followLink),
    yelto.onWindowReturned(showReturn),
    yelto.onBrowserPersist(({ paneId, tabs, activeIndex }) => {
      const place = placeOf(paneId)
      if (place) store.setPaneBrowserTabs(place.workspace.id, paneId, tabs ?? [], activeIndex ?? 0)
    }),
    yelto.onBrowserHumanRequest(callForHelp),
    yelto.onAtWork((on) => {
      isAtWork = on
    }),
    holdWindow(() => isAtWork),
  ]
  yelto.listPopouts().then(
    (ids) => popoutsKnown || store.setPoppedOut(ids),
    () => {}, // The next event brings the list.
  )
  return () => {
    for (const end of ends) end?.()
  }
}
