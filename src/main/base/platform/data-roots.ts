import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { closeToOthers, PRIVATE_FOLDER, readJsonSync } from '#shared/platform'
import { closeChosenDataFolder } from './private-data.ts'
import { chosenHome, recallShellHomes } from './shell-homes.ts'

export const DEFAULT_PROFILE_ID = 'default'

/** The folders of one profile. */
export interface ProfileRoots {
  /** the application's own stores of this profile */
  yelto: string
  claude: string
  codex: string
  agents: string
  /** the shell's user data; null where the shell's default folder serves */
  userData: string | null
}

export interface ProfilePaths extends ProfileRoots {
  /** the user-data folder in force */
  app: string
  root: string
}

/** `profiles.json` as it lies on disk: shared by processes of several versions, so nothing in it is trusted. */
export interface ProfilesFile {
  active?: unknown
  profiles: unknown[]
}

let servedProfile: string | undefined
let shellUserData: string | undefined

/** Always a full path: the programs of panes get folders below it, and they work elsewhere. */
function dataDirOverride(): string {
  const given = process.env.YELTO_DATA_DIR?.trim()
  return given ? resolve(given) : ''
}

export const globalDir = (): string => dataDirOverride() || join(homedir(), '.yeltocode')
export const globalPath = (...parts: string[]): string => join(globalDir(), ...parts)
export const profilesFile = (): string => globalPath('profiles.json')
export const profilesDir = (): string => globalPath('profiles')
export const profileRoot = (id: string): string => join(profilesDir(), safeProfileId(id))

/** An id that is safe as one folder name. The order of the replacements matters for ids like "a/../b". */
export function safeProfileId(id: string): string {
  const safe = id
    .replace(/[^A-Za-z0-9._-]/g, '_')
    .replace(/\.{2,}/g, '_')
    .replace(/^\./, '_')
  return safe || 'unknown'
}

const isDefault = (id: string): boolean => id === '' || id === DEFAULT_PROFILE_ID

type HomeVariable = 'CLAUDE_CONFIG_DIR' | 'CODEX_HOME'

/** Where the user has an agent program work; that counts for the default profile, the others have homes of their own. */
function exportedHome(variable: HomeVariable): string | undefined {
  const home = chosenHome(variable)
  return home && isAbsolute(home) ? home : undefined
}

export function rootsFor(id: string): ProfileRoots {
  if (!isDefault(id)) {
    const root = profileRoot(id)
    return {
      yelto: join(root, 'yelto'),
      claude: join(root, 'claude'),
      codex: join(root, 'codex'),
      agents: join(root, 'agents'),
      userData: join(root, 'app'),
    }
  }
  const home = homedir()
  return {
    yelto: globalDir(),
    claude: exportedHome('CLAUDE_CONFIG_DIR') ?? join(home, '.claude'),
    codex: exportedHome('CODEX_HOME') ?? join(home, '.codex'),
    agents: join(home, '.agents'),
    // a copy run with its own data folder must never write the settings of the installed one
    userData: dataDirOverride() ? globalPath('app') : null,
  }
}

export function pathsFor(id: string): ProfilePaths {
  const roots = rootsFor(id)
  return {
    ...roots,
    app: roots.userData ?? defaultProfileUserData(),
    root: isDefault(id) ? globalDir() : profileRoot(id),
  }
}

/** Records the shell's own user-data folder; called once at load, before the shell's folders are switched. */
export function initProfiles({ defaultUserData }: { defaultUserData: string }): void {
  shellUserData = defaultUserData
}

/** The shell's own user-data folder: the place where all profiles must agree. */
export function defaultProfileUserData(): string {
  if (!shellUserData) throw new Error('initProfiles was not called: the default user-data folder is unknown')
  return shellUserData
}

export const asProfilesFile = (value: unknown): ProfilesFile | null =>
  Array.isArray((value as Partial<ProfilesFile>).profiles) ? (value as ProfilesFile) : null

/** Nothing when it is missing, damaged or locked; a change of the registry looks closer before it writes. */
export const readProfilesFile = (): ProfilesFile | undefined =>
  readJsonSync(profilesFile(), asProfilesFile) ?? undefined

/** The profile that this process serves: settled by the first call, for the life of the process. */
export function activeProfileId(): string {
  servedProfile ??= profileFromEnvironment() ?? startupProfile()
  return servedProfile
}

function profileFromEnvironment(): string | undefined {
  const wanted = process.env.YELTO_PROFILE?.trim()
  return wanted ? safeProfileId(wanted) : undefined
}

