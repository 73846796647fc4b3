import type { PaneLink } from '#main/programs/conversations'
import { continuationReady, RESUME_TEXT } from '#main/programs/harness'
import { messageOf } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import type { ProviderAvailability } from '#shared/programs/limits'
import type { LimitWait, WaitOutcome } from './limit-waits.ts'

/** An account's windows may be reset a moment after the time that it names. */
const RESET_SLACK_MS = 60_000

export interface FireWaitDeps {
  pane(paneId: string): PaneLink | undefined
  isRunning(paneId: string): boolean
  /** Has the main window start the pane. */
  ensurePane(paneId: string): Promise<unknown>
  /** The pane's conversation still stands where its limit stopped it. */
  standsStill(pane: PaneLink): Promise<boolean>
  check(wait: LimitWait, cwd?: string): Promise<ProviderAvailability>
  statusOf(paneId: string): AgentStatus | undefined
  rows(paneId: string): readonly string[]
  /** Types into an empty input line only; false when it was not to be. */
  submit(paneId: string, text: string): Promise<boolean>
  /** The pane goes on. */
  resumed(paneId: string): void
}

const RETRY: WaitOutcome = { status: 'retry' }

/** Has a pane go on after its limit was reset, unless it has moved on or cannot take a prompt now. */
export async function fireLimitWait(deps: FireWaitDeps, wait: LimitWait): Promise<WaitOutcome> {
  const { paneId, provider, sessionId } = wait
  if (!deps.isRunning(paneId)) {
    try {
      await deps.ensurePane(paneId)
      return RETRY
    } catch (error) {
      return messageOf(error).includes('не найдена') ? { status: 'drop' } : RETRY
    }
  }
  const pane = deps.pane(paneId)
  // After a restart it takes a moment until it is known what runs in the panes.
  if (!pane) return RETRY
  if (pane.provider !== provider || (sessionId && pane.sessionId && pane.sessionId !== sessionId)) {
    return { status: 'drop' }
  }
  // Claude Code goes on by itself too, and so may have done while the application was closed.
  if (!(await deps.standsStill(pane))) return { status: 'drop' }
  const found = await deps.check(wait, pane.cwd).catch(() => undefined)
  const { retryAt = 0 } = found ?? {}
  if (found?.status === 'exhausted' && retryAt > Date.now()) return { status: 'retry', at: retryAt + RESET_SLACK_MS }

  if (deps.statusOf(paneId) === 'working' || !continuationReady(provider, deps.rows(paneId))) return RETRY
  if (!(await deps.submit(paneId, RESUME_TEXT))) return RETRY
  deps.resumed(paneId)
  return { status: 'done' }
}
