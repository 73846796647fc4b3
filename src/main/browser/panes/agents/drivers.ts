// The driver of each tab and sign-in window that an agent works in.

import { humanFinishes, isAtWork } from '#main/base/timing'
import { BrowserCommandError, CdpDriver, type VisibilityGrant } from '#main/browser/automation'
import { activeTab, type BrowserPaneRecord, isSeen, type Panes, type TabPlace } from '../records.ts'
import type { Reports } from '../reports.ts'
import type { Views } from '../views.ts'
import type { Activity } from './activity.ts'
import { addNote, noteForAgent } from './notes.ts'
import type { Picks } from './picks.ts'
import type { SignInWindow } from './sign-in-windows.ts'

const granted: VisibilityGrant = { ok: true, restore() {} }
const GONE = 'вкладка уже закрыта — сделай browser_tabs list'
const NO_BACKGROUND = [
  'фоновая работа агента с браузером выключена в настройках, а воркспейс с этой панелью сейчас не открыт.',
  'Попроси человека открыть её (сам переключать не буду) либо обойдись',
  'browser_navigate / browser_snapshot / browser_eval / browser_wait_for.',
].join(' ')

const HUMAN_WORKS =
  'человек сейчас работает на этой странице — повтори позже или работай в новой вкладке (browser_tabs)'

export interface DriversDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast'>
  views: Pick<Views, 'ensureView' | 'mountActive'>
  activity: Pick<Activity, 'keepAwake' | 'setBusy'>
  picks: Pick<Picks, 'onPicked' | 'onPickMode' | 'refOf'>
  searchTemplate(): string
  /** Agents may work in panes that no window shows. */
  worksUnseen(): boolean
}

export function createDrivers({ panes, reports, views, activity, picks, searchTemplate, worksUnseen }: DriversDeps) {
  /** A tab that is kept awake is painted without a window, so pictures and input need only the human's leave. */
  function grant({ pane, tab }: TabPlace, isFree: boolean): VisibilityGrant {
    if (panes.get(pane.paneId) !== pane || !pane.tabs.includes(tab)) return { ok: false, code: 'no_tab', message: GONE }
    return isFree || worksUnseen() ? granted : { ok: false, code: 'view_hidden', message: NO_BACKGROUND }
  }

  /** Input takes the focus: what the human is writing would go on in the agent's field, or press its button. */
  async function letHumanFinish(isBusy: () => boolean, signal: AbortSignal) {
    if (!(await humanFinishes(isBusy, signal))) throw new BrowserCommandError('human_took_over', HUMAN_WORKS)
  }

  function createDriver(place: TabPlace): CdpDriver {
    const { pane, tab } = place
    return new CdpDriver({
      paneId: pane.paneId,
      tabId: tab.id,
      refPrefixes: pane.refPrefixes,
      page: () => tab.view,
      ensureVisible: () => grant(place, isSeen(place)),
      letHumanFinish: (signal) => letHumanFinish(() => isSeen(place) && isAtWork(tab.humanAt), signal),
      prepareInput: () => grant(place, isSeen(place) || tab.view !== pane.attached),
      viewportHint: () => (tab.view === pane.attached ? pane.appliedRect : undefined),
      onBusy(busy) {
        tab.driving = busy
        if (tab.agent) tab.agent.touchedAt = Date.now()
        activity.keepAwake(tab)
        activity.setBusy(pane, busy)
      },
      searchTemplate,
      onPicked: (raw) => picks.onPicked(pane, tab.id, raw),
      onPickMode: (on) => picks.onPickMode(pane, on),
      pickById: (id) => picks.refOf(pane, id, tab.id),
      humanVisible: () => isSeen(place),
      humanAt: () => tab.humanAt ?? 0,
      keepsWriting: () => tab.hasWriting === true,
      onNote: (text) => noteForAgent(tab, text),
      log: tab.log,
    })
  }

  /** A driver that is made during a take-over is kept out as the others are. */
  function lockLikeOthers(pane: BrowserPaneRecord, driver: CdpDriver) {
    const left = pane.agentBlockedUntil - Date.now()
    if (left > 0) driver.takeOver(left)
    return driver
  }

  function driverOf(place: TabPlace): CdpDriver {
    const { pane, tab } = place
    if (!tab.view) {
      views.ensureView(place)
      if (tab === activeTab(pane)) views.mountActive(pane)
      reports.broadcast(pane)
    }
    activity.keepAwake(tab)
    if (!tab.driver) {
      tab.driver = lockLikeOthers(pane, createDriver(place))
      // `guardSecret` rejects for a page in which an agent has run a script, and this driver has run none.
      if (tab.secret) tab.driver.guardSecret(tab.secret).catch(() => {})
    }
    return tab.driver
  }

  return {
    driverOf,

    driverOfWindow(pane: BrowserPaneRecord, window: SignInWindow): CdpDriver {
      const { view } = window
      window.driver ??= lockLikeOthers(
        pane,
        new CdpDriver({
          paneId: pane.paneId,
          tabId: window.id,
          refPrefixes: pane.refPrefixes,
          page: () => (view.isClosed() ? undefined : view),
          letHumanFinish: (signal) => letHumanFinish(() => isAtWork(window.humanAt), signal),
          onBusy: (busy) => activity.setBusy(pane, busy),
          searchTemplate,
          humanVisible: () => false,
          onNote: (text) => addNote(window.agentNotes, text),
          log: window.log,
        }),
      )
      if (window.secret) window.driver.guardSecret(window.secret).catch(() => {})
      return window.driver
    },
  }
}

export type Drivers = ReturnType<typeof createDrivers>
