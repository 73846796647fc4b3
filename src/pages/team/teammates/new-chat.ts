import { tellUser } from '#pages/kit/ui'
import { useAgents } from '#pages/model/teammates'
import { messageOf } from '#shared/base'

export const newChat = (agentId: string): Promise<unknown> =>
  useAgents
    .getState()
    .newChat(agentId)
    .catch((failure) => tellUser(`Чат не создан: ${messageOf(failure)}`))
