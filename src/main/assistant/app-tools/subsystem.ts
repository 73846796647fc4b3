import { randomBytes } from 'node:crypto'
import { configuration, type Settings, sameToken } from '#main/base/platform'
import { type McpServer, startMcpServer, type ToolCall } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { AgentSession } from '#main/programs/chats'
import type { Conversations } from '#main/programs/conversations'
import type { Handoffs } from '#main/programs/handoffs'
import type { Harness } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { SessionRegistry } from '#main/programs/sessions'
import type { Sleep } from '#main/programs/sleep'
import type { Terminals } from '#main/programs/terminals'
import type { ChatService } from '#main/team/chat-service'
import type { Routines } from '#main/team/routines'
import type { Teammates } from '#main/team/teammates'
import type { Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import { bringAgentAnswers } from './agent-answers.ts'
import { createAgentMessages } from './agent-messages.ts'
import type { Caller } from './caller.ts'
import { TaskDispatcher } from './dispatcher.ts'
import { createPanes } from './panes.ts'
import { createProjectFiles } from './project-files.ts'
import { createSessionText } from './session-text.ts'
import { givenBy, type Tool, type ToolDeps } from './tool.ts'
import { toolNamed, toolsFor } from './tools.ts'

const PORT = 51792
/**
 * Claude Code puts an answer of 50,000 characters into a file, which the application's own agent can't read: of many
 * workspaces it would know the first two. This is the most that Claude Code lets a server ask for.
 */
const WHOLE_ANSWERS = { 'anthropic/maxResultSizeChars': 500_000 }

const FOR_TEAMMATES = 'Доступны только agent_list и agent_message. Сообщения отправляются от твоего имени.'
const FOR_OWN_AGENT =
  'Ты управляешь приложением YeltoCode — рабочим столом для CLI-агентов. Начинай с app_snapshot: все id берутся оттуда. Задачу агенту в панели давай законченным ТЗ (он не видит вашей переписки), потом pane_wait и pane_output, чтобы узнать результат. Короткие реплики человеку — через say.'

export interface AppToolsDeps extends Pick<ToolDeps, 'createFolder'> {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'ui' | 'inPage'>
  terminals: Terminals
  harness: Pick<Harness, 'prompts' | 'statusEventOf' | 'awaitsAnswer' | 'programInTerminal' | 'listModels'>
  paneHands: Pick<PaneHands, 'ensure' | 'submit' | 'press' | 'change' | 'runsIn'>
  sleep: Pick<Sleep, 'leavesWork'>
  handoffs: Pick<Handoffs, 'handoff'>
  conversations: { lists: Pick<Conversations['lists'], 'listAllSessions'> }
  sessions: Pick<SessionRegistry, 'adapterFor' | 'contextFor'>
  agents: Pick<Teammates, 'registry'>
  threads: Pick<ChatService, 'chats' | 'on' | 'sendToTask'>
  routines: Pick<Routines, 'list' | 'runNow'>
}

interface AppToolsEvents {
  /** A line of an agent to the user. */
  said: [line: string]
}

/** The application's own server of tools, for agents that drive it or write to each other. It starts with its first session. */
export function createAppTools(given: AppToolsDeps) {
  const { settings, shell, terminals, harness, agents, threads, routines, createFolder } = given
  const events = createEvents<AppToolsEvents>('app-tools')
  const say = (line: string) => events.emit('said', line)
  const callers = new Map<string, Caller>()
  const { inPage } = shell
  const panes = createPanes({ terminals, harness, paneHands: given.paneHands, sleep: given.sleep, inPage })
  const files = createProjectFiles({ settings, agents, inPage })
  const dispatcher = new TaskDispatcher({
    inPage,
    panes,
    sessions: given.conversations.lists,
    sessionText: createSessionText(given.sessions),
    models: harness.listModels,
    say,
  })
  const mayMoveScreen = () => settings.current().yeltAllowScreen
  const sendAgentMessage = createAgentMessages({ agents, threads })
  bringAgentAnswers({ agents, threads })
  let server: Promise<McpServer> | undefined

  async function showChat({ id, agentId, workspaceId }: ChatMeta) {
    const { shown } = await inPage('openChat', { kind: 'chat', id, agentId, workspaceId })
    if (!shown) return false
    const { windows } = shell.ui()
    const main = windows.main()
    if (windows.hasFocus()) {
      if (main?.isMinimized()) main.restore()
      main?.focus()
    } else main?.flash(true) // the user is in another program
    return true
  }

  function checkAllowed({ needs }: Tool) {
    if (needs === 'destruction' && !settings.current().yeltAllowDestructive) {
      throw new Error(
        'разрушающие действия YeltoAgent запрещены (настройки → YeltoAgent). Попроси человека включить или обойдись без удаления.',
      )
    }
    if (needs === 'screen' && !mayMoveScreen()) {
      throw new Error('менять экран человека YeltoAgent запрещено (настройки → YeltoAgent)')
    }
  }

  async function call({ name, args, caller, signal }: ToolCall<Caller>) {
    const tool = toolNamed(name, caller)
    checkAllowed(tool)
    const deps: ToolDeps = {
      agents,
      chats: await threads.chats(),
      sendToTask: threads.sendToTask,
      routines,
      sendAgentMessage,
      showChat,
      inPage,
      panes,
      handoff: given.handoffs.handoff,
      dispatcher,
      files,
      mayMoveScreen,
      createFolder,
      say,
    }
    const note = (summary: string) => console.log(`[YeltoAgent/mcp] ${name}: ${summary}`)
    const answer = await tool.run(givenBy(args), deps, { caller, signal, note })
    return typeof answer === 'string' ? answer : JSON.stringify(answer)
  }

  async function start() {
    const started = await startMcpServer<Caller>({
      name: 'yelto-app',
      version: configuration.version,
      port: PORT,
      callerOf: (given) => callers.get([...callers.keys()].find((token) => sameToken(token, given)) ?? ''),
      instructions: ({ agentId }) => (agentId ? FOR_TEAMMATES : FOR_OWN_AGENT),
      tools: (caller) => toolsFor(caller).map((tool) => ({ ...tool, _meta: WHOLE_ANSWERS })),
      call,
    })
    if (started.port !== PORT) console.log('[YeltoAgent/mcp] слушаю порт', started.port)
    return started
  }

  /** Access for as long as the caller needs it; nothing when the server cannot start. */
  async function open(teammate?: Pick<Caller, 'agentId' | 'chatId'>): Promise<AgentSession | undefined> {
    try {
      server ??= start()
      const { urlFor, cancelCalls } = await server
      const token = randomBytes(32).toString('hex')
      const access = new AbortController()
      callers.set(token, { ...teammate, scope: token, signal: access.signal })
      const release = () => {
        callers.delete(token)
        access.abort()
        cancelCalls(token)
      }
      return { url: urlFor(token), release }
    } catch (error) {
      server = undefined
      console.error('[YeltoAgent] мост приложения не поднялся:', error)
      return undefined
    }
  }

  return {
    requests: {
      'agent:message': async (from, to, text) => void (await sendAgentMessage(from, to, text)),
    },
    quit: { kills: [{ name: 'appTools', run: async () => (await server)?.stop() }] },
    on: events.on,
    /** For one run of the application's own agent. */
    runSession: () => open(),
    /** For a chat of a teammate agent; nothing for one that may not write to others. */
    async agentSession(agentId: string, chatId: string) {
      await agents.registry.init()
      return agents.registry.get(agentId)?.canMessageAgents ? open({ agentId, chatId }) : undefined
    },
  } satisfies Subsystem & Record<string, unknown>
}

export type AppTools = ReturnType<typeof createAppTools>
