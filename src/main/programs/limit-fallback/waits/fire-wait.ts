import type { PaneLink } from '#main/programs/conversations'
import { asksAboutLimit, continuationReady } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { PaneHands } from '#main/programs/pane-hands'
import type { AgentStatus } from '#shared/programs/harness'
import type { ProviderAvailability } from '#shared/programs/limits'
import { CLAUDE_ROUTER_ID } from '#shared/programs/network'
import type { LimitWait, WaitOutcome } from './limit-waits.ts'

/** An account's windows may be reset a moment after the time that it names. */
const RESET_SLACK_MS = 60_000
/** The look at the model service may be wrong: after so many tries, one a minute, the pane goes on regardless. */
const UNSERVED_TRIES = 5

export interface FireWaitDeps extends Pick<PaneHands, 'raise' | 'submit' | 'press'> {
  pane(paneId: string): PaneLink | undefined
  isRunning(paneId: string): boolean
  /** The pane's conversation still stands where its limit stopped it. */
  standsStill(pane: PaneLink): Promise<boolean>
  reachOf: Network['reachOf']
  check(wait: LimitWait, cwd?: string): Promise<ProviderAvailability>
  statusOf(paneId: string): AgentStatus | undefined
  rows(paneId: string): readonly string[]
  /** What has the pane's program go on. */
  continuation(paneId: string): string
  /** The pane goes on. */
  resumed(paneId: string): void
}

export const ESCAPE = '\x1b'
const RETRY: WaitOutcome = { status: 'retry' }
const CLOSED: WaitOutcome = { status: 'retry', heldBy: 'network' }

/** Has a pane go on after its limit was reset, unless it has moved on or cannot take a prompt now. */
export async function fireLimitWait(deps: FireWaitDeps, wait: LimitWait, signal: AbortSignal): Promise<WaitOutcome> {
  const { paneId, provider, sessionId } = wait
  if (!deps.isRunning(paneId)) {
    // Its start would be refused.
    if ((await deps.reachOf(provider, paneId)) === 'closed') return CLOSED
    const raised = await deps.raise(paneId)
    return !raised.ok && raised.closed ? { status: 'drop' } : RETRY
  }
  const pane = deps.pane(paneId)
  // After a restart it takes a moment until it is known what runs in the panes.
  if (!pane) return RETRY
  if (pane.provider !== provider || (sessionId && pane.sessionId && pane.sessionId !== sessionId)) {
    return { status: 'drop' }
  }
  // Claude Code goes on by itself too, and so may have done while the application was closed.
  if (!(await deps.standsStill(pane))) return { status: 'drop' }
  // The computer may have woken just now, and its VPN not yet: the turn would fail at once, and nobody go on with it.
  const reach = await deps.reachOf(provider, paneId)
  if (reach === 'closed') return CLOSED
  if (reach === 'unserved' && (wait.attempts ?? 0) < UNSERVED_TRIES) return RETRY
  const found = await deps.check(wait, pane.cwd).catch(() => undefined)
  const { status, retryAt = 0 } = found ?? {}
  // Whoever waits for his subscription does not want to pay for what it includes.
  const isPaid = status === 'available-paid' && wait.accountId !== CLAUDE_ROUTER_ID
  if (isPaid && !retryAt) return { status: 'retry', heldBy: 'price' }
  if (isPaid || (status === 'exhausted' && retryAt > Date.now())) {
    return { status: 'retry', at: retryAt + RESET_SLACK_MS }
  }

  // The program still asks what to do about the limit that is over: its input line comes back for the next try.
  if (asksAboutLimit(deps.rows(paneId))) {
    await deps.press(paneId, ESCAPE)
    return RETRY
  }
  if (deps.statusOf(paneId) === 'working' || !continuationReady(provider, deps.rows(paneId))) return RETRY
  const { ok } = await deps.submit(paneId, deps.continuation(paneId), {
    wake: false,
    skipWait: true,
    forAgent: true,
    signal,
  })
  if (!ok) return RETRY
  deps.resumed(paneId)
  return { status: 'done' }
}
