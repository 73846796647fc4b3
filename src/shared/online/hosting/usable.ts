import { NO_ANSWER } from './failures.ts'
import type { HostingServer, ServerRuntime } from './records.ts'

/** Publishing needs a machine that is really there. */
export const isUsable = ({ host, simulated, source, status }: HostingServer): boolean =>
  Boolean(host) && !simulated && (source === 'own' || status === 'active')

/** It may have been starting just then. Whom it has refused it would refuse again, and some lock him out for that. */
export const isAway = ({ state, error }: ServerRuntime): boolean => state === 'unreachable' && error === NO_ANSWER
