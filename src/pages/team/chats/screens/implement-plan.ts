import { useChatSessions } from '#pages/model/chats'

/** The message is the card's, so what the user has typed meanwhile stays his draft. */
export function implementPlan(id: string, message: string, permissionMode: string): void {
  const { drafts, send, setDraft } = useChatSessions.getState()
  void send(id, message, { permissionMode })
  setDraft(id, drafts[id] ?? '')
}
