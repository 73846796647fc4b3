import { isCommand } from '../dock/chats.ts'

/** A chat with the own agent, as far as the flow reads it. */
interface Chat {
  id: string
  messages: readonly { kind: string; text?: string; beside?: true }[]
}

/** What the user last asked for in that chat: the label of a packet that has none of its own. */
export const commandOf = (chats: readonly Chat[], chatId: string): string =>
  chats.find(({ id }) => id === chatId)?.messages.findLast(isCommand)?.text ?? ''
