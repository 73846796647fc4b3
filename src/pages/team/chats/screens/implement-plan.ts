import { useChatSessions } from '#pages/model/chats'
import type { ChatMeta, ChatSendInput } from '#shared/programs/chats'

/** Sends a message of the transcript's own: what the user has typed meanwhile stays his draft. */
export function sendBeside(id: string, message: string, options?: Omit<ChatSendInput, 'chatId' | 'text'>): void {
  const { drafts, send, setDraft } = useChatSessions.getState()
  void send(id, message, options)
  setDraft(id, drafts[id] ?? '')
}

export const implementPlan = (id: string, message: string, permissionMode: string): void =>
  sendBeside(id, message, { permissionMode })

/** What the user has chosen for the chat holds for the plan, too: the card may give more. */
export const chosenAfterPlan = (chat: ChatMeta | undefined): string | undefined =>
  chat?.permissionMode === 'plan' ? chat.modeBeforePlan : chat?.permissionMode
