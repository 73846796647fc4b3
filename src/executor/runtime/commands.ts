import { ExecutionRejectedError, type OperationHandler } from '#executor/operations'
import { topLevelOf } from '#main/base/git'
import type { ChatManager } from '#main/programs/chats'
import { TaskRefusal, type TaskService, type TeamService } from '#main/team/tasks'
import { idOrNothing, isRecord, messageOf, textOrEmpty } from '#shared/base'
import type { PermissionDecision } from '#shared/programs/chats'
import {
  COMMAND_KINDS,
  type CommandFamily,
  type CommandInput,
  type CommandKind,
  commandScope,
  type ExecutionRequest,
  isExecutorChat,
  isStop,
} from '#shared/team/executor'
import {
  briefTask,
  isBusy,
  isUuid,
  sequenceOf,
  type TaskCreateInput,
  type TaskModeInput,
  type TaskRecord,
  type TeamCreateInput,
} from '#shared/team/tasks'
import type { Grants } from './grants.ts'

export interface Services {
  chats: ChatManager
  tasks: TaskService
  teams: TeamService
  grants: Grants
  /** A journal could not be written. */
  failed(): boolean
}

/** System calls that write a journal. A missing private file, say, fails in another one. */
const WRITES = ['open', 'write', 'fsync', 'rename', 'mkdir', 'copyfile']

/** A journal could not be written. */
export const isWriteFailure = (error: unknown): boolean =>
  isRecord(error) && WRITES.some((syscall) => syscall === error.syscall)

const CHAT_ID = /^rt-[a-f0-9-]{36}$/i
/** The rest of a chat's record is the task's policy. */
const CHAT_CHANGES = ['title', 'pinned', 'unread', 'permissionMode']

interface Command extends CommandInput {
  kind: CommandKind
  family: CommandFamily
  /** of the target */
  id: string
}

/** Of a team, the task that integrates its results. */
const taskToCreate = ({ kind, value }: { kind: string; value?: unknown }): Partial<TaskCreateInput> => {
  const task = kind === 'team.create' && isRecord(value) ? value.task : value
  return isRecord(task) ? task : {}
}

function commandOf({ kind, scope, input }: ExecutionRequest): Command {
  if (!isRecord(input)) throw new Error('Некорректная команда')
  const family = kind.split('.')[0] as CommandFamily
  const id = kind.endsWith('.create') ? taskToCreate({ kind, ...input }).id : input.id
  const fits = family === 'chat' ? typeof id === 'string' && CHAT_ID.test(id) : isUuid(id)
  if (!fits) throw new Error('Некорректная цель команды')
  const command = { ...input, kind: kind as CommandKind, family, id: id as string }
  if (scope !== commandScope(kind, command.id)) throw new Error('Команда не соответствует области исполнения')
  return command
}

/** Makes every check of a command that is possible before it does anything. */
async function check(command: Command, { chats, tasks, teams, grants, failed }: Services) {
  const { kind, family, id, expectedSequence } = command
  if (failed()) throw new Error('Ошибка журнала: действия заблокированы')
  if (family === 'chat') {
    if (!isExecutorChat(id) || !chats.get(id)) throw new Error('Чат не найден')
    if (kind === 'chat.send') {
      throw new Error('Продолжайте задачу кнопкой на доске: произвольный ход обошёл бы согласованные проверки')
    }
    return
  }
  const task = tasks.list().find((each) => each.id === id)
  const team = (await teams.list()).find((each) => each.id === id)
  if (kind.endsWith('.create')) {
    const { root, confirmedQuality } = taskToCreate(command)
    if (!grants.covers(id, await topLevelOf(textOrEmpty(root)))) {
      throw new Error('Сначала подтвердите окружение новой задачи')
    }
    if (task || team) {
      throw new Error('Цель с этим ID уже создана. Сверьте исходную операцию, не создавайте её заново.')
    }
    if (confirmedQuality !== true) throw new Error('Подтвердите команды проверки')
    return
  }
  const target = family === 'team' ? team : task
  if (!target) throw new Error('Задача или команда не найдена')
  if (!isStop(kind) && expectedSequence !== sequenceOf(target)) {
    throw new Error('Состояние изменилось. Обновите доску перед действием.')
  }
}

/** Results stay in the journal for good, so they are brief; the whole record is asked for where it is needed. */
const brief = async (task: Promise<TaskRecord>) => briefTask(await task)

