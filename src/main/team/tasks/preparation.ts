import { type TaskRecord, taskIsReadOnly } from '#shared/team/tasks'
import type { runQualityCommand } from './commands/command.ts'
import type { TaskServiceDeps } from './deps.ts'
import type { TaskRecords } from './records.ts'
import { runInOrder, TaskRun } from './task-run.ts'
import { copyWorkspaceFiles } from './workspace/private-files.ts'

/** Makes a fresh copy ready for the agent: private files, the project's set-up commands, and the chat. */
export class CopyPreparation {
  constructor(
    private readonly records: TaskRecords,
    private readonly deps: Pick<TaskServiceDeps, 'createChat'>,
    private readonly runCommand: typeof runQualityCommand,
  ) {}

  /**
   * Within the queue. Set-up commands go on after it, with the task still "preparing"; without any the task is ready
   * at once, with `message`.
   */
  async begin(record: TaskRecord, source: string, message: string): Promise<TaskRecord> {
    const { workspace, workspaceProfile: profile, mode } = record
    if (!workspace || !profile) throw new Error('Рабочая копия не создана')
    if (!taskIsReadOnly(mode)) await copyWorkspaceFiles(source, workspace.worktree, profile, record.root)
    if (profile.config.setup.length === 0) {
      return this.records.save(record, 'queued', message, { chatId: await this.deps.createChat(record) })
    }
    this.runSetup(record, 0)
    return record
  }

  /** The first `done` commands have succeeded before. */
  runSetup({ id }: TaskRecord, done: number): void {
    const run = new TaskRun(id, this.records, this.records.lifecycle)
    run.carryOut(() => this.setUp(run, done), 'failed').catch((error) => console.error('[tasks] setup:', error))
  }

  private async setUp(run: TaskRun, done: number) {
    const { workspace, workspaceProfile: profile, quality, setupChecks = [] } = this.records.get(run.id)
    if (!workspace || !profile) return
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
    await this.records.serial(async () => {
      run.continueOrEnd()
      const record = this.records.get(run.id)
      const chatId = await this.deps.createChat(record)
      await this.records.save(record, 'queued', 'Подготовка завершена. Можно запускать агента', { chatId })
      run.release()
    })
  }
}
