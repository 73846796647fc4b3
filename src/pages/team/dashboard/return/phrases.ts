import { plural, twoDigits } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import { STANDINGS, type Standing } from './groups.ts'

const PHRASES: Readonly<Record<Standing, [one: string, more: string]>> = {
  waiting: ['ждёт ответа', 'ждут ответа'],
  changed: ['закончил без вас', 'закончили без вас'],
  working: ['работает', 'работают'],
  idle: ['закончил раньше', 'закончили раньше'],
}

/** Empty when no agent reports anything. */
export const summaryLine = (counts: Record<Standing, number>): string =>
  STANDINGS.filter((standing) => counts[standing] > 0)
    .map((standing) => {
      const [one, more] = PHRASES[standing]
      return `${counts[standing]} ${plural(counts[standing], one, more, more)}`
    })
    .join(' · ')

export function fmtDur(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes < 1) return `${seconds} с`
  return minutes < 60 ? `${minutes} мин` : `${Math.floor(minutes / 60)} ч ${twoDigits(minutes % 60)} мин`
}

const VERBS: Readonly<Record<AgentStatus, string>> = { waiting: 'ждёт', working: 'работает', idle: 'закончил' }

export const statusPhrase = (status: AgentStatus, since: number, now: number): string =>
  since ? `${VERBS[status]} ${fmtDur(now - since)}${status === 'idle' ? ' назад' : ''}` : VERBS[status]
