import { localDay, midnightOf } from '../days.ts'
import { addToBucket, type UserStats } from './user-stats.ts'

/** Bounds the file, and the search for a text in its list. */
const SET_CAP = 20_000

/** The steps in which the rules change a user's statistics, for one event at the time `t`. */
export class Tally {
  readonly date: Date
  readonly day: string

  constructor(
    readonly user: UserStats,
    readonly t: number,
  ) {
    this.date = new Date(t)
    this.day = localDay(t)
  }

  num(key: string): number {
    return this.user.nums[key] ?? 0
  }

  set(key: string, value: number): void {
    this.user.nums[key] = value
  }

  inc(key: string, amount = 1): void {
    this.set(key, this.num(key) + amount)
  }

  setMax(key: string, value: unknown): void {
    if (Number.isFinite(value)) this.set(key, Math.max(this.num(key), value as number))
  }

  firstTs(key: string): void {
    this.user.nums[key] ||= this.t
  }

  once(key: string): void {
    this.user.nums[key] ||= 1
  }

  /** Whether the text is new, also when a full set had no room for it. */
  addSet(set: string, text: string): boolean {
    this.user.sets[set] ??= []
    const texts = this.user.sets[set]
    if (texts.includes(text)) return false
    if (texts.length < SET_CAP) texts.push(text)
    return true
  }

  hasYesterday(set: string): boolean {
    return this.user.sets[set]?.includes(localDay(midnightOf(this.t, -1))) ?? false
  }

  /** Adds to today's total, and keeps the record of all days as `<map>_max`. */
  bumpDaily(map: string, amount = 1): void {
    this.setMax(`${map}_max`, addToBucket(this.user.daily, map, this.day, amount))
  }

  bumpHist(map: string, bucket: string | number, amount = 1): void {
    addToBucket(this.user.hist, map, String(bucket), amount)
  }

  /** Counts days in a row, and keeps the record as `<streak>_max`. Answers whether this is the day's first time. */
  bumpDayStreak(set: string, streak: string): boolean {
    if (!this.addSet(set, this.day)) return false
    this.set(streak, this.hasYesterday(set) ? this.num(streak) + 1 : 1)
    this.setMax(`${streak}_max`, this.num(streak))
    return true
  }
}
