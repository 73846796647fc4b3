// Panes and tabs by their ids, as the tool server and the control service name them.

import { BrowserCommandError, type CdpDriver } from '#main/browser/automation'
import { fillRefused } from '../logins/fill.ts'
import type { Logins } from '../logins/logins.ts'
import { type LoginPage, loginPageOf } from '../logins/page.ts'
import type { PaneLife } from '../pane-life.ts'
import { activeTab, type BrowserPaneRecord, isSeen, keepsTab, type Panes } from '../records.ts'
import { tabViews } from '../reports.ts'
import type { Tabs } from '../tabs.ts'
import type { Activity } from './activity.ts'
import type { Drivers } from './drivers.ts'
import type { Help } from './help.ts'
import type { Owners } from './owners.ts'
import { warnOfSharedLogins } from './shared-logins.ts'
import type { SignInWindows } from './sign-in-windows.ts'
import type { AgentTabs, HumanOutcome } from './types.ts'

export interface AgentTabsDeps {
  panes: Panes
  tabs: Pick<Tabs, 'openTab' | 'activateTab'>
  logins: Pick<Logins, 'loginsFor' | 'fillLogin' | 'saveAgentLogin'>
  ensureHeadless: PaneLife['ensureHeadless']
  activity: Pick<Activity, 'noteActivity'>
  drivers: Drivers
  owners: Pick<Owners, 'tabForAgent' | 'tabForVisit' | 'closeTab'>
  help: Pick<Help, 'requestHuman' | 'cancelHuman' | 'takeOver'>
  signInWindows: Pick<SignInWindows, 'find' | 'list'>
}

/** The page may have to be loaded anew, and is asked before and after that. */
const LOGIN_MS = 40_000
const NO_PANE = 'браузер-панель не найдена'
const NO_TAB = 'вкладка не найдена'
const HUMAN_WRITES = 'на странице текст человека, а другую вкладку сейчас не показать — повтори позже'
const CLOSED: HumanOutcome = { resolved: 'closed', url: '', title: '' }

