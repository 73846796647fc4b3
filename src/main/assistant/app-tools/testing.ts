import { onTestFinished, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { createSettingsInForce } from '#main/base/platform'
import type { AgentContext } from '#main/programs/chats'
import { createDataFolder, createTestManager } from '#main/programs/chats/testing'
import type { PaneHands } from '#main/programs/pane-hands'
import { createEvents } from '#shared/base'
import type { ChatEvent, ChatMeta, ChatSendInput } from '#shared/programs/chats'
import type { AgentStatusEvent } from '#shared/programs/harness'
import { type AppToolsDeps, createAppTools } from './subsystem.ts'

const card = (id: string, name: string, more = {}) => {
  const rest = { brief: 'б'.repeat(400), access: 'full' as const, places: [], writeSkills: false, engine: 'claude' }
  return { ...rest, id, name, home: `${process.env.YELTO_DATA_DIR}/${id}`, canMessageAgents: true, ...more }
}

export async function rpc(url: string, method: string, params: object = {}) {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })
  // The next test's server may get the same port, and would not know a connection that was kept.
  const answer = await fetch(url, { method: 'POST', body, headers: { connection: 'close' } })
  return { status: answer.status, value: await answer.json() }
}

/** The tools with teammates and chats in memory, and with panes that take whatever is sent to them. */
export function startTools(workspaces: Parameters<typeof listed>[0] = []) {
  createDataFolder()
  const agents = [card('ann', 'Аня'), card('bob', 'Боря'), card('mute', 'Тихон', { canMessageAgents: false })]
  const registry = {
    init: async () => {},
    list: () => agents,
    get: (id: string) => agents.find((one) => one.id === id),
  }
  const agentContext = async (id: string): Promise<AgentContext | undefined> => {
    const agent = registry.get(id)
    return agent && { agent, memory: [], skills: [] }
  }
  const events = createEvents<{ turnEnded: [chat: ChatMeta, end: ChatEvent<'turn.end'>] }>('threads')
  const onTurnEnd = (...ended: [ChatMeta, ChatEvent<'turn.end'>]) => events.emit('turnEnded', ...ended)
  const { manager, engines } = createTestManager({ agentContext, onTurnEnd })
  const broadcast = vi.fn()
  const settings = createSettingsInForce()

  const alive = new Set(workspaces.flatMap(({ panes = [] }) => panes.map(({ id }) => id)))
  const starting = new Set<string>()
  const statuses = new Map<string, Partial<AgentStatusEvent>>()
  const buffers = new Map<string, string>()
  const programs = new Map<string, string>()
  /** Panes whose agents have left a command or a timer at work. */
  const leaving = new Set<string>()
  /** By pane: what would end with its program; undefined when that can't be told. */
  const jobs = new Map<string, string | undefined>()
  const typed: string[] = []
  const commands: { command: string; payload: Record<string, unknown> }[] = []
  const inPage = fakePage().mockImplementation(async (command, payload) => {
    if (command === 'list') return listed(workspaces, workspaces[0]?.id)
    commands.push({ command, payload: { ...payload } })
    if (command === 'renamePane' && !('byUser' in payload && payload.byUser)) return { ok: true, locked: true }
    return command === 'createWorkspace'
      ? { workspaceId: 'new', paneIds: ['p8', 'p9'] }
      : { ok: true, spawned: true, paneId: 'p9', shown: true }
  })
  const submit = vi.fn<PaneHands['submit']>(async (paneId, text, { signal } = {}) => {
    if (signal?.aborted) return { ok: false, reason: 'остановлено' }
    typed.push(`${paneId}: ${text}`)
    return { ok: true }
  })
  const handoff = vi.fn()
  const say = vi.fn()
  const tools = createAppTools({
    settings,
    shell: { broadcast, inPage, ui: () => ({ windows: { main: () => undefined, hasFocus: () => false } }) },
    terminals: {
      has: (paneId: string) => alive.has(paneId),
      isLaunching: (paneId: string) => starting.has(paneId),
      getBuffer: (paneId: string) => buffers.get(paneId) ?? '',
      mirror: {
        afterParsed: (_paneId: string, action: () => void) => action(),
        lastLines: (paneId: string, count: number) => (buffers.get(paneId) ?? '').split('\n').slice(-count),
      },
    },
    harness: {
      prompts: {
        agentEnded: async () => false,
        waitForReady: async () => true,
        promptReady: (paneId: string) => buffers.get(paneId) === '>',
      },
      statusEventOf: (paneId: string) => statuses.get(paneId),
      programInTerminal: async (paneId: string) => programs.get(paneId) ?? '',
      awaitsAnswer(paneId: string) {
        const { status, error } = statuses.get(paneId) ?? {}
        return status === 'waiting' && !error
      },
      listModels: async () => ({ models: [], source: 'fallback' }),
    },
    paneHands: {
      submit,
      runsIn: async (paneId: string) => (jobs.has(paneId) ? jobs.get(paneId) : ''),
      async press(paneId: string, keys: string | { text: string }) {
        if (buffers.get(paneId) === 'trust?') return { ok: false, reason: 'спрашивает о доверии' }
        alive.add(paneId)
        typed.push(`${paneId}: ${typeof keys === 'string' ? keys : keys.text}`)
        return { ok: true }
      },
      async change(command: string, payload: Record<string, unknown>) {
        commands.push({ command, payload })
        return true
      },
    },
    sleep: { leavesWork: (paneId: string) => leaving.has(paneId) },
    handoffs: { handoff },
    conversations: { lists: {} },
    sessions: {},
    agents: { registry },
    threads: {
      chats: async () => manager,
      on: events.on,
      sendToTask: async ({ chatId }: ChatSendInput) =>
        manager.get(chatId)?.gitBranch && { ok: true, turnId: '', note: 'ждёт места' },
    },
    routines: {
      list: () => [{ id: 'rt-1', agentId: 'ann', name: 'Утро', enabled: true, runs: [] }],
      runNow: async (id: string) => (id === 'rt-1' ? { chatId: 'c' } : Promise.reject(new Error('рутина не найдена'))),
    },
    createFolder: async (name: string) => `/новые/${name}`,
  } as unknown as AppToolsDeps)
  tools.on('said', say)
  onTestFinished(async () => tools.quit.kills[0]?.run())

  /** Calls tools as a run of the application's own agent; a failed call answers its reason. */
  async function startRun() {
    const { url, release } = (await tools.runSession())!
    async function call(name: string, args: object = {}) {
      const { content, isError } = (await rpc(url, 'tools/call', { name, arguments: args })).value.result
      const [{ text }] = content
      return !isError && /^(?:{|\[[\]{])/.test(text) ? JSON.parse(text) : text
    }
    return { call, url, release }
  }
  const panes = { alive, starting, statuses, buffers, programs, leaving, jobs, typed, commands, submit, handoff }
  return { ...tools, ...panes, settings, manager, engines, broadcast, say, startRun }
}
