import { plural } from '#shared/base'
import type { PaneRow, PanesSnapshot } from './service/records.ts'

export type Group = 'you' | 'agent' | 'stalled' | 'waiting' | 'done'

export const ORDER: readonly Group[] = ['you', 'agent', 'stalled', 'waiting', 'done']

export const LABEL: Readonly<Record<Group, string>> = {
  you: 'ваш ход',
  agent: 'работает',
  stalled: 'брошено',
  waiting: 'ждём',
  done: 'готово',
}

export function groupOf({ state_live, state }: Pick<PaneRow, 'state' | 'state_live'>): Group {
  const effective = state_live ?? state
  if (effective === 'empty') return 'done'
  return ORDER.find((group) => group === effective) ?? 'stalled'
}

/** Changes with the case, so that one that was skipped takes its place again once there is news. */
export const changeKey = ({ id, last }: Pick<PaneRow, 'id' | 'last'>): string => `${id}:${last}`

/** When each case was skipped, by its `changeKey`. */
export type Skips = Readonly<Record<string, number>>

/** What waits for the user: the service's order, then what he has skipped, the longest ago first. */
export function queueOf({ workspaces, closed, goals, queue }: PanesSnapshot, skips: Skips): PaneRow[] {
  const rows = new Map([...workspaces.flatMap(({ panes }) => panes), ...closed, ...goals].map((row) => [row.id, row]))
  const skippedAt = (row: PaneRow) => skips[changeKey(row)] ?? 0
  return [...new Set(queue)].flatMap((id) => rows.get(id) ?? []).sort((one, other) => skippedAt(one) - skippedAt(other))
}

export const casesWord = (count: number): string => plural(count, 'дело', 'дела', 'дел')

/** From hours; nothing when they are not known. */
export function ageText(hours: number | undefined): string {
  if (hours === undefined) return ''
  if (hours < 1) return `${Math.max(1, Math.round(hours * 60))} мин`
  return hours < 24 ? `${Math.round(hours)} ч` : `${Math.round(hours / 24)} д`
}

export function sinceText(hours: number | undefined): string {
  if (hours === undefined) return ''
  return hours < 1 ? 'только что' : `${ageText(hours)} назад`
}

const OLD_HOURS = 72

export const isOld = ({ age_h = 0 }: PaneRow): boolean => age_h > OLD_HOURS
