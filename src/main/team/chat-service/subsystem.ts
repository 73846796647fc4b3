import type { Settings } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { ExtensionSessions } from '#main/library/extension-sessions'
import type { Library } from '#main/library/items'
import {
  type AgentSession,
  BROKEN_OFF,
  ChatManager,
  type ChatManagerDeps,
  isAtWork,
  OPTION_NAMES,
  ownPrograms,
  profileChatStorage,
  purgeOldTrash,
  SlashCommands,
  stillWorks,
  waitsForTrust,
} from '#main/programs/chats'
import type { Conversations } from '#main/programs/conversations'
import type { Harness } from '#main/programs/harness'
import type { Skills } from '#main/programs/skills'
import type { Terminals } from '#main/programs/terminals'
import { projectOf } from '#main/project/copies'
import { notesForAgents } from '#main/project/notes'
import type { Teammates } from '#main/team/teammates'
import { askConsent, type Shell } from '#main/window/shell'
import { createEvents, type EventSource, textOnly, without } from '#shared/base'
import { isInside } from '#shared/platform'
import {
  type ChatEvent,
  type ChatMeta,
  type ChatPatch,
  type ChatSendInput,
  type ChatSendResult,
  INTERRUPTED,
  type LoadedChat,
  type PermissionDecision,
  parseSlash,
} from '#shared/programs/chats'
import { RESUME_TEXT } from '#shared/programs/harness'
import { isTaskWorktree } from '#shared/project/git'
import { isExecutorChat } from '#shared/team/executor'
import { createListNews } from './list-news.ts'
import { createPaneCopyStage } from './pane-copy.ts'
import { takeResumeChats, writeResumeChats } from './resume-chats.ts'

/** More than a window shows, and a twentieth of what a long chat takes to bring into a page. */
const GLANCE_EVENTS = 200

/** The panes' programs start first. */
const RESUME_AFTER_MS = 6000
const QUIT_GRACE_MS = 300
const NOT_WRITTEN = 'Последние сообщения чатов не сохранены. Проверьте место на диске и права доступа.'
const NO_ANSWER = 'Сообщение не отправлено: вы не ответили, доверяете ли папке проекта.'
const forTurn = (job: string) =>
  'С прошлого хода изменились вход, сеть или другие настройки, с которыми запускается агент. ' +
  `Чтобы он получил ваше сообщение, его программу нужно запустить заново, а вместе с ней прервётся ${job}.`
const forStep = (job: string) =>
  `Агент этого чата оставил ${job} работать в фоне. Его программа завершится, а вместе с ней прервётся и эта работа.`

export interface ChatServiceDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage' | 'trusts' | 'ui' | 'tellAtWork' | 'tellUnwritten'>
  terminals: Pick<Terminals, 'notePane'>
  extensionSessions: Pick<ExtensionSessions, 'planProgram' | 'on' | 'release'>
  conversations: Pick<Conversations, 'handoff' | 'transferCopy'>
  harness: Pick<Harness, 'attention' | 'openCodeConnection'>
  agents: Pick<Teammates, 'registry' | 'on'>
  skills: Pick<Skills, 'slashSkills'>
  library: Pick<Library, 'on'>
  /** The tools with which a teammate agent reaches others; nothing for one that may not. */
  agentSession(agentId: string, chatId: string): Promise<AgentSession | undefined>
  /** The chats of tasks that run apart from this process. */
  executorChats: ExecutorChats
  /** Gives the text to the task that the chat belongs to, as its next turn. Answers nothing when there is none. */
  sendToTask(message: ChatSendInput): Promise<ChatSendResult | undefined>
}

export interface ExecutorChats extends EventSource<{ changed: [] }> {
  /** What is known of the chats now. */
  list(): ChatMeta[]
  load(chatId: string, limit?: number): Promise<LoadedChat>
  stop(chatId: string): Promise<unknown>
  permission(chatId: string, requestId: string, decision: PermissionDecision): Promise<boolean>
  update(chatId: string, patch: ChatPatch): Promise<ChatMeta | null>
  remove(chatId: string): Promise<unknown>
}

interface ThreadsEvents {
  turnEnded: [chat: ChatMeta, end: ChatEvent<'turn.end'>]
}

