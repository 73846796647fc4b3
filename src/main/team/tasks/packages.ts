import { branchOf } from '#main/base/git'
import { type TaskRecord, type TaskStatus, type TaskWorkspace, taskIsReadOnly } from '#shared/team/tasks'
import type { TaskServiceDeps } from './deps.ts'
import type { TaskRecords } from './records.ts'
import type { TaskRun } from './task-run.ts'
import { named, targetOf } from './worktrees.ts'

/** Copies them, and answers what stays out. */
export type BringPackages = () => Promise<readonly string[]>

/** The installed packages of the project in the copies of its tasks. */
export class CopyPackages {
  constructor(
    private readonly records: TaskRecords,
    private readonly deps: Pick<TaskServiceDeps, 'packages'>,
  ) {}

  /**
   * What brings a copy of the task the installed packages that it lacks, or that the user has renewed since; nothing when it
   * has all. A project without set-up commands has them from his own folder, or no check could run. `former`: see `TaskPackages`.
   */
  async newFor(
    { mode, root, workspace, workspaceProfile: profile }: TaskRecord,
    copy = workspace?.worktree,
    former?: string,
  ): Promise<BringPackages | undefined> {
    if (!workspace || !copy || taskIsReadOnly(mode) || profile?.config.setup.length !== 0) return undefined
    const failed = (error: unknown) => {
      console.warn(`[tasks] packages for ${copy}:`, error)
      return undefined
    }
    // For another branch the user may have installed others than the task's code needs.
    const isFollowing = (await branchOf(root).catch(() => '')) === (await targetOf(workspace))
    const bring = await this.deps.packages
      ?.newIn({ repo: root, copy }, { former, isFollowing, sub: workspace.sub })
      .catch(failed)
    return bring && (async () => (await bring().catch(failed)) ?? [])
  }

  /** What was installed since the task's copy was made. Beside the queue, as the next one. */
  async renew(run: TaskRun, status: TaskStatus): Promise<void> {
    const bring = await this.newFor(this.records.get(run.id))
    await this.bring(run, status, bring, 'Копируются пакеты, установленные в проекте за это время')
  }

  async bring(
    run: TaskRun,
    status: TaskStatus,
    bring?: BringPackages,
    message = 'Копируются установленные пакеты проекта',
  ): Promise<readonly string[]> {
    if (!bring) return []
    await run.save(status, message)
    // The copying itself goes on to its end: whoever needs the packages next waits for it.
    const leftOut = await run.unlessStopped(bring)
    if (leftOut.length > 0) {
      await run.save(status, `Не скопированы, не поместились или закрыты от чтения: ${named(leftOut)}`)
    }
    return leftOut
  }

  /** Takes them out of a copy in which nobody has worked since then. Never rejects: with them it only takes more room. */
  async saveRoom(task: TaskRecord, { root, worktree }: TaskWorkspace, unusedSince: number): Promise<void> {
    // The team's own copy, from which its roles have theirs, may have none any more either.
    const { workspace: ofTeam } = this.records.find(task.ownerTeamId ?? '') ?? {}
    const places = { repo: ofTeam?.root ?? root, copy: worktree }
    const failed = (error: unknown) => console.warn(`[tasks] packages stay in ${worktree}:`, error)
    await this.deps.packages?.saveRoom(places, unusedSince).catch(failed)
  }

  /** What `saveRoom` has taken out, for a command that is to run in the copy. Never rejects. */
  async restore(copy: string): Promise<void> {
    await this.deps.packages?.restore(copy).catch((error) => console.warn(`[tasks] packages for ${copy}:`, error))
  }

  /** For the user who has accepted the task: what he has to install before the project runs in his own folder. */
  async toInstall({ root, workspace, workspaceProfile: profile }: TaskRecord): Promise<string> {
    if (!workspace) return ''
    const places = { repo: root, copy: workspace.worktree }
    const failed = (error: unknown) => console.warn(`[tasks] packages of ${places.copy}:`, error)
    const isSetUp = profile?.config.setup.length !== 0
    const missing = (await this.deps.packages?.missingInMain(places, isSetUp).catch(failed)) ?? []
    if (missing.length === 0) return ''
    return `Установите зависимости в папке проекта: там ещё нет пакетов из копии задачи (${named(missing)}).`
  }

  /** What a role has installed is there for those that begin after its merge. */
  async handOver({ root, workspace, workspaceProfile: profile }: TaskRecord): Promise<void> {
    if (!workspace || profile?.config.setup.length !== 0) return
    const failed = (error: unknown) => console.warn(`[tasks] packages of ${workspace.worktree}:`, error)
    await this.deps.packages?.handOver({ repo: root, copy: workspace.worktree }).catch(failed)
  }
}
