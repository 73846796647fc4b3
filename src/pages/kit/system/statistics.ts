import type { UsageEvent, UsagePayload } from '#shared/online/statistics'

/** Notes a step of the user for the local statistics; nobody waits for it. */
export function record<Name extends UsageEvent>(event: Name, payload?: UsagePayload<Name>): void {
  yelto.statsRecord(event, payload ?? {})
}
