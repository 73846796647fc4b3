import type { Partition, PartitionRules, WebHost } from '#desktop'
import type { Profiles } from './profiles.ts'

export const partitionFor = (profileId: string): string => `agent-${profileId}`

export interface SessionsDeps {
  web: Pick<WebHost, 'partition'>
  rules: PartitionRules
  profiles: Pick<Profiles, 'localSites'>
}

/** The storage of a profile, with the local addresses that the user has allowed to its sites. */
export function createSessions({ web, rules, profiles }: SessionsDeps) {
  return function sessionFor(profileId: string): Partition {
    const localAccess = () => profiles.localSites(profileId).flatMap(({ origin, allowed }) => (allowed ? origin : []))
    return web.partition(partitionFor(profileId), { ...rules, localAccess })
  }
}

export type SessionFor = ReturnType<typeof createSessions>
