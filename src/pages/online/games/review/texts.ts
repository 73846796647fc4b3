import { localFormat } from '#pages/kit/format'
import { displayName } from '#pages/model/community'
import { plural } from '#shared/base'
import type { CommunityProfile } from '#shared/online/community'
import type { GameRecord } from '../history/index.ts'

export type Profiles = Readonly<Record<number, CommunityProfile>>

export const OUT = { win: 'Победа', loss: 'Поражение', draw: 'Ничья', none: 'Окончена' } as const
export const SOURCE = { bot: 'с ботом', ai: 'с ИИ', aivai: 'ИИ × ИИ', online: 'с человеком' } as const

const DAY_MS = 86_400_000
const hours = localFormat({ hour: '2-digit', minute: '2-digit' })
const days = localFormat({ day: 'numeric', month: 'short' })
const years = localFormat({ day: 'numeric', month: 'short', year: 'numeric' })

const midnight = (ms: number) => new Date(ms).setHours(0, 0, 0, 0)

export function fmtWhen(ms: number, now = Date.now()): string {
  // Rounded: a day on which the clocks change has another length.
  const ago = Math.round((midnight(now) - midnight(ms)) / DAY_MS)
  const sameYear = new Date(ms).getFullYear() === new Date(now).getFullYear()
  const day = ['сегодня', 'вчера'][ago] ?? (sameYear ? days : years)(ms).replace('.', '')
  return `${day}, ${hours(ms)}`
}

/** Counts full moves: one of each side. */
export function movesWord(plies: number): string {
  const moves = Math.ceil(plies / 2)
  return `${moves} ${plural(moves, 'ход', 'хода', 'ходов')}`
}

type Player = GameRecord['players'][number]

export function playerName(player: Player | undefined, profiles: Profiles): string {
  if (!player) return '—'
  if (player.kind === 'me') return 'Вы'
  return player.user ? displayName(profiles[player.user], player.user) : player.name
}
