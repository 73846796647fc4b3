export type Tier = 'bronze' | 'silver' | 'gold' | 'platinum' | 'secret'

export interface Achievement {
  id: string
  title: string
  description: string
  /** A heading, in Russian. */
  category: string
  tier: Tier
  /** An emoji. */
  icon: string
  /** The number of the statistics that has to reach the threshold. */
  metric: string
  threshold: number
  /** Icon and texts stay hidden until it is unlocked. */
  secret: boolean
  /** What a toast says in place of the description. */
  flavor: string
}

export interface AchievementView extends Achievement {
  unlocked: boolean
  cur: number
  need: number
}

/** The numbers of the statistics cards. */
export interface StatsDisplay {
  active_days: number
  current_streak: number
  best_streak: number
  agents_launched: number
  typed_chars: number
  commands: number
  lines_typed: number
  max_terminals: number
  workspaces: number
  total_hours: number
  sessions: number
  avg_session_min: number
  favorite_agent: string
  busiest_weekday: string
  days_since_first: number
  voice_chars: number
  tile_equally: number
}

export interface StatsSnapshot {
  /** No user is signed in. */
  guest: boolean
  unlockedCount: number
  total: number
  display: StatsDisplay
  achievements: AchievementView[]
}
