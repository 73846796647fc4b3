import { type ChatAttention, ChatManager, isAtWork, type NetPlan, profileChatStorage, SlashCommands } from '#main/chats'
import type { Conversations } from '#main/conversations'
import { type Harness, RESUME_TEXT } from '#main/harness'
import type { Network } from '#main/network'
import type { Settings } from '#main/platform'
import type { Shell } from '#main/shell'
import type { Life, Subsystem } from '#main/subsystem'
import type { ChatEngineId, ChatMeta } from '#shared/chat'
import { createEvents } from '#shared/events'
import { takeResumeChats, writeResumeChats } from './resume-chats.ts'

/** More than a window shows, and a twentieth of what a long chat takes to bring into a page. */
const GLANCE_EVENTS = 200

/** The panes' programs start first. */
const RESUME_AFTER_MS = 6000
const QUIT_GRACE_MS = 300
/** The guard plans for panes; a chat passes as one of this size. */
const PSEUDO_PANE = { cols: 120, rows: 30 }

export interface ThreadsDeps {
  settings: Settings
  life: Pick<Life, 'quitting'>
  shell: Pick<Shell, 'broadcast'>
  network: Pick<Network, 'planSpawn' | 'on'>
  conversations: Pick<Conversations, 'handoff'>
  harness: Pick<Harness, 'attention' | 'openCodeConnection'>
}

interface ThreadsEvents {
  /** A chat waits for the human, has failed or has finished. */
  attention: [item: ChatAttention, chat: ChatMeta]
}

/** The chats of the profile, served to the pages. */
export function createThreads({ settings, life, shell, network, conversations, harness }: ThreadsDeps) {
  const events = createEvents<ThreadsEvents>('threads')
  const { attention, openCodeConnection: connection } = harness

  async function netPlan({
    chatId,
    cwd,
    engine,
  }: {
    chatId: string
    cwd: string
    engine: ChatEngineId
  }): Promise<NetPlan> {
    const pane = { paneId: `chat:${chatId}`, cwd, ...PSEUDO_PANE }
    if (engine !== 'opencode') return network.planSpawn({ ...pane, agent: engine })
    const { env, model } = await connection.openCodeConnectionEnvReady()
    const { block, note, ...plan } = await network.planSpawn({ ...pane, agent: 'custom' })
    return { env: { ...plan.env, ...env }, model, block, note }
  }

  const manager = new ChatManager({
    storage: profileChatStorage,
    broadcast: (channel, payload) => shell.broadcast(channel, payload),
    settings: settings.current,
    netPlan,
    handoff: conversations.handoff,
    attention(item, chat) {
      attention.attentionPush(item)
      if (!life.quitting()) events.emit('attention', item, chat)
    },
    attentionDrop: (chatId) => attention.attentionDropWaiting('chat', chatId),
  })
  network.on('choicesChanged', () => manager.outdatePrograms())
  const chats = () => manager.init().then(() => manager)

  async function requireOpenCodeAtRest(refusal: string) {
    if ((await chats()).list({ engine: 'opencode' }).some(({ status }) => isAtWork(status))) throw new Error(refusal)
  }
  const closeOpenCode = () =>
    Promise.all(manager.list({ engine: 'opencode' }).map(({ id }) => manager.closeExtensionSession(id)))

  async function resume(chatId: string) {
    console.log('[chat-resume] продолжаю прерванный ход чата', chatId)
    const result = await manager.send({ chatId, text: RESUME_TEXT }, 'agent')
    if (!result.ok) console.error('[chat-resume]', result.error)
  }

  async function start() {
    try {
      const [interrupted] = await Promise.all([takeResumeChats(), manager.init()])
      for (const chatId of interrupted) setTimeout(resume, RESUME_AFTER_MS, chatId).unref()
    } catch (error) {
      console.error('[chat] не удалось прочитать чаты:', error)
    }
  }

  const subsystem = {
    requests: {
      'chats:list': async () => (await chats()).list(),
      'thread:create': (spec) => manager.create(spec),
      'chat:load': async (chatId, glance) => (await chats()).load(chatId, glance ? GLANCE_EVENTS : undefined),
      'chat:send': async (input) => (await chats()).send(input),
      'chat:stop': async (chatId) => void (await (await chats()).stop(chatId)),
      'chat:permission': async (chatId, requestId, decision) => (await chats()).permission(chatId, requestId, decision),
      'chat:update': async (chatId, patch) => (await (await chats()).update(chatId, patch)) ?? null,
      'chat:delete': async (chatId) => void (await (await chats()).remove(chatId)),
      'slash:preview': (input) => new SlashCommands().preview(input),

      // A server that runs has the old connection.
      async 'opencode:saveConnection'(input) {
        await requireOpenCodeAtRest('Остановите задания OpenCode перед сменой подключения')
        const view = await connection.saveOpenCodeConnection(input)
        await closeOpenCode()
        return view
      },
      async 'opencode:removeConnection'() {
        await requireOpenCodeAtRest('Остановите задания OpenCode перед удалением подключения')
        await closeOpenCode()
        return connection.removeOpenCodeConnection()
      },
    },
    start: [{ name: 'chats', needs: ['window'], run: start }],
    // Among the saves, which get more time: after ending the programs it writes records and journals.
    quit: { saves: [{ name: 'chats', run: () => manager.dispose(QUIT_GRACE_MS) }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    /** Before an update: the chats that work now go on after it. Answers how many they are. */
    freeze() {
      const working = manager.list({ status: 'working' }).map(({ id }) => id)
      writeResumeChats(working)
      return working.length
    },
  }
}

export type Threads = ReturnType<typeof createThreads>
