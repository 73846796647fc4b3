import { chosenAfterPlan } from '#pages/team/chats'
import { accessToPermissionMode, type ChatMeta } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'

export const modeAfterPlan = ({ access }: Pick<TeammateAgent, 'access'>, chat: ChatMeta | undefined): string =>
  chosenAfterPlan(chat) ?? (access === 'read' ? 'default' : accessToPermissionMode(access))
