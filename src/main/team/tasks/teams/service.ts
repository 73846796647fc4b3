import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { gitFailure } from '#main/base/git'
import { cut, isRecord, serialQueues } from '#shared/base'
import { PRIVATE_FOLDER, sha256, writeJsonAtomic } from '#shared/platform'
import {
  isBusy,
  isUuid,
  type PrivateFileCopy,
  type RecoveryIssue,
  type TaskRecord,
  type TaskStatus,
  TEAM_MODES,
  TEAM_STATES,
  type TeamCreateInput,
  type TeamRecord,
  type TeamState,
  type TeamStep,
  validateTeamRoles,
} from '#shared/team/tasks'
import { statusOutsideArchive } from '../records.ts'
import { TaskRefusal } from '../refusal.ts'
import { onlyInCopies, withLeftBehind } from '../removal.ts'
import { MOST_TITLE } from '../request.ts'
import type { TaskService } from '../service.ts'
import { inspectWorkspace } from '../workspace/profile.ts'
import { readRecoverableJournal } from '../workspace/recoverable-journal.ts'
import { named } from '../worktrees.ts'
import { INTEGRATOR_ID, stepPrompt, teamSteps } from './graph.ts'

const MOST_GOAL = 40_000
const MOST_ROLES_TEXT = 30_000
const MOST_RUNNING = 3
const ACTIVE: readonly TaskStatus[] = ['preparing', 'running', 'checking']

export interface TeamServiceDeps {
  /** holds one journal for each team */
  directory: string
  tasks: TaskService
  /** after every change, with all teams */
  changed(teams: TeamRecord[]): void
}

interface TeamPatch {
  steps?: TeamStep[]
  /** Absent: the last failure stays on record. */
  error?: string | undefined
  hasOwnError?: boolean | undefined
}

/** A task of the team needs the user, and tells him itself. */
class RoleError extends Error {}

function isTeamRecord(value: unknown, file: string): value is TeamRecord {
  if (!isRecord(value)) return false
  const { version, id, mode, state, parentTaskId, requestHash, steps, events } = value
  return (
    version === 1 &&
    `${id}.json` === file &&
    TEAM_MODES.some((known) => known === mode) &&
    TEAM_STATES.some((known) => known === state) &&
    isUuid(parentTaskId) &&
    typeof requestHash === 'string' &&
    Array.isArray(steps) &&
    steps.every(
      (step) => isRecord(step) && isUuid(step.taskId) && typeof step.id === 'string' && Array.isArray(step.dependsOn),
    ) &&
    Array.isArray(events) &&
    events.every((event, i) => isRecord(event) && event.seq === i + 1 && typeof event.message === 'string')
  )
}

/** A task that was cut off between two steps is "queued", or "ready" although it was to be merged by itself. */
const waitsForUser = ({ status, autoMerge }: TaskRecord) =>
  status === 'paused' || status === 'queued' || (status === 'ready' && autoMerge)

/** As long as a task's title may be. */
function titleOfStep(team: TeamRecord, step: TeamStep): string {
  const ending = ` · ${step.title}`
  return `${cut(team.title, MOST_TITLE - ending.length)}${ending}`
}

const sameJson = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Several tasks that work on one goal, as a graph that the user has agreed to. The results are collected in the copy of
 * the integrating task, and reach the project only through that task's own checks and merge.
 */
export class TeamService {
  private readonly teams = new Map<string, TeamRecord>()
  private readonly issues: RecoveryIssue[] = []
  /** By team: one waits for the merges of its own project, and those of other projects go on. */
  private readonly queues = serialQueues()
  /** Their stop waits for what their queue is just doing. */
  private readonly stopping = new Set<string>()
  private isDisposed = false
  private loading?: Promise<void>

  constructor(private readonly deps: TeamServiceDeps) {}

  init(): Promise<void> {
    this.loading ??= this.load().catch((error) => {
      // As with the tasks, the next request tries again.
      this.loading = undefined
      throw error
    })
    return this.loading
  }

  /** The newest first. The records are never changed in place. */
  async list(): Promise<TeamRecord[]> {
    await this.init()
    return this.sorted()
  }

  async has(id: string): Promise<boolean> {
    await this.init()
    return this.teams.has(id)
  }

  recoveryIssues(): RecoveryIssue[] {
    return [...this.issues]
  }

