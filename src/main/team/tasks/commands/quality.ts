import { isRecord } from '#shared/base'
import type { TaskQuality } from '#shared/team/tasks'

const MOST_COMMANDS = 20
const MOST_COMMAND = 4000

export const isCommand = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MOST_COMMAND && !value.includes('\0')

const isWholeWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most

export function validateQuality(raw: unknown): TaskQuality {
  const { commands, timeoutMs, maxFixAttempts } = isRecord(raw) ? raw : {}
  const usable = Array.isArray(commands) && commands.length > 0 && commands.length <= MOST_COMMANDS
  if (!usable || !commands.every(isCommand)) throw new Error('Укажите хотя бы одну проверку проекта')
  if (!isWholeWithin(timeoutMs, 1000, 1_800_000) || !isWholeWithin(maxFixAttempts, 0, 10)) {
    throw new Error('Недопустимые ограничения проверок')
  }
  return { commands: commands.map((command) => command.trim()), timeoutMs, maxFixAttempts }
}
