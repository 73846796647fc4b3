import type { FallbackCandidate, LimitFallbackOffer } from '#shared/programs/limits'

export interface Plan {
  /** "wait", or the id of a candidate */
  choice?: string
  /** Known to have something left: only there the conversation may move by itself. */
  verified?: FallbackCandidate
  /** the limit's reset, while that lies ahead */
  resetsAt?: number
}

/** What is best for a pane at its limit: a reset that is near, the same program, then any other place. */
export function planOffer(
  { candidates, from, limit, mode }: Pick<LimitFallbackOffer, 'candidates' | 'from' | 'limit' | 'mode'>,
  now: number,
  waitThresholdMs: number,
): Plan {
  const resetsAt = limit.resetsAt !== undefined && limit.resetsAt > now ? limit.resetsAt : undefined
  const ready = candidates.filter(({ status }) => status === 'ready')
  const isFree = ({ availability }: FallbackCandidate) => availability?.status === 'available'
  const sameProgram = ready.filter(({ provider, kind }) => provider === from && kind !== 'provider')
  const verified = sameProgram.find(isFree) ?? ready.find(isFree)
  // Whoever is asked may also try an account of which nothing is known.
  const nearest =
    mode === 'ask' ? sameProgram.find(({ availability }) => availability?.status !== 'available-paid') : undefined

  const near = resetsAt !== undefined && resetsAt - now <= waitThresholdMs
  const place = (nearest ?? verified ?? ready[0])?.id
  const choice = near ? 'wait' : (place ?? (resetsAt === undefined ? undefined : 'wait'))
  return { choice, verified, resetsAt }
}
