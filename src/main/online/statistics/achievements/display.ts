import type { StatsDisplay } from '#shared/online/statistics'
import { HARNESS_CAPS, programCan } from '#shared/programs/harness'
import type { Numbers, UserStats } from '../counters/user-stats.ts'
import { daysSince } from './evaluate.ts'

const WEEKDAYS = ['Вс', 'Пн', 'Вт', 'Ср', 'Чт', 'Пт', 'Сб']
const NOTHING = '—'

/** The fullest bucket; of equal ones the first. */
const argmax = (histogram: Numbers = {}): string | undefined =>
  Object.entries(histogram).sort(([, a], [, b]) => b - a)[0]?.[0]

export function buildDisplay({ nums, hist }: UserStats): StatsDisplay {
  const num = (key: string) => nums[key] ?? 0
  const [minutes, sessions] = [num('total_active_minutes'), num('sessions_total')]
  const kind = argmax(hist.agent_launch_by_type)
  return {
    active_days: num('active_days_total'),
    current_streak: num('active_day_streak'),
    best_streak: num('active_day_streak_max'),
    agents_launched: num('agent_launched_total'),
    typed_chars: num('typed_chars_total'),
    commands: num('command_count'),
    lines_typed: num('pty_lines_total'),
    max_terminals: num('concurrent_panes_max'),
    workspaces: num('workspace_created'),
    total_hours: Math.round(minutes / 6) / 10,
    sessions,
    avg_session_min: sessions > 0 ? Math.round(minutes / sessions) : 0,
    favorite_agent: kind === undefined ? NOTHING : programCan(kind, 'ownKind') ? HARNESS_CAPS[kind].short : 'Терминал',
    busiest_weekday: WEEKDAYS[Number(argmax(hist.agent_launch_by_weekday))] ?? NOTHING,
    days_since_first: daysSince(nums.first_login_ts),
    voice_chars: num('voice_chars_total'),
    tile_equally: num('tile_equally_count'),
  }
}
