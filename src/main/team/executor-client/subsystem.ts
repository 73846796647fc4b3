import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { activeProfileId, type Settings, yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { ExecutorChats } from '#main/team/chat-service'
import type { Shell } from '#main/window/shell'
import { createEvents, isRecord } from '#shared/base'
import type { ChatEngineId, ChatMeta, LoadedChat } from '#shared/programs/chats'
import type { CommandKind, ExecutorSnapshot } from '#shared/team/executor'
import { isStop } from '#shared/team/executor'
import type { TaskModeInput, TaskRecord, TeamRecord } from '#shared/team/tasks'
import { DesktopExecutionBridge } from './bridge.ts'
import { approvedVariables, type GrantDeps, type GrantedTask, grantFor, lacksGrant, variablesOf } from './grants.ts'
import { executorEnvironment, readEndpoint, startExecutorProcess } from './process.ts'

const SHUTDOWN_MS = 800

export interface ExecutorClientDeps extends GrantDeps {
  /** The folder of the built programs. */
  dist: string
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  harness: Pick<Harness, 'attention' | 'openCodeConnection'>
}

interface ExecutorEvents {
  taskChanged: [task: TaskRecord]
  teamsChanged: []
}

/** The way to the executor, the process that runs tasks apart from the application. It is started at its first use. */
export function createExecutorClient(deps: ExecutorClientDeps) {
  const { dist, settings, shell, harness } = deps
  const events = createEvents<ExecutorEvents>('executor')
  const chatEvents = createEvents<{ changed: [] }>('executor')
  const directory = yeltoPath('execution')
  let isBuilt = false
  const given = new Set<string>()

  function tellChanges(now: ExecutorSnapshot, before: ExecutorSnapshot) {
    const known = new Map(before.tasks.map((task) => [task.id, task.events.length]))
    for (const task of now.tasks) if (known.get(task.id) !== task.events.length) events.emit('taskChanged', task)
    if (before.teams !== now.teams) events.emit('teamsChanged')
    if (before.chats !== now.chats) chatEvents.emit('changed')
  }

  const bridge = lazy(() => {
    isBuilt = true
    return new DesktopExecutionBridge({
      directory,
      endpoint: () => readEndpoint(directory),
      start() {
        const resources = { YELTO_EXECUTOR_RESOURCES: join(dist, '..', 'resources') }
        const env = { ...executorEnvironment(process.env, activeProfileId()), ...resources }
        startExecutorProcess(join(dist, 'executor.js'), env)
      },
      settings() {
        const { chatIdleEvictMin, chatMaxConcurrent, chatBare, claudeEffort } = settings.current()
        return { chatIdleEvictMin, chatMaxConcurrent, chatBare, claudeEffort }
      },
      chatEvent: (event) => shell.broadcast('chat:event', event),
      attention: (item) => void harness.attention.attentionPush(item),
      attentionDrop: (chatId) => harness.attention.attentionDropWaiting('chat', chatId),
      changed: tellChanges,
      // Pages take the news of any task for a sign that the connection is back.
      online: () => shell.broadcast('tasks:changed', []),
      offline: (message) => shell.broadcast('execution:offline', { message }),
    })
  })
  const snapshot = () => (isBuilt ? bridge().snapshot : undefined)

  /** It runs, or has something to show. Answering that never starts it. */
  const executorKnown = () =>
    isBuilt || (existsSync(join(directory, 'endpoint.json')) && !existsSync(join(directory, 'empty.flag')))

  async function grantTaskRuntime(task: GrantedTask, engines: readonly ChatEngineId[], approved?: readonly string[]) {
    const grant = await grantFor(task, engines, deps, approved)
    await bridge().grant([grant])
    given.add(grant.taskId)
  }

  async function grantAgain(target: TaskRecord | TeamRecord, { tasks, teams }: ExecutorSnapshot) {
    const ownerId = ('ownerTeamId' in target && target.ownerTeamId) || target.id
    const owner = tasks.find(({ id }) => id === ownerId)
    const roles = teams.find(({ id }) => id === ownerId)?.steps ?? []
    if (!owner) return
    const engines = [owner.engine, ...roles.map(({ engine }) => engine)]
    await grantTaskRuntime({ id: owner.id, root: owner.root }, engines, variablesOf(owner))
  }

  async function runtimeTaskCommand(kind: string, id: string, value?: unknown, args?: unknown[]): Promise<unknown> {
    const now = await bridge().list()
    const targets: (TaskRecord | TeamRecord)[] = kind.startsWith('team.') ? now.teams : now.tasks
    const target = targets.find((each) => each.id === id)
    if (!target) throw new Error('Задача исполнителя не найдена')
    const ownerId = ('ownerTeamId' in target && target.ownerTeamId) || id
    if (kind === 'task.changeMode' && 'engine' in target && ownerId === id) {
      // Another mode may use what the present one may not, and that stays when the change is refused.
      const { mode, workspaceConsent } = (isRecord(value) ? value : {}) as Partial<TaskModeInput>
      const { root, workspace, engine } = target
      const added = await approvedVariables(workspace?.worktree ?? root, { mode, workspaceConsent }, root)
      await grantTaskRuntime({ id, root }, [engine], [...variablesOf(target), ...added])
    } else if (!isStop(kind) && lacksGrant(now.grants, ownerId, given)) {
      await grantAgain(target, now)
    }
    const input = { id, expectedSequence: target.events.length, value, args }
    return bridge().command(kind as CommandKind, id, input)
  }

  const chats: ExecutorChats = {
    on: chatEvents.on,
    list() {
      // Whoever shows chats learns of them in a moment, and doesn't wait for the executor's start.
      if (executorKnown() && !isBuilt) {
        const failed = (error: unknown) => console.error('[executor] чаты исполнителя недоступны:', error)
        bridge().connect().catch(failed)
      }
      return snapshot()?.chats ?? []
    },
    load: (id, limit) => bridge().read('runtime.chat.load', { id, limit }) as Promise<LoadedChat>,
    stop: (id) => bridge().command('chat.stop', id, { id }),
    // No command: its receipt would keep a secret answer, and stand for the same answer to a later request of that id.
    permission: async (id, requestId, decision) =>
      (await bridge().read('runtime.chat.permission', { id, requestId, decision })) === true,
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
    /** The copies of the executor's tasks, as far as they are known. */
    worktrees: () =>
      (snapshot()?.tasks ?? []).flatMap(({ workspace, candidate, previousWorkspaces = [] }) =>
        [workspace, candidate, ...previousWorkspaces].flatMap((copy) => copy?.worktree || []),
      ),
    /** For the task board. */
    tasks: {
      on: events.on,
      executorKnown,
      list: () => bridge().list(),
      /** What is known now. */
      teams: () => snapshot()?.teams ?? [],
      /** For what doesn't exist yet. */
      grantTaskRuntime: (task: GrantedTask, engines: readonly ChatEngineId[]) => grantTaskRuntime(task, engines),
      command: (kind: string, id: string, input: { value: unknown }) =>
        bridge().command(kind as CommandKind, id, input),
      runtimeTaskCommand,
      read: (method: string, params: Record<string, unknown>) => bridge().read(method, params),
    },
    chats,
  } satisfies Subsystem & Record<string, unknown>
}