  async create(input: Partial<TeamCreateInput>): Promise<TeamRecord> {
    await this.init()
    const { task, confirmed } = input
    if (confirmed !== true || !task || !isUuid(task.id))
      throw new Error('Подтвердите состав, зависимости и команды проверки')
    const roles = validateTeamRoles(input.mode, input.roles)
    const mode = input.mode!
    const { instruction } = task
    if (
      typeof instruction !== 'string' ||
      instruction.length > MOST_GOAL ||
      JSON.stringify(roles).length > MOST_ROLES_TEXT
    )
      throw new Error('Сократите цель до 40 000 и описание ролей до 30 000 символов')
    const requestHash = sha256(JSON.stringify({ task, mode, roles }))

    return this.queues.run(task.id, async () => {
      const known = this.teams.get(task.id)
      if (known?.requestHash === requestHash) return known
      if (known || this.issues.some(({ file }) => file === this.journalOf(task.id)))
        throw new Error('Идентификатор команды уже использован')
      const at = Date.now()
      const first: TeamRecord = {
        id: task.id,
        version: 1,
        requestHash,
        title: task.title,
        mode,
        state: 'queued',
        parentTaskId: task.id,
        steps: teamSteps(mode, roles, task),
        createdAt: at,
        updatedAt: at,
        events: [],
      }
      const team = await this.save(first, 'queued', 'Согласованный граф сохранён; агенты ещё не запущены')
      try {
        const own = { mode: 'agent', ownerTeamId: team.id, teamMode: mode } as const
        const parent = await this.deps.tasks.create({ ...task, ...own })
        if (parent.status !== 'failed') return team
        throw new Error(parent.error ?? 'Не удалось создать интеграционную копию')
      } catch (error) {
        return this.fail(team, error)
      }
    })
  }

  async start(id: string): Promise<void> {
    await this.init()
    await this.queues.run(id, async () => {
      const team = this.get(id)
      if (team.state === 'done') throw new TaskRefusal('Команда уже завершена')
      if (team.state === 'running') return
      await this.deps.tasks.finishCreation(team.parentTaskId).catch(() => {}) // a missing task is told below
      const { tasks } = await this.deps.tasks.afterChanges(team.parentTaskId)
      if (!tasks.some((task) => task.id === team.parentTaskId && this.owns(team, task)))
        throw new Error('Интеграционная копия не создана. Создайте новую команду; журнал сохранён.')
      const waiting = team.steps.filter((step) => !step.launched).map(({ taskId }) => taskId)
      await this.deps.tasks.queueAgain(waiting)
      if (waiting.length === team.steps.length) await this.deps.tasks.followProject(team.parentTaskId)
      await this.save(team, 'running', 'Исполнение графа разрешено', { error: undefined, hasOwnError: undefined })
      for (const { taskId, launched } of team.steps) {
        // What stands in the way is the task's own error, which the next pass tells.
        if (launched) await this.deps.tasks.resume(taskId).catch((error) => console.warn('[teams] resume:', error))
      }
    })
    await this.bringOn(id)
  }

  /** Brings all running teams on. Called after every change of a task. */
  async changed(): Promise<void> {
    await this.init()
    const running = this.sorted().filter(({ state }) => state === 'running')
    await Promise.all(running.map(({ id }) => this.bringOn(id)))
  }

  async stop(id: string): Promise<void> {
    await this.init()
    const own = new Set(this.get(id).steps.map(({ taskId }) => taskId))
    this.stopping.add(id)
    // The agents don't wait for what the team is just doing, such as the copy of its next role.
    for (const task of this.deps.tasks.list()) {
      if (own.has(task.id) && task.status === 'running') this.deps.tasks.stop(task.id).catch(() => {}) // told below
    }
    await this.queues.run(id, async () => {
      this.stopping.delete(id)
      const message = 'Остановка команды: файлы и результаты сохранены'
      await this.pause(this.get(id), message, {}, [...ACTIVE, 'ready'])
    })
  }

  /** With all its tasks, which go in the background. A team stays as long as one of them does. */
  async remove(id: string, discard: boolean): Promise<void> {
    await this.init()
    const { tasks } = this.deps
    await this.queues.run(id, async () => {
      const { state, steps, parentTaskId } = this.get(id)
      const taskIds = [...new Set([parentTaskId, ...steps.map((step) => step.taskId)])]
      // A role may go on by itself while its team is paused; without the others' copy it could not end.
      const { tasks: all, repairing } = await tasks.afterChanges(parentTaskId)
      const isAtWork = ({ id: taskId, status, preview }: TaskRecord) =>
        taskIds.includes(taskId) && (isBusy(status) || repairing.has(taskId) || preview?.state === 'running')
      if (state === 'running' || all.some(isAtWork))
        throw new TaskRefusal('Остановите команду и её роли перед удалением')
      // Of all before the first one goes, or half a team would be left.
      const files = discard ? [] : await onlyInCopies(all.filter((task) => taskIds.includes(task.id)))
      if (files.length > 0) throw new Error(`В копиях команды есть незакоммиченные файлы: ${named(files)}.`)
      for (const taskId of taskIds) if (await tasks.has(taskId)) await tasks.remove(taskId, discard)
      this.forget(id, taskIds).catch((error) => console.error('[teams] removal:', error))
    })
  }

