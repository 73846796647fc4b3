import { accessToPermissionMode, type ChatMeta } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'

/** What the user has chosen for the chat holds for the plan, too: the card may give more. */
export function modeAfterPlan({ access }: Pick<TeammateAgent, 'access'>, chat: ChatMeta | undefined): string {
  const chosen = chat?.permissionMode === 'plan' ? chat.modeBeforePlan : chat?.permissionMode
  return chosen ?? (access === 'read' ? 'default' : accessToPermissionMode(access))
}
