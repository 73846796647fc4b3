import { type ChatManager, MAX_AGENT_CHATS } from '#main/programs/chats'
import type { ChatService } from '#main/team/chat-service'
import type { Teammates } from '#main/team/teammates'
import { serialQueue } from '#shared/base'
import { sendFirst } from './fresh-chat.ts'

const MINUTE = 60_000
const MAX_LENGTH = 32_000

// Two agents that answer each other would never stop by themselves.
const TO_ONE = { count: 4, within: MINUTE }
const OF_A_PAIR = { count: 6, within: 10 * MINUTE }

/** For new chats of the user's own. */
const ROOM = 20

/** Neither the user nor YeltoAgent, whom he has asked, has said anything there. */
async function isBetweenAgents(chats: ChatManager, chatId: string): Promise<boolean> {
  const { events, truncated } = await chats.load(chatId)
  const starts = events.filter((event) => event.type === 'turn.start')
  return !truncated && starts.length > 0 && starts.every(({ source }) => source === 'agent' || source === 'self')
}

/** Each message makes a chat. After some months they would leave no room for another one, nor for the user's own. */
async function makeRoom(chats: ChatManager, agentId: string): Promise<void> {
  const all = chats.list({ kind: 'agent', agentId }).filter(({ routineRunId }) => !routineRunId)
  let surplus = all.length - (MAX_AGENT_CHATS - ROOM)
  for (const { id, pinned, answersTo } of all.toReversed()) {
    if (surplus <= 0) return
    const isNeeded = pinned || answersTo || chats.isLive(id)
    if (!isNeeded && (await isBetweenAgents(chats, id).catch(() => false)) && (await chats.remove(id))) surplus--
  }
}

export interface MessageDeps {
  agents: Pick<Teammates, 'registry'>
  threads: Pick<ChatService, 'chats'>
}

/** Messages between teammate agents: each is the first of a new chat of its recipient. */
export function createAgentMessages({ agents: { registry }, threads }: MessageDeps) {
  // One at a time: messages that are sent together must count against each other.
  const { run } = serialQueue()
  const titleOf = (senderName: string) => `От ${senderName}`

  async function openChat(from: string, to: string, text: unknown, answersTo: string | undefined) {
    await registry.init()
    const [sender, recipient] = [registry.get(from), registry.get(to)]
    if (!sender || !recipient) throw new Error('Агент не найден')
    if (!sender.canMessageAgents) throw new Error('Отправителю запрещены сообщения агентам')
    if (from === to) throw new Error('Выберите другого агента')
    if (typeof text !== 'string' || !text.trim() || text.length > MAX_LENGTH) {
      throw new Error('Сообщение должно содержать от 1 до 32000 символов')
    }

    const chats = await threads.chats()
    const sent = (agentId: string, title: string, within: number) =>
      chats
        .list({ kind: 'agent', agentId })
        .filter((chat) => chat.title === title && Date.now() - chat.createdAt < within).length
    const title = titleOf(sender.name)
    if (sent(to, title, TO_ONE.within) >= TO_ONE.count) {
      throw new Error('Слишком много сообщений этому агенту — подождите минуту')
    }
    const exchanged = sent(to, title, OF_A_PAIR.within) + sent(from, titleOf(recipient.name), OF_A_PAIR.within)
    if (exchanged >= OF_A_PAIR.count) {
      throw new Error('Агенты уже долго переписываются — подведите итог финальным ответом, а не новым сообщением')
    }
    await makeRoom(chats, to)
    const { id: chatId } = await chats.create({ kind: 'agent', agentId: to, title, answersTo })
    return { chats, chatId, text: `Сообщение от агента «${sender.name}» (${from}):\n\n${text.trim()}` }
  }

  /** `fromChat` gets the answer. */
  return async function sendAgentMessage(
    from: string,
    to: string,
    given: unknown,
    fromChat?: string,
  ): Promise<{ chatId: string }> {
    const { chats, chatId, text } = await run(() => openChat(from, to, given, fromChat))
    await sendFirst(chats, { chatId, text }, 'agent')
    return { chatId }
  }
}

export type SendAgentMessage = ReturnType<typeof createAgentMessages>
