import { isPopoutWindow } from '#pages/kit/system'
import { isFinishSuppressed } from '#pages/model/pane-runtime'
import { activePaneId, findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { isMutedPane, playSound, resolveSound } from '#pages/model/sounds'
import { useStore } from '#pages/model/workspaces'
import {
  type AgentCompletion,
  type AgentStatusEvent,
  type HarnessId,
  harnessOf,
  reportsTurns,
} from '#shared/programs/harness'
import type { FinishNotice } from '#shared/programs/notices'

/** The end of a program right after other news of its pane adds nothing. */
const MIN_GAP_MS = 1500
const MAX_SEEN = 4096
/** Who looks at the pane needs no more than a hint. */
const WATCHING_GAIN = 0.35

type Reason = 'idle' | 'exit'

const lastFiredAt = new Map<string, number>()
const seenCompletions = new Set<string>()

const workspaces = () => useStore.getState().workspaces
const programOf = (paneId: string) => harnessOf(findPane(workspaces(), paneId)?.pane)

/** The event's answer, if it ends a turn of that program. */
export function completionForNotice(
  event: AgentStatusEvent,
  program: HarnessId | undefined,
): AgentCompletion | undefined {
  const { completion } = event
  if (event.event !== 'AgentTurnComplete' || event.status !== 'idle' || !program) return undefined
  if (!completion?.id || !completion.text.trim()) return undefined
  return completion.agent === (reportsTurns(program) ? program : 'generic') ? completion : undefined
}

function isWatching(paneId: string): boolean {
  if (!document.hasFocus() || document.visibilityState !== 'visible') return false
  const { screen, activeWorkspaceId } = useStore.getState()
  const active = workspaces().find(({ id }) => id === activeWorkspaceId)
  return screen === 'workspace' && active !== undefined && activePaneId(active) === paneId
}

/** Posts the card of one finish; `finalText` is absent for a process that ended. */
async function notify(paneId: string, reason: Reason, finalText?: string): Promise<void> {
  const place = findPane(workspaces(), paneId)
  if (!yelto.notifyShow || !place) return
  const { pane, workspace } = place
  const text = finalText ?? (await yelto.lastResponse?.(paneId).catch(() => '')) ?? ''
  // An ended process gets no card if its last output can't be read; the user may have closed the pane meanwhile.
  if (!text.trim() || isFinishSuppressed(paneId)) return
  const ts = Date.now()
  const sticky = reason === 'idle' && useSettingsStore.getState().settings.notifyStickyUntilReply
  const notice: FinishNotice = {
    id: `${paneId}:${ts}`,
    paneId,
    title: pane.title,
    workspace: workspace.name,
    text,
    reason,
    sticky,
    ts,
  }
  yelto.notifyShow(notice)
}

/** Plays the sound and posts the card of one finish. */
function fire(paneId: string, reason: Reason, finalText?: string): void {
  const outcome = tell(paneId, reason, finalText)
  yelto.termDebug?.({ pane: paneId, ev: 'sound', reason, ...outcome })
}

/** Answers what became of it, for the pane's log. */
function tell(paneId: string, reason: Reason, finalText?: string): { why: string; choice?: string } {
  const now = Date.now()
  if (isFinishSuppressed(paneId)) return { why: 'closed-by-user' }
  // Finished turns are told apart by their answers. The system's clock may have been set back since the last one.
  const gap = Math.abs(now - (lastFiredAt.get(paneId) ?? 0))
  if (finalText === undefined && gap < MIN_GAP_MS) return { why: 'too-soon' }

  const { settings } = useSettingsStore.getState()
  const choice = resolveSound(paneId, workspaces(), settings)
  const card = settings.notifyOnFinish && settings.notifyDone && !isMutedPane(paneId, workspaces())
  if (!choice && !card) return { why: 'muted' }
  lastFiredAt.set(paneId, now)
  playSound(choice, settings.soundVolume * (isWatching(paneId) ? WATCHING_GAIN : 1))
  if (card) void notify(paneId, reason, finalText)
  return choice ? { why: card ? 'played+card' : 'played', choice } : { why: 'card' }
}

function hearStatus(event: AgentStatusEvent): void {
  const { paneId } = event
  const completion = completionForNotice(event, programOf(paneId))
  if (!completion) return
  const key = `${paneId}:${completion.id}`
  if (seenCompletions.has(key)) return
  seenCompletions.add(key)
  if (seenCompletions.size > MAX_SEEN) seenCompletions.delete(seenCompletions.values().next().value!)
  fire(paneId, 'idle', completion.text)
}

/** Tells the user of finished agents. One window does, however many show the pane. */
export function initFinishSounds(): () => void {
  if (isPopoutWindow()) return () => {}
  const ends = [
    yelto.onAgentStatus?.(hearStatus),
    yelto.onPtyExit?.(({ paneId }) => {
      // Of a program that reports its turns the exit is no news.
      if (!reportsTurns(programOf(paneId))) fire(paneId, 'exit')
    }),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}

/** The sound that the user chose for the pane, whatever the occasion. */
export function playFinishSound(paneId: string): void {
  const { settings } = useSettingsStore.getState()
  playSound(resolveSound(paneId, workspaces(), settings), settings.soundVolume)
}
