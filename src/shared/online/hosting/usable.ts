import { BROKEN_OFF, NO_ANSWER, TOO_SLOW, UNEXPLAINED } from './failures.ts'
import type { HostingServer, ServerRuntime } from './records.ts'

/** For so long what a server has told of itself and its apps is taken for true, and that it can't be reached. */
const HOLDS_MS = { seen: 60_000, away: 15_000 }

/** What may pass by itself. */
const PASSING = [NO_ANSWER, TOO_SLOW, BROKEN_OFF, UNEXPLAINED]

/** Publishing needs a machine that is really there. */
export const isUsable = ({ host, simulated, source, status }: HostingServer): boolean =>
  Boolean(host) && !simulated && (source === 'own' || status === 'active')

/**
 * It should be looked at again: an app may have crashed since, or a server that was starting has done so. Whom it has
 * refused it would refuse again, and some lock him out for that.
 */
export function isOutdated({ state, error = '', checkedAt = 0 }: ServerRuntime): boolean {
  const age = Date.now() - checkedAt
  if (state === 'unreachable') return PASSING.includes(error) && age > HOLDS_MS.away
  return state === 'unknown' || age > HOLDS_MS.seen
}