function startupProfile(): string {
  const file = readProfilesFile()
  const wanted = typeof file?.active === 'string' ? file.active.trim() : ''
  const listed = file?.profiles.some((entry) => (entry as { id?: unknown } | null)?.id === wanted)
  if (isDefault(wanted) || !listed || !existsSync(profileRoot(wanted))) return DEFAULT_PROFILE_ID
  return safeProfileId(wanted)
}

/** Creates the folders of a profile; those of the default profile belong to their programs. */
export function ensureProfileDirs(id: string): ProfilePaths {
  const paths = pathsFor(id)
  if (!isDefault(id)) {
    for (const dir of [paths.yelto, paths.claude, paths.codex, paths.agents, paths.app]) {
      mkdirSync(dir, { recursive: true, mode: PRIVATE_FOLDER })
    }
  }
  return paths
}

/** All data of all profiles lie below these two folders, so other users can reach nothing, whatever its own mode. */
function closeDataFolders(): void {
  try {
    mkdirSync(globalDir(), { recursive: true, mode: PRIVATE_FOLDER })
    if (dataDirOverride()) closeChosenDataFolder(globalDir())
    else closeToOthers(globalDir())
  } catch (error) {
    // The first write into the folder fails too, and reports that to the user.
    console.error('[data] папка данных недоступна:', error)
  }
  closeToOthers(pathsFor(DEFAULT_PROFILE_ID).app)
}

/** For each process that starts agent programs, before it asks for their folders. */
export const recallHomes = (): void => recallShellHomes(globalPath('shell-homes.json'))

/**
 * Puts this process into its profile and answers the user-data folder for the shell. Comes before the instance lock,
 * which is held per folder, and before any store is opened.
 */
export function activateProfile(defaultUserData: string): string {
  initProfiles({ defaultUserData })
  closeDataFolders()
  recallHomes()
  const { userData } = activeRoots()
  if (!userData) return defaultUserData
  try {
    ensureProfileDirs(activeProfileId())
    mkdirSync(userData, { recursive: true, mode: PRIVATE_FOLDER })
  } catch (error) {
    console.error('[profiles] не удалось включить профиль, работаем в основном:', error)
    return defaultUserData
  }
  console.log('[profiles] активный профиль:', activeProfileId(), '→', userData)
  return userData
}

export const activeRoots = (): ProfileRoots => rootsFor(activeProfileId())
export const isDefaultProfile = (): boolean => activeProfileId() === DEFAULT_PROFILE_ID

export const yeltoDir = (): string => activeRoots().yelto
export const yeltoPath = (...parts: string[]): string => join(yeltoDir(), ...parts)
export const claudeHome = (): string => activeRoots().claude
export const codexHome = (): string => activeRoots().codex
export const agentsHome = (): string => activeRoots().agents

/** Where the processes of a profile leave their marker and the ports and tokens of their servers. */
export const instanceDirOf = (id: string): string => (isDefault(id) ? globalDir() : globalPath('instances', id))
export const instanceDir = (): string => instanceDirOf(activeProfileId())
export const instancePath = (...parts: string[]): string => join(instanceDir(), ...parts)

/** Claude Code's user configuration of a profile: inside its home when a variable names that, beside it otherwise. */
export const claudeJsonOf = (id: string): string =>
  join(isDefault(id) && !exportedHome('CLAUDE_CONFIG_DIR') ? homedir() : rootsFor(id).claude, '.claude.json')
export const claudeConfigJson = (): string => claudeJsonOf(activeProfileId())

/** What every launch of Claude Code or Codex gets, so that it works in the homes that `claudeHome` and `codexHome` name. */
export function profileEnv(): Partial<Record<HomeVariable, string>> {
  if (!isDefaultProfile()) return { CLAUDE_CONFIG_DIR: claudeHome(), CODEX_HOME: codexHome() }
  const [CLAUDE_CONFIG_DIR, CODEX_HOME] = [chosenHome('CLAUDE_CONFIG_DIR'), chosenHome('CODEX_HOME')]
  return { ...(CLAUDE_CONFIG_DIR && { CLAUDE_CONFIG_DIR }), ...(CODEX_HOME && { CODEX_HOME }) }
}

export function opencodeProfileEnv(): Record<string, string> {
  const data = isDefaultProfile() ? chosenHome('XDG_DATA_HOME') : join(profileRoot(activeProfileId()), 'xdg-data')
  return data ? { XDG_DATA_HOME: data } : {}
}
