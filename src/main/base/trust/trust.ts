// A project may bring programs that an agent program starts without a question: hooks, servers, plugins. Nothing that the
// application starts by itself lets them run before the user has trusted the folder, once, here or in an agent program.

import { type Dirent, existsSync } from 'node:fs'
import { access, readdir, readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, parse, relative } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { claudeConfigJson, codexHome, VERSION_FILES, versionOf, yeltoPath } from '#main/base/platform'
import { parseJson } from '#main/base/timing'
import { objectOrEmpty, onlyTexts, serialQueue } from '#shared/base'
import { gatheringFolders, isInside, platform, readWithBackup, writeJsonAtomic } from '#shared/platform'
import { hasOwnNotes, MEMORY_FOLDER } from '#shared/project/notes'
import { type Place, placeOf, wasCloned } from './place.ts'

interface ProjectSettings {
  /** Settings that have the program run something. */
  programs: string[]
  /** Settings that only the program's model reads. */
  texts: string[]
  /** Settings that the program takes from the folders above the project too. */
  alsoAbove?: string[]
  /** Settings that the program takes from the folders below too, as soon as its agent works there. */
  alsoBelow?: string[]
}

/** The last two may name plugins too, for its screen. */
const OF_OPENCODE = ['.opencode', 'opencode.json', 'opencode.jsonc', 'tui.json', 'tui.jsonc']
const SKILLS = ['.agents/skills', '.claude/skills']
/** OpenCode takes the second one where there is none of the first. */
const OF_OPENCODES_MODEL = ['AGENTS.md', 'CLAUDE.md']
/** Claude Code takes the last one where there is none of its own. */
const OF_CLAUDE = ['CLAUDE.md', 'CLAUDE.local.md', 'AGENTS.md']

/** What each program takes from a project as soon as it starts there. */
const PROJECT_SETTINGS = {
  claude: {
    programs: ['.claude', '.mcp.json'],
    texts: OF_CLAUDE,
    alsoAbove: ['.mcp.json', ...OF_CLAUDE],
    alsoBelow: ['.claude', ...OF_CLAUDE],
  },
  codex: { programs: ['.codex'], texts: ['AGENTS.md', 'AGENTS.override.md', '.agents/skills'] },
  // It means to stop at the top of a repository, but one that git refuses to read is none to it.
  opencode: {
    programs: OF_OPENCODE,
    texts: [...OF_OPENCODES_MODEL, ...SKILLS],
    alsoAbove: [...OF_OPENCODE, ...SKILLS],
  },
} satisfies Record<string, ProjectSettings>

/** Files and folders that tell git and agent programs what to run as soon as they start. */
const STARTING = new Set(['.git', ...Object.values(PROJECT_SETTINGS).flatMap(({ programs }) => programs)])

/** Whoever writes the file may have programs run that nobody has allowed. */
export const mayStartPrograms = (path: string): boolean =>
  // Some disks don't tell the case of letters apart.
  path.split(/[\\/]/).some((name) => STARTING.has(name.toLowerCase()))

/** How much of a project is looked through for settings below its top, and how many of them are named. */
const BELOW = { depth: 4, folders: 1000, named: 3 }

/** Programs that can be kept from a project's settings. The others ask the user themselves. */
export type TrustingProgram = keyof typeof PROJECT_SETTINGS

const answersFile = () => yeltoPath('trusted-folders.json')

interface OwnAnswers {
  /** Folders that the user trusts. */
  folders: string[]
  /** Folders that were empty when the user made or chose them here, so that nothing of a stranger's was in them. */
  madeHere: string[]
}

/** `blocked`: there are more, perhaps, which nobody can read now. */
async function ownAnswers(): Promise<OwnAnswers & { blocked: boolean }> {
  const { value, blocked } = await readWithBackup(answersFile())
  const { folders, madeHere } = objectOrEmpty(value)
  return { folders: onlyTexts(folders), madeHere: onlyTexts(madeHere), blocked }
}

/** Projects that the user has said he trusts, and no file could take that: his word holds until the application ends. */
const unwritten = new Set<string>()

/** Folders that the application makes for its agents, by their paths in its own folder. */
const OF_AGENTS = /^(?:threads[\\/][^\\/]+[\\/]files|agents[\\/][^\\/]+[\\/]home)$/

/**
 * An answer holds in what lies below a folder too, except in repositories, and never for all that gathers in the home folder,
 * among the downloads and the like.
 */
async function foldersAbove({ folder, isRepository }: Place): Promise<string[]> {
  if (isRepository) return []
  const gathering = await gatheringFolders()
  return foldersBetween(folder, parse(folder).root).filter((each) => !gathering.some((own) => isInside(each, own)))
}

async function isAnswered(place: Place): Promise<boolean> {
  const { folders, madeHere } = await ownAnswers()
  const [above, own] = await Promise.all([foldersAbove(place), realpath(yeltoPath()).catch(() => yeltoPath())])
  const places = [place.project, ...above]
  if (places.some((each) => folders.includes(each) || unwritten.has(each))) return true
  const isMadeHere = places.some((each) => madeHere.includes(each) || OF_AGENTS.test(relative(own, each)))
  return isMadeHere && !(await wasCloned(place.project))
}

