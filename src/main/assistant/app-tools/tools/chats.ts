import { setTimeout as pause } from 'node:timers/promises'
import type { InPage } from '#bridge'
import { existingFolder } from '#main/base/path-guards'
import type { ChatManager } from '#main/programs/chats'
import type { ChatKind, ChatMeta } from '#shared/programs/chats'
import { sendFirst } from '../fresh-chat.ts'
import { NOT_SHOWN, number, schema, string, type Tool, type ToolDeps } from '../tool.ts'

const POLL_MS = 500
const BRIEF_LENGTH = 300

function existing(chats: ChatManager, chatId: string): ChatMeta {
  const chat = chats.get(chatId)
  if (!chat) throw new Error(`чат не найден: ${chatId}`)
  return chat
}

const listed = (chats: ChatManager, filter: { kind: ChatKind; agentId?: string; workspaceId?: string }) =>
  chats.list(filter).map(({ id, title, status, lastText, updatedAt, agentId, workspaceId, cwd }) => {
    return { id, title, status, lastText, updatedAt, agentId, workspaceId, cwd }
  })

/** A turn in the given chat, or in a new one. */
async function sendTurn(
  { chats, sendToTask }: ToolDeps,
  given: string,
  text: string,
  fresh: Parameters<ChatManager['create']>[0],
) {
  const { id: chatId } = given ? existing(chats, given) : await chats.create(fresh)
  const sent = given
    ? (await sendToTask({ chatId, text })) || (await chats.send({ chatId, text }, 'yelt'))
    : await sendFirst(chats, { chatId, text }, 'yelt')
  if (!sent.ok) throw new Error(sent.error)
  // A task may have to wait for its turn: until then its chat rests, with the answer of the last one.
  return { chatId, turnId: sent.turnId, ...(sent.note && { note: sent.note }) }
}

async function folderOf(workspaceId: string, inPage: InPage): Promise<string> {
  const { workspaces } = await inPage('list', {})
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  if (!workspace) throw new Error(`воркспейс не найден: ${workspaceId}`)
  return workspace.root
}

const NOTES: { [Status in ChatMeta['status']]?: string } = {
  needs_you: 'чат ждёт человека (разрешение или вопрос) — ты этого дать не можешь, скажи человеку',
  error: 'ход закончился ошибкой',
  stopped: 'ход остановлен, задача не закончена: сам её не продолжай, спроси человека',
}

/** It may be a server, which nobody waits for, or what the whole task is about. */
const LEAVES_WORK =
  'ход закончен, но команда, сервер или таймер агента ещё работает в фоне. Если итог впереди, посмотри agent_chat_read позже'

async function waitForChat(chats: ChatManager, chatId: string, seconds: number, signal: AbortSignal) {
  const wait = Math.min(3600, Math.max(1, seconds > 0 ? seconds : 120))
  const end = Date.now() + wait * 1000
  const isAtWork = ({ status }: ChatMeta) => status === 'working' || (status === 'idle' && chats.isUnfinished(chatId))
  while (isAtWork(existing(chats, chatId))) {
    if (Date.now() >= end) return { status: 'working', note: 'время вышло, агент ещё работает' }
    await pause(POLL_MS, undefined, { signal })
  }
  const { status } = existing(chats, chatId)
  const lastText = chats.answerOf(chatId) ?? ''
  const note = NOTES[status] ?? ((await chats.leavesWork(chatId)) ? LEAVES_WORK : 'ход закончен')
  return { status, note, lastText }
}

/** From one teammate to another. */
export const messageTool: Tool = {
  name: 'agent_message',
  description:
    'Передать задачу другому агенту команды: он получит новый чат с пометкой, от кого сообщение. Его ответ придёт в этот чат сам, новым сообщением: не жди его, а заверши ход. Без нужды в ответ не пиши.',
  inputSchema: schema(
    { toAgentId: string('Получатель из agent_list'), text: string('Полная задача и контекст') },
    'toAgentId',
    'text',
  ),
  annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: false },
  async run({ text }, { sendAgentMessage }, { caller }) {
    const [to, message] = [text('toAgentId'), text('text')]
    if (!to || !message) throw new Error('Нужны получатель, текст и доступная служба сообщений')
    return sendAgentMessage(caller.agentId ?? '', to, message, caller.chatId)
  },
}

