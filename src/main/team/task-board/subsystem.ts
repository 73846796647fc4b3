import type { Subsystem } from '#main/base/subsystem'
import { waitsForTrust } from '#main/programs/chats'
import { inspectWorkspace, onlyInCopies, type Tasks } from '#main/team/tasks'
import type { Shell } from '#main/window/shell'
import { idOrNothing, oneOf } from '#shared/base'
import { CHAT_ENGINES, type ChatSendInput, type ChatSendResult } from '#shared/programs/chats'
import { isExecutorChat } from '#shared/team/executor'
import {
  briefTask,
  type CandidateCleanupInput,
  goesOnByItself,
  isBusy,
  type TaskCreateInput,
  type TaskModeInput,
  type TaskRecord,
  type TeamCreateInput,
  type TeamRecord,
  validateTeamRoles,
  type WorkspaceProfile,
} from '#shared/team/tasks'
import { createAnnouncements } from './announcements.ts'
import type { BackgroundTasks } from './background.ts'
import { changesIn } from './changes.ts'
import { receiverOf, sendResultOf } from './messages.ts'

export interface TaskBoardDeps {
  shell: Pick<Shell, 'broadcast' | 'trusts' | 'tellAtWork' | 'tellUnwritten'>
  tasks: Tasks
  background: BackgroundTasks
}

const LATE_MS = 300
const chatEngine = oneOf(CHAT_ENGINES, undefined)
const NOT_WRITTEN = 'Состояние задач не сохранено. Проверьте место на диске и права доступа.'
const NO_ANSWER = 'Сначала ответьте, доверяете ли вы папке проекта: без ответа задача не начнётся.'

/** Wherever they run. */
const newestFirst = <T extends { createdAt: number }>(own: readonly T[], others: readonly T[] = []): T[] =>
  [...own, ...others].sort((a, b) => b.createdAt - a.createdAt)

type Operation = 'check' | 'merge' | 'stop' | 'runWorkspace' | 'stopPreview' | 'archive' | 'restore'

