import { existsSync } from 'node:fs'
import { yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { type TreeCalls, taskPackages } from '#main/project/copies'
import type { ChatService } from '#main/team/chat-service'
import { createEvents, settledWithin } from '#shared/base'
import { NO_WAY_OUT } from '#shared/programs/harness'
import type { TaskRecord, TeamRecord } from '#shared/team/tasks'
import { TaskService } from './service.ts'
import { taskChat } from './task-chat.ts'
import { TeamService } from './teams/service.ts'

export interface TasksDeps {
  threads: Pick<ChatService, 'chats' | 'end' | 'on'>
  trees: TreeCalls
  network: Pick<Network, 'lacksVpn' | 'choicesForTasks'>
  /** The executor's, as far as they are known. */
  backgroundTasks(): readonly TaskRecord[]
}

interface TasksEvents {
  taskChanged: [task: TaskRecord]
  taskGone: [id: string]
  teamsChanged: [teams: TeamRecord[]]
  /** Whether some journals wait for the disk. */
  stuck: [isAny: boolean]
}

/** The panes' programs and the pages start first. */
const READ_AFTER_MS = 2000
/** The application ends, whatever else is under way in their queue. */
const LAST_WORDS_MS = 500
const NO_VPN = 'Защита сети: нужен VPN, а он не подключён.'

/** Tasks and teams that run in this process. */
export function createTasks({ threads, trees, network, backgroundTasks }: TasksDeps) {
  const events = createEvents<TasksEvents>('tasks')
  let tasks: TaskService | undefined
  let teams: TeamService | undefined

  function service(): TaskService {
    tasks ??= new TaskService({
      directory: yeltoPath('development-tasks'),
      otherTasks: backgroundTasks,
      packages: taskPackages(trees),
      async createChat(task) {
        const chats = await threads.chats()
        return (await chats.create(taskChat(task, chats))).id
      },
      async send(chatId, text, messageId) {
        // Not only where a program is started: the one that still runs may have had its last turn before the VPN was lost.
        if (network.lacksVpn()) return { ok: false, error: NO_VPN, failure: NO_WAY_OUT }
        return (await threads.chats()).send({ chatId, text, messageId }, 'human')
      },
      choicesMade: network.choicesForTasks,
      stop: async (chatId) => (await threads.chats()).stop(chatId),
      hasChat: async (chatId) => (await threads.chats()).get(chatId) !== undefined,
      removeChat: async (chatId) => (await threads.chats()).remove(chatId),
      endWork: async (chatId) => (await threads.chats()).endWork(chatId),
      outdateProgram: async (chatId) => (await threads.chats()).outdatePrograms((id) => id === chatId),
      hasPlace: async (chatId) => (await threads.chats()).hasPlaceFor(chatId),
      readChat: async (chatId) => (await (await threads.chats()).load(chatId)).events,
      changed(task) {
        events.emit('taskChanged', task)
        teams?.changed().catch((error) => console.error('[teams] progression:', error))
      },
      gone: (id) => events.emit('taskGone', id),
      onStuck: (isAny) => events.emit('stuck', isAny),
    })
    return tasks
  }

  function teamService(): TeamService {
    teams ??= new TeamService({
      directory: yeltoPath('development-teams'),
      tasks: service(),
      changed: (records) => events.emit('teamsChanged', records),
    })
    return teams
  }

  // A turn of a task can only end where the task was started.
  threads.on('turnEnded', (_chat, end) => {
    tasks?.turnEnded(end).catch((error) => console.error('[tasks] turn end:', error))
  })

  /** The user hears of what the last end of the application has cut off, and his board is there when he opens it. */
  function readAhead() {
    if (!existsSync(yeltoPath('development-tasks'))) return
    const read = () =>
      service()
        .init()
        .catch((error) => console.error('[tasks] journals:', error))
    setTimeout(read, READ_AFTER_MS).unref()
  }

  /** How the turns have ended that end with the application, and what they have cost. */
  async function lastWordsWritten() {
    if (!tasks) return
    // Without a display the application ends with its saves alone.
    tasks.dispose()
    teams?.dispose()
    await threads.end()
    await settledWithin(tasks.settled(), LAST_WORDS_MS)
  }

  return {
    on: events.on,
    service,
    teams: teamService,
    start: [{ name: 'tasks', needs: ['window'], run: readAhead }],
    quit: {
      kills: [
        { name: 'taskService', run: () => tasks?.dispose() },
        { name: 'teamService', run: () => teams?.dispose() },
      ],
      saves: [{ name: 'tasks', run: lastWordsWritten }],
    },
  } satisfies Subsystem & Record<string, unknown>
}

export type Tasks = ReturnType<typeof createTasks>
