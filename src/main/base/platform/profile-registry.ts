import { existsSync, renameSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { hasLeft } from '#desktop'
import { numberOnly, textOrEmpty } from '#shared/base'
import { namesIn, platform, readWithBackupSync, writeJsonAtomicSync } from '#shared/platform'
import { EXECUTOR_FOLDER, EXECUTOR_LOCK } from '#shared/team/executor'
import type { ProfileEntry } from '#shared/window/profiles'
import {
  activeProfileId,
  asProfilesFile,
  DEFAULT_PROFILE_ID,
  ensureProfileDirs,
  globalPath,
  type ProfilePaths,
  type ProfilesFile,
  pathsFor,
  profileRoot,
  profilesDir,
  profilesFile,
  readProfilesFile,
  safeProfileId,
} from './data-roots.ts'
import { liveProfiles } from './instance-markers.ts'

const PROFILES_VERSION = 1
const ID_LENGTH = 24
/** A profile that was just closed is still written to; quitting takes four seconds, and longer on a busy machine. */
const LEAVE_MS = 15_000

const TRANSLIT: Record<string, string> = {
  а: 'a',
  б: 'b',
  в: 'v',
  г: 'g',
  д: 'd',
  е: 'e',
  ё: 'e',
  ж: 'zh',
  з: 'z',
  и: 'i',
  й: 'y',
  к: 'k',
  л: 'l',
  м: 'm',
  н: 'n',
  о: 'o',
  п: 'p',
  р: 'r',
  с: 's',
  т: 't',
  у: 'u',
  ф: 'f',
  х: 'h',
  ц: 'c',
  ч: 'ch',
  ш: 'sh',
  щ: 'sch',
  ъ: '',
  ы: 'y',
  ь: '',
  э: 'e',
  ю: 'yu',
  я: 'ya',
}

export interface ProfileRegistry {
  version: number
  /** the profile of a process that was started without one */
  active: string
  profiles: ProfileEntry[]
}

const time = (value: unknown): number => numberOnly(value) ?? 0

const defaultEntry = (name = '', emoji = ''): ProfileEntry => ({
  id: DEFAULT_PROFILE_ID,
  name: name || 'Основной',
  emoji: emoji || '🏠',
  createdAt: 0,
  builtin: true,
})

export const readRegistry = (): ProfileRegistry => normalizeRegistry(readProfilesFile())

export function normalizeRegistry(file: ProfilesFile | undefined): ProfileRegistry {
  const entries = new Map<string, ProfileEntry>()
  for (const value of file?.profiles ?? []) {
    const raw = (value ?? {}) as Record<string, unknown>
    const given = textOrEmpty(raw.id).trim()
    const id = given && safeProfileId(given)
    if (!id || entries.has(id)) continue
    const name = textOrEmpty(raw.name).trim()
    const emoji = textOrEmpty(raw.emoji)
    entries.set(
      id,
      id === DEFAULT_PROFILE_ID
        ? defaultEntry(name, emoji)
        : { id, name: name || id, emoji, createdAt: time(raw.createdAt), usedAt: time(raw.usedAt) },
    )
  }
  const builtin = entries.get(DEFAULT_PROFILE_ID) ?? defaultEntry()
  entries.delete(DEFAULT_PROFILE_ID)
  const profiles = [builtin, ...entries.values()]
  const active = textOrEmpty(file?.active).trim()
  return {
    version: PROFILES_VERSION,
    active: profiles.some(({ id }) => id === active) ? active : DEFAULT_PROFILE_ID,
    profiles,
  }
}

/**
 * The registry as the base of a change. A file that is locked for a moment reads as an empty registry elsewhere; writing
 * that back would lose every profile.
 */
function registryToChange(): ProfileRegistry {
  const { value, blocked } = readWithBackupSync(profilesFile(), asProfilesFile)
  if (blocked) throw new Error('Список профилей сейчас не читается. Повторите через минуту.')
  return normalizeRegistry(value ?? undefined)
}

function writeRegistry(registry: ProfileRegistry): void {
  writeJsonAtomicSync(profilesFile(), { ...registry, version: PROFILES_VERSION }, { normalize: asProfilesFile })
}

/** The executor holds this database while it runs, and after a crash of the application it runs on for some minutes. */
async function hasExecutor({ yelto }: ProfilePaths): Promise<boolean> {
  const lock = join(yelto, EXECUTOR_FOLDER, EXECUTOR_LOCK)
  if (!existsSync(lock)) return false
  const { default: Sqlite } = await import('better-sqlite3')
  const database = new Sqlite(lock, { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return false
  } catch (error) {
    return error instanceof Sqlite.SqliteError && error.code.startsWith('SQLITE_BUSY')
  } finally {
    database.close()
  }
}

/** A free id that still tells the name: "Для видео" becomes "dlya-video". */
export function genId(name: string): string {
  const spelled = name
    .toLowerCase()
    .replace(/[а-яё]/g, (letter) => TRANSLIT[letter] ?? '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, ID_LENGTH)
  const stem = spelled && spelled !== 'unknown' ? spelled : 'profile'
  // The copies in which a deleted profile's agents worked still go by its id, and another profile removes them.
  const taken = new Set([...readRegistry().profiles.map(({ id }) => id), ...namesIn(globalPath('instances'))])
  let id = stem
  for (let next = 2; taken.has(id) || existsSync(profileRoot(id)); next++) id = `${stem}-${next}`
  return id
}

/** A new, empty profile: its folders and its entry. */
export function addProfile(wantedName: string, emoji: string): ProfileEntry {
  const registry = registryToChange()
  const name = wantedName.trim() || 'Новый профиль'
  const entry: ProfileEntry = { id: genId(name), name, emoji: emoji.trim(), createdAt: Date.now() }
  ensureProfileDirs(entry.id)
  writeRegistry({ ...registry, profiles: [...registry.profiles, entry] })
  return entry
}

export function renameProfile(id: string, name: string, emoji?: string): void {
  const registry = registryToChange()
  const entry = registry.profiles.find((profile) => profile.id === id)
  if (entry) {
    entry.name = name.trim() || entry.name
    entry.emoji = emoji ?? entry.emoji
  }
  writeRegistry(registry)
}

/** So the folder of a deleted profile is called until it is gone. No profile's id begins with a dot. */
const REMOVED = '.removed-'

/** Ends the deletions that were cut off: nothing else leads to what they have left. */
export async function sweepRemovedProfiles(): Promise<void> {
  const names = await readdir(profilesDir()).catch(() => []) // there is only the main profile
  for (const name of names.filter((each) => each.startsWith(REMOVED))) {
    await rm(join(profilesDir(), name), { recursive: true, force: true, maxRetries: 3 })
  }
}

/** `hasPrograms`: those of its panes, which outlive a crash of its application by hours. */
export async function deleteProfile(id: string, hasPrograms: (id: string) => Promise<boolean>): Promise<void> {
  if (id === DEFAULT_PROFILE_ID) throw new Error('Основной профиль удалить нельзя')
  if (id === activeProfileId() || id === registryToChange().active) {
    throw new Error('Нельзя удалить профиль, в котором вы сейчас работаете — сначала переключитесь')
  }
  if (!readRegistry().profiles.some((profile) => profile.id === id)) return
  if (liveProfiles().has(id) || !(await hasLeft(pathsFor(id).app, LEAVE_MS))) {
    throw new Error('Профиль открыт в другом окне — закройте его и повторите')
  }
  if (await hasExecutor(pathsFor(id))) {
    throw new Error(
      'В профиле ещё работают фоновые задачи. Откройте его и закройте снова, или повторите через пять минут.',
    )
  }
  if (await hasPrograms(id)) {
    throw new Error('В терминалах профиля ещё работают программы. Откройте его и закройте снова.')
  }
  // Read after the wait, in one step with the write: other profiles may have been made or renamed meanwhile.
  const registry = registryToChange()
  const profiles = registry.profiles.filter((profile) => profile.id !== id)
  if (profiles.length === registry.profiles.length) return
  writeRegistry({ ...registry, profiles })
  // Another profile of that name would be signed in with it.
  await platform.forgetClaudeCredentials?.(pathsFor(id).claude)
  let root = profileRoot(id)
  try {
    const removed = join(profilesDir(), `${REMOVED}${id}-${Date.now()}`)
    renameSync(root, removed)
    root = removed
  } catch {
    // Some program has it open, or there is none.
  }
  try {
    await rm(root, { recursive: true, force: true, maxRetries: 3 })
  } catch (error) {
    console.error('[profiles] папку профиля удалить не удалось:', error)
    throw new Error(
      `Профиль убран из списка, но его папка удалена не полностью (${(error as Error).message}). Удалите её сами: ${root}`,
    )
  }
}

/** Those of which only the instance folder is left. */
export function deletedProfiles(): string[] {
  const present = new Set([...readRegistry().profiles.map(({ id }) => id), ...namesIn(profilesDir())])
  return namesIn(globalPath('instances')).filter((id) => !present.has(id))
}

/** Marks a profile as used and, when asked, as the one that the next start without a profile serves. */
export function setActiveProfile(id: string, markStartup = true): void {
  const registry = registryToChange()
  const entry = registry.profiles.find((profile) => profile.id === id)
  if (!entry) throw new Error(`Профиль не найден: ${id}`)
  ensureProfileDirs(id)
  if (!entry.builtin) entry.usedAt = Date.now()
  writeRegistry({ ...registry, active: markStartup ? id : registry.active })
}

export function activeProfileEntry(): ProfileEntry {
  return readRegistry().profiles.find(({ id }) => id === activeProfileId()) ?? defaultEntry()
}