  private async forget(id: string, taskIds: readonly string[]) {
    const { tasks } = this.deps
    await tasks.removalsSettled()
    for (const taskId of taskIds) if (await tasks.has(taskId)) return
    await this.queues.run(id, async () => {
      for (const file of [`${this.journalOf(id)}.bak`, this.journalOf(id)]) await rm(file, { force: true })
      this.teams.delete(id)
      this.announce()
    })
  }

  dispose(): void {
    this.isDisposed = true
  }

  private sorted(): TeamRecord[] {
    return [...this.teams.values()].sort((a, b) => b.createdAt - a.createdAt)
  }

  private get(id: string): TeamRecord {
    const team = this.teams.get(id)
    if (!team) throw new Error('Команда не найдена')
    return team
  }

  private owns(team: TeamRecord, task: TaskRecord): boolean {
    return task.ownerTeamId === team.id && task.teamMode === team.mode
  }

  private journalOf(id: string): string {
    return join(this.deps.directory, `${id}.json`)
  }

  private async save(team: TeamRecord, state: TeamState, message: string, patch: TeamPatch = {}): Promise<TeamRecord> {
    const at = Date.now()
    const events = [...team.events, { seq: team.events.length + 1, at, message }]
    const next: TeamRecord = { ...team, ...patch, state, updatedAt: at, events }
    const written = writeJsonAtomic(this.journalOf(team.id), next)
    // One that stands still looks so on a full disk too, and by its old journal the next start pauses it.
    await (state === 'paused' ? written.catch(() => {}) : written)
    this.teams.set(team.id, next)
    this.announce()
    await written
    return next
  }

  /** Its tasks stop also when the disk is full. */
  private async pause(team: TeamRecord, message: string, patch: TeamPatch, statuses: readonly TaskStatus[]) {
    const saved = this.save(team, 'paused', message, patch)
    await saved.catch(() => {}) // told below
    await this.stopTasks(team, statuses)
    await saved
  }

  private announce() {
    try {
      this.deps.changed(this.sorted())
    } catch {} // who listens must not stop the team
  }

  private fail(team: TeamRecord, error: unknown): Promise<TeamRecord> {
    return this.save(team, 'paused', gitFailure(error), { error: gitFailure(error) })
  }

  private async stopTasks(team: TeamRecord, statuses: readonly TaskStatus[]) {
    const { tasks, repairing } = await this.deps.tasks.afterChanges(team.parentTaskId)
    const own = new Set(team.steps.map(({ taskId }) => taskId))
    for (const { id, status } of tasks)
      if (own.has(id) && (statuses.includes(status) || repairing.has(id))) await this.deps.tasks.stop(id)
  }

  private bringOn(id: string): Promise<void> {
    return this.queues.run(id, async () => {
      if (!this.isDisposed && this.teams.get(id)?.state === 'running') await this.advance(id)
    })
  }

  private async advance(id: string) {
    try {
      await this.launchReady(id)
    } catch (error) {
      const message = gitFailure(error)
      const hasOwnError = !(error instanceof RoleError)
      await this.pause(this.get(id), message, { error: message, hasOwnError }, ACTIVE)
    }
  }

  private async launchReady(id: string) {
    const team = this.get(id)
    const { tasks, repairing } = await this.deps.tasks.afterChanges(team.parentTaskId)
    if (this.stopping.has(id)) return // its roles have been stopped, and none needs attention
    const byId = new Map(tasks.map((task) => [task.id, task]))
    const parent = byId.get(team.parentTaskId)
    if (!parent || !this.owns(team, parent)) throw new Error('Задача интегратора не принадлежит этой команде')
    if (parent.status === 'failed') throw new RoleError(parent.error ?? 'Подготовка не завершена')
    if (parent.status === 'preparing') return
    // The set-up of the parent task cannot go on once roles have merged into its copy.
    if (!parent.workspace || !parent.chatId) throw new Error('Подготовка не завершена')

    const isDone = ({ taskId }: TeamStep) => {
      const task = byId.get(taskId)
      return task?.status === 'done' || (task?.status === 'archived' && statusOutsideArchive(task) === 'done')
    }
    if (team.steps.every(isDone)) {
      const own = team.steps.flatMap(({ taskId }) => byId.get(taskId) ?? [])
      const toInstall = await this.deps.tasks.toInstall(parent)
      await this.save(team, 'done', await withLeftBehind('Все роли и проверки завершены', own, toInstall))
      return
    }
    const open = team.steps.filter((step) => step.launched && !isDone(step))
    const stuck = open.find(({ taskId }) => {
      const task = byId.get(taskId)
      // A task without its journal would hold its place for ever.
      if (!task || ['failed', 'archived'].includes(task.status)) return true
      // With the user's answer a role goes on by itself, and so does its team.
      return waitsForUser(task) && !task.asks && !repairing.has(taskId)
    })
    if (stuck) {
      throw new RoleError(
        `Роль «${stuck.title}» требует внимания. Проверьте её журнал и продолжите роль вручную, затем возобновите команду.`,
      )
    }

    let running = open.length
    for (const step of team.steps) {
      if (running >= MOST_RUNNING || this.stopping.has(id)) return
      const waits = step.dependsOn.some((before) => !team.steps.some((other) => other.id === before && isDone(other)))
      if (step.launched || waits) continue
      await this.launch(id, step, parent, byId)
      running++
    }
  }

