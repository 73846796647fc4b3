import type { ProviderId } from '#shared/programs/sessions'

/** Of each program's latest listing. */
const counts = new Map<ProviderId, number>()

export function noteUnreadable(provider: ProviderId, count: number, sample?: string) {
  counts.set(provider, count)
  if (count === 0) return
  console.warn(`[sessions] ${provider}: не прочитано файлов бесед: ${count}${sample ? ` (например ${sample})` : ''}`)
}

export const unreadableTotal = (providers: readonly ProviderId[]): number =>
  providers.reduce((sum, provider) => sum + (counts.get(provider) ?? 0), 0)
