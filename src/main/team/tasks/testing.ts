import { randomUUID } from 'node:crypto'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { withGitWrite } from '#main/base/git'
import { folderAt, type TestFolder, testRepo } from '#main/base/git/testing'
import { NO_WAY_OUT } from '#shared/programs/harness'
import type { TaskCreateInput, TaskRecord } from '#shared/team/tasks'
import type { TaskServiceDeps } from './deps.ts'
import { TaskService } from './service.ts'

/** Its turn goes on until it is stopped. */
export const NO_END = { turnId: 'none' }
/** What an agent answers, in place of its turn, that does not get one because the VPN is away. */
export const NO_VPN = { ok: false, error: 'Нужен VPN.', failure: NO_WAY_OUT }

/** What the agent does in a turn, in the task's copy. It may answer fields of the turn's end. */
export type AgentTurn = (copy: TestFolder, prompt: string) => unknown

const IDENTITY = '[user]\n\tname = Тест\n\temail = test@example.invalid\n'

export function taskProject(files: Record<string, string | Buffer> = { 'README.md': 'проект\n' }) {
  const project = testRepo(files, 'p')
  // The application itself commits merges, as the user.
  appendFileSync(project.path('.git/config'), IDENTITY)
  return project
}

export type TaskProject = ReturnType<typeof taskProject>

/** A service whose agent does its turn at once. A second one for the same project is a restart. */
export function taskService(project: TaskProject, turn: AgentTurn, more: Partial<TaskServiceDeps> = {}) {
  const prompts: string[] = []
  const watchers = new Set<() => void>()
  const service = new TaskService({
    directory: join(project.home, '.tasks'),
    createChat: async () => randomUUID(),
    async send(chatId, text) {
      prompts.push(text)
      const turnId = randomUUID()
      const end = { type: 'turn.end' as const, chatId, turnId, ts: Date.now(), status: 'ok' as const, text: 'Готово' }
      const task = service.list().find((each) => each.chatId === chatId)
      if (!task?.workspace) throw new Error(`No task has the chat ${chatId}`)
      const copy = folderAt(task.workspace.worktree)
      const done = turn(copy, text)
      if (done === NO_VPN) return NO_VPN
      void service.turnEnded(Object.assign(end, done))
      return { ok: true, turnId }
    },
    choicesMade: () => 0,
    stop: async () => true,
    hasChat: () => true,
    removeChat: async () => true,
    endWork: async () => {},
    hasPlace: () => true,
    readChat: async () => [],
    changed: () => {
      for (const watch of watchers) watch()
    },
    gone() {},
    ...more,
  })
  onTestFinished(async () => {
    service.dispose()
    await service.settled()
    // Candidates are removed behind the last change.
    await withGitWrite(project.root, async () => {})
  })

  /** Resolves with the task once the test holds for it. */
  const until = (id: string, test: (task: TaskRecord) => boolean): Promise<TaskRecord> =>
    new Promise((resolve) => {
      const look = () => {
        const task = service.list().find((each) => each.id === id)
        if (!task || !test(task)) return
        watchers.delete(look)
        resolve(task)
      }
      watchers.add(look)
      look()
    })

  return {
    service,
    prompts,
    until,
    reaches: (id: string, status: TaskRecord['status']) => until(id, (task) => task.status === status),
  }
}

export const taskInput = (root: string, more: Partial<TaskCreateInput> = {}): TaskCreateInput => ({
  id: randomUUID(),
  root,
  title: 'Привет',
  instruction: 'Напиши приветствие',
  engine: 'claude',
  quality: { commands: ['test -f hello.txt'], timeoutMs: 60_000, maxFixAttempts: 3 },
  autoMerge: true,
  confirmedQuality: true,
  ...more,
})
