import type { Clock } from '#main/base/timing'
import type { PaneLinks } from '#main/programs/conversations'
import { locateClaudeSession } from '#main/programs/sessions'
import type { Terminals } from '#main/programs/terminals'
import { paneHarness } from '../pane-harness.ts'
import { netFailureKind } from '../screens/net-failure.ts'
import { screenOf } from '../screens/programs.ts'
import {
  type CompletedTurn,
  type FailedClaudeTurn,
  readCompletedClaudeTurn,
  readFailedClaudeTurn,
} from '../transcripts/claude-transcript.ts'
import type { HarnessRuntime } from './runtime.ts'
import type { AgentStatuses } from './statuses.ts'
import { stopFailureNeedsHuman, stopFailureRetryKind } from './stop-failure.ts'

/** After this delay the mirror has parsed the screen of an adopted pane. */
const CATCH_UP_MS = 3000

export interface OutlivedDeps {
  clock: Clock
  mirror: Pick<Terminals['mirror'], 'rows'>
  statuses: Pick<AgentStatuses, 'agentStatusOf' | 'getTranscriptPath' | 'noteTranscript'>
  links: Pick<PaneLinks, 'paneSession'>
  runtime: Pick<HarnessRuntime, 'catchUp' | 'endedUnseen' | 'failedUnseen'>
  answered(paneId: string, turn: CompletedTurn): void
  /** The session file of the pane's Codex tells how its last turn went. */
  lookAtCodex(paneId: string): void
}

/** Finds out what the agents did whose programs have outlived the application: what they reported meanwhile is lost. */
export function createOutlived(deps: OutlivedDeps) {
  const { clock, mirror, statuses, links, runtime } = deps
  /** panes whose turns were under way when the application ended, until it is known how they go on */
  const atWork = new Set<string>()

  async function findTranscript(paneId: string): Promise<string | undefined> {
    const { sessionId, cwd = '', storeEnv } = links.paneSession(paneId) ?? {}
    if (sessionId && !statuses.getTranscriptPath(paneId)) {
      const { path } = await locateClaudeSession(sessionId, { home: storeEnv?.CLAUDE_CONFIG_DIR, cwd })
      if (path) statuses.noteTranscript(paneId, path)
    }
    return statuses.getTranscriptPath(paneId)
  }

  function tellFailure(paneId: string, { error: kind, text }: FailedClaudeTurn) {
    const error = stopFailureNeedsHuman(kind, text)
    const net = stopFailureRetryKind(kind, text) ?? (error ? undefined : netFailureKind(text))
    runtime.failedUnseen(paneId, { text, net, error })
  }

  async function look(paneId: string) {
    const harness = paneHarness(paneId)
    const rows = mirror.rows(paneId) ?? []
    runtime.catchUp(paneId, rows)
    if (harness === 'codex') return deps.lookAtCodex(paneId)
    const transcript = harness === 'claude' && (await findTranscript(paneId))
    if (!screenOf(harness)?.ready(rows) || !atWork.delete(paneId)) return
    const failed = transcript && (await readFailedClaudeTurn(transcript))
    const turn = transcript && !failed && (await readCompletedClaudeTurn(transcript))
    if (statuses.agentStatusOf(paneId)) return
    if (failed) tellFailure(paneId, failed)
    else if (turn) deps.answered(paneId, turn)
    else runtime.endedUnseen(paneId, rows)
  }

  return {
    leftAtWork: (paneId: string): void => void atWork.add(paneId),
    wasAtWork: (paneId: string): boolean => atWork.has(paneId),
    forget: (paneId: string): void => void atWork.delete(paneId),
    catchUp: (paneId: string): void =>
      void clock.after(CATCH_UP_MS, () =>
        look(paneId).catch((error) => console.warn('[harness] панель после перезапуска не прочитана:', error)),
      ),
  }
}
