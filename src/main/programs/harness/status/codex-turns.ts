import type { Clock } from '#main/base/timing'
import { type CodexTurnEvent, CodexTurnLog, codexThreadOf, recentCodexRollout } from '#main/programs/sessions'

/** At rest Codex prints nothing more, and the end of a turn may be written a moment after its last output. */
const LOOK_AGAIN_MS = [300, 1000]
const SEARCH_PAUSE_MS = 1000

export interface CodexTurnsDeps {
  clock: Clock
  /** The folder in which the pane's Codex keeps its sessions. */
  homeOf(paneId: string): string
  /** The session that the pane works in, perhaps only the beginning of its id; empty while it is unknown. */
  sessionRef(paneId: string): string
  /** The last turn was under way when the application ended, and may have ended without it. */
  wasAtWork(paneId: string): boolean
  /** The pane shows another session than before, or its program is new: nothing is known of its turns. */
  onSession(paneId: string): void
  /** The file of the pane's session was found, and tells from now on. */
  onFound(paneId: string, threadId: string): void
  onTurn(paneId: string, event: CodexTurnEvent, threadId: string): void
}

interface Followed {
  session: string
  log?: CodexTurnLog
  /** the last turn has not ended, as far as the file tells */
  running?: boolean
}

interface Pane {
  startedAt: number
  adopted: boolean
  followed?: Followed
  searchedAt: number
  /** The screen shows a turn. */
  works: boolean
  looking?: Promise<void>
  again: boolean
  timers: { cancel(): void }[]
}

/** Compares two references to sessions, of which one may be shortened. */
const isSame = (one: string, other: string) => one.startsWith(other) || other.startsWith(one)

/** Follows the turns of each pane's Codex in the file of its session. */
export function createCodexTurns(deps: CodexTurnsDeps) {
  const { clock } = deps
  const panes = new Map<string, Pane>()

  async function search(paneId: string, pane: Pane, followed: Followed) {
    const now = clock.now()
    // After the user went back in a session it goes on in a further file.
    const mayBeElsewhere = !followed.log || (pane.works && !followed.running)
    if (!mayBeElsewhere || Math.abs(now - pane.searchedAt) < SEARCH_PAUSE_MS) return
    pane.searchedAt = now
    const path = await recentCodexRollout(deps.homeOf(paneId), followed.session, now)
    if (!path || path === followed.log?.path || pane.followed !== followed) return
    followed.log = new CodexTurnLog(path)
    deps.onFound(paneId, codexThreadOf(path))
  }

  async function look(paneId: string, pane: Pane) {
    const session = deps.sessionRef(paneId)
    if (!session) return
    if (!pane.followed || !isSame(pane.followed.session, session)) {
      pane.followed = { session }
      deps.onSession(paneId)
      pane.searchedAt = Number.NEGATIVE_INFINITY
    }
    const { followed } = pane
    await search(paneId, pane, followed)
    const { log } = followed
    if (!log) return
    const isFirst = !log.wasRead
    const events = await log.read()
    // Of what was there before only the last turn counts.
    for (const event of isFirst ? events.slice(-1) : events) {
      if (panes.get(paneId) !== pane || pane.followed !== followed) return
      // What an earlier process left unfinished does not run in this one.
      const goesOn = pane.adopted && (event.kind === 'started' || deps.wasAtWork(paneId))
      const isOld = isFirst && event.at < pane.startedAt && !goesOn
      if (isOld) continue
      followed.running = event.kind === 'started'
      deps.onTurn(paneId, event, codexThreadOf(log.path))
    }
  }

  /** One look at a time; what comes meanwhile asks for another. */
  function lookNow(paneId: string, pane: Pane) {
    pane.again = true
    pane.looking ??= (async () => {
      while (pane.again) {
        pane.again = false
        // The file may be removed or moved at any moment.
        await look(paneId, pane).catch(() => (pane.followed = undefined))
      }
      pane.looking = undefined
    })()
  }

  function forget(paneId: string) {
    for (const timer of panes.get(paneId)?.timers ?? []) timer.cancel()
    if (panes.delete(paneId)) deps.onSession(paneId)
  }

  return {
    /** A process of Codex runs in the pane. `adopted`: since before the application's start. */
    follow(paneId: string, adopted: boolean): void {
      forget(paneId)
      const startedAt = clock.now()
      const searchedAt = Number.NEGATIVE_INFINITY
      panes.set(paneId, { startedAt, adopted, searchedAt, works: false, again: false, timers: [] })
    },
    /** The pane's Codex has printed something. */
    printed(paneId: string, works: boolean): void {
      const pane = panes.get(paneId)
      if (!pane) return
      pane.works = works
      lookNow(paneId, pane)
      for (const timer of pane.timers) timer.cancel()
      pane.timers = LOOK_AGAIN_MS.map((ms) => clock.after(ms, () => lookNow(paneId, pane)))
    },
    forget,
  }
}
