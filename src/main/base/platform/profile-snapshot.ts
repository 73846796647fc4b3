import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isInside } from '#shared/platform'
import type { ProfilesSnapshot } from '#shared/window/profiles'
import { COPY_CATEGORIES, categoryHasData } from './copy-categories.ts'
import { activeProfileId, DEFAULT_PROFILE_ID, pathsFor } from './data-roots.ts'
import { liveProfiles } from './instance-markers.ts'
import { readRegistry } from './profile-registry.ts'

export function profilesSnapshot(): ProfilesSnapshot {
  const registry = readRegistry()
  const live = liveProfiles()
  return {
    active: activeProfileId(),
    startup: registry.active,
    profiles: registry.profiles.map((entry) => ({
      ...entry,
      root: pathsFor(entry.id).root,
      hasData: COPY_CATEGORIES.filter(({ id }) => categoryHasData(id, entry.id)).map(({ id }) => id),
      running: live.has(entry.id),
    })),
    categories: COPY_CATEGORIES.map(({ id, label, hint, sensitive = false }) => ({ id, label, hint, sensitive })),
  }
}

/** Bytes on disk. The default profile's folder holds the other profiles too. */
export async function profileSize(id: string): Promise<number> {
  const { app, yelto, root } = pathsFor(id)
  if (id !== DEFAULT_PROFILE_ID) return folderSize(root)
  return (await folderSize(yelto)) + (isInside(yelto, app) ? 0 : await folderSize(app))
}

async function folderSize(dir: string): Promise<number> {
  let total = 0
  const folders: string[] = []
  try {
    const entries = await readdir(dir, { withFileTypes: true })
    const sizes = entries.map((entry) => {
      const path = join(dir, entry.name)
      if (!entry.isDirectory()) return fileSize(path)
      folders.push(path)
      return 0
    })
    for (const size of await Promise.all(sizes)) total += size
  } catch {
    return 0 // a folder that can't be read counts nothing
  }
  for (const folder of folders) total += await folderSize(folder)
  return total
}

async function fileSize(path: string): Promise<number> {
  try {
    return (await stat(path)).size
  } catch {
    return 0
  }
}