/** Claude Code's file may have megabytes, and the question is asked before many a step of git. */
const lastRead = new Map<string, { version: string; trusted: ReadonlySet<string> }>()

/** By the program's record for its projects; none when there is no file, or one that is being written. */
async function trustedIn(path: string, read: (content: Buffer) => unknown): Promise<ReadonlySet<string>> {
  const version = await versionOf(path)
  const known = lastRead.get(path)
  if (known?.version === version) return known.trusted
  try {
    const projects = objectOrEmpty(objectOrEmpty(await read(await readFile(path))).projects)
    const isTrusted = (project: unknown) => {
      const { hasTrustDialogAccepted, trust_level: level } = objectOrEmpty(project)
      return hasTrustDialogAccepted === true || level === 'trusted'
    }
    const trusted = new Set(Object.keys(projects).filter((folder) => isTrusted(projects[folder])))
    lastRead.set(path, { version, trusted })
    return trusted
  } catch {
    return new Set()
  }
}

function foldersBetween(folder: string, top: string): string[] {
  const folders = [folder]
  for (let each = folder; each !== top && dirname(each) !== each; each = dirname(each)) folders.push(dirname(each))
  return folders
}

/** Each further account of Codex has a home of its own. */
async function trustedInCodex(): Promise<ReadonlySet<string>> {
  const accounts = await readdir(yeltoPath('accounts')).catch(() => [])
  const homes = [codexHome(), ...accounts.map((account) => yeltoPath('accounts', account, 'codex'))]
  const read = (content: Buffer) => parseToml(content.toString())
  const trusted = await Promise.all(homes.map((home) => trustedIn(join(home, 'config.toml'), read)))
  return new Set(trusted.flatMap((folders) => [...folders]))
}

const homeFolder = () => realpath(homedir()).catch(homedir)

async function isTrustedPlace(place: Place): Promise<boolean> {
  if (await isAnswered(place)) return true
  const { folder, top, project, shared = project } = place
  const [claude, codex, above] = await Promise.all([
    trustedIn(claudeConfigJson(), parseJson),
    trustedInCodex(),
    foldersAbove(place),
  ])
  const own = [...foldersBetween(folder, top), project, shared]
  return (
    [...own, ...above].some((each) => claude.has(each.replaceAll('\\', '/'))) || own.some((each) => codex.has(each))
  )
}

/**
 * The top of the checkout around a folder for which the user has answered the application's own question. It speaks for all
 * agent programs, so they needn't ask again.
 */
export async function answeredTop(folder: string): Promise<string | undefined> {
  const place = await placeOf(folder)
  return (await isAnswered(place)) ? place.top : undefined
}

/** The folders under which an agent program that starts in the given one may look up whether that is trusted. */
export async function foldersOfAnswer(given: string): Promise<string[]> {
  const { folder, top, project, shared = project } = await placeOf(given)
  return [...new Set([given, folder, top, project, shared])]
}

/** The folder and those above it, up to the top of its checkout. */
export async function foldersOfCheckout(given: string): Promise<string[]> {
  const { folder, top } = await placeOf(given)
  return foldersBetween(folder, top)
}

/** The project's instructions for OpenCode's model that hold in a folder of it. */
export async function opencodeInstructions(given: string): Promise<string[]> {
  const folders = await foldersOfCheckout(given)
  const found = OF_OPENCODES_MODEL.map((name) => folders.map((each) => join(each, name)).filter(existsSync))
  return found.find((files) => files.length > 0) ?? []
}

/** The user has said that he trusts the folder, to us, to Claude Code or to Codex. */
export const isTrusted = async (folder: string): Promise<boolean> => isTrustedPlace(await placeOf(folder))

export interface Untrusted {
  project: string
  /**
   * Files and folders by their paths in it, and those above it by their full ones. Also what only other agent programs take,
   * because the user's answer counts for all.
   */
  settings: string[]
  /** Some of the settings have the asked program run something. */
  hasPrograms: boolean
}

/** Not an empty folder: starting Claude Code makes `.claude/skills` in every project. */
async function isThere(path: string): Promise<boolean> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => undefined)
  const [first] = entries ?? []
  if (entries && entries.length < 2)
    return first !== undefined && (!first.isDirectory() || isThere(join(path, first.name)))
  return access(path).then(
    () => true,
    () => false,
  )
}

/** What lies in the home folder itself is the user's own. */
async function settingsAround(
  { folder, top }: Place,
  home: string,
  names: readonly string[],
  above: readonly string[],
) {
  const places = foldersBetween(folder, parse(folder).root)
    .filter((each) => each !== home)
    .flatMap((each) => {
      const isInProject = isInside(top, each)
      return names
        .filter((name) => isInProject || above.includes(name))
        .map((name) => ({
          path: join(each, name),
          name: isInProject ? relative(top, join(each, name)) : join(each, name),
        }))
    })
  const there = await Promise.all(places.map(({ path }) => isThere(path)))
  return places.flatMap(({ name }, at) => (there[at] ? [name] : []))
}

