import { fmtUsd, tokensCounted } from '#pages/kit/format'
import type { ChatUsage } from '#shared/programs/chats'
import { programOptions } from '#shared/programs/harness'
import { TASK_MODES, type TaskMode, type TaskStatus, taskIsReadOnly } from '#shared/team/tasks'

export const STATUS_LABELS: Readonly<Record<TaskStatus, string>> = {
  preparing: 'Подготовка',
  queued: 'В очереди',
  running: 'Агент работает',
  checking: 'Проверка',
  ready: 'Можно принять',
  merging: 'Слияние',
  done: 'Принято',
  paused: 'Нужно внимание',
  failed: 'Не создана',
  archiving: 'Архивирование',
  archived: 'В архиве',
}

const FIRST_ENGINE = 'codex'

/** In the order of the menus. */
export const ENGINE_OPTIONS = [true, false].flatMap((first) =>
  programOptions('chats', 'short').filter(({ value }) => (value === FIRST_ENGINE) === first),
)

export const MODE_OPTIONS = (Object.keys(TASK_MODES) as TaskMode[]).map((value) => ({
  value,
  label: TASK_MODES[value].label + (taskIsReadOnly(value) ? ' · только чтение' : ''),
}))

export const MODEL_HINT = 'Пусто — настройка движка; OpenCode: provider/model'

export function usageText(usage: ChatUsage): string {
  const { inputTokens, outputTokens, cacheReadTokens, cacheCreateTokens, costUsd, costSource } = usage
  const tokens = tokensCounted(inputTokens + outputTokens + cacheReadTokens + cacheCreateTokens)
  if (costSource === 'unavailable') return `${tokens} · стоимость недоступна`
  return `${tokens} · ${costSource === 'provider' ? '' : '≈ '}${fmtUsd(costUsd)}`
}
