const DAY_MS = 86_400_000

/** "сегодня в 09:05", "вчера в 23:50" or the date. */
export function fmtWhen(at: number, now = Date.now()): string {
  const date = new Date(at)
  const time = date.toLocaleTimeString('ru', { hour: '2-digit', minute: '2-digit' })
  const today = new Date(now).setHours(0, 0, 0, 0)
  if (at >= today) return `сегодня в ${time}`
  if (at >= today - DAY_MS) return `вчера в ${time}`
  return `${date.toLocaleDateString('ru', { day: 'numeric', month: 'short' })} в ${time}`
}