/** Settings below the folder: only the ones nearest to it, and no more than a few. */
async function settingsBelow({ folder, top }: Place, names: readonly string[]): Promise<string[]> {
  const found: string[] = []
  let level = [folder]
  for (let depth = 0; depth <= BELOW.depth && found.length === 0; depth++) {
    const listed = await Promise.all(level.map((each) => readdir(each, { withFileTypes: true }).catch(() => [])))
    const entries = listed.flat()
    const isSetting = ({ name }: Dirent) => depth > 0 && names.includes(name)
    const settings = entries.filter(isSetting).map(({ parentPath, name }) => join(parentPath, name))
    const there = await Promise.all(settings.map(isThere))
    found.push(...settings.filter((_, at) => there[at]).map((path) => relative(top, path)))
    const folders = entries.filter((entry) => entry.isDirectory() && !/^(?:\.|node_modules$)/.test(entry.name))
    level = folders.slice(0, BELOW.folders).map(({ parentPath, name }) => join(parentPath, name))
  }
  return found.toSorted().slice(0, BELOW.named)
}

/**
 * The agents of chats and tasks get the project's version of Node.js, and its notes, only where the user trusts it. On Windows
 * they have one version for all projects.
 */
export async function versionsAndNotes(folder: string): Promise<string[]> {
  const place = await placeOf(folder)
  const names = [...(platform.isWindows ? [] : VERSION_FILES), MEMORY_FOLDER]
  const found = await settingsAround(place, await homeFolder(), names, [])
  const isNeeded = async (name: string) =>
    basename(name) !== MEMORY_FOLDER || hasOwnNotes(await readdir(join(place.top, name)).catch(() => []))
  const needed = await Promise.all(found.map(isNeeded))
  return found.filter((_, at) => needed[at])
}

/**
 * Nothing for a folder that is trusted, and for one from which the program takes nothing: there is no need to ask.
 * `program`: the one that is about to start there, if any. `more`: what else waits for trust.
 */
export async function untrustedSettings(
  folder: string,
  program: TrustingProgram | undefined,
  more: readonly string[] = [],
): Promise<Untrusted | undefined> {
  const place = await placeOf(folder)
  if (await isTrustedPlace(place)) return undefined
  const home = await homeFolder()
  const settingsOf = async ({ programs, texts, alsoAbove = [], alsoBelow = [] }: ProjectSettings) => {
    const around = (names: string[]) => settingsAround(place, home, names, alsoAbove)
    const below = alsoBelow.length > 0 && place.folder !== home ? await settingsBelow(place, alsoBelow) : []
    return { programs: await around(programs), texts: [...(await around(texts)), ...below] }
  }
  const own = program ? await settingsOf(PROJECT_SETTINGS[program]) : { programs: [], texts: [] }
  if (own.programs.length + own.texts.length + more.length === 0) return undefined
  const all = await Promise.all(Object.values(PROJECT_SETTINGS).map(settingsOf))
  const settings = [...new Set([...all.flatMap(({ programs }) => programs), ...all.flatMap(({ texts }) => texts)])]
  return {
    project: place.project,
    settings: [...settings.filter((name) => !settings.some((other) => isInside(other, name, false))), ...more],
    hasPrograms: own.programs.length + more.length > 0,
  }
}

const writes = serialQueue()
const remember = (list: keyof OwnAnswers, project: string): Promise<void> =>
  writes.run(async () => {
    const { blocked, ...answers } = await ownAnswers()
    if (answers[list].includes(project)) return
    if (blocked) throw new Error('список доверенных папок не читается, ответ не записан')
    await writeJsonAtomic(answersFile(), { ...answers, [list]: [...answers[list], project] })
  })

/** Agents start all the same where that can't be written down. */
export async function trustFolder(folder: string): Promise<void> {
  const { project } = await placeOf(folder)
  await remember('folders', project).catch((error) => {
    console.error('[trust]', error)
    unwritten.add(project)
  })
}

/** Whether there is nothing to ask for any of the programs. */
export async function hasNoSettings(folder: string): Promise<boolean> {
  const programs = Object.keys(PROJECT_SETTINGS) as TrustingProgram[]
  const around = await Promise.all(programs.map((program) => untrustedSettings(folder, program)))
  return around.every((settings) => !settings)
}

async function rememberWhenEmpty(folder: string): Promise<void> {
  const place = await placeOf(folder)
  const found = await readdir(place.folder).catch(() => undefined)
  // Below a stranger's project his settings would count too.
  if (place.isRepository || found?.length !== 0 || (await isTrustedPlace(place))) return
  if (await hasNoSettings(place.folder)) await remember('madeHere', place.project)
}

/**
 * For a folder that the user himself has just made or chosen: in an empty one whatever comes is his own or his agents'. Never
 * call it for what an agent names, which could fill the folder afterwards.
 */
export async function trustWhenEmpty(folder: string): Promise<void> {
  // On a full disk, say, the folder is there all the same, and its agents only have to ask.
  await rememberWhenEmpty(folder).catch((error) => console.error('[trust]', error))
}
