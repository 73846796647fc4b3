// What browser storages leave on the disk goes when nobody needs it any more.

import type { DesktopWindow, WebHost } from '#desktop'
import { messageOf } from '#shared/base'
import type { BrowserProfiles } from '#shared/browser'
import type { LoadedState } from '#shared/window/state'
import type { Owners } from './agents/owners.ts'
import { isoProfileId } from './agents/ownership.ts'
import type { Credentials } from './logins/credentials.ts'
import type { Profiles } from './profiles.ts'
import type { Panes } from './records.ts'
import { partitionFor, type SessionFor } from './sessions.ts'
import type { Tabs } from './tabs.ts'

const HOUR = 60 * 60 * 1000
const IDLE_CACHE_MS = 7 * 24 * HOUR
const ORPHAN_MS = 24 * HOUR
const ISOLATED = partitionFor('iso-')
const profileIn = (partition: string) => partition.slice(partitionFor('').length)

export interface UpkeepDeps {
  panes: Panes
  tabs: Pick<Tabs, 'setPaneProfile' | 'mayLeavePages'>
  web: Pick<WebHost, 'stored'>
  sessionFor: SessionFor
  profiles: Pick<Profiles, 'list' | 'mayDelete' | 'heirOf' | 'forget'>
  credentials: Pick<Credentials, 'forgetProfileCredentials'>
  owners: Pick<Owners, 'isProfileFree'>
}

/** The agent panes that may still want their isolated storage. */
const keptAgentPanes = ({ workspaces }: LoadedState) =>
  workspaces
    .flatMap(({ panes }) => panes)
    .flatMap(({ id, browser }) => [id, ...(browser?.tabs ?? []).flatMap(({ agent }) => agent?.paneId ?? [])])

export function createUpkeep({ panes, tabs, web, sessionFor, profiles, credentials, owners }: UpkeepDeps) {
  async function erase(partition: string) {
    const profileId = profileIn(partition)
    await sessionFor(profileId).erase({ keepFolder: false })
    await credentials.forgetProfileCredentials(profileId)
  }

  return {
    /**
     * The profile's panes go on in the default one: their next page would fill the emptied storage again. So their pages may
     * ask the human first, over this window; the profile stays if he does.
     */
    async deleteProfile(profileId: string, window: DesktopWindow): Promise<BrowserProfiles> {
      const ofProfile = [...panes.values()].filter((pane) => pane.profileId === profileId)
      const mayGo = profiles.mayDelete(profileId) && (await tabs.mayLeavePages(window, ofProfile))
      // Another window may have deleted it during the question.
      if (!mayGo || !profiles.mayDelete(profileId)) return profiles.list()
      const heir = profiles.heirOf(profileId)
      for (const pane of panes.values()) if (pane.profileId === profileId) tabs.setPaneProfile(pane, heir)
      await credentials.forgetProfileCredentials(profileId)
      // As long as it is listed, the user can try again.
      await sessionFor(profileId)
        .erase({ keepFolder: true })
        .catch((error) => {
          console.error('[browser] не удалось стереть данные партиции:', error)
          throw new Error(`Профиль не удалён: его логины и куки не стёрлись (${messageOf(error)}). Повторите удаление.`)
        })
      // Another window may have deleted the last other one.
      const saved = profiles.mayDelete(profileId) ? profiles.forget(profileId) : profiles.list()
      for (const pane of panes.values()) tabs.setPaneProfile(pane, pane.profileId)
      return saved
    },

    /** Clears the caches of one profile or of all; answers of how many. */
    async clearProfileCaches(profileId?: string): Promise<number> {
      const chosen = profiles.list().profiles.filter(({ id }) => !profileId || id === profileId)
      const clear = ({ id }: (typeof chosen)[number]) =>
        sessionFor(id)
          .clearCaches()
          .then(
            () => true,
            (error) => console.error('[browser] не удалось очистить кэш профиля', id, error),
          )
      return (await Promise.all(chosen.map(clear))).filter(Boolean).length
    },

    /** The caches of profiles that nobody has used for a week only take up room. */
    async trimIdlePartitionCaches(): Promise<void> {
      for (const { name, usedAt } of await web.stored()) {
        const idle = name.startsWith(partitionFor('')) && Date.now() - usedAt >= IDLE_CACHE_MS
        if (idle)
          await sessionFor(profileIn(name))
            .trimCaches()
            .catch(() => {}) // tried again the next day
      }
    },

    /** The agent pane has been removed, and with it the accounts that only its isolated tabs were signed in to. */
    async purgeIsoPartition(agentPaneId: string): Promise<void> {
      const profileId = isoProfileId(agentPaneId)
      const partition = partitionFor(profileId)
      const isStored = (await web.stored()).some(({ name }) => name === partition)
      if (!isStored || !owners.isProfileFree(profileId)) return
      await erase(partition).catch((error) =>
        console.error('[browser] не удалось стереть данные изолированной партиции:', error),
      )
    },

    /**
     * An agent pane may have been removed while its storage was in use, or right before the application ended.
     * `saved`: the workspaces as they are now.
     */
    async sweepOrphanIsoPartitions(saved: LoadedState): Promise<void> {
      const kept = new Set(keptAgentPanes(saved).map((id) => partitionFor(isoProfileId(id)).toLowerCase()))
      let erased = 0
      for (const { name, usedAt } of await web.stored()) {
        const isOrphan = name.startsWith(ISOLATED) && !kept.has(name.toLowerCase()) && Date.now() - usedAt >= ORPHAN_MS
        if (!isOrphan || !owners.isProfileFree(profileIn(name))) continue
        await erase(name).then(
          () => erased++,
          (error) => console.error('[browser] не удалось убрать партицию', name, error),
        )
      }
      if (erased > 0) console.log('[browser] убрано изолированных партиций сирот:', erased)
    },
  }
}
