// What browser storages leave on the disk goes when nobody needs it any more.

import type { LoadedState } from '#shared/window/state'
import { isoProfileId } from './agents/owners.ts'
import { type BrowserTabManager, partitionFor } from './manager.ts'

const HOUR = 60 * 60 * 1000
const IDLE_CACHE_MS = 7 * 24 * HOUR
const ORPHAN_MS = 24 * HOUR
const ISOLATED = partitionFor('iso-')
const profileIn = (partition: string) => partition.slice(partitionFor('').length)

/** The caches of profiles that nobody has used for a week only take up room. */
export async function trimIdlePartitionCaches(manager: BrowserTabManager): Promise<void> {
  for (const { name, usedAt } of await manager.deps.web.stored()) {
    const idle = name.startsWith(partitionFor('')) && Date.now() - usedAt >= IDLE_CACHE_MS
    if (idle)
      await manager
        .sessionFor(profileIn(name))
        .clearCaches()
        .catch(() => {}) // tried again at the next start
  }
}

async function erase(manager: BrowserTabManager, partition: string) {
  const profileId = profileIn(partition)
  await manager.sessionFor(profileId).erase({ keepFolder: false })
  await manager.logins.credentials.forgetProfileCredentials(profileId)
}

/** The agent pane has been removed, and with it the accounts that only its isolated tabs were signed in to. */
export async function purgeIsoPartition(manager: BrowserTabManager, agentPaneId: string): Promise<void> {
  const partition = partitionFor(isoProfileId(agentPaneId))
  const isStored = (await manager.deps.web.stored()).some(({ name }) => name === partition)
  if (!isStored || !manager.agents.owners.isoPartitionFree(agentPaneId)) return
  await erase(manager, partition).catch((error) =>
    console.error('[browser] не удалось стереть данные изолированной партиции:', error),
  )
}

/** The agent panes that may still want their isolated storage. */
export const keptAgentPanes = ({ workspaces }: LoadedState): string[] =>
  workspaces
    .flatMap(({ panes }) => panes)
    .flatMap(({ id, browser }) => [id, ...(browser?.tabs ?? []).flatMap(({ agent }) => agent?.paneId ?? [])])

/** A pane may have been removed while its storage was in use, or right before the application ended. */
export async function sweepOrphanIsoPartitions(
  manager: BrowserTabManager,
  agentPaneIds: readonly string[],
): Promise<void> {
  const kept = new Set(agentPaneIds.map((id) => partitionFor(isoProfileId(id)).toLowerCase()))
  let erased = 0
  for (const { name, usedAt } of await manager.deps.web.stored()) {
    const isOrphan = name.startsWith(ISOLATED) && !kept.has(name.toLowerCase()) && Date.now() - usedAt >= ORPHAN_MS
    if (!isOrphan) continue
    await erase(manager, name).then(
      () => erased++,
      (error) => console.error('[browser] не удалось убрать партицию', name, error),
    )
  }
  if (erased > 0) console.log('[browser] убрано изолированных партиций сирот:', erased)
}
