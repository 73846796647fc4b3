import { tellWhy } from '#pages/kit/ui'
import { useAgents } from '#pages/model/teammates'

export const newChat = (agentId: string): Promise<unknown> =>
  useAgents.getState().newChat(agentId).catch(tellWhy('Чат не создан'))
