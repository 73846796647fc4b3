export interface TimeControl {
  /** Seconds on each clock; 0 for a game without clocks. */
  base: number
  /** Seconds that each move adds. */
  inc: number
}

export type Speed = 'bullet' | 'blitz' | 'rapid' | 'classical' | 'free'

export const SPEED_LABEL: Readonly<Record<Speed, string>> = {
  bullet: 'Пуля',
  blitz: 'Блиц',
  rapid: 'Рапид',
  classical: 'Классика',
  free: 'Без часов',
}

/** The moves of one side in a usual game. */
const USUAL_MOVES = 40

export function speedOf(tc?: TimeControl | null): Speed {
  if (!tc || tc.base <= 0) return 'free'
  const seconds = tc.base + USUAL_MOVES * tc.inc
  if (seconds < 180) return 'bullet'
  if (seconds < 480) return 'blitz'
  return seconds < 1500 ? 'rapid' : 'classical'
}

export function tcLabel(tc?: TimeControl | null): string {
  if (!tc || tc.base <= 0) return SPEED_LABEL.free
  const minutes = Math.round(tc.base / 6) / 10
  return tc.inc ? `${minutes} + ${tc.inc}` : `${minutes} мин`
}

/** What online games offer, in the order shown. A choice is kept by its place in this list. */
export const TIME_CONTROLS: readonly { tc: TimeControl; label: string }[] = [
  { base: 60, inc: 0 },
  { base: 180, inc: 2 },
  { base: 300, inc: 0 },
  { base: 600, inc: 0 },
  { base: 900, inc: 10 },
  { base: 0, inc: 0 },
].map((tc) => ({ tc, label: tcLabel(tc) }))