function carryOut({ kind, id, value, args = [] }: Command, { chats, tasks, teams }: Services): Promise<unknown> {
  const patch = isRecord(value) ? value : {}
  const actions: Record<CommandKind, () => Promise<unknown>> = {
    'task.create': () => brief(tasks.create(patch as Partial<TaskCreateInput>)),
    'task.start'() {
      const said = textOrEmpty(args[0])
      return brief(said ? tasks.say(id, said, idOrNothing(args[1])) : tasks.start(id))
    },
    'task.changeMode': () => brief(tasks.changeMode({ ...(patch as Partial<TaskModeInput>), id })),
    'task.resumeSetup': () => tasks.resumeSetup(id, textOrEmpty(args[0]), args[1] === true),
    'task.check': () => tasks.check(id),
    'task.merge': () => tasks.merge(id),
    'task.stop': () => tasks.stop(id),
    'task.run': () => tasks.runWorkspace(id),
    'task.stopPreview': () => tasks.stopPreview(id),
    'task.archive': () => tasks.archive(id),
    'task.restore': () => tasks.restore(id),
    'task.remove': () => tasks.remove(id, args[0] === true),
    'team.create': () => teams.create(patch as Partial<TeamCreateInput>),
    'team.start': () => teams.start(id),
    'team.stop': () => teams.stop(id),
    'team.remove': () => teams.remove(id, args[0] === true),
    'chat.send': () => Promise.reject(new ExecutionRejectedError('Продолжайте задачу кнопкой на доске')),
    'chat.stop': () => chats.stop(id),
    'chat.permission': () => chats.permission(id, textOrEmpty(args[0]), args[1] as PermissionDecision),
    async 'chat.update'() {
      if (Object.keys(patch).some((name) => !CHAT_CHANGES.includes(name))) {
        throw new ExecutionRejectedError('Политику задачи меняют на доске между ходами')
      }
      return chats.update(id, patch)
    },
  }
  return actions[kind]()
}

/** The number of the target's entries; none before it is created. A chat keeps no count. */
async function historyOf({ family, id }: Command, { tasks, teams }: Services): Promise<number> {
  if (family === 'chat') return Number.NaN
  const targets = family === 'team' ? await teams.list() : tasks.list()
  const target = targets.find((each) => each.id === id)
  return target ? sequenceOf(target) : 0
}

/** What of an unknown outcome can be read from stored data. Everything else is for the user to look into. */
async function outcomeOf({ kind, family, id, expectedSequence }: Command, { chats, tasks, teams }: Services) {
  const task = tasks.list().find((each) => each.id === id)
  if (kind === 'task.create' && task) {
    return { result: briefTask(task), message: 'Сохранённая задача найдена. Создание повторно не выполнялось.' }
  }
  const team = (await teams.list()).find((each) => each.id === id)
  if (kind === 'team.create' && team) {
    return { result: team, message: 'Сохранённый граф найден. Создание повторно не выполнялось.' }
  }
  if (kind.endsWith('.remove') && !task && !team) return { message: 'Цель удалена.' }
  // An unknown stop would keep the user from stopping the target again.
  const rests =
    (kind === 'chat.stop' && !chats.isLive(id)) ||
    (kind === 'task.stop' && task && !isBusy(task.status)) ||
    (kind === 'task.stopPreview' && task && task.preview?.state !== 'running') ||
    (kind === 'team.stop' && team && team.state !== 'running')
  if (rests) return { message: 'Цель остановлена.' }
  const target = family === 'team' ? team : task
  // As when the command has failed: without a new entry nothing was done.
  if (target && expectedSequence === sequenceOf(target)) {
    return { state: 'rejected' as const, message: 'Команда прервана до начала: ничего не сделано.' }
  }
  // The task has asked git.
  const hasMerged = kind === 'task.merge' && task && task.status !== 'merging'
  return hasMerged ? { message: 'Чем кончилось слияние, записано в задаче.' } : undefined
}

/** One handler serves all kinds of commands. */
export function commandHandlers(services: Services): Record<string, OperationHandler> {
  const handler: OperationHandler = {
    validate: (request) => check(commandOf(request), services),
    async execute(request) {
      const command = commandOf(request)
      // Much may have happened since it was accepted.
      await check(command, services).catch((error: unknown) => {
        throw new ExecutionRejectedError(messageOf(error) || 'Команда отклонена до исполнения')
      })
      const before = await historyOf(command, services)
      return carryOut(command, services).catch(async (error: unknown) => {
        // Services write down what they begin before they begin it: without a new entry nothing was done.
        const isRefusal =
          // In doubt, it would keep the user from his next stop.
          isStop(command.kind) ||
          error instanceof TaskRefusal ||
          (!isWriteFailure(error) && before === (await historyOf(command, services)))
        throw isRefusal ? new ExecutionRejectedError(messageOf(error)) : error
      })
    },
    async reconcile(operation) {
      const outcome = await outcomeOf(commandOf(operation), services)
      return outcome && { state: 'complete', ...outcome }
    },
  }
  return Object.fromEntries(COMMAND_KINDS.map((kind) => [kind, handler]))
}