/** The chats of the profile, served to the pages. */
export function createChatService(deps: ChatServiceDeps) {
  const {
    settings,
    shell,
    terminals,
    extensionSessions,
    conversations,
    harness,
    agents,
    skills,
    library,
    agentSession,
    executorChats,
  } = deps
  const events = createEvents<ThreadsEvents>('threads')
  const { attention, openCodeConnection: connection } = harness
  const slashCommands = new SlashCommands({ list: skills.slashSkills })

  const netPlan: ChatManagerDeps['netPlan'] = ({ chatId, cwd, project, engine }) =>
    extensionSessions.planProgram({ key: `chat:${chatId}`, cwd, root: project, engine })

  const news = createListNews(shell)
  const announceChats = (own: ChatMeta[]) => news.tell([...own, ...executorChats.list()])
  const isOfTask = ({ cwd, gitBranch }: ChatMeta) => isTaskWorktree(cwd, gitBranch)
  const titleFor = (agentId: string | undefined, title: string) => {
    const agent = agents.registry.get(agentId ?? '')
    return agent ? `${agent.name} · ${title}` : title
  }
  const manager = new ChatManager({
    storage: profileChatStorage,
    broadcast(...[channel, payload]) {
      if (channel !== 'chats:changed') return shell.broadcast(channel, payload)
      announceChats(payload)
      shell.tellAtWork()
    },
    settings: settings.current,
    netPlan,
    onStuck: (isAny) => shell.tellUnwritten('chats', isAny ? NOT_WRITTEN : null),
    programEnded: (chatId) => extensionSessions.release(`chat:${chatId}`),
    handoff: conversations.handoff,
    attention(given, chat) {
      attention.attentionPush({ ...given, title: titleFor(chat.agentId, given.title) })
    },
    attentionDrop: (chatId) => attention.attentionDropWaiting('chat', chatId),
    async agentContext(agentId) {
      await agents.registry.init()
      return agents.registry.context(agentId)
    },
    notesOf: notesForAgents,
    agentSession,
    onTurnEnd: (chat, end) => events.emit('turnEnded', chat, end),
  })
  extensionSessions.on('choicesChanged', () => manager.outdatePrograms())
  // The user comes back from the library to say "now you can", and has no way to start the chat's program anew.
  library.on('configured', (root, added) =>
    manager.outdatePrograms((chatId) => {
      const { cwd = '' } = manager.get(chatId) ?? {}
      // The copies of a project get its servers too.
      return !root || [cwd, projectOf(cwd)].some((folder) => isInside(root, folder))
    }, added),
  )
  agents.on('changed', (id, card, before) => {
    manager.followTeammate(id, card, before).catch((error) => console.error('[chat] карточка агента:', error))
  })
  executorChats.on('changed', () => announceChats(manager.list()))
  const chats = () => manager.init().then(() => manager)
  /** All chats, also those of tasks in the background. */
  const list = async () => [...(await chats()).list(), ...executorChats.list()]
  const ownerOf = async (chatId: string): Promise<ExecutorChats | ChatManager> =>
    isExecutorChat(chatId) ? executorChats : chats()

  async function requireOpenCodeAtRest(refusal: string) {
    if ((await list()).some(({ engine, status }) => engine === 'opencode' && isAtWork(status))) throw new Error(refusal)
  }
  /** A server that runs has the old connection. */
  const closeOpenCode = () =>
    Promise.all(manager.list({ engine: 'opencode' }).map(({ id }) => manager.endProgram(id, 'connection')))

  async function saveOpenCodeConnection(input: Parameters<typeof connection.saveOpenCodeConnection>[0]) {
    const requireRest = () => requireOpenCodeAtRest('Остановите задания OpenCode перед сменой подключения')
    await requireRest()
    const view = await connection.saveOpenCodeConnection(input, requireRest)
    await closeOpenCode()
    return view
  }
  async function removeOpenCodeConnection() {
    await requireOpenCodeAtRest('Остановите задания OpenCode перед удалением подключения')
    await closeOpenCode()
    return connection.removeOpenCodeConnection()
  }

  async function resume(chatId: string) {
    try {
      // The turn was listed before the update, and may have ended, or been stopped, before the application did.
      const { events } = await manager.load(chatId, GLANCE_EVENTS)
      const end = events.findLast((event) => event.type === 'turn.end')
      if (end?.status === 'ok' || (end?.status === 'stopped' && end.error !== INTERRUPTED)) return
      console.log('[chat-resume] продолжаю прерванный ход чата', chatId)
      const result = await manager.send({ chatId, text: RESUME_TEXT }, 'agent')
      if (!result.ok) console.error('[chat-resume]', result.error)
    } catch (error) {
      console.error('[chat-resume]', error)
    }
  }

  const resumed = lazy(async () => {
    try {
      const [interrupted] = await Promise.all([takeResumeChats(), manager.init()])
      if (interrupted.length === 0) return
      await new Promise((resolve) => setTimeout(resolve, RESUME_AFTER_MS).unref())
      await Promise.all(interrupted.map(resume))
    } catch (error) {
      console.error('[chat] не удалось прочитать чаты:', error)
    }
  })

  /** Whether the user lets something end that the chat's agent has left at work, such as a training. */
  function mayEnd(chatId: string, job: string, why: (job: string) => string, signal = new AbortController().signal) {
    const message = `Прервать ${job}?`
    const buttons = { action: 'Прервать', refusal: 'Не прерывать' }
    const answered = manager.waitForUser(chatId, message)
    const question = { title: 'Агент оставил работу в фоне', message, detail: why(job), ...buttons }
    return askConsent(shell.ui(), question, signal).finally(answered)
  }
  /** Before a step of his that ends the chat's program. */
  async function requireConsent(chatId: string, refusal: string) {
    const job = await manager.leftWork(chatId)
    if (job && !(await mayEnd(chatId, job, forStep))) throw new Error(`${refusal}: ещё работает ${job}`)
  }

  /** By chat: its messages wait until the user has answered what has to be asked before, and go on in their order. */
  const questions = new Map<string, { close: AbortController; refusal: Promise<string | undefined> }>()
  async function ask({ id, cwd, engine, agentId }: ChatMeta, { signal }: AbortController, clears: boolean) {
    if (agentId) await agents.registry.init()
    // Claude Code takes skills from the places of a teammate too.
    const places = engine === 'claude' ? agents.registry.get(agentId ?? '')?.places : undefined
    for (const folder of [cwd, ...(places ?? [])]) {
      if (!folder) continue
      // Its commands and notes are those of the folder in which it starts.
      const more = () => (folder === cwd ? waitsForTrust(engine, folder) : ownPrograms(engine))
      let answered = () => {}
      const asked = (question: string) => {
        answered = manager.waitForUser(id, question)
      }
      const trusts = await shell.trusts(folder, engine, { signal, asked, more }).finally(() => answered())
      if (trusts === undefined) return NO_ANSWER
    }
    const job = signal.aborted ? undefined : await manager.endsForNextTurn(id, clears)
    if (job && !(await mayEnd(id, job, clears ? forStep : forTurn, signal)) && !signal.aborted) return stillWorks(job)
    // To see whether there is something to ask takes a moment, too.
    return signal.aborted ? BROKEN_OFF : undefined
  }
  /** Why the chat's messages may not be sent: he has left that open, or has stopped them meanwhile. */
  function refusalOf(chat: ChatMeta, clears: boolean): Promise<string | undefined> {
    const known = questions.get(chat.id)
    if (known) return known.refusal
    const close = new AbortController()
    const refusal = ask(chat, close, clears).finally(() => questions.delete(chat.id))
    questions.set(chat.id, { close, refusal })
    return refusal
  }

  /** What is said in a task's chat is the task's next turn. Nothing for other chats. */
  async function sendToTask(message: ChatSendInput): Promise<ChatSendResult | undefined> {
    const chat = (await chats()).get(message.chatId)
    const isTaskChat = isExecutorChat(message.chatId) || (chat && isOfTask(chat))
    return isTaskChat ? deps.sendToTask(message) : undefined
  }

  let ending: Promise<void> | undefined
  /** At the end of the application. Resolves when the programs have had their last words, and these are written down. */
  const end = () => (ending ??= manager.dispose(QUIT_GRACE_MS))

  const subsystem = {
    requests: {
      async 'chats:list'() {
        const all = await list()
        news.begin(all)
        return all
      },
      'thread:create': (spec) => manager.create(spec),
      'agent:chat-create': (agentId, { title }) => manager.create({ kind: 'agent', agentId, title: textOnly(title) }),
      async 'chat:load'(chatId, glance, whole) {
        const limit = whole ? Number.MAX_SAFE_INTEGER : undefined
        return (await ownerOf(chatId)).load(chatId, glance ? GLANCE_EVENTS : limit)
      },
      async 'chat:send'(input) {
        const sent = await sendToTask(input)
        if (sent) return sent
        const chat = manager.get(input.chatId)
        const refusal = chat && (await refusalOf(chat, parseSlash(input.text)?.name === 'clear'))
        if (refusal) return { ok: false, error: refusal }
        // What he has chosen for the chat while he was asked holds, and not what came with the message.
        const now = manager.get(input.chatId)
        const outdated = OPTION_NAMES.filter((name) => now?.[name] !== chat?.[name])
        return manager.send(outdated.reduce((message, name) => without(message, name), input))
      },
      async 'chat:stop'(chatId) {
        questions.get(chatId)?.close.abort()
        await (await ownerOf(chatId)).stop(chatId)
      },
      async 'chat:permission'(chatId, requestId, decision) {
        return (await ownerOf(chatId)).permission(chatId, requestId, decision)
      },
      async 'chat:update'(chatId, patch) {
        const { engine } = manager.get(chatId) ?? {}
        if (patch.engine && patch.engine !== engine) await requireConsent(chatId, 'Движок не сменён')
        return (await (await ownerOf(chatId)).update(chatId, patch)) ?? null
      },
      async 'chat:delete'(chatId) {
        questions.get(chatId)?.close.abort()
        await requireConsent(chatId, 'Чат не удалён')
        await (await ownerOf(chatId)).remove(chatId)
      },
      'slash:skills': (input) => slashCommands.list(input),
      'slash:preview': (input) => slashCommands.preview(input),

      'opencode:saveConnection': saveOpenCodeConnection,
      'opencode:removeConnection': removeOpenCodeConnection,
    },
    stages: {
      paneCopy: createPaneCopyStage({
        // A pane that never starts would help nobody.
        chats: () =>
          list().catch((error) => {
            console.error('[chat] чаты не прочитаны, панель запускается без сверки с ними:', error)
            return []
          }),
        conversations,
        inPage: shell.inPage,
        notePane: terminals.notePane,
      }),
    },
    start: [{ name: 'chats', needs: ['window'], run: () => void resumed() }],
    upkeep: [{ name: 'trash', run: purgeOldTrash }],
    // Among the saves, which get more time: after ending the programs it writes records and journals.
    quit: { saves: [{ name: 'chats', run: end }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    manager,
    end,
    list,
    sendToTask,
    /** The connection is changed only while no chat works with it. */
    saveOpenCodeConnection,
    removeOpenCodeConnection,
    /** The manager, once the chats are read. */
    chats,
    /** Resolves when the chats that an update has cut off go on. */
    resumed,
    /** The chats whose work would end with the application; tasks are counted as such. */
    atWork: (): string[] =>
      manager
        .list()
        .filter((chat) => (isAtWork(chat.status) || manager.goesOn(chat.id)) && !isOfTask(chat))
        .map(({ agentId, title }) => titleFor(agentId, title)),
    /** The chats whose agents have left something running that would end with the application. */
    running: async (): Promise<string[]> =>
      (await manager.leavingWork())
        .filter((chat) => !manager.goesOn(chat.id) && !isOfTask(chat))
        .map(({ agentId, title }) => titleFor(agentId, title)),
    /**
     * Before an update: the chats that work now go on after it. Answers how many they are. A task waits for the user
     * instead, and would neither check nor merge what its agent does without it.
     */
    freeze() {
      const working = manager.list({ status: 'working' }).filter((chat) => !isOfTask(chat))
      writeResumeChats(working.map(({ id }) => id))
      return working.length
    },
  }
}

export type ChatService = ReturnType<typeof createChatService>
