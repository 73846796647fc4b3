import { randomUUID } from 'node:crypto'
import { copyFile } from 'node:fs/promises'
import type { BrowserProfile, BrowserProfiles } from '#shared/browser'
import { objectOrEmpty, textOrEmpty } from '#shared/forms'
import { atomicJsonFile } from '#shared/platform'
import { foldSpaces } from '#shared/texts'

const MAX_PROFILES = 32
const NAME_LENGTH = 48
const PALETTE = ['#7c5cff', '#2ec4a6', '#e8a33d', '#e06c75', '#56b6c2', '#c678dd']

const cleanName = (name: unknown) => foldSpaces(textOrEmpty(name)).slice(0, NAME_LENGTH)

const makeDefault = (): BrowserProfiles => ({
  profiles: [{ id: 'main', name: 'Основной', color: PALETTE[0], createdAt: Date.now() }],
  defaultId: 'main',
})

/** Null for a file without a single profile. */
function normalizeProfiles(value: unknown): BrowserProfiles | null {
  const file = objectOrEmpty(value)
  const profiles: BrowserProfile[] = []
  for (const { id, name, color, createdAt } of (Array.isArray(file.profiles) ? file.profiles : []).map(objectOrEmpty)) {
    if (typeof id !== 'string' || !/^[a-z\d][a-z\d-]{0,63}$/i.test(id) || profiles.some((known) => known.id === id))
      continue
    profiles.push({
      id,
      name: cleanName(name) || id,
      ...(typeof color === 'string' && /^#[\da-f]{3,8}$/i.test(color) && { color }),
      createdAt: typeof createdAt === 'number' ? createdAt : Date.now(),
    })
  }
  const kept = profiles.slice(0, MAX_PROFILES)
  const byDefault = kept.find(({ id }) => id === file.defaultId) ?? kept[0]
  return byDefault ? { profiles: kept, defaultId: byDefault.id } : null
}

/** A change that cannot be written holds for this run. */
export async function loadProfiles(path: string) {
  let unread = false
  const store = atomicJsonFile<BrowserProfiles>(path, {
    normalize: normalizeProfiles,
    fallback() {
      unread = true
      return makeDefault()
    },
  })
  let file = await store.load()

  async function save(next: BrowserProfiles): Promise<BrowserProfiles> {
    file = next
    await store
      .write(next)
      .catch((error) => console.error('[browser] не удалось сохранить browser-profiles.json:', error))
    return file
  }
  // Where there is no file, there is nothing to keep.
  if (unread) await copyFile(path, `${path}.broken-${Date.now()}`).catch(() => {})
  if (unread) await save(file)

  const has = (id: string | undefined) => file.profiles.some((profile) => profile.id === id)

  return {
    list: () => file,
    /** The id itself when a profile has it, else the default one's. */
    resolveProfile: (id?: string): string => (id && has(id) ? id : file.defaultId),
    mayDelete: (id: string): boolean => has(id) && file.profiles.length > 1,

    async createProfile(name: string) {
      const { profiles } = file
      if (profiles.length >= MAX_PROFILES) return file
      const id = randomUUID().replaceAll('-', '').slice(0, 12)
      const color = PALETTE[profiles.length % PALETTE.length]
      return save({
        ...file,
        profiles: [...profiles, { id, name: cleanName(name) || 'Профиль', color, createdAt: Date.now() }],
      })
    },

    renameProfile: (id: string, name: string) =>
      save({
        ...file,
        profiles: file.profiles.map((each) =>
          each.id === id ? { ...each, name: cleanName(name) || each.name } : each,
        ),
      }),

    setDefaultProfile: async (id: string) => (has(id) ? save({ ...file, defaultId: id }) : file),

    forget(id: string) {
      const profiles = file.profiles.filter((profile) => profile.id !== id)
      return save({ profiles, defaultId: file.defaultId === id ? profiles[0]!.id : file.defaultId })
    },
  }
}

export type Profiles = Awaited<ReturnType<typeof loadProfiles>>
