import { numberOnly, textOrEmpty } from '#shared/base'
import type { ClaudeHookPost } from '../claude-hooks.ts'

const TOOL_EVENTS = ['PreToolUse', 'PostToolUse', 'PostToolUseFailure', 'PermissionDenied']
const ACTIVE_EVENTS = [...TOOL_EVENTS, 'UserPromptSubmit', 'PermissionRequest', 'StopFailure']

/** The event that begins to make a conversation shorter. */
export const COMPACTION = 'PreCompact'

/**
 * Claude Code wanted to go on after its limit's reset, but the computer has slept past that: it leaves that to the human, and
 * takes any prompt.
 */
export const STALE_RESUME = 'quota_auto_resume_stale'

/** Other notifications are reminders: nothing is asked of the human. */
const WAITING_NOTIFICATIONS = [
  '',
  'permission_prompt',
  'elicitation_dialog',
  'elicitation_url_dialog',
  'agent_needs_input',
  'worker_permission_prompt',
  STALE_RESUME,
]

const numberOrZero = (value: unknown): number => numberOnly(value) ?? 0

/** Any program of the user can post: what is missing or of another kind reads as empty. */
export function readClaudeHook(body: unknown): ClaudeHookPost {
  const post = (typeof body === 'object' && body !== null ? body : {}) as Partial<Record<keyof ClaudeHookPost, unknown>>
  return {
    event: textOrEmpty(post.event),
    paneId: textOrEmpty(post.paneId),
    workspaceId: textOrEmpty(post.workspaceId),
    message: textOrEmpty(post.message),
    transcriptPath: textOrEmpty(post.transcriptPath),
    lastAssistantMessage: textOrEmpty(post.lastAssistantMessage),
    hasBackgroundWork: post.hasBackgroundWork === true,
    teammates: numberOrZero(post.teammates),
    goesOnLater: post.goesOnLater === true,
    subagent: post.subagent === true,
    agentId: textOrEmpty(post.agentId),
    stopStartedAt: numberOrZero(post.stopStartedAt),
    firedAt: numberOrZero(post.firedAt),
    error: textOrEmpty(post.error),
    notificationType: textOrEmpty(post.notificationType),
    sessionId: textOrEmpty(post.sessionId),
    folder: textOrEmpty(post.folder),
    source: textOrEmpty(post.source),
    pid: numberOrZero(post.pid),
  }
}

export const isToolEvent = (event: string): boolean => TOOL_EVENTS.includes(event)

export const notificationNeedsHuman = (type: string): boolean => WAITING_NOTIFICATIONS.includes(type.trim())

/** The turn that the post tells of goes on. */
export function hookMeansActivity({ event, hasBackgroundWork, notificationType }: ClaudeHookPost): boolean {
  if (event === 'Stop') return hasBackgroundWork
  if (event === 'Notification') return notificationNeedsHuman(notificationType)
  return ACTIVE_EVENTS.includes(event)
}
