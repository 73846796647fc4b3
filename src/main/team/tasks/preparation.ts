import { join } from 'node:path'
import { bringInstalled, shareCacheOfDvc } from '#main/project/copies'
import { serialQueues } from '#shared/base'
import { type TaskRecord, type TaskWorkspace, taskIsReadOnly } from '#shared/team/tasks'
import type { runQualityCommand } from './commands/command.ts'
import type { TaskServiceDeps } from './deps.ts'
import type { BringPackages, CopyPackages } from './packages.ts'
import type { TaskRecords } from './records.ts'
import { runInOrder, TaskRun } from './task-run.ts'
import { copyWorkspaceFiles } from './workspace/private-files.ts'
import { inspectWorkspace } from './workspace/profile.ts'
import { bringBackCopy, editsInSubmodules, named, newFilesIn, restoreFiles } from './worktrees.ts'

/** Never rejects: the agent can do much without them. */
async function bringTools({ root, worktree, sub = '' }: TaskWorkspace): Promise<boolean> {
  await shareCacheOfDvc({ repo: root, copy: worktree })
  return bringInstalled(join(root, sub), join(worktree, sub)).catch((error) => {
    console.warn(`[tasks] servers and skills for ${worktree}:`, error)
    return false
  })
}

/** Makes a fresh copy ready for the agent: private files, the project's set-up commands, and the chat. */
export class CopyPreparation {
  private readonly comingBack = serialQueues()

  constructor(
    private readonly records: TaskRecords,
    private readonly packages: CopyPackages,
    private readonly deps: Pick<TaskServiceDeps, 'createChat' | 'outdateProgram'>,
    private readonly runCommand: typeof runQualityCommand,
  ) {}

  /**
   * Within the queue. Set-up commands go on after it, with the task still "preparing"; without any the task is ready
   * at once, with `message`.
   */
  async begin(record: TaskRecord, source: string, message: string): Promise<TaskRecord> {
    const { workspace, workspaceProfile: profile } = record
    if (!workspace || !profile) throw new Error('Рабочая копия не создана')
    if (!taskIsReadOnly(record.mode)) await copyWorkspaceFiles(source, workspace.worktree, profile, record.root)
    await bringTools(workspace)
    const bring = await this.packages.newFor(record, workspace.worktree, source)
    if (profile.config.setup.length === 0 && !bring) {
      return this.records.save(record, 'queued', message, { chatId: await this.deps.createChat(record) })
    }
    this.runSetup(record, 0, bring)
    return record
  }

  /** For a task that goes on. Set-up commands are not repeated: the agent can do that, and each check does. */
  bringBack(record: TaskRecord): Promise<void> {
    const { id, mode, workspace, workspaceProfile: profile, root, chatId } = record
    // Whoever else asks for it, as from another window, gets it whole.
    return this.comingBack.run(id, async () => {
      if (!workspace) return
      // Also what the user has installed since, as for an agent that has said what it lacks.
      if (!(await bringBackCopy(workspace))) {
        if ((await bringTools(workspace)) && chatId) await this.deps.outdateProgram?.(chatId)
        return
      }
      if (!profile) return
      const { worktree } = workspace
      if (!taskIsReadOnly(mode)) {
        // The next check tells the user which private file has changed.
        const failed = (error: unknown) => console.warn(`[tasks] private files for ${worktree}:`, error)
        await copyWorkspaceFiles(root, worktree, profile, root).catch(failed)
      }
      await bringTools(workspace)
      await (await this.packages.newFor(record))?.()
    })
  }

  /** The first `done` commands have succeeded before. */
  runSetup({ id, workspaceProfile }: TaskRecord, done: number, bring?: BringPackages): void {
    const run = new TaskRun(id, this.records, this.records.lifecycle)
    // Without commands whose outcome is in doubt, its start brings the preparation to an end.
    const failed = workspaceProfile?.config.setup.length === 0 ? 'paused' : 'failed'
    run.carryOut(() => this.setUp(run, done, bring), failed).catch((error) => console.error('[tasks] setup:', error))
  }

  private async setUp(run: TaskRun, done: number, bring?: BringPackages) {
    const { workspace, workspaceProfile: profile, quality, setupChecks = [] } = this.records.get(run.id)
    if (!workspace || !profile) return
    await this.packages.bring(run, 'preparing', bring)
    const { setup, env } = profile.config
    const failed = await runInOrder(
      setup.slice(done),
      setupChecks.slice(0, done),
      (command) => {
        run.continueOrEnd()
        return this.runCommand(workspace.worktree, command, quality.timeoutMs, run.signal, env)
      },
      ({ ok, command }, results) =>
        run.save('preparing', `${ok ? 'OK' : 'FAIL'} setup: ${command}`, { setupChecks: results }),
    )
    if (failed) {
      throw new Error(
        'Подготовка копии не прошла. Копия и журнал сохранены; автоматического повторного setup не будет.',
      )
    }
    // The agent begins with the project as it was committed: neither it nor the user would know of these changes.
    const changed = await restoreFiles(workspace.worktree)
    // A build may need what it has changed in a submodule.
    const leftBySetup = [...(await newFilesIn(workspace.worktree)), ...(await editsInSubmodules(workspace.worktree))]
    // Before any agent has been there: what the user approved may also write to the files that he approved.
    const { copies } =
      profile.copies.length > 0 ? await inspectWorkspace(workspace.worktree).catch(() => profile) : profile
    if (changed.length > 0) await run.save('preparing', `Файлы, изменённые подготовкой, возвращены: ${named(changed)}`)
    await this.records.serial(run.id, async () => {
      run.continueOrEnd()
      const copy = {
        ...workspace,
        ...(leftBySetup.length > 0 && { leftBySetup }),
        ...(copies.length > 0 && { privateAfterSetup: copies }),
      }
      const record = { ...this.records.get(run.id), workspace: copy }
      const chatId = await this.deps.createChat(record)
      await this.records.save(record, 'queued', 'Подготовка завершена. Можно запускать агента', { chatId })
      run.release()
    })
  }
}
