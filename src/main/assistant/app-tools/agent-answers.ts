import { nextTry } from '#main/base/timing'
import { type ChatManager, isAtWork } from '#main/programs/chats'
import type { ChatService } from '#main/team/chat-service'
import type { Teammates } from '#main/team/teammates'
import { serialQueue } from '#shared/base'
import { type ChatEvent, type ChatMeta, INTERRUPTED } from '#shared/programs/chats'

type TurnEnd = ChatEvent<'turn.end'>

/** What the end of a turn without a whole answer means to the one who waits for it. */
const WITHOUT_ANSWER: Readonly<Record<TurnEnd['status'], string>> = {
  ok: 'закончил без ответа',
  max_turns: 'не успел закончить',
  stopped: 'остановлен человеком и не закончил',
  error: 'не смог ответить',
}

/** After this time an answer looks again whether it can be brought, when no turn's end need tell that. */
const LOOK_AGAIN_MS = 2000

const tellFailure = (failure: unknown) => console.error('[agents] ответ коллеги не передан:', failure)

export interface AnswersDeps {
  agents: Pick<Teammates, 'registry'>
  threads: Pick<ChatService, 'chats' | 'on'>
}

/**
 * Brings what a teammate has answered to another one's message into the chat in which that was written. Who waits for whom
 * stands in the chats' records, so a restart loses no answer.
 */
export function bringAgentAnswers({ agents: { registry }, threads }: AnswersDeps): void {
  /** Chats whose turn was cut off by a quit: their answer comes when the user lets them go on. */
  const cutOff = new Set<string>()
  /** By chat: what its agent has said to the one who waits for it. The user may delete the chat before that is brought. */
  const said = new Map<string, { chat: ChatMeta; ends: TurnEnd[] }>()
  /** By the chat of one whose program could not take an answer: when it is tried again. Each refusal stands in that chat. */
  const refusals = new Map<string, { from: number; outages: number }>()
  const { run } = serialQueue()
  let again: NodeJS.Timeout | undefined

  /** All that he has said: while he waited for others himself, that was a part of it. */
  function answerOf({ agentId = '' }: ChatMeta, { status, error }: TurnEnd, ends: readonly TurnEnd[]): string {
    const who = `«${registry.get(agentId)?.name ?? agentId}» (${agentId})`
    const said = ends.flatMap(({ text }) => text?.trim() || []).join('\n\n')
    if (status === 'ok' && said) return `Ответ агента ${who} на твоё сообщение:\n\n${said}`
    const reason = error && status !== 'stopped' ? `: ${error}` : '.'
    return `Агент ${who} ${WITHOUT_ANSWER[status]}${reason}${said && `\n\nУспел сказать:\n\n${said}`}`
  }

  /** Whoever the user has stopped stays so until he goes on with him. */
  const takesAnswers = (chats: ChatManager, { id, status }: ChatMeta) => status !== 'stopped' && chats.hasPlaceFor(id)

  async function endsOf(chats: ChatManager, { id }: ChatMeta): Promise<TurnEnd[]> {
    if (!chats.get(id)) return said.get(id)?.ends ?? []
    return (await chats.load(id)).events.filter((event) => event.type === 'turn.end')
  }

  async function bring(chats: ChatManager, chat: ChatMeta, asker: ChatMeta | undefined): Promise<void> {
    if (asker) {
      const ends = await endsOf(chats, chat)
      const last = ends.at(-1)
      if (last?.error === INTERRUPTED) cutOff.add(chat.id)
      // Without any end his program is about to start.
      if (!last || cutOff.has(chat.id)) return
      const sent = await chats.send({ chatId: asker.id, text: answerOf(chat, last, ends) }, 'agent')
      // A training that would end for the answer may last longer than any outage.
      const outages = !sent.ok && (await chats.endsForNextTurn(asker.id)) ? 0 : (refusals.get(asker.id)?.outages ?? 0)
      const next = sent.ok ? undefined : nextTry(outages, Date.now())
      refusals.delete(asker.id)
      if (next) {
        refusals.set(asker.id, next)
        lookAgain()
      }
      // After hours it waits for the end of any turn.
      if (!sent.ok) return
    }
    said.delete(chat.id)
    await chats.update(chat.id, { answersTo: '' })
  }

  /** `ended`: the chat whose turn has ended, with that end. */
  async function deliver(ended?: ChatMeta, end?: TurnEnd): Promise<void> {
    const chats = await threads.chats()
    const isDeleted = ({ id }: ChatMeta) => !chats.get(id)
    // Whoever could not even begin has told that at once, and his chat is removed.
    if (ended?.answersTo && end && (end.status === 'ok' || isDeleted(ended))) {
      const ends = [...(said.get(ended.id)?.ends ?? []), end]
      said.set(ended.id, { chat: { ...ended, status: 'stopped' }, ends })
    }
    const deleted = [...said.values()].map(({ chat }) => chat).filter(isDeleted)
    const all = [...chats.list({ kind: 'agent' }), ...deleted].filter(({ answersTo }) => answersTo)
    const asked = all.toSorted((a, b) => a.updatedAt - b.updatedAt)
    for (const chat of asked) {
      const isWaiting = !isDeleted(chat) && asked.some(({ answersTo }) => answersTo === chat.id)
      const asker = chats.get(chat.answersTo ?? '')
      const isUnfinished = chat.status !== 'stopped' && chats.isUnfinished(chat.id)
      // No turn's end need follow when the user has answered what a helper asks.
      if (isUnfinished && chat.status === 'needs_you') lookAgain()
      if (isAtWork(chat.status) || cutOff.has(chat.id) || isWaiting) continue
      const isPutOff = asker !== undefined && Date.now() < (refusals.get(asker.id)?.from ?? 0)
      if (isUnfinished || isPutOff || (asker && chats.isOnItsOwn(asker.id))) lookAgain()
      if (isUnfinished || isPutOff || (asker && !takesAnswers(chats, asker))) continue
      // A chat that can't be read must not hold up the others.
      await bring(chats, chat, asker).catch(tellFailure)
    }
  }

  function lookAgain() {
    again ??= setTimeout(deliverSoon, LOOK_AGAIN_MS).unref()
  }

  function deliverSoon(...ended: Parameters<typeof deliver>) {
    clearTimeout(again)
    again = undefined
    run(() => deliver(...ended)).catch(tellFailure)
  }

  threads.on('turnEnded', (chat, end) => {
    if (end.error === INTERRUPTED) cutOff.add(chat.id)
    else cutOff.delete(chat.id)
    if (end.status === 'ok') refusals.delete(chat.id)
    // The program whose turn ends takes the next one only afterwards.
    setImmediate(deliverSoon, chat, end)
  })
}
