import { existsSync } from 'node:fs'
import type { runQualityCommand } from './commands/command.ts'
import type { CopyPackages } from './packages.ts'
import type { CopyPreparation } from './preparation.ts'
import { statusOutsideArchive, type TaskRecords } from './records.ts'
import { TaskRefusal } from './refusal.ts'
import { runInOrder, TaskRun } from './task-run.ts'

const ARCHIVABLE = ['done', 'paused', 'failed', 'queued', 'ready']

/** Puts tasks away and brings them back. Copy, branch, chats and journal always stay. */
export class TaskArchive {
  constructor(
    private readonly records: TaskRecords,
    private readonly preparation: CopyPreparation,
    private readonly packages: CopyPackages,
    private readonly runCommand: typeof runQualityCommand,
  ) {}

  /** The project's archive commands go on in the background. */
  archive(id: string): Promise<void> {
    return this.records.serial(id, async () => {
      const record = this.records.get(id)
      if (!ARCHIVABLE.includes(record.status) || this.records.isOccupied(id)) {
        throw new TaskRefusal('Остановите выполнение и предпросмотр перед архивированием')
      }
      await this.records.save(record, 'archiving', 'Архивирование без удаления рабочей копии', { archiveChecks: [] })
      const run = new TaskRun(id, this.records, this.records.lifecycle)
      const failed = statusOutsideArchive(record)
      run.carryOut(() => this.finishArchive(run), failed).catch((error) => console.error('[tasks] archive:', error))
    })
  }

  async restore(id: string): Promise<void> {
    const archived = this.records.get(id)
    const status = statusOutsideArchive(archived)
    // Other tasks need not wait for the copy.
    if (archived.status === 'archived' && status === 'paused') await this.preparation.bringBack(archived)
    await this.records.serial(id, async () => {
      const record = this.records.get(id)
      if (record.status !== 'archived') throw new TaskRefusal('Задача не в архиве')
      const message = 'Восстановлено из архива; команды повторно не выполнялись'
      await this.records.save(record, status, message)
    })
  }

  private async finishArchive(run: TaskRun) {
    const { workspace, workspaceProfile: profile, quality } = this.records.get(run.id)
    // The copy may have been cleaned up, and the commands are for what it has.
    const isCleanedUp = workspace !== undefined && !existsSync(workspace.worktree)
    const commands = (!isCleanedUp && profile?.config.archive) || []
    if (workspace && commands.length > 0) await this.packages.restore(workspace.worktree)
    const failed = await runInOrder(
      commands,
      [],
      (command) => {
        run.continueOrEnd()
        if (!workspace) throw new Error('Рабочая копия не создана, archive-команды не запущены')
        return this.runCommand(workspace.worktree, command, quality.timeoutMs, run.signal, profile?.config.env)
      },
      ({ ok, command }, archiveChecks) =>
        run.save('archiving', `${ok ? 'OK' : 'FAIL'} archive: ${command}`, { archiveChecks }),
    )
    if (failed) throw new Error('Команда archive не прошла; копия и журнал сохранены')
    await run.finish('archived', 'В архиве. Файлы, ветка и история сохранены.')
  }
}
