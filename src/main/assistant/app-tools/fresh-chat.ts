import type { ChatManager } from '#main/programs/chats'

/** The first turn of a chat that was made for it: when it is refused, the chat goes, since nobody would ever use it. */
export async function sendFirst(chats: ChatManager, ...[input, source]: Parameters<ChatManager['send']>) {
  try {
    const sent = await chats.send(input, source)
    if (!sent.ok) throw new Error(sent.error || 'Сообщение не отправлено')
    return sent
  } catch (error) {
    await chats.remove(input.chatId).catch((failure) => console.error('[agents] пустой чат не удалён:', failure))
    throw error
  }
}
