import type { FallbackCandidate, LimitFallbackOffer } from '#shared/programs/limits'

export interface Plan {
  /** "wait", or the id of a candidate */
  choice?: string
  /** Known to have something left; the conversation may move there by itself. */
  verified?: FallbackCandidate
  /** the limit's reset, while that lies ahead */
  resetsAt?: number
}

/** What is best for a pane at its limit: a reset that is near, the same program, then any other place. */
export function planOffer(
  { candidates, from, limit }: Pick<LimitFallbackOffer, 'candidates' | 'from' | 'limit'>,
  now: number,
  waitThresholdMs: number,
): Plan {
  const resetsAt = limit.resetsAt !== undefined && limit.resetsAt > now ? limit.resetsAt : undefined
  const ready = candidates.filter(({ status }) => status === 'ready')
  const has = (candidate: FallbackCandidate, ...statuses: string[]) =>
    statuses.includes(candidate.availability?.status ?? '')
  const verified =
    ready.find(
      (candidate) =>
        candidate.provider === from &&
        candidate.kind !== 'provider' &&
        has(candidate, 'available', 'available-unverified'),
    ) ?? ready.find((candidate) => has(candidate, 'available'))

  const near = resetsAt !== undefined && resetsAt - now <= waitThresholdMs
  const place = (verified ?? ready[0])?.id
  const choice = near ? 'wait' : (place ?? (resetsAt === undefined ? undefined : 'wait'))
  return { choice, verified, resetsAt }
}
