// A project may bring programs that an agent program starts without a question: hooks, servers, plugins. Nothing that the
// application starts by itself lets them run before the user has trusted the folder, once, here or in an agent program.

import { access, readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, parse, relative } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { claudeConfigJson, codexHome, globalDir, versionOf, yeltoPath } from '#main/platform'
import { serialQueue } from '#shared/async'
import { objectOrEmpty, onlyTexts } from '#shared/forms'
import { isInside, readWithBackup, writeJsonAtomic } from '#shared/platform'
import { parsedOrNothing } from '#shared/unknown'
import { type Place, placeOf } from './place.ts'

interface ProjectSettings {
  /** They have the program run something. */
  programs: string[]
  /** Only for its model. */
  texts: string[]
  /** Those of them that it takes from the folders above the project too; some programs stop at the top of a repository. */
  alsoAbove?: string[]
  stopsAtRepository?: boolean
}

/** What each program takes from a project as soon as it starts there. */
const PROJECT_SETTINGS = {
  claude: {
    programs: ['.claude', '.mcp.json'],
    texts: ['CLAUDE.md', 'CLAUDE.local.md'],
    alsoAbove: ['.mcp.json', 'CLAUDE.md', 'CLAUDE.local.md'],
  },
  codex: { programs: ['.codex'], texts: ['AGENTS.md', 'AGENTS.override.md'] },
  opencode: {
    programs: ['.opencode', 'opencode.json', 'opencode.jsonc'],
    texts: ['AGENTS.md', 'CLAUDE.md', '.claude', '.agents'],
    alsoAbove: ['.opencode', 'opencode.json', 'opencode.jsonc'],
    stopsAtRepository: true,
  },
} satisfies Record<string, ProjectSettings>

/** In the home folder these are the programs' settings for the user himself. */
const USERS_OWN = ['.claude', '.codex', '.opencode', '.agents']

/** Those that can be kept from a project's settings. The others ask the user themselves. */
export type TrustingProgram = keyof typeof PROJECT_SETTINGS

const answersFile = () => yeltoPath('trusted-folders.json')

const ownAnswers = async (): Promise<string[]> =>
  onlyTexts(objectOrEmpty((await readWithBackup(answersFile())).value).folders)

/** Claude Code's file may have megabytes, and the question is asked before many a step of git. */
const lastRead = new Map<string, { version: string; trusted: ReadonlySet<string> }>()

/** By the program's record for its projects; none when there is no file, or one that is being written. */
async function trustedIn(path: string, parseText: (text: string) => unknown): Promise<ReadonlySet<string>> {
  const version = await versionOf(path)
  const known = lastRead.get(path)
  if (known?.version === version) return known.trusted
  try {
    const projects = objectOrEmpty(objectOrEmpty(parseText(await readFile(path, 'utf8'))).projects)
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

async function isTrustedPlace({ folder, top, project }: Place): Promise<boolean> {
  // The application's own folders: those of teammates, and of chats that belong to no project.
  if (isInside(globalDir(), folder)) return true
  if ((await ownAnswers()).includes(project)) return true
  const [claude, codex] = await Promise.all([
    trustedIn(claudeConfigJson(), parsedOrNothing),
    trustedIn(join(codexHome(), 'config.toml'), parseToml),
  ])
  return [...foldersBetween(folder, top), project].some(
    (each) => claude.has(each.replaceAll('\\', '/')) || codex.has(each),
  )
}

/** The folder for which the user's answer counts. */
export const projectOf = async (folder: string): Promise<string> => (await placeOf(folder)).project

/** The user has said so, to us, to Claude Code or to Codex. */
export const isTrusted = async (folder: string): Promise<boolean> => isTrustedPlace(await placeOf(folder))

export interface Untrusted {
  project: string
  /**
   * Names of files and folders in it, and with ".." above it. Also what only other agent programs take, because the user's
   * answer counts for all.
   */
  settings: string[]
  /** Some of them have the asked program run something. */
  hasPrograms: boolean
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

async function settingsAround({ folder, top }: Place, names: readonly string[], above: readonly string[]) {
  const home = await realpath(homedir()).catch(homedir)
  const places = foldersBetween(folder, parse(folder).root).flatMap((each) => {
    const isInProject = isInside(top, each)
    return names
      .filter((name) => (isInProject || above.includes(name)) && !(each === home && USERS_OWN.includes(name)))
      .map((name) => ({ path: join(each, name), name: isInProject ? name : relative(top, join(each, name)) }))
  })
  const there = await Promise.all(places.map(({ path }) => exists(path)))
  return places.flatMap(({ name }, at) => (there[at] ? [name] : []))
}

/** Nothing for a folder that is trusted, and for one from which the program takes nothing: there is no need to ask. */
export async function untrustedSettings(folder: string, program: TrustingProgram): Promise<Untrusted | undefined> {
  const place = await placeOf(folder)
  const settingsOf = async ({ programs, texts, alsoAbove = [], stopsAtRepository }: ProjectSettings) => {
    const above = stopsAtRepository && place.isRepository ? [] : alsoAbove
    return { programs: await settingsAround(place, programs, above), texts: await settingsAround(place, texts, above) }
  }
  const own = await settingsOf(PROJECT_SETTINGS[program])
  if (own.programs.length + own.texts.length === 0 || (await isTrustedPlace(place))) return undefined
  const all = await Promise.all(Object.values(PROJECT_SETTINGS).map(settingsOf))
  const settings = new Set([...all.flatMap(({ programs }) => programs), ...all.flatMap(({ texts }) => texts)])
  return { project: place.project, settings: [...settings], hasPrograms: own.programs.length > 0 }
}

const writes = serialQueue()

export async function trustFolder(folder: string): Promise<void> {
  const { project } = await placeOf(folder)
  await writes.run(async () => {
    const folders = await ownAnswers()
    if (!folders.includes(project)) await writeJsonAtomic(answersFile(), { folders: [...folders, project] })
  })
}
