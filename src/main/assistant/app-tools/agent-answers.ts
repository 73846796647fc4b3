import type { ChatService } from '#main/team/chat-service'
import type { Teammates } from '#main/team/teammates'
import { serialQueue } from '#shared/base'
import type { ChatEvent, ChatMeta } from '#shared/programs/chats'

/** What the end of a turn without an answer means to the one who waits for it. */
const WITHOUT_ANSWER: Readonly<Record<ChatEvent<'turn.end'>['status'], string>> = {
  ok: 'закончил без ответа',
  max_turns: 'не успел закончить',
  stopped: 'остановлен человеком и не ответил',
  error: 'не смог ответить',
}

interface Answer {
  chatId: string
  text: string
}

export interface AnswersDeps {
  agents: Pick<Teammates, 'registry'>
  threads: Pick<ChatService, 'chats' | 'on'>
}

/** Brings what a teammate has answered to another one's message into the chat in which that was written. */
export function createAgentAnswers({ agents: { registry }, threads }: AnswersDeps) {
  /** By the chat that the message has opened: the one that waits for its answer. */
  const awaited = new Map<string, string>()
  /** An answer waits until its chat has ended its own turn, and until there is room for one more agent at work. */
  let ready: Answer[] = []
  const { run } = serialQueue()

  function answerOf({ agentId = '' }: ChatMeta, { status, text, error }: ChatEvent<'turn.end'>): string {
    const name = `«${registry.get(agentId)?.name ?? agentId}»`
    if (text?.trim()) return `Ответ агента ${name} (${agentId}) на твоё сообщение:\n\n${text.trim()}`
    return `Агент ${name} (${agentId}) ${WITHOUT_ANSWER[status]}${error ? `: ${error}` : '.'}`
  }

  async function deliver(): Promise<void> {
    const chats = await threads.chats()
    for (const answer of [...ready]) {
      const sent = chats.get(answer.chatId) ? await chats.send(answer, 'agent') : undefined
      if (!sent || sent.ok) ready = ready.filter((other) => other !== answer)
    }
  }

  threads.on('turnEnded', (chat, end) => {
    const chatId = awaited.get(chat.id)
    if (chatId) ready.push({ chatId, text: answerOf(chat, end) })
    // While it waits for others itself, what it says is not its last word.
    if (![...awaited.values()].includes(chat.id)) awaited.delete(chat.id)
    // The program whose turn ends takes the next one only afterwards.
    if (ready.length > 0) {
      setImmediate(() => run(deliver).catch((error) => console.error('[agents] ответ коллеги не передан:', error)))
    }
  })

  return {
    /** The answer of `asked` goes to the chat that waits for it. */
    expect: (asked: string, waiting: string): void => void awaited.set(asked, waiting),
  }
}

export type AgentAnswers = ReturnType<typeof createAgentAnswers>
