import { branchOf, gitFailure } from '#main/base/git'
import { type TaskCreateInput, type TaskRecord, taskIsReadOnly, type WorkspaceProfile } from '#shared/team/tasks'
import type { CopyPreparation } from './preparation.ts'
import type { TaskRecords } from './records.ts'
import { TaskRefusal } from './refusal.ts'
import { normalizeRequest } from './request.ts'
import { copyWorkspaceFiles } from './workspace/private-files.ts'
import { approveWorkspace, inspectWorkspace } from './workspace/profile.ts'
import { createTaskWorkspace, findTaskWorkspace, verifyWorkspace } from './worktrees.ts'

export class TaskCreation {
  constructor(
    private readonly records: TaskRecords,
    private readonly preparation: CopyPreparation,
  ) {}

  /** A failure after the first entry in the journal is the record's, not the call's. */
  async create(input: Partial<TaskCreateInput>): Promise<TaskRecord> {
    const request = normalizeRequest(input)
    return this.records.serialIn(request.folder, async () => {
      const known = this.records.find(request.id)
      if (known?.requestHash === request.requestHash) return known
      if (known || this.records.isDamaged(request.id)) {
        throw new Error('Этот идентификатор уже использован для другой задачи')
      }
      const readOnly = taskIsReadOnly(request.mode)
      const profile = await inspectWorkspace(request.root, readOnly)
      if (!readOnly) approveWorkspace(profile, input.workspaceConsent)
      const now = Date.now()
      const first: TaskRecord = {
        ...request,
        begunFor: await branchOf(request.root),
        version: 1,
        target: { kind: 'local' },
        status: 'preparing',
        createdAt: now,
        updatedAt: now,
        fixAttempts: 0,
        events: [],
      }
      const workspaceProfile = { workspaceProfile: profile }
      return this.makeCopy(
        await this.records.save(first, 'preparing', 'Создание изолированной рабочей копии', workspaceProfile),
        profile,
      )
    })
  }

  /** Goes on after the set-up commands that have succeeded; the user has confirmed to repeat the one in doubt. */
  resumeSetup(id: string, digest: string, confirmed: boolean): Promise<void> {
    return this.records.serial(id, async () => {
      const record = this.records.get(id)
      const { workspace, workspaceProfile: profile, status, chatId, setupChecks = [] } = record
      if (!confirmed || profile?.digest !== digest) {
        throw new Error('Подтвердите повтор незавершённой команды setup: её прошлый исход может быть неизвестен')
      }
      const { setup } = profile.config
      const waits = (status === 'paused' || status === 'failed') && !chatId && !this.records.lifecycle.has(id)
      if (!workspace || !waits || setup.length === 0) {
        throw new TaskRefusal('Подготовку этой задачи сейчас нельзя продолжить')
      }
      await verifyWorkspace(workspace)
      // The restart may have come before they were all there. What is wrong with them the digest tells.
      await copyWorkspaceFiles(record.root, workspace.worktree, profile).catch(() => {})
      if ((await inspectWorkspace(workspace.worktree)).digest !== digest) {
        throw new Error(
          'Коммит, профиль или приватные файлы изменились. Повтор setup не разрешён; создайте задачу с новым согласием.',
        )
      }
      const undone = setup.findIndex((command, i) => !(setupChecks[i]?.ok && setupChecks[i].command === command))
      const done = undone < 0 ? setup.length : undone
      const message = `Пользователь разрешил продолжение setup с команды ${done + 1}; ${done} успешных команд не повторяются`
      this.preparation.runSetup(await this.records.save(record, 'preparing', message, { error: undefined }), done)
    })
  }

  /**
   * Goes on where a restart, a stop or a failure cut the creation off, unless a set-up command may have run: that is for the
   * user to say.
   */
  finish(id: string): Promise<TaskRecord> {
    return this.records.serial(id, async () => {
      const record = this.records.get(id)
      const { status, chatId, workspace, workspaceProfile: profile, root, folder, begunFor } = record
      const mayHaveRun = workspace !== undefined && profile?.config.setup.length !== 0
      const isCutOff = (status === 'paused' || status === 'failed') && !chatId
      if (!isCutOff || !profile || mayHaveRun || this.records.lifecycle.has(id)) return record
      const made = workspace ?? (await findTaskWorkspace(root, id, profile.checkpoint, folder, begunFor))
      const message = 'Создание рабочей копии продолжено'
      const patch = { error: undefined, ...(made && { workspace: made, root: made.root }) }
      return this.makeCopy(await this.records.save(record, 'preparing', message, patch), profile)
    })
  }

  /**
   * The project may have moved on, as by a commit of the user's or the merge of another task. What he approved, and the branch
   * for which he gave the task, must be the same.
   */
  private async presentProfile(
    { root, mode, begunFor }: TaskRecord,
    approved: WorkspaceProfile,
  ): Promise<WorkspaceProfile> {
    const now = await inspectWorkspace(root, taskIsReadOnly(mode))
    const terms = ({ config, copies }: WorkspaceProfile) => JSON.stringify([config, copies])
    return terms(now) === terms(approved) && (!begunFor || begunFor === (await branchOf(root))) ? now : approved
  }

  private async makeCopy(record: TaskRecord, profile: WorkspaceProfile): Promise<TaskRecord> {
    let latest = record
    try {
      if (!record.workspace) {
        const workspace = await createTaskWorkspace(record.root, record.id, profile.checkpoint, record.folder)
        const message = 'Ветка создана; исходный проект не изменён'
        latest = await this.records.save(latest, 'preparing', message, { workspace, root: workspace.root })
      }
      const source = latest.previousWorkspaces?.at(-1)?.worktree ?? latest.root
      return await this.preparation.begin(latest, source, 'Можно запускать агента')
    } catch (error) {
      const now = latest.workspace ? profile : await this.presentProfile(latest, profile).catch(() => profile)
      if (now.checkpoint !== profile.checkpoint) {
        // Written down first: after a restart the journal must name the commit that the copy has.
        const message = 'В проекте новый коммит: копия начинается с него'
        return this.makeCopy(await this.records.note(latest, 'preparing', message, { workspaceProfile: now }), now)
      }
      const message = gitFailure(error)
      // Also on a full disk, or the task would be "preparing" for ever.
      return this.records.note(latest, 'failed', message, { error: message })
    }
  }
}