  /** Launches a step. A task that is still being prepared starts in a later pass, and none after a stop. */
  private async launch(id: string, step: TeamStep, parent: TaskRecord, tasks: ReadonlyMap<string, TaskRecord>) {
    const team = this.get(id)
    const isIntegrator = step.id === INTEGRATOR_ID
    const prompt = stepPrompt(parent.instruction, step, team.steps, tasks)
    const task = tasks.has(step.taskId)
      ? await this.deps.tasks.finishCreation(step.taskId)
      : await this.createStepTask(team, step, parent, prompt)
    if (!this.owns(team, task)) throw new Error('Задача роли не принадлежит этой команде')
    if (task.status === 'preparing' || this.stopping.has(id)) return
    if (task.status !== 'queued') throw new RoleError(`Роль «${step.title}» не готова. Проверьте её журнал.`)
    const steps = team.steps.map((each) => (each.id === step.id ? { ...each, launched: true } : each))
    await this.save(team, 'running', `Роль «${step.title}» подготовлена к запуску`, { steps })
    await this.deps.tasks.start(step.taskId, isIntegrator ? { instruction: prompt } : undefined)
  }

  private async createStepTask(
    team: TeamRecord,
    step: TeamStep,
    parent: TaskRecord,
    instruction: string,
  ): Promise<TaskRecord> {
    const { worktree: root, privateAfterSetup = [] } = parent.workspace!
    const profile = await inspectWorkspace(root)
    const { config, copies = [] } = parent.workspaceProfile ?? {}
    // What the user approved for the integrating task covers its steps, also what its set-up commands have written to the
    // private files, but nothing that came later.
    const isApproved = (file: PrivateFileCopy) => [...copies, ...privateAfterSetup].some((each) => sameJson(each, file))
    if (!sameJson(profile.config, config) || !profile.copies.every(isApproved)) {
      throw new Error(
        'Профиль или приватные файлы изменились. Новые команды/секреты требуют отдельного согласования; команда приостановлена.',
      )
    }
    const creation = this.deps.tasks.create({
      id: step.taskId,
      root,
      folder: parent.folder ?? parent.root,
      title: titleOfStep(team, step),
      instruction,
      engine: step.engine,
      model: step.model,
      mode: step.readOnly ? 'plan' : 'agent',
      ownerTeamId: team.id,
      teamMode: team.mode,
      autoMerge: true,
      quality: parent.quality,
      permissionMode: parent.permissionMode,
      confirmedQuality: true,
      workspaceConsent: { digest: profile.digest, privateData: true },
    })
    const task = await creation.catch(async (error: unknown) => {
      // Another role's merge came between the two looks at the copy. The consent is bound to the commit, so look again.
      if ((await inspectWorkspace(root)).checkpoint === profile.checkpoint) throw error
      return this.createStepTask(team, step, parent, instruction)
    })
    if (task.status === 'failed') throw new RoleError(task.error ?? 'Рабочая копия роли не создана')
    return task
  }

  private async load() {
    const { directory, tasks } = this.deps
    this.issues.length = 0
    await tasks.init()
    await mkdir(directory, { recursive: true, mode: PRIVATE_FOLDER })
    for (const file of await readdir(directory)) {
      if (!file.endsWith('.json') || !isUuid(file.slice(0, -5))) continue
      const { value, issue } = await readRecoverableJournal(join(directory, file), (value): value is TeamRecord =>
        isTeamRecord(value, file),
      )
      if (issue) this.issues.push(issue)
      if (!value) continue
      this.teams.set(value.id, value)
      if (issue) await this.save(value, 'paused', issue.message)
      else if (value.state === 'running') {
        await this.save(value, 'paused', 'Перезапуск: проверьте результаты ролей перед явным продолжением')
      }
    }
  }
}
