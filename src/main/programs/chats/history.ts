import { createPacer } from '#main/base/timing'
import { cut } from '#shared/base'
import {
  blocksText,
  type CanonBlock,
  type CanonMessage,
  type CanonRole,
  type CanonSession,
  emptyPending,
  emptyReport,
  renumber,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import {
  applyChatEvent,
  type ChatEvent,
  type ChatItem,
  type ChatMeta,
  type ChatTurn,
  type ChatViewRecord,
  capHeadTail,
  emptyChatView,
  type MemoryMark,
} from '#shared/programs/chats'
import { isCompacting, PICTURE } from './engine.ts'
import { HOOK_REFUSED } from './failures.ts'

// The conversation as the chat's own journal tells it, for an agent whose program has lost it.

/** Half of what usual models hold, so that there is room to go on. */
const CARRIED_CHARACTERS = 300_000
/** Of one tool's output. The agent can run it again. */
const CARRIED_OUTPUT = 8000
/** Of what the user has asked before that. */
const OLDER_PROMPTS = 100
const OLDER_PROMPT = 200

/** Of a turn that was cut off. */
const RECALLED_QUESTION = 4000
const RECALLED_ANSWER = 16_000

export async function foldEvents(chatId: string, events: readonly ChatEvent[]): Promise<ChatViewRecord> {
  const pacer = createPacer()
  let view = emptyChatView(chatId)
  for (const event of events) {
    view = applyChatEvent(view, event)
    if (pacer.due()) await pacer.rest()
  }
  return view
}

/** The last turn in which this was done with the agent's memory. */
const lastWith = (mark: MemoryMark, turns: readonly ChatTurn[]): number =>
  turns.findLastIndex(({ items }) => items.some((item) => item.kind === 'tool' && item.name === mark))

/**
 * The finished turns since the user has last cleared the agent's memory. No model may hear of a message that his hook has
 * refused: it may hold a password.
 */
export function rememberedTurns(turns: readonly ChatTurn[]): ChatTurn[] {
  const since = turns.slice(lastWith('clearing', turns) + 1)
  return since.filter(({ status, error }) => status !== 'working' && error !== HOOK_REFUSED)
}

type Said = [role: CanonRole, ...blocks: CanonBlock[]]

function userMessage({ text, attachments = [] }: ChatTurn['user']): Said {
  const files = attachments.map(({ name, path, mime }): CanonBlock => {
    const placeholder = `[вложение: ${name}, ${mime}, путь ${path}]`
    return { type: 'attachment', kind: mime.startsWith('image/') ? 'image' : 'file', name, path, mime, placeholder }
  })
  return ['user', ...(text ? [{ type: 'text', text } as const] : []), ...files]
}

function messagesOf(item: ChatItem): Said[] {
  if (item.kind === 'text') return item.text.trim() ? [['assistant', { type: 'text', text: item.text }]] : []
  if (item.kind === 'plan') return [['assistant', { type: 'text', text: item.text }]]
  if (item.kind !== 'tool') return []
  const { id: callId, name, input = {}, arg, output, ok } = item
  // Codex tells of a call only together with its surroundings and its result.
  const hasInput = 'type' in input ? input.type !== name : Object.keys(input).length > 0
  const call: CanonBlock = { type: 'tool_call', callId, name: name || 'tool', input: hasInput ? input : { arg } }
  const result: CanonBlock = {
    type: 'tool_result',
    callId,
    name,
    text: capHeadTail(output, CARRIED_OUTPUT),
    ...(ok === false && { isError: true }),
  }
  return [
    ['assistant', call],
    ['tool', result],
  ]
}

function turnMessages({ user, items, finalText }: ChatTurn): Said[] {
  const last: Said[] = finalText ? [['assistant', { type: 'text', text: finalText }]] : []
  return [userMessage(user), ...items.flatMap(messagesOf), ...last].filter(([, ...blocks]) => blocks.length > 0)
}

const lengthOf = (said: Said[]): number => said.reduce((sum, [, ...blocks]) => sum + blocksText(blocks).length, 0)

/** The newest turns that an agent can hold, behind what the user has asked in the others. */
function fitting(turns: readonly ChatTurn[]): { turn: ChatTurn; said: Said[] }[] {
  const fitted: { turn: ChatTurn; said: Said[] }[] = []
  let room = CARRIED_CHARACTERS
  for (const turn of turns.toReversed()) {
    const said = turnMessages(turn)
    room -= lengthOf(said)
    if (room < 0 && fitted.length > 0) break
    fitted.unshift({ turn, said })
  }
  const older = turns.slice(0, turns.length - fitted.length).toReversed()
  const [first] = older
  if (!first) return fitted
  const asked = older.filter(({ user }) => user.text).slice(0, OLDER_PROMPTS)
  const prompts = asked.map(({ user }) => `- ${cut(user.text, OLDER_PROMPT)}`)
  const text = ['Раньше в этой беседе я просил, от нового к старому:', ...prompts].join('\n')
  const said: Said[] = [
    ['user', { type: 'text', text }],
    ['assistant', { type: 'text', text: 'Понял.' }],
  ]
  return [{ turn: { ...first, id: `before-${first.id}` }, said }, ...fitted]
}

const TOO_LONG = 'Начало беседы не поместилось в память агента: он знает только, о чём вы просили.'

export function conversationOf(meta: ChatMeta, turns: readonly ChatTurn[]): CanonSession {
  const { engine: provider, id, nativeSessionId: sessionId = id, cwd, title, updatedAt, createdAt, model } = meta
  const origin = { provider, sessionId }
  const carried = fitting(turns)
  const messages = carried.flatMap(({ turn, said }) =>
    said.map(
      ([role, ...blocks], at): CanonMessage => ({
        id: `${turn.id}-${at}`,
        role,
        seq: 0,
        ts: at === 0 ? turn.startedAt : (turn.endedAt ?? turn.startedAt),
        blocks,
        origin,
      }),
    ),
  )
  return {
    schema: YELTO_SESSION_SCHEMA,
    conversationId: meta.conversationId ?? '',
    meta: { sourceProvider: provider, sourceSessionId: sessionId, cwd, title, updatedAt, createdAt, model },
    messages: renumber(messages),
    pending: emptyPending(),
    report: { ...emptyReport(), warnings: carried[0]?.turn === turns[0] ? [] : [TOO_LONG] },
  }
}

/** The program may have stored neither the answer, which was never finished, nor even the question. */
const isCutOff = ({ status, items }: ChatTurn): boolean =>
  (status === 'stopped' || status === 'error') &&
  (items.some((item) => item.kind === 'text' && !item.final) || !items.some(({ kind }) => kind === 'text'))

/** Such as "/compact". The programs know many of their own, and with other words around it none is one. */
const isCommand = (text: string): boolean => /^\/[\w:-]+(?:\s|$)/.test(text)

/**
 * When the program's present session began to take down what is said. What is older came into it by a hand-off, and may stand
 * there in another form. After long work these events do not reach back to any start.
 */
function sessionStart(events: readonly ChatEvent[], sessionId: string | undefined): number {
  const starts = events.filter((event) => event.type === 'session.init')
  const own = starts[starts.findLastIndex((start) => start.sessionId !== sessionId) + 1]
  return own?.ts ?? (starts.length > 0 ? Number.POSITIVE_INFINITY : 0)
}

/**
 * The agent's last words in each turn that its session must hold in full, unless the conversation has been made shorter since.
 * Commands are answered by the program itself.
 */
export function answersIn(turns: readonly ChatTurn[], events: readonly ChatEvent[], sessionId?: string): string[] {
  const since = sessionStart(events, sessionId)
  return turns.slice(lastWith('compaction', turns) + 1).flatMap(({ user, status, endedAt = 0, items }) => {
    if (status !== 'ok' || endedAt < since || isCommand(user.text)) return []
    const said = items.flatMap((item) => (item.kind === 'text' && !item.text.startsWith(PICTURE) ? item.text : []))
    return said.slice(-1)
  })
}

const ENDED_WORK =
  '<ended-commands>\nТвоя программа запущена заново: всё, что ты оставлял работать в фоне, остановлено, а таймеры могли пропасть. ' +
  'Если человеку это ещё нужно, например сайт, сначала проверь, что из этого успело выполниться и какие таймеры остались, ' +
  'затем запусти снова только недостающее и скажи ему об этом.\n</ended-commands>'

/**
 * What a program is told with the next turn, since it may have lost the last ones. A command takes no such words.
 * `endedWork`: what its agent had left running has ended with the program before.
 */
export function recallOf(turns: readonly ChatTurn[], next: string, endedWork = false): string | undefined {
  if (isCommand(next)) return undefined
  const lost = turns
    .slice(turns.findLastIndex(({ status, user }) => status === 'ok' && !isCommand(user.text)) + 1)
    .filter((turn) => isCutOff(turn) && !isCompacting(turn.user.text))
  const told = lost.flatMap(({ user, items }) => {
    const answer = items.flatMap((item) => (item.kind === 'text' ? [item.text] : [])).join('\n\n')
    if (!answer && (!user.text || user.text === next)) return []
    return [
      // Of a long turn only the end is at hand.
      user.text && `Человек просил: ${user.text.slice(0, RECALLED_QUESTION)}`,
      answer && `Ты успел ответить: ${answer.slice(-RECALLED_ANSWER)}`,
    ]
  })
  if (told.length === 0) return endedWork ? ENDED_WORK : undefined
  const lines = [
    'Прошлый ход прервался, и в твоей истории его может не быть. Продолжай его, только если человек просит.',
    ...told,
  ]
  const interrupted = `<interrupted-turn>\n${lines.filter(Boolean).join('\n')}\n</interrupted-turn>`
  return endedWork ? `${interrupted}\n\n${ENDED_WORK}` : interrupted
}