/** Chats with teammates, threads and routines. */
export const chatTools: readonly Tool[] = [
  {
    name: 'agent_list',
    description:
      'Постоянные агенты команды: id, имя, движок, инструктаж, домашняя папка, число чатов. Id агентов берутся только отсюда. Удалять агентов и чаты нельзя.',
    inputSchema: schema(),
    annotations: { readOnlyHint: true },
    run: (_, { agents, chats }) =>
      agents.registry.list().map(({ id, name, engine, brief, home }) => {
        const count = chats.list({ kind: 'agent', agentId: id }).length
        return { id, name, engine, brief: brief.slice(0, BRIEF_LENGTH), home, chats: count }
      }),
  },
  {
    name: 'agent_chat_list',
    description: 'Чаты агента: id, название, статус (idle, working, needs_you, error, stopped), последний ответ.',
    inputSchema: schema({ agentId: string('id агента из agent_list') }, 'agentId'),
    run: ({ required }, { chats }) => listed(chats, { kind: 'agent', agentId: required('agentId') }),
  },
  {
    name: 'agent_chat_send',
    description:
      'Дать агенту задачу в чате. Без chatId создаётся новый чат с названием title. Текст — законченное ТЗ: агент не видит вашей переписки. Возвращается сразу, результат — agent_chat_wait и agent_chat_read.',
    inputSchema: schema(
      {
        agentId: string('id агента'),
        chatId: string('существующий чат; пусто — новый'),
        title: string('название нового чата'),
        text: string('задача'),
      },
      'agentId',
      'text',
    ),
    async run({ text, required }, deps) {
      const fresh = { kind: 'agent', agentId: required('agentId'), title: text('title') } as const
      const sent = await sendTurn(deps, text('chatId'), required('text'), fresh)
      return { ...sent, note: 'ход отправлен; результат — agent_chat_wait + agent_chat_read' }
    },
  },
  {
    name: 'agent_chat_read',
    description: 'Текст последних ходов чата агента или треда: реплики человека, ответы, вызовы инструментов.',
    inputSchema: schema(
      { chatId: string('id чата'), turns: number('сколько последних ходов (по умолчанию 3)') },
      'chatId',
    ),
    async run({ required, number }, { chats }) {
      const { id } = existing(chats, required('chatId'))
      const turns = Math.min(20, Math.max(1, Math.round(number('turns')) || 3))
      return (await chats.readText(id, turns)) || '(чат пуст)'
    },
  },
  {
    name: 'agent_chat_wait',
    description:
      'Ждать, пока чат закончит ход (статус перестанет быть working). Если чат ждёт человека (needs_you), возвращается сразу: разрешения даёт только человек.',
    inputSchema: schema(
      { chatId: string('id чата'), seconds: number('сколько ждать, по умолчанию 120, потолок 3600') },
      'chatId',
    ),
    run: ({ required, number }, { chats }, { signal }) =>
      waitForChat(chats, required('chatId'), number('seconds'), signal),
  },
  {
    name: 'thread_list',
    description: 'Треды режима «Чат» (беседы над папкой проекта): id, название, статус, папка, воркспейс.',
    inputSchema: schema({ workspaceId: string('фильтр по воркспейсу; пусто — все') }),
    run: ({ text }, { chats }) => listed(chats, { kind: 'thread', workspaceId: text('workspaceId') }),
  },
  {
    name: 'thread_send',
    description:
      'Отправить ход в тред. Без threadId создаётся новый тред в воркспейсе (workspaceId) или папке (cwd). Дальше — agent_chat_wait и agent_chat_read с полученным id.',
    inputSchema: schema(
      {
        threadId: string('существующий тред'),
        workspaceId: string('воркспейс для нового треда'),
        cwd: string('папка для нового треда'),
        title: string('название нового треда'),
        text: string('ход'),
      },
      'text',
    ),
    async run({ text, required }, deps) {
      const workspaceId = text('workspaceId')
      const isNew = !text('threadId')
      const given = isNew && text('cwd') && (await existingFolder(text('cwd')))
      const cwd = given || (isNew && workspaceId ? await folderOf(workspaceId, deps.inPage) : '')
      const fresh = { workspaceId, cwd, title: text('title') }
      return sendTurn(deps, text('threadId'), required('text'), fresh)
    },
  },
  {
    name: 'thread_open',
    description: 'Показать чат (тред или чат агента) человеку на экране.',
    inputSchema: schema({ chatId: string('id чата') }, 'chatId'),
    needs: 'screen',
    async run({ required }, { chats, showChat }) {
      return (await showChat(existing(chats, required('chatId')))) ? 'Открыто' : NOT_SHOWN
    },
  },
  {
    name: 'routine_list',
    description: 'Рутины агентов: id, агент, название, включена ли, следующий запуск (мс от эпохи), расписание.',
    inputSchema: schema(),
    run: (_, { routines }) =>
      routines.list().map(({ id, agentId, name, enabled, nextRunAt, schedule }) => {
        return { id, agentId, name, enabled, nextRunAt, schedule }
      }),
  },
  {
    name: 'routine_run',
    description: 'Запустить рутину сейчас, вне расписания: агент получит её инструкцию в новом чате.',
    inputSchema: schema({ routineId: string('id рутины из routine_list') }, 'routineId'),
    run: ({ required }, { routines }) => routines.runNow(required('routineId')),
  },
]