export function createAgentTabs({
  panes,
  tabs,
  logins,
  ensureHeadless,
  activity,
  drivers,
  owners,
  help,
  signInWindows,
}: AgentTabsDeps): AgentTabs {
  /** Nothing for a pane that is not there. */
  const inPane = <Answer>(paneId: string, act: (pane: BrowserPaneRecord) => Answer) => {
    const pane = panes.get(paneId)
    return pane && act(pane)
  }
  const windowOrTab = (pane: BrowserPaneRecord, tabId: string) =>
    signInWindows.find(pane, tabId) ?? pane.tabs.find(({ id }) => id === tabId)

  function driverForTab(pane: BrowserPaneRecord, tabId: string): CdpDriver | undefined {
    const place = windowOrTab(pane, tabId)
    if (!place) return undefined
    return 'window' in place ? drivers.driverOfWindow(pane, place) : drivers.driverOf({ pane, tab: place })
  }

  function loginPage(pane: BrowserPaneRecord, tabId: string): LoginPage | undefined {
    const place = windowOrTab(pane, tabId)
    if (!place) return undefined
    if (!('window' in place)) return loginPageOf({ pane, tab: place })
    const { view, profileId } = place
    return { view, url: view.url(), profileId, holder: place }
  }

  return {
    hasPane: (paneId) => panes.has(paneId),
    describePane: (paneId) =>
      inPane(paneId, (pane) => ({
        paneId,
        tabId: activeTab(pane).id,
        url: activeTab(pane).url,
        profileId: pane.profileId,
        headless: pane.owner === undefined,
        agentBusy: pane.agentBusy,
        blockedMs: Math.max(0, pane.agentBlockedUntil - Date.now()),
      })),
    listTabs: (paneId) => inPane(paneId, (pane) => [...tabViews(pane), ...signInWindows.list(pane)]) ?? [],
    ensureHeadless: async (paneId, saved) => ensureHeadless(paneId, saved),

    tabForAgent: (paneId, owner, goingTo) => inPane(paneId, (pane) => owners.tabForAgent(pane, owner, goingTo)),
    tabForVisit: async (paneId, tabId, address) =>
      inPane(paneId, async (pane) => {
        const chosen = await owners.tabForVisit(pane, tabId, address)
        const tab = pane.tabs.find(({ id }) => id === chosen)
        if (tab) warnOfSharedLogins(panes, { pane, tab }, address, tab.url)
        return chosen
      }),
    openTab: (paneId, url, options) =>
      inPane(paneId, (pane) => {
        const opened = tabs.openTab(pane, url, { activate: !keepsTab(pane), ...options })
        const tab = pane.tabs.find(({ id }) => id === opened)
        if (tab && url) warnOfSharedLogins(panes, { pane, tab }, url)
        return opened
      }),
    closeTab: (paneId, tabId) =>
      inPane(paneId, (pane) => {
        const window = signInWindows.find(pane, tabId)
        window?.view.close()
        return window !== undefined || owners.closeTab(pane, tabId)
      }) ?? true,
    activateTab: (paneId, tabId) =>
      inPane(paneId, (pane) => {
        if (!keepsTab(pane)) tabs.activateTab(pane, tabId)
        const tab = pane.tabs.find(({ id }) => id === tabId)
        // A sign-in window lies before the human by itself.
        return !tab || isSeen({ pane, tab })
      }) ?? false,
    driverFor: (paneId) => inPane(paneId, (pane) => drivers.driverOf({ pane, tab: activeTab(pane) })),
    driverForVisit: (paneId) =>
      inPane(paneId, (pane) => {
        const isFree = !activeTab(pane).hasWriting || (!keepsTab(pane) && tabs.openTab(pane) !== undefined)
        if (!isFree) throw new BrowserCommandError('human_took_over', HUMAN_WRITES)
        return drivers.driverOf({ pane, tab: activeTab(pane) })
      }),
    driverForTab: (paneId, tabId) => inPane(paneId, (pane) => driverForTab(pane, tabId)),
    logFor: (paneId, tabId) => inPane(paneId, (pane) => windowOrTab(pane, tabId)?.log),

    noteAgentActivity: (paneId) => inPane(paneId, activity.noteActivity),
    takeSpawned: (paneId, tabId) =>
      inPane(paneId, (pane) => {
        const tab = pane.tabs.find(({ id }) => id === tabId)
        const spawned = tab?.spawned
        if (tab) tab.spawned = undefined
        return spawned && windowOrTab(pane, spawned)?.id
      }),
    takeAgentNotes: (paneId, tabId) => inPane(paneId, (pane) => windowOrTab(pane, tabId)?.agentNotes.splice(0)) ?? [],

    requestHuman: async (paneId, reason, timeoutMs, asker) =>
      (await inPane(paneId, (pane) => help.requestHuman(pane, reason, timeoutMs, asker))) ?? CLOSED,
    cancelHuman: (paneId, agentPaneId) => inPane(paneId, (pane) => help.cancelHuman(pane, agentPaneId)),
    takeOver: (paneId, ms) => {
      inPane(paneId, (pane) => help.takeOver(pane, ms))
      return panes.has(paneId)
    },

    picksFor: (paneId) => inPane(paneId, ({ picks }) => picks.map(({ pick }) => pick)) ?? [],

    loginsForPane: (paneId, tabId) => {
      const page = inPane(paneId, (pane) => loginPage(pane, tabId))
      return page ? logins.loginsFor(page) : []
    },
    async fillLogin(paneId, { tabId, ...wish }) {
      const pane = panes.get(paneId)
      // Gives a tab that has none its page.
      const driver = pane && driverForTab(pane, tabId)
      const page = pane && loginPage(pane, tabId)
      if (!driver || !page) return fillRefused(pane ? NO_TAB : NO_PANE)
      return driver.inTurn(LOGIN_MS, (signal) => logins.fillLogin(page, { ...wish, signal }))
    },
    async saveAgentLogin(paneId, tabId, login) {
      const pane = panes.get(paneId)
      const page = pane && loginPage(pane, tabId)
      return page ? logins.saveAgentLogin(pane, page, login) : { ok: false, error: pane ? NO_TAB : NO_PANE }
    },
  }
}
