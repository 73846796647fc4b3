import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { activeProfileId, type Settings, shellHomes, yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { ExtensionSessions } from '#main/library/extension-sessions'
import type { Library } from '#main/library/items'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { ExecutorChats } from '#main/team/chat-service'
import type { Shell } from '#main/window/shell'
import { createEvents, isRecord } from '#shared/base'
import { platform } from '#shared/platform'
import type { ChatEngineId, ChatMeta, LoadedChat } from '#shared/programs/chats'
import { programsWith } from '#shared/programs/harness'
import type { CommandKind, ExecutorSnapshot } from '#shared/team/executor'
import { EXECUTOR_FOLDER, isStop } from '#shared/team/executor'
import {
  goesOnByItself,
  isBusy,
  sequenceOf,
  type TaskModeInput,
  type TaskRecord,
  type TeamRecord,
} from '#shared/team/tasks'
import { DesktopExecutionBridge, NOTHING } from './bridge.ts'
import { approvedVariables, assertOpen, type GrantedTask, grantFor, variablesOf } from './grants.ts'
import { executorEnvironment, readEndpoint, startExecutorProcess } from './process.ts'

const SHUTDOWN_MS = 800
/** No agent gets a turn by these. The project may be gone, and with it what a grant is made of. */
const WITHOUT_TURN = ['task.run', 'task.archive', 'task.restore', 'task.remove', 'team.remove']

export interface ExecutorClientDeps {
  /** The folder of the built programs. */
  dist: string
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  network: Pick<Network, 'waysLeft' | 'getPolicy' | 'choicesForTasks'>
  extensionSessions: Pick<ExtensionSessions, 'planProgram' | 'on' | 'choices' | 'loaded' | 'release'>
  harness: Pick<Harness, 'attention'>
  library: Pick<Library, 'on'>
}

interface ExecutorEvents {
  taskChanged: [task: TaskRecord]
  taskGone: [id: string]
  teamsChanged: [teams: TeamRecord[]]
}

/** The way to the executor, the process that runs tasks apart from the application. It is started at its first use. */
export function createExecutorClient(deps: ExecutorClientDeps) {
  const { dist, settings, shell, harness, network, extensionSessions, library } = deps
  const events = createEvents<ExecutorEvents>('executor')
  const chatEvents = createEvents<{ changed: [] }>('executor')
  const directory = yeltoPath(EXECUTOR_FOLDER)
  let isBuilt = false
  /** Services of an earlier run, which a grant may name, are gone. */
  const run = randomUUID()
  const choices = () => `${extensionSessions.choices()} ${run}`
  /** No part of the choices: a task that goes on after this process could not have its grant made anew. */
  let configurations = 0
  /** The chat by which the user was called to tasks that stand. */
  let standing: string | undefined

  function tellChanges(now: ExecutorSnapshot, before: ExecutorSnapshot) {
    const known = new Map(before.tasks.map((task) => [task.id, sequenceOf(task)]))
    // At the first connection nobody knows any of them. Whoever asks for the list has all that rest, of which there are thousands.
    const isNews = (task: TaskRecord) =>
      known.get(task.id) !== sequenceOf(task) && (before !== NOTHING || goesOnByItself(task))
    for (const task of now.tasks) if (isNews(task)) events.emit('taskChanged', task)
    const present = new Set(now.tasks.map(({ id }) => id))
    for (const { id } of before.tasks) if (!present.has(id)) events.emit('taskGone', id)
    if (before.teams !== now.teams) events.emit('teamsChanged', now.teams)
    if (before.chats !== now.chats) chatEvents.emit('changed')
  }

  /** Its agents get no further turn; one that the user gives it all the same is planned anew. */
  function releaseAgents(taskId: string) {
    for (const engine of programsWith('chats')) extensionSessions.release(`executor:${taskId}:${engine}`)
  }
  events.on('taskGone', releaseAgents)
  events.on('taskChanged', ({ id, status }) => {
    if (status === 'done' || status === 'archived') releaseAgents(id)
  })

  const bridge = lazy(() => {
    isBuilt = true
    return new DesktopExecutionBridge({
      directory,
      endpoint: () => readEndpoint(directory),
      start() {
        const resources = { YELTO_EXECUTOR_RESOURCES: join(dist, '..', 'resources') }
        const env = { ...executorEnvironment({ ...shellHomes(), ...process.env }, activeProfileId()), ...resources }
        startExecutorProcess(join(dist, 'executor.js'), env)
      },
      async configuration() {
        await extensionSessions.loaded()
        // The executor does so too, and an older PATH would undo that.
        await platform.followNvm?.()
        const { chatIdleEvictMin, chatMaxConcurrent, chatBare, claudeEffort } = settings.current()
        const chats = { chatIdleEvictMin, chatMaxConcurrent, chatBare, claudeEffort }
        return {
          settings: chats,
          choices: choices(),
          choicesMade: network.choicesForTasks(),
          configurations,
          ways: network.waysLeft(),
          path: process.env.PATH,
        }
      },
      grantWanted(taskId) {
        const task = bridge().snapshot.tasks.find(({ id }) => id === taskId)
        if (task) grantAgain(task, bridge().snapshot).catch((error) => console.error('[executor] разрешение:', error))
      },
      chatEvent: (event) => shell.broadcast('chat:event', event),
      attention: (item) => void harness.attention.attentionPush(item),
      attentionDrop: (chatId) => harness.attention.attentionDropWaiting('chat', chatId),
      changed: tellChanges,
      unheard({ attention, tasks }) {
        for (const item of attention) harness.attention.attentionPush(item)
        for (const task of bridge().snapshot.tasks) {
          if (!tasks.includes(task.id)) continue
          // The last that was heard of it.
          events.emit('taskChanged', { ...task, status: 'running' })
          events.emit('taskChanged', task)
        }
      },
      // Pages take the news of any task for a sign that the connection is back.
      online() {
        shell.broadcast('tasks:changed', [])
        if (standing) harness.attention.attentionDropWaiting('chat', standing)
        standing = undefined
      },
      offline: (message) => shell.broadcast('execution:offline', { message }),
      stands(text) {
        // Only the board shows the lost connection, and the user may be elsewhere for hours.
        const chatIds = bridge().snapshot.tasks.flatMap((task) => (goesOnByItself(task) && task.chatId) || [])
        // A question that its agent has asked would be gone with this call, and the agent may still be there.
        const chatId = chatIds.find((id) => !harness.attention.attentionWaits('chat', id))
        if (!chatId) return
        standing = chatId
        const title = 'Фоновые задачи стоят'
        harness.attention.attentionPush({ kind: 'chat', refId: chatId, title, text, reason: 'waiting' })
      },
    })
  })
  const snapshot = () => (isBuilt ? bridge().snapshot : undefined)

  /** Whether the executor runs, or has something to show. Answering that never starts it. */
  const executorKnown = () =>
    isBuilt || (existsSync(join(directory, 'endpoint.json')) && !existsSync(join(directory, 'empty.flag')))

  function tellChoices() {
    if (isBuilt)
      bridge()
        .tellChoices()
        .catch((error) => console.error('[executor] выбор сети:', error))
  }
  for (const event of ['choicesChanged', 'keysAdded'] as const) extensionSessions.on(event, tellChoices)
  // Some of them are for its agents too.
  settings.on('saved', tellChoices)
  library.on('configured', () => {
    configurations++
    tellChoices()
  })

  const grantOf = (task: GrantedTask, engines: readonly ChatEngineId[], approved?: readonly string[]) =>
    grantFor(task, engines, { network, extensionSessions, choices }, approved)

  /** For what doesn't exist yet. */
  async function grantTaskRuntime(task: GrantedTask, engines: readonly ChatEngineId[]) {
    const [grant] = await Promise.all([grantOf(task, engines), platform.prepareEnvironment()])
    assertOpen(grant)
    await bridge().grant([grant])
  }

  const ownerOf = (target: TaskRecord | TeamRecord) => ('ownerTeamId' in target && target.ownerTeamId) || target.id

  /** Answers the grant of the task, or of the team to which the target belongs. */
  async function grantAgain(target: TaskRecord | TeamRecord, { tasks, teams }: ExecutorSnapshot, more: string[] = []) {
    const ownerId = ownerOf(target)
    const owner = tasks.find(({ id }) => id === ownerId)
    const roles = teams.find(({ id }) => id === ownerId)?.steps ?? []
    if (!owner) return undefined
    const engines = [owner.engine, ...roles.map(({ engine }) => engine)]
    const grant = await grantOf(owner, engines, [...variablesOf(owner), ...more])
    await bridge().grant([grant])
    return grant
  }

  async function runtimeTaskCommand(kind: string, id: string, value?: unknown, args?: unknown[]): Promise<unknown> {
    const now = await bridge().list()
    const targets: (TaskRecord | TeamRecord)[] = kind.startsWith('team.') ? now.teams : now.tasks
    const target = targets.find((each) => each.id === id)
    if (!target) throw new Error('Задача исполнителя не найдена')
    const more: string[] = []
    if (kind === 'task.changeMode' && 'engine' in target && (target.ownerTeamId ?? id) === id) {
      // Another mode may use what the present one may not, and that stays when the change is refused.
      const { mode, workspaceConsent } = (isRecord(value) ? value : {}) as Partial<TaskModeInput>
      const { root, workspace } = target
      more.push(...(await approvedVariables(workspace?.worktree ?? root, { mode, workspaceConsent }, root)))
    }
    if (WITHOUT_TURN.includes(kind)) {
      // The project's own commands may need the approved variables. The executor refuses those that lack them.
      const isGranted = now.grants.some(({ taskId }) => taskId === ownerOf(target))
      if (!isGranted) await grantAgain(target, now).catch((error) => console.error('[executor] разрешение:', error))
    } else if (!isStop(kind)) {
      // Its commands may have failed for want of a program that the user has installed since.
      await platform.prepareEnvironment()
      const grant = await grantAgain(target, now, more)
      if (grant && kind.endsWith('.start')) assertOpen(grant)
    }
    const input = { id, expectedSequence: sequenceOf(target), value, args }
    return bridge().command(kind as CommandKind, id, input)
  }

  const chats: ExecutorChats = {
    on: chatEvents.on,
    list() {
      // A page that shows chats learns of them in a moment, and doesn't wait for the executor's start.
      if (executorKnown() && !isBuilt) {
        const failed = (error: unknown) => console.error('[executor] чаты исполнителя недоступны:', error)
        bridge().connect().catch(failed)
      }
      return snapshot()?.chats ?? []
    },
    load: (id, limit) => bridge().readWithEvents('runtime.chat.load', { id, limit }) as Promise<LoadedChat>,
    stop: (id) => bridge().command('chat.stop', id, { id }),
    // No command: its receipt would keep a secret answer, and stand for the same answer to a later request of that id.
    permission: async (id, requestId, decision) =>
      (await bridge().read('runtime.chat.permission', { id, requestId, decision })) === true,
    async remove(id) {
      await bridge().read('runtime.chat.remove', { id })
      await bridge().list()
    },
    update: async (id, value) =>
      ((await bridge().command('chat.update', id, { id, value })) ?? null) as ChatMeta | null,
  }

  return {
    requests: {
      'execution:operations': () => bridge().operations(),
      'execution:reconnect': () => bridge().list(),
      'execution:reconcile': (id) => bridge().reconcile(id),
      'execution:review': (id, digest, confirmed) => bridge().review(id, digest, confirmed),
    },
    quit: {
      kills: [{ name: 'taskExecution', run: () => (isBuilt ? bridge().shutdown(SHUTDOWN_MS) : undefined) }],
    },
    /** Whether an agent works for the task or waits for its place, also one of its team. Unknown tasks count as such. */
    isTaskAtWork(taskId: string): boolean {
      const now = snapshot()
      if (!now || now === NOTHING) return true
      const own = now.tasks.filter(({ id, ownerTeamId }) => id === taskId || ownerTeamId === taskId)
      return own.some(({ status }) => isBusy(status) || status === 'queued')
    },
    /** For the task board. */
    tasks: {
      on: events.on,
      executorKnown,
      list: () => bridge().list(),
      /** Without asking the executor. */
      known: () => snapshot()?.tasks ?? [],
      /** What is known now. */
      teams: () => snapshot()?.teams ?? [],
      grantTaskRuntime,
      command: (kind: string, id: string, input: { value: unknown }) =>
        bridge().command(kind as CommandKind, id, input),
      runtimeTaskCommand,
      read: (method: string, params: Record<string, unknown>) => bridge().read(method, params),
    },
    chats,
  } satisfies Subsystem & Record<string, unknown>
}
