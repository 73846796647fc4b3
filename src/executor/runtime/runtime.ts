import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { ExecutionStore } from '#executor/operations'
import { ChatManager, isolatedChatStorage, type NetPlan, StartForbidden } from '#main/programs/chats'
import { taskPackages, treesInThread } from '#main/project/copies'
import { notesForAgents } from '#main/project/notes'
import { runQualityCommand, TaskService, TeamService, taskChat } from '#main/team/tasks'
import { textOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'
import type { ChatEngineId, ChatSendResult, PermissionDecision } from '#shared/programs/chats'
import { NO_WAY_OUT } from '#shared/programs/harness'
import {
  type ExecutorConfiguration,
  type ExecutorSnapshot,
  newExecutorChatId,
  type RecordKind,
  type TaskGrant,
} from '#shared/team/executor'
import { type RecoveryIssue, type TaskRecord, taskIsReadOnly } from '#shared/team/tasks'
import { Changes } from './changes.ts'
import { commandHandlers, isWriteFailure } from './commands.ts'
import { Grants } from './grants.ts'
import { chatForReply, eventForLog, pageOf, taskForReply } from './sizes.ts'
import { UnheardNews } from './unheard.ts'

const STREAM = 'runtime'
const DISPOSE_GRACE_MS = 300
const LOOK_MS = 100
const LOOKS_PER_REQUEST = 30
/** The main process looks for news every second, and may have to open a tunnel. */
const RENEWAL_LOOKS = 150
const NO_GRANT = 'Сеть или аккаунт могли измениться, а Desktop не ответил. Откройте его и продолжите задачу.'

/** Tasks, teams and their chats, in a process without windows. What happens is told in the executor's log. */
export class HeadlessTaskRuntime {
  readonly grants = new Grants()
  onShutdown = () => {}

  private failed = false
  private readonly changes = new Changes<RecordKind>()
  private readonly unheard: UnheardNews
  private readonly chats: ChatManager
  private readonly tasks: TaskService
  private readonly teams: TeamService

  constructor(private readonly store: ExecutionStore) {
    const { directory } = store
    this.unheard = new UnheardNews(store)
    this.chats = new ChatManager({
      storage: isolatedChatStorage(join(directory, 'chats')),
      newChatId: newExecutorChatId,
      settings: () => this.grants.settings(),
      netPlan: ({ chatId, engine }) => this.netPlan(chatId, engine),
      broadcast: (...[channel, value]) => {
        if (channel === 'chats:changed') this.publish('chats.changed', null)
        else {
          const event = eventForLog(value)
          if (event) this.publish('chat.event', event)
        }
      },
      notesOf: notesForAgents,
      attention: (item, { id: chatId }) => {
        this.publish('attention', { item, chatId })
        this.unheard.called(chatId, item)
      },
      attentionDrop: (chatId) => {
        this.publish('attention.drop', { chatId })
        this.unheard.goesOn(chatId)
      },
      // A change of the program is the task's to decide. A session that is gone is begun anew with a summary.
      handoff: () => Promise.reject(new Error('Политику задачи меняют на доске между ходами')),
      onTurnEnd: (_chat, end) => void this.tasks.turnEnded(end).catch(this.onFault('turn end')),
    })
    const trees = treesInThread(dirname(process.argv[1] ?? '')) // it is built beside this program
    this.tasks = new TaskService({
      directory: join(directory, 'tasks'),
      brokenOffBy: 'Работа в фоне прервалась.',
      createChat: async (task) => (await this.chats.create(taskChat(task, this.chats))).id,
      send: async (...message) => this.send(...message),
      choicesMade: () => this.grants.choicesMade,
      stop: (chatId) => this.chats.stop(chatId),
      hasChat: (chatId) => this.chats.get(chatId) !== undefined,
      removeChat: (chatId) => this.chats.remove(chatId),
      endWork: (chatId) => this.chats.endWork(chatId),
      outdateProgram: (chatId) => this.chats.outdatePrograms((id) => id === chatId),
      hasPlace: (chatId) => this.chats.hasPlaceFor(chatId),
      readChat: async (chatId) => (await this.chats.load(chatId)).events,
      runCheck: async (...command) => this.runCheck(...command),
      packages: taskPackages(trees),
      changed: ({ id, status, events }) => {
        this.publish('tasks.changed', [{ id, sequence: events.length, status }])
        this.unheard.changed(id)
        if (!this.failed) this.teams.changed().catch(this.onFault('teams'))
      },
      // Whoever asks for the lists next learns the rest.
      gone: (id) => this.publish('tasks.changed', [{ id }]),
      onStuck: () => this.failClosed(),
    })
    this.teams = new TeamService({
      directory: join(directory, 'teams'),
      tasks: this.tasks,
      changed: (teams) =>
        this.publish(
          'teams.changed',
          teams.map(({ id, state, events }) => ({ id, sequence: events.length, state })),
        ),
    })
  }

  async init(): Promise<void> {
    await this.chats.init()
    // What an earlier executor has said is no news of this one, but that its tasks were cut off is.
    this.store.heard = this.store.cursor()
    await this.tasks.init()
    await this.teams.init()
  }

  handlers() {
    const { chats, tasks, teams, grants } = this
    return commandHandlers({ chats, tasks, teams, grants, failed: () => this.failed })
  }

  /** What is asked beside the commands. It leaves nothing in the journal, so grants may pass here. */
  async read(method: string, params: Record<string, unknown>): Promise<unknown> {
    const id = textOrEmpty(params.id)
    switch (method) {
      case 'runtime.configure': {
        const bringsNews = this.grants.configure(params as Partial<ExecutorConfiguration>)
        this.chats.outdatePrograms((chatId) => {
          const task = this.taskOfChat(chatId)
          return task !== undefined && bringsNews(task.ownerTeamId || task.id)
        })
        return true
      }
      case 'runtime.heartbeat':
        this.grants.desktopIsThere()
        return true
      case 'runtime.desktopClosed':
        this.grants.desktopHasGone()
        return true
      case 'runtime.shutdown':
        this.grants.desktopHasGone()
        setImmediate(() => this.onShutdown()) // after the answer
        return true
      case 'runtime.snapshot':
        return this.snapshot(Number(params.after) || 0)
      case 'runtime.unheard':
        return this.unheard.among(this.tasks.list())
      case 'runtime.chat.load':
        return chatForReply(await this.chats.load(id, Number(params.limit) || undefined))
      case 'runtime.chat.remove':
        return this.chats.remove(id)
      case 'runtime.chat.permission':
        return this.chats.permission(id, textOrEmpty(params.requestId), params.decision as PermissionDecision)
      case 'runtime.task.details':
        return taskForReply(await this.tasks.get(id))
      case 'runtime.task.modeProfile':
        return this.tasks.modeProfile(id, params.mode)
      default:
        throw new Error('Неизвестный метод runtime')
    }
  }

  async close(): Promise<void> {
    this.teams.dispose()
    this.tasks.dispose()
    await this.chats.dispose(DISPOSE_GRACE_MS)
    // The last turns have ended with it. Their tasks still write down what they have cost.
    await this.tasks.settled()
    this.grants.forget()
  }

  private async snapshot(after: number): Promise<ExecutorSnapshot> {
    // Before the lists: what changes meanwhile comes as an event too.
    const cursor = this.store.cursor()
    const lists = { teams: await this.teams.list(), tasks: this.tasks.list(), chats: this.chats.list() }
    return {
      cursor,
      ...pageOf(this.changes.since(after, lists), after),
      failed: this.failed,
      grants: this.grants.list(),
      recovery: [...this.issuesOfStore(), ...this.tasks.recoveryIssues(), ...this.teams.recoveryIssues()],
    }
  }

  private issuesOfStore(): RecoveryIssue[] {
    const { damaged, directory } = this.store
    const message =
      'Список команд фонового исполнителя был повреждён и начат заново. Задачи целы; проверьте, чем кончились последние действия.'
    return damaged ? [{ file: directory, message, recovered: true, preserved: damaged }] : []
  }

  private publish(type: string, value: unknown) {
    if (this.failed) return
    try {
      this.store.publish(STREAM, type, value)
    } catch (error) {
      console.error(`Task executor cannot write its log (${type}):`, error)
      this.failClosed()
    }
  }

  /**
   * Without its journals nobody could tell later what was done, so nothing more is. The main process starts another executor,
   * which goes on as soon as it can write.
   */
  private failClosed() {
    if (this.failed) return
    this.failed = true
    this.teams.dispose()
    this.tasks.dispose()
    void this.chats.dispose().finally(() => this.onShutdown())
  }

  private readonly onFault = (what: string) => (error: unknown) => {
    console.error(`Task executor, ${what}:`, error)
    if (isWriteFailure(error)) this.failClosed()
  }

  private grantOf(task: TaskRecord): TaskGrant {
    return this.grants.of(task, this.tasks.list())
  }

  private taskOfChat(chatId: string): TaskRecord | undefined {
    return this.tasks.list().find((task) => task.chatId === chatId)
  }

  private async send(chatId: string, text: string, messageId?: string): Promise<ChatSendResult> {
    const task = this.taskOfChat(chatId)
    if (!task) return { ok: false, error: 'Задача чата не найдена' }
    if (this.grants.mustWait(this.grantOf(task))) {
      return {
        ok: false,
        error: 'Для продолжения откройте Desktop: задача зависит от его сети или расширений.',
        failure: NO_WAY_OUT,
      }
    }
    // Not only where a program is started: the one that still runs may have had its last turn before the VPN was lost.
    const grant = await this.presentGrant(task)
    if (!grant) return { ok: false, error: NO_GRANT, failure: NO_WAY_OUT }
    const { block, failure } = grant.plans[task.engine] ?? {}
    if (block) return { ok: false, error: block, failure }
    return this.chats.send({ chatId, text, messageId })
  }

  /** A grant that may no longer hold is made anew by the main process, which is asked for that. It may not answer. */
  private async presentGrant(task: TaskRecord): Promise<TaskGrant | undefined> {
    for (let looks = 0; looks < RENEWAL_LOOKS; looks++) {
      const grant = this.grantOf(task)
      if (!this.grants.isOutdated(grant)) return grant
      // More than once: a main process that has just connected hears only what is said from then on.
      if (looks % LOOKS_PER_REQUEST === 0) this.publish('grant.wanted', { id: grant.taskId })
      await pause(LOOK_MS)
    }
    return undefined
  }

  private async netPlan(chatId: string, engine: ChatEngineId): Promise<NetPlan> {
    const task = this.taskOfChat(chatId)
    if (!task) throw new Error('Чат не привязан к задаче исполнителя')
    const grant = await this.presentGrant(task)
    if (!grant) throw new StartForbidden(NO_GRANT, NO_WAY_OUT)
    const plan = grant.plans[engine]
    if (!plan) throw new Error('Движок не согласован для этой задачи. Обновите настройки в Desktop.')
    if (this.grants.mustWait(grant)) {
      throw new Error('Сеть или расширение зависят от Desktop. Откройте его для продолжения; обход прокси запрещён.')
    }
    const environment = taskIsReadOnly(task.mode) ? {} : grant.environment
    return structuredClone({ ...plan, env: { ...plan.env, ...environment } })
  }

  /** The approved variables come from the grant: this process has none of the user's. */
  private runCheck(
    ...[folder, command, timeoutMs, signal, approved = [], ports]: Parameters<typeof runQualityCommand>
  ) {
    const task = this.tasks
      .list()
      .find(({ workspace, candidate }) =>
        [workspace, candidate].some((copy) => copy && isInside(copy.worktree, folder)),
      )
    if (!task && approved.length > 0) throw new Error('Нет согласованных переменных для проверки')
    const environment = task ? this.grantOf(task).environment : {}
    return runQualityCommand(folder, command, timeoutMs, signal, approved, ports, environment)
  }
}
