import { gitFailure } from '#main/base/git'
import {
  agreedIn,
  TASK_MODES,
  type TaskModeInput,
  type TaskRecord,
  taskIsReadOnly,
  taskMode,
  type WorkspaceProfile,
} from '#shared/team/tasks'
import type { TaskServiceDeps } from './deps.ts'
import type { CopyPreparation } from './preparation.ts'
import type { TaskRecords } from './records.ts'
import { TaskRefusal } from './refusal.ts'
import { isFilled, MOST_INSTRUCTION, qualityFor } from './request.ts'
import { approveWorkspace, inspectWorkspace } from './workspace/profile.ts'
import { continueTaskWorkspace } from './worktrees.ts'

const CHANGEABLE = ['queued', 'paused', 'ready', 'done']

/** What belongs to the copy that is left behind. */
const OF_OLD_COPY = {
  chatId: undefined,
  turnId: undefined,
  runId: undefined,
  candidate: undefined,
  checks: undefined,
  candidateSetup: undefined,
  setupChecks: undefined,
  archiveChecks: undefined,
  preview: undefined,
  allocatedPorts: undefined,
  order: undefined,
  heard: undefined,
  result: undefined,
  error: undefined,
  fixAttempts: 0,
  recheckAttempts: 0,
} satisfies Partial<TaskRecord>

/** Moves a task to another mode between its turns: a new copy from its last commit, and a new chat. */
export class TaskModeChange {
  constructor(
    private readonly records: TaskRecords,
    private readonly preparation: CopyPreparation,
    private readonly deps: Pick<TaskServiceDeps, 'hasChat' | 'readChat'>,
  ) {}

  /** What the mode would use, for the user's review. */
  async profile(id: string, mode: unknown): Promise<WorkspaceProfile> {
    const { workspace, root } = this.records.get(id)
    if (!workspace) throw new Error('Рабочая копия не создана')
    return inspectWorkspace(workspace.worktree, taskIsReadOnly(taskMode(mode)), root)
  }

  async change(input: Partial<TaskModeInput>): Promise<TaskRecord> {
    const { id = '', instruction, expectedSequence, workspaceConsent: consent } = input
    const mode = taskMode(input.mode)
    const readOnly = taskIsReadOnly(mode)
    if (input.confirmed !== true || !Number.isSafeInteger(expectedSequence)) {
      throw new Error('Подтвердите новую политику выполнения')
    }
    if (!isFilled(instruction, MOST_INSTRUCTION)) throw new Error('Укажите результат следующего хода')
    const quality = qualityFor(readOnly, input.quality)

    return this.records.serial(id, async () => {
      const record = this.records.get(id)
      if (record.events.length !== expectedSequence) {
        throw new TaskRefusal('Задача изменилась. Просмотрите и подтвердите политику снова.')
      }
      const { workspace, chatId, ownerTeamId, mergedCommit, previousWorkspaces = [], previousChats = [] } = record
      const idle = CHANGEABLE.includes(record.status) && !this.records.isOccupied(id)
      if (!idle || !workspace || !chatId || ownerTeamId || mergedCommit) {
        throw new TaskRefusal(
          'Сменить режим можно только между ходами отдельной непринятой задачи. Сначала остановите выполнение и preview.',
        )
      }
      const profile = await inspectWorkspace(workspace.worktree, readOnly, record.root)
      if (consent?.digest !== profile.digest) throw new Error('Просмотрите настройки нового режима')
      if (!readOnly) approveWorkspace(profile, consent)

      // What can't be read now would be missing in the new chat for good.
      const said = (await this.deps.hasChat(chatId)) ? await this.deps.readChat(chatId) : []
      const agreed = agreedIn(record, said)
      const next = await continueTaskWorkspace(workspace, crypto.randomUUID(), profile.checkpoint)
      const message = `Подтверждена новая политика: ${TASK_MODES[mode].label}. Прежний чат и копия сохранены.`
      const changed = await this.records.save(record, 'preparing', message, {
        ...OF_OLD_COPY,
        mode,
        instruction: instruction.trim(),
        agreed: agreed || undefined,
        quality,
        autoMerge: input.autoMerge === true && !readOnly,
        workspace: next,
        workspaceProfile: profile,
        previousWorkspaces: [...previousWorkspaces, workspace],
        previousChats: [...previousChats, chatId],
      })
      try {
        const ready = 'Новый режим готов. Следующий ход запускается отдельно.'
        return await this.preparation.begin(changed, workspace.worktree, ready)
      } catch (error) {
        const message = gitFailure(error)
        // Not "failed", which nothing leads out of: the task has had its turns, and its preparation can go on.
        return this.records.note(changed, 'paused', message, { error: message })
      }
    })
  }
}
