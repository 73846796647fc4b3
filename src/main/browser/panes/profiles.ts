import { randomUUID } from 'node:crypto'
import { foldSpaces, objectOrEmpty, textOrEmpty } from '#shared/base'
import type { BrowserProfile, BrowserProfiles, LocalSite } from '#shared/browser'
import { atomicJsonFile } from '#shared/platform'

const MAX_PROFILES = 32
const NAME_LENGTH = 48
const MAX_LOCAL_SITES = 200
const PALETTE = ['#7c5cff', '#2ec4a6', '#e8a33d', '#e06c75', '#56b6c2', '#c678dd']

const cleanName = (name: unknown) => foldSpaces(textOrEmpty(name)).slice(0, NAME_LENGTH)

const makeDefault = (): BrowserProfiles => ({
  profiles: [{ id: 'main', name: 'Основной', color: PALETTE[0], createdAt: Date.now() }],
  defaultId: 'main',
})

const isLocalSite = ({ origin, allowed }: Record<string, unknown>) =>
  typeof origin === 'string' &&
  URL.canParse(origin) &&
  new URL(origin).origin === origin &&
  typeof allowed === 'boolean'

function localSitesOf(value: unknown): LocalSite[] {
  const sites = (Array.isArray(value) ? value : []).map(objectOrEmpty).filter(isLocalSite)
  return sites.slice(-MAX_LOCAL_SITES).map(({ origin, allowed }) => ({ origin, allowed }) as LocalSite)
}

/** Null for a file without a single profile. */
function normalizeProfiles(value: unknown): BrowserProfiles | null {
  const file = objectOrEmpty(value)
  const profiles: BrowserProfile[] = []
  for (const entry of (Array.isArray(file.profiles) ? file.profiles : []).map(objectOrEmpty)) {
    const { id, name, color, createdAt } = entry
    const localSites = localSitesOf(entry.localSites)
    if (typeof id !== 'string' || !/^[a-z\d][a-z\d-]{0,63}$/i.test(id) || profiles.some((known) => known.id === id))
      continue
    profiles.push({
      id,
      name: cleanName(name) || id,
      ...(typeof color === 'string' && /^#[\da-f]{3,8}$/i.test(color) && { color }),
      createdAt: typeof createdAt === 'number' ? createdAt : Date.now(),
      ...(localSites.length > 0 && { localSites }),
    })
  }
  const kept = profiles.slice(0, MAX_PROFILES)
  const byDefault = kept.find(({ id }) => id === file.defaultId) ?? kept[0]
  return byDefault ? { profiles: kept, defaultId: byDefault.id } : null
}

/** What the user sets up counts once it is written; an answer or a deletion that cannot be written holds for this run. */
export async function loadProfiles(path: string) {
  let isNew = false
  const store = atomicJsonFile<BrowserProfiles>(path, {
    normalize: normalizeProfiles,
    fallback() {
      isNew = true
      return makeDefault()
    },
  })
  let file = await store.load()

  async function hold(next: BrowserProfiles): Promise<BrowserProfiles> {
    file = next
    await store
      .write(next)
      .catch((error) => console.error('[browser] не удалось сохранить browser-profiles.json:', error))
    return file
  }
  async function save(next: BrowserProfiles): Promise<BrowserProfiles> {
    const before = file
    file = next
    try {
      await store.write(next)
    } catch (error) {
      if (file === next) file = before
      throw error
    }
    return file
  }
  if (isNew) await hold(file)

  const has = (id: string | undefined) => file.profiles.some((profile) => profile.id === id)
  const withProfile = (id: string, changed: (profile: BrowserProfile) => Partial<BrowserProfile>) => ({
    ...file,
    profiles: file.profiles.map((each) => (each.id === id ? { ...each, ...changed(each) } : each)),
  })

  /** The default one once a profile is gone; that of its panes too. */
  function heirOf(id: string): string {
    const others = file.profiles.filter((profile) => profile.id !== id)
    return (others.find((other) => other.id === file.defaultId) ?? others[0]!).id
  }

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

    renameProfile: async (id: string, name: string) =>
      save(withProfile(id, (profile) => ({ name: cleanName(name) || profile.name }))),

    localSites: (id: string): readonly LocalSite[] => file.profiles.find((each) => each.id === id)?.localSites ?? [],
    /** Without `allowed` the site is forgotten, and the user is asked again. */
    setLocalSite: (id: string, origin: string, allowed?: boolean) =>
      hold(
        withProfile(id, ({ localSites = [] }) => {
          const others = localSites.filter((site) => site.origin !== origin)
          return {
            localSites: allowed === undefined ? others : [...others, { origin, allowed }].slice(-MAX_LOCAL_SITES),
          }
        }),
      ),

    setDefaultProfile: async (id: string) => (has(id) ? save({ ...file, defaultId: id }) : file),

    heirOf,

    forget: (id: string) =>
      hold({ profiles: file.profiles.filter((profile) => profile.id !== id), defaultId: heirOf(id) }),
  }
}

export type Profiles = Awaited<ReturnType<typeof loadProfiles>>
