// What the browser tools and the control service ask of the agents' tabs.

import type { CdpDriver, PageLog } from '#main/browser/automation'
import type { BrowserTabView, FillLoginResult, PickRecord, SavedLoginView } from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'

/** The agent pane to which a tab belongs. */
export interface AgentOwner {
  paneId: string
  /** With cookies of its own. Only a new tab can become so. */
  isolated?: boolean
}

export interface PaneSummary {
  paneId: string
  /** Of the active tab. */
  tabId: string
  url: string
  profileId: string
  /** No window shows the pane. */
  headless: boolean
  agentBusy: boolean
  /** How long the human still keeps agents out of the pane; 0 when they may work. */
  blockedMs: number
}

export interface HumanOutcome {
  /** "closed": the pane was closed, or the call was given up. */
  resolved: 'human' | 'timeout' | 'closed'
  url: string
  title: string
}

/** `isAsked`: another password is saved there, and the human decides whether this one takes its place. */
export type SavedAgentLogin =
  { ok: true; origin: string; username: string; update: boolean; isAsked?: true } | { ok: false; error: string }

/**
 * All browser panes as agents see them. A sign-in window that an agent's click has opened counts as a tab: it stands in
 * `listTabs`, and its id is taken wherever a tab's is.
 */
export interface AgentTabs {
  hasPane(paneId: string): boolean
  describePane(paneId: string): PaneSummary | undefined
  listTabs(paneId: string): BrowserTabView[]
  /** Makes the pane when no window has it. Rejects when it is closed meanwhile. */
  ensureHeadless(
    paneId: string,
    saved: { url?: string; tabs?: readonly BrowserTab[]; activeIndex?: number; profileId?: string },
  ): Promise<{ paneId: string; tabId: string; headless: boolean }>

  /**
   * The agent's own tab: one that it has, else the free one that the human sees, else a new one in the background.
   * `goingTo`: the agent wants that address next, and not what the human has open.
   */
  tabForAgent(paneId: string, owner: AgentOwner, goingTo?: string): string | undefined
  /** Where its agent may open the address: a new tab if it would take the human's page, or his text, from him. */
  tabForVisit(paneId: string, tabId: string, address: string): Promise<string | undefined>
  /**
   * Nothing when there is no room; the pane then says so to the human. Unless `activate` says otherwise, the tab is shown
   * to one who is not writing.
   */
  openTab(paneId: string, url?: string, options?: { activate?: boolean; owner?: AgentOwner }): string | undefined
  /** False: the human uses the tab, and it stays with him. */
  closeTab(paneId: string, tabId: string): boolean
  /** False: the human does not see it, for he is writing in another one or is elsewhere. */
  activateTab(paneId: string, tabId: string): boolean
  /** Of the pane's active tab. */
  driverFor(paneId: string): CdpDriver | undefined
  /**
   * As `driverFor`, for a command that leads the page away: one in which the human has written stays in its tab, and another
   * comes in front. Throws `BrowserCommandError` while he is at it.
   */
  driverForVisit(paneId: string): CdpDriver | undefined
  driverForTab(paneId: string, tabId: string): CdpDriver | undefined
  /** Console and network of the tab; it outlives the tab's page. */
  logFor(paneId: string, tabId: string): PageLog | undefined

  /** Lights the pane's "agent at work" for a moment. */
  noteAgentActivity(paneId: string): void
  /** The tab or window that the last command has opened. Told once. */
  takeSpawned(paneId: string, tabId: string): string | undefined
  /** What happened in the tab without the agent's doing. Told once. */
  takeAgentNotes(paneId: string, tabId: string): string[]

  /** Rejects with `BrowserCommandError` "human_pending" while another call waits in the pane. */
  requestHuman(
    paneId: string,
    reason: string,
    timeoutMs: number,
    asker?: { tabId?: string; agentPaneId?: string },
  ): Promise<HumanOutcome>
  /** Gives up that agent's own request, and no other. */
  cancelHuman(paneId: string, agentPaneId: string): void
  /** Keeps all agents out of the pane, by default for 30 s. False without such a pane. */
  takeOver(paneId: string, ms?: number): boolean

  /** The elements that the human has pointed at, oldest first. */
  picksFor(paneId: string): readonly PickRecord[]

  /** No answer ever holds a password. */
  loginsForPane(paneId: string, tabId: string): SavedLoginView[]
  fillLogin(paneId: string, wish: { tabId: string; username?: string; submit: boolean }): Promise<FillLoginResult>
  saveAgentLogin(paneId: string, tabId: string, login: { username: string; password: string }): Promise<SavedAgentLogin>
}
