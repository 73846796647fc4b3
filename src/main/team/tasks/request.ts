import { resolve } from 'node:path'
import { sha256 } from '#shared/platform'
import { CHAT_ENGINES } from '#shared/programs/chats'
import {
  isUuid,
  TASK_RIGHTS,
  type TaskCreateInput,
  type TaskQuality,
  TEAM_MODES,
  taskIsReadOnly,
  taskMode,
  taskModel,
} from '#shared/team/tasks'
import { validateQuality } from './commands/quality.ts'

export const MOST_INSTRUCTION = 100_000
export const MOST_TITLE = 200

/** For an analysis, which runs no commands. */
const READ_ONLY_QUALITY: TaskQuality = { commands: [], timeoutMs: 600_000, maxFixAttempts: 0 }

export const qualityFor = (readOnly: boolean, given: unknown): TaskQuality =>
  readOnly ? { ...READ_ONLY_QUALITY } : validateQuality(given)

export const isFilled = (value: unknown, most = Number.POSITIVE_INFINITY): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most

/** What was asked for, checked, and a digest by which the same request is known again. */
export function normalizeRequest(input: Partial<TaskCreateInput>) {
  const { id, root, title, instruction, teamMode = 'solo', ownerTeamId, workspaceConsent } = input
  const engine = CHAT_ENGINES.find((known) => known === input.engine)
  const filled = isFilled(root) && isFilled(title, MOST_TITLE) && isFilled(instruction, MOST_INSTRUCTION)
  if (!isUuid(id) || !filled || !engine) throw new Error('Проверьте параметры задачи')
  if (input.confirmedQuality !== true) throw new Error('Подтвердите команды проверки и создание отдельной копии')
  const mode = taskMode(input.mode)
  const readOnly = taskIsReadOnly(mode)
  const knownTeam = ['solo', ...TEAM_MODES].includes(teamMode)
  if (!knownTeam || !(ownerTeamId === undefined || isUuid(ownerTeamId))) throw new Error('Некорректная команда')

  const { commands, timeoutMs, maxFixAttempts } = qualityFor(readOnly, input.quality)
  const model = taskModel(input.model)
  // The digest is stored, so neither the fields nor their order may ever change.
  const request = {
    root: resolve(root),
    title: title.trim(),
    instruction: instruction.trim(),
    engine,
    model,
    mode,
    teamMode,
    ownerTeamId,
    quality: { commands, timeoutMs, maxFixAttempts },
    autoMerge: input.autoMerge === true && !readOnly,
  }
  const requestHash = sha256(JSON.stringify({ ...request, workspaceConsent }))
  const permissionMode = TASK_RIGHTS.find((known) => known === input.permissionMode)
  return { ...request, id, requestHash, permissionMode, folder: isFilled(input.folder) ? input.folder : request.root }
}
