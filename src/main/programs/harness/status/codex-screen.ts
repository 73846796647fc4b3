import { type AgentStatus, codexTerminalSessionRef, codexTerminalTitle } from '#shared/programs/harness'
import {
  codexNetFailure,
  codexQueued,
  codexScreenStatus,
  codexStartsServers,
  codexStopNotice,
} from '../screens/codex.ts'
import type { Rows } from '../screens/rows.ts'

export interface CodexScreenDeps {
  onStatus(paneId: string, status: AgentStatus): void
  onNetFailure(paneId: string, failure: string): void
  /** The human has stopped the turn. */
  onStopped(paneId: string): void
  onTitle(paneId: string, title: string): void
  /** The user only looks at a helper, or asks something in a side chat, and comes back. */
  isHelper(paneId: string, ref: string): Promise<boolean>
  onSession(paneId: string, ref: string): void
}

/** Reads what Codex shows on its screen and in its window title. Failures, stops, titles and sessions are reported once. */
export function createCodexScreen(deps: CodexScreenDeps) {
  /** what the screen says of the last turn's end */
  const notices = new Map<string, string>()
  const titles = new Map<string, string>()
  /** What waited for the end of the turn when the screen last showed it. */
  const queued = new Map<string, readonly string[]>()
  /** The session that the title names, and that in which the pane works. */
  const shownRefs = new Map<string, string>()
  const sessionRefs = new Map<string, string>()

  const isNews = (known: Map<string, string>, paneId: string, value: string) => {
    const before = known.get(paneId)
    known.set(paneId, value)
    return value !== before
  }

  const queuedNow = (paneId: string, rows: Rows) => codexQueued(rows) ?? queued.get(paneId) ?? []

  async function follow(paneId: string, ref: string) {
    const isHelper = await deps.isHelper(paneId, ref).catch(() => false) // it has no file yet
    if (!isHelper && shownRefs.get(paneId) === ref && isNews(sessionRefs, paneId, ref)) deps.onSession(paneId, ref)
  }

  return {
    /** `live`: the running process drew it just now; an older notice has been dealt with. */
    screen(paneId: string, rows: Rows, live: boolean): void {
      const shown = codexScreenStatus(rows)
      // Who hears of work takes it that an interrupted turn, or one that waits for the end of a limit, has gone on.
      const status = shown === 'working' && codexStartsServers(rows) ? undefined : shown
      // The screen of the pane's last program may be read once more when the next one has started.
      if (live) queued.set(paneId, queuedNow(paneId, rows))
      if (status) deps.onStatus(paneId, status)
      if (status === 'working') notices.delete(paneId)
      if (status !== 'idle' || !live) return
      const failure = codexNetFailure(rows)
      const stop = codexStopNotice(rows)
      if (!isNews(notices, paneId, failure ?? stop ?? '')) return
      if (failure) deps.onNetFailure(paneId, failure)
      else if (stop) deps.onStopped(paneId)
    },

    title(paneId: string, raw: string): void {
      const ref = codexTerminalSessionRef(raw)
      if (ref && isNews(shownRefs, paneId, ref)) void follow(paneId, ref)
      // Another program than the one that we have started.
      if (!ref) for (const refs of [shownRefs, sessionRefs]) refs.delete(paneId)
      const title = codexTerminalTitle(raw)
      if (title && isNews(titles, paneId, title)) deps.onTitle(paneId, title)
    },

    /** The session's id, or its first part followed by "…". A Codex that the user has started by hand tells none. */
    sessionRef: (paneId: string) => sessionRefs.get(paneId),
    tellsSession: (paneId: string) => shownRefs.has(paneId),
    /** What is typed now goes to a side chat or a helper, not to the session in which the pane works. */
    showsOther: (paneId: string) => shownRefs.get(paneId) !== sessionRefs.get(paneId),

    /** What waits for the end of the turn, also while a question covers it. */
    queued: queuedNow,

    /** What the pane's last program showed has ended with it; the next may be another than Codex. */
    spawned(paneId: string): void {
      for (const known of [queued, shownRefs, sessionRefs]) known.delete(paneId)
    },
    forget(paneId: string): void {
      for (const known of [notices, titles, shownRefs, sessionRefs, queued]) known.delete(paneId)
    },
  }
}
