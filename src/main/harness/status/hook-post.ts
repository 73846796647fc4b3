import type { ClaudeHookPost } from '../claude-hooks.ts'

const TOOL_EVENTS = ['PreToolUse', 'PostToolUse', 'PostToolUseFailure', 'PermissionDenied']
const ACTIVE_EVENTS = [...TOOL_EVENTS, 'UserPromptSubmit', 'PermissionRequest', 'StopFailure']

/** Other notifications are reminders: nothing is asked of the human. */
const WAITING_NOTIFICATIONS = [
  '',
  'permission_prompt',
  'elicitation_dialog',
  'elicitation_url_dialog',
  'agent_needs_input',
  'worker_permission_prompt',
  'quota_auto_resume_stale',
]

const text = (value: unknown): string => (typeof value === 'string' ? value : '')
const time = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/** Any program of the user can post: what is missing or of another kind reads as empty. */
export function readClaudeHook(body: unknown): ClaudeHookPost {
  const post = (typeof body === 'object' && body !== null ? body : {}) as Partial<Record<keyof ClaudeHookPost, unknown>>
  return {
    event: text(post.event),
    paneId: text(post.paneId),
    workspaceId: text(post.workspaceId),
    message: text(post.message),
    transcriptPath: text(post.transcriptPath),
    lastAssistantMessage: text(post.lastAssistantMessage),
    hasBackgroundWork: post.hasBackgroundWork === true,
    subagent: post.subagent === true,
    stopStartedAt: time(post.stopStartedAt),
    firedAt: time(post.firedAt),
    error: text(post.error),
    notificationType: text(post.notificationType),
    sessionId: text(post.sessionId),
    source: text(post.source),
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
