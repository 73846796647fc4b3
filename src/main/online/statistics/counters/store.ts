import { isRecord, serialQueue } from '#shared/base'
import type { Achievement, StatsSnapshot } from '#shared/online/statistics'
import { readWithBackup, writeJsonAtomic } from '#shared/platform'
import { buildDisplay } from '../achievements/display.ts'
import { buildAchievementViews, evaluate } from '../achievements/evaluate.ts'
import { TOTAL_ACHIEVEMENTS } from '../achievements/table.ts'
import { applyEvent } from './event-rules.ts'
import type { Running } from './pane-rules.ts'
import { emptyTable, mergeInto, normalizeUser, tableOf, type UserStats } from './user-stats.ts'

/** The key of whoever is not signed in. */
const ANON = '__anon__'
const SAVE_DEBOUNCE_MS = 700

/** A file that nobody may read now blocks all writing, also when its backup serves: the next start may read it. */
async function readUsers(path: string): Promise<{ byUser: Record<string, UserStats>; blocked: boolean }> {
  const { value, blocked } = await readWithBackup(path, (file) =>
    isRecord(file) ? tableOf(file.byUser, normalizeUser) : null,
  )
  if (blocked) console.error('[stats] stats.json не прочитан — запись отключена до следующего запуска')
  return { byUser: value ?? emptyTable(), blocked }
}

/** `announce` gets the achievements that one event unlocked. */
export async function loadStats(path: string, announce: (unlocked: Achievement[]) => void) {
  const { byUser, blocked } = await readUsers(path)
  const running: Running = { panes: new Map(), commands: [] }
  const writes = serialQueue()
  let key = ANON
  let timer: NodeJS.Timeout | undefined

  const current = () => (byUser[key] ??= normalizeUser())

  function save(): void {
    clearTimeout(timer)
    timer = undefined
    writes
      .run(() => writeJsonAtomic(path, { version: 1, byUser }, { pretty: false }))
      .catch((error) => console.error('[stats] не удалось сохранить stats.json:', error))
  }

  function scheduleSave(): void {
    clearTimeout(timer)
    if (!blocked) timer = setTimeout(save, SAVE_DEBOUNCE_MS)
  }

  return {
    /** Never fails. */
    recordEvent(name: string, payload: Record<string, unknown>, arrived: number): void {
      try {
        applyEvent(current(), { name, payload, arrived }, running)
        const unlocked = evaluate(current())
        scheduleSave()
        if (unlocked.length > 0) announce(unlocked)
      } catch (error) {
        console.error('[stats] recordEvent', name, 'ошибка:', error)
      }
    },

    getStatsSnapshot: (): StatsSnapshot => ({
      guest: key === ANON,
      unlockedCount: current().unlocked.length,
      total: TOTAL_ACHIEVEMENTS,
      display: buildDisplay(current()),
      achievements: buildAchievementViews(current()),
    }),

    /** A user who signs in takes over what was done as a guest. */
    onAccountChanged(userId: string | undefined): void {
      const before = key
      key = userId?.trim().toLowerCase() || ANON
      const guest = byUser[ANON]
      if (key === ANON || key === before || !guest) return
      mergeInto(current(), guest)
      byUser[ANON] = normalizeUser()
      scheduleSave()
    },

    flush(): Promise<void> {
      if (timer) save()
      return writes.settled()
    },
  }
}

export type StatsStore = Awaited<ReturnType<typeof loadStats>>
