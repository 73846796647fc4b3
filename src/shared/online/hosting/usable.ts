import type { HostingServer } from './records.ts'

/** Publishing needs a machine that is really there. */
export const isUsable = ({ host, simulated, source, status }: HostingServer): boolean =>
  Boolean(host) && !simulated && (source === 'own' || status === 'active')