/** Serves tasks and teams to the pages, wherever they run. */
export function createTaskBoard({ shell, tasks, background }: TaskBoardDeps) {
  const announce = createAnnouncements(shell)
  /** The titles of those that would stop with the application. */
  const atWork = new Map<string, string>()
  function follow(task: TaskRecord) {
    announce.task(task)
    if (goesOnByItself(task)) atWork.set(task.id, task.title)
    else atWork.delete(task.id)
    shell.tellAtWork()
  }
  tasks.on('taskChanged', follow)
  background.on('taskChanged', follow)
  function forget(id: string) {
    announce.gone(id)
    atWork.delete(id)
    shell.tellAtWork()
  }
  tasks.on('taskGone', forget)
  tasks.on('stuck', (isAny) => shell.tellUnwritten('tasks', isAny ? NOT_WRITTEN : null))
  background.on('taskGone', forget)
  const announceTeams = (own: TeamRecord[]) => shell.broadcast('teams:changed', newestFirst(own, background.teams()))
  tasks.on('teamsChanged', announceTeams)
  background.on('teamsChanged', async () => announceTeams(await tasks.teams().list()))

  /** The executor may start slowly, or not at all: what this process has then reaches the pages as news. */
  async function backgroundLists(announceOwn = () => {}) {
    if (!background.executorKnown()) return undefined
    const late = setTimeout(announceOwn, LATE_MS).unref()
    const lists = await background.list()
    clearTimeout(late)
    return lists
  }
  const isLocal = (id: string) => tasks.service().has(id)
  const isTask = async (id: string) =>
    (await isLocal(id)) || (await background.list()).tasks.some((task) => task.id === id)
  const taskOf = async (id: string) =>
    (await isLocal(id))
      ? tasks.service().get(id)
      : ((await background.read('runtime.task.details', { id })) as TaskRecord)

  /** The task's agents may start when no one sits at the computer, so the user is asked now. */
  async function askForTrust(given: unknown, engines: Iterable<unknown>) {
    // What is ordered is checked only later. For an order that makes no sense there is nothing to ask.
    const root = idOrNothing(given)
    const tell = (question: string) => shell.broadcast('tasks:question', question)
    for (const engine of new Set([...engines].map(chatEngine))) {
      if (!root || !engine) continue
      const wait = { asked: tell, steps: ['copy', 'commit'], more: () => waitsForTrust(engine, root) } as const
      const trusts = await shell.trusts(root, engine, wait).finally(() => tell(''))
      if (trusts === undefined) throw new Error(NO_ANSWER)
    }
  }

  /** Does it where the task is. */
  const forTask = (operation: Operation, kind: string) => async (id: string) => {
    if (await isLocal(id)) await tasks.service()[operation](id)
    else await background.runtimeTaskCommand(kind, id)
  }

  const forTeam = (operation: 'start' | 'stop', kind: string) => async (id: string) => {
    if (await tasks.teams().has(id)) await tasks.teams()[operation](id)
    else await background.runtimeTaskCommand(kind, id)
  }

  const startTeam = forTeam('start', 'team.start')

  /** `text` is what the user writes to the agent, and `messageId` the page's own name for that. */
  async function startTask(id: string, text?: string, messageId?: string): Promise<TaskRecord> {
    const { root, engine } = await taskOf(id)
    await askForTrust(root, [engine])
    if (await isLocal(id)) return text ? tasks.service().say(id, text, messageId) : tasks.service().start(id)
    const said = text ? [text, messageId] : undefined
    return (await background.runtimeTaskCommand('task.start', id, undefined, said)) as TaskRecord
  }

  async function knownFor(chatId: string) {
    if (isExecutorChat(chatId)) return background.list()
    await tasks.service().init()
    return { tasks: tasks.service().list(), teams: await tasks.teams().list() }
  }

  /** What the user writes in a task's chat is its next turn, checked as all others. Nothing for other chats. */
  async function send({ chatId, text, messageId }: ChatSendInput): Promise<ChatSendResult | undefined> {
    const receiver = receiverOf(chatId, await knownFor(chatId))
    if (!receiver) return isExecutorChat(chatId) ? { ok: false, error: 'Задачи этого чата больше нет.' } : undefined
    if ('refusal' in receiver) return { ok: false, error: receiver.refusal }
    return sendResultOf(await startTask(receiver.task.id, text, messageId))
  }

  return {
    send,
    /** The titles of the tasks that are at work, wherever they run. */
    atWork: () => [...atWork.values()],
    requests: {
      async 'tasks:list'() {
        const service = tasks.service()
        await service.init()
        const lists = await backgroundLists(() => service.list().forEach(announce.task))
        // Not before: of what changes meanwhile the pages have heard, and this answer would undo it.
        return newestFirst(service.list().map(briefTask), lists?.tasks)
      },
      'tasks:details': taskOf,
      async 'tasks:chat'(chatId) {
        const known = await knownFor(chatId)
        const receiver = receiverOf(chatId, known)
        const isClosed = receiver && 'refusal' in receiver && receiver.closed
        return { changes: await changesIn(chatId, known.tasks), ...(isClosed && { closed: receiver.refusal }) }
      },
      async 'tasks:recoveryIssues'() {
        await tasks.teams().init() // and with it the tasks
        const own = [...tasks.service().recoveryIssues(), ...tasks.teams().recoveryIssues()]
        return [...own, ...((await backgroundLists())?.recovery ?? [])]
      },
      'tasks:workspace': (root) => inspectWorkspace(root),
      async 'tasks:create'(given) {
        const input: Partial<TaskCreateInput> = given
        await askForTrust(input.root, [input.engine])
        if (input.execution !== 'background') return tasks.service().create(input)
        const { id = '', engine } = input
        await background.grantTaskRuntime(input, engine ? [engine] : [])
        return (await background.command('task.create', id, { value: input })) as TaskRecord
      },
      'tasks:start': (id, text) => startTask(id, text),
      async 'tasks:modeProfile'(id, mode) {
        if (await isLocal(id)) return tasks.service().modeProfile(id, mode)
        return (await background.read('runtime.task.modeProfile', { id, mode })) as WorkspaceProfile
      },
      async 'tasks:changeMode'(given) {
        const input: Partial<TaskModeInput> = given
        const { id = '' } = input
        if (await isLocal(id)) return tasks.service().changeMode(input)
        return (await background.runtimeTaskCommand('task.changeMode', id, input)) as TaskRecord
      },
      async 'tasks:resumeSetup'(id, digest, confirmed) {
        if (await isLocal(id)) await tasks.service().resumeSetup(id, digest, confirmed)
        else await background.runtimeTaskCommand('task.resumeSetup', id, undefined, [digest, confirmed])
      },
      'tasks:check': forTask('check', 'task.check'),
      'tasks:merge': forTask('merge', 'task.merge'),
      'tasks:stop': forTask('stop', 'task.stop'),
      'tasks:run': forTask('runWorkspace', 'task.run'),
      'tasks:stopPreview': forTask('stopPreview', 'task.stopPreview'),
      'tasks:archive': forTask('archive', 'task.archive'),
      'tasks:restore': forTask('restore', 'task.restore'),
      async 'tasks:onlyInCopies'(ids) {
        await tasks.service().init()
        return onlyInCopies([...tasks.service().list(), ...background.known()].filter(({ id }) => ids.includes(id)))
      },
      async 'tasks:remove'(id, discard) {
        if (await isLocal(id)) await tasks.service().remove(id, discard)
        else await background.runtimeTaskCommand('task.remove', id, undefined, [discard])
      },
      // The executor's tasks are asked for first in both, so that their copies count as used.
      async 'tasks:orphanCandidates'(root) {
        await background.list()
        return tasks.service().orphanCandidates(root)
      },
      async 'tasks:cleanupCandidate'(given) {
        const input: Partial<CandidateCleanupInput> = given
        const { tasks: others } = await background.list()
        if (others.some(({ status, preview }) => isBusy(status) || preview?.state === 'running')) {
          throw new Error('Остановите фоновые задачи и preview перед очисткой')
        }
        return tasks.service().cleanupCandidate(input)
      },

      async 'teams:list'() {
        const teams = tasks.teams()
        await teams.init()
        const lists = await backgroundLists(async () => announceTeams(await teams.list()))
        return newestFirst(await teams.list(), lists?.teams)
      },
      async 'teams:create'(given) {
        const input: Partial<TeamCreateInput> = given
        const { task, roles } = input
        const engines = [task, ...validateTeamRoles(input.mode, roles)].flatMap((role) => role?.engine ?? [])
        await askForTrust(task?.root, engines)
        if (task?.execution !== 'background') return tasks.teams().create(input)
        await background.grantTaskRuntime(task, engines)
        return (await background.command('team.create', task.id, { value: input })) as TeamRecord
      },
      async 'teams:start'(id) {
        const team = [...(await tasks.teams().list()), ...background.teams()].find((known) => known.id === id)
        // A team whose integrating task was refused has none; its start tells that.
        if (team && (await isTask(team.parentTaskId))) {
          const { root, engine } = await taskOf(team.parentTaskId)
          await askForTrust(root, [engine, ...team.steps.map((step) => step.engine)])
        }
        await startTeam(id)
      },
      'teams:stop': forTeam('stop', 'team.stop'),
      async 'teams:remove'(id, discard) {
        if (await tasks.teams().has(id)) await tasks.teams().remove(id, discard)
        else await background.runtimeTaskCommand('team.remove', id, undefined, [discard])
      },
    },
  } satisfies Subsystem & Record<string, unknown>
}
