// An agent asks the human for help, and the human takes a pane over from the agents.

import { limitHelp } from '#main/base/timing'
import { BrowserCommandError } from '#main/browser/automation'
import { activeTab, type BrowserPaneRecord, type HelpRequest, keepsTab, type Panes } from '../records.ts'
import type { Reports } from '../reports.ts'
import type { Tabs } from '../tabs.ts'
import type { Activity } from './activity.ts'
import type { SignInWindows } from './sign-in-windows.ts'
import type { HumanOutcome } from './types.ts'

const TAKEOVER_MS = 30_000
/** The drivers' own locks have ended by then. */
const UNLOCK_AFTER_MS = 200
const SHORTEST_MS = 1000
/** The most that agents are told of. */
const LONGEST_MS = 600_000

export interface HelpDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast'>
  tabs: Pick<Tabs, 'activateTab'>
  activity: Pick<Activity, 'noteActivity' | 'endBusy'>
  signInWindows: Pick<SignInWindows, 'ofPane'>
  /** Answers what ends the call. */
  callHuman(paneId: string, reason: string): () => void
}

export function createHelp({ panes, reports, tabs, activity, signInWindows, callHuman }: HelpDeps) {
  const settle = (pane: BrowserPaneRecord, resolved: HumanOutcome['resolved']) => pane.helpRequest?.settle(resolved)

  return {
    /** One request in a pane: with one button the human would answer two, and both agents would feel helped. */
    async requestHuman(
      pane: BrowserPaneRecord,
      reason: string,
      timeoutMs: number,
      { tabId, agentPaneId }: { tabId?: string; agentPaneId?: string } = {},
    ): Promise<HumanOutcome> {
      if (pane.helpRequest)
        throw new BrowserCommandError('human_pending', 'человека уже ждёт другой вызов browser_request_human')
      activity.noteActivity(pane)
      const window = signInWindows.ofPane(pane).find(({ id }) => id === tabId)
      // What he does in the window counts for its tab too.
      const asked = window?.opener ?? pane.tabs.find(({ id }) => id === tabId)
      const ms = Math.max(SHORTEST_MS, timeoutMs)
      let endCall = () => {}
      const outcome = new Promise<HumanOutcome>((resolve) => {
        const request: HelpRequest = {
          reason,
          until: Date.now() + ms,
          tabId: asked?.id,
          agentPaneId,
          settle(resolved) {
            if (pane.helpRequest !== request) return
            stopWaiting()
            pane.helpRequest = undefined
            endCall()
            const { url, title } = asked && pane.tabs.includes(asked) ? asked : activeTab(pane)
            resolve({ resolved, url, title })
            reports.broadcast(pane)
          },
        }
        const stopWaiting = limitHelp({
          ms,
          longestMs: LONGEST_MS,
          humanAt: () => (asked ?? activeTab(pane)).humanAt ?? 0,
          onMore(more) {
            request.until = Date.now() + more
            reports.broadcast(pane)
          },
          onEnd: () => request.settle('timeout'),
        })
        pane.helpRequest = request
      })
      // The human is taken to the agent's page, and need not look for it. One who is writing goes there himself.
      if (!keepsTab(pane)) tabs.activateTab(pane, asked?.id)
      reports.broadcast(pane)
      try {
        endCall = callHuman(pane.paneId, reason)
      } catch (error) {
        // The pane shows the request all the same.
        console.error('[browser] не удалось позвать человека:', error)
      }
      return outcome
    },

    resolveHuman(pane: BrowserPaneRecord): boolean {
      const waits = pane.helpRequest !== undefined
      settle(pane, 'human')
      return waits
    },

    cancelHuman(pane: BrowserPaneRecord, agentPaneId: string): void {
      if (pane.helpRequest?.agentPaneId === agentPaneId) settle(pane, 'closed')
    },

    /** The human's own mouse and keyboard always work; this keeps the agents away from them. */
    takeOver(pane: BrowserPaneRecord, ms = TAKEOVER_MS): void {
      for (const { driver } of [...pane.tabs, ...signInWindows.ofPane(pane)]) driver?.takeOver(ms)
      activity.endBusy(pane)
      pane.agentBlockedUntil = Date.now() + ms
      reports.broadcast(pane)
      setTimeout(() => {
        if (panes.get(pane.paneId) !== pane || Date.now() < pane.agentBlockedUntil) return
        pane.agentBlockedUntil = 0
        reports.broadcast(pane)
      }, ms + UNLOCK_AFTER_MS).unref()
    },
  }
}

export type Help = ReturnType<typeof createHelp>
