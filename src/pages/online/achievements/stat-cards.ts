import { fmtCount } from '#pages/kit/format'
import type { StatsDisplay } from '#shared/online/statistics'

interface StatRow {
  key: keyof StatsDisplay
  label: string
  /** Shown in the accent colour. */
  accent?: true
}

/** In the order of the achievements window. */
export const STAT_CARDS: readonly StatRow[] = [
  { key: 'active_days', label: 'Активных дней', accent: true },
  { key: 'current_streak', label: 'Серия сейчас' },
  { key: 'best_streak', label: 'Лучшая серия' },
  { key: 'max_terminals', label: 'Терминалов разом', accent: true },
  { key: 'agents_launched', label: 'Запусков агентов' },
  { key: 'lines_typed', label: 'Строк введено' },
  { key: 'typed_chars', label: 'Символов набрано' },
  { key: 'commands', label: 'Команд (Enter)' },
  { key: 'total_hours', label: 'Часов в работе' },
  { key: 'sessions', label: 'Сессий' },
  { key: 'avg_session_min', label: 'Сессия в среднем, мин' },
  { key: 'workspaces', label: 'Воркспейсов создано' },
  { key: 'favorite_agent', label: 'Любимый агент', accent: true },
  { key: 'busiest_weekday', label: 'Пиковый день' },
  { key: 'days_since_first', label: 'Дней с первого входа' },
  { key: 'voice_chars', label: 'Символов голосом' },
]

/** A value short enough for its card. */
export const fmt = (value: number | string): string => (typeof value === 'string' ? value : fmtCount(value))
