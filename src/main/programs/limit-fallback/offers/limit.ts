import { known } from '#main/programs/sessions'
import type { LimitNotice, ProviderAvailability } from '#shared/programs/limits'

/** Session files and hooks name the limit; a screen only shows text that looks like one. */
const isSure = ({ source }: LimitNotice): boolean => source !== 'screen'

/** What is known of one limit. The surer notice counts, and the other fills in what it lacks. */
export function mergeLimit(before: LimitNotice, next: LimitNotice): LimitNotice {
  const [main, other] = isSure(next) && !isSure(before) ? [next, before] : [before, next]
  return { ...other, ...known(main), kind: main.kind === 'unknown' ? other.kind : main.kind }
}

/** The user may have the conversation go on there. */
export const runnable = ({ status }: ProviderAvailability): boolean =>
  status === 'available' || status === 'available-unverified' || status === 'available-paid'
