// A project may bring programs that an agent program starts without a question: hooks, servers, plugins. Nothing that the
// application starts by itself lets them run before the user has trusted the folder, once, here or in an agent program.

import { access, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parse } from 'smol-toml'
import { claudeConfigJson, codexHome, globalDir, yeltoPath } from '#main/platform'
import { serialQueue } from '#shared/async'
import { objectOrEmpty, onlyTexts } from '#shared/forms'
import { isInside, readWithBackup, writeJsonAtomic } from '#shared/platform'
import { parsedOrNothing } from '#shared/unknown'
import { type Place, placeOf } from './place.ts'

/** What each program takes from a project: programs to start, permissions, and its instructions. */
const PROJECT_SETTINGS = {
  claude: ['.claude', '.mcp.json', 'CLAUDE.md', 'CLAUDE.local.md'],
  codex: ['.codex'],
  opencode: ['.opencode', 'opencode.json', 'opencode.jsonc', 'AGENTS.md', 'CLAUDE.md', '.claude', '.agents'],
}

/** Those that can be kept from a project's settings. The others ask the user themselves. */
export type TrustingProgram = keyof typeof PROJECT_SETTINGS

const answersFile = () => yeltoPath('trusted-folders.json')

const ownAnswers = async (): Promise<string[]> =>
  onlyTexts(objectOrEmpty((await readWithBackup(answersFile())).value).folders)

/** The programs' records for their projects; none when there is no file, or one that is being written. */
async function projectsIn(path: string, parseText: (text: string) => unknown): Promise<Record<string, unknown>> {
  try {
    return objectOrEmpty(objectOrEmpty(parseText(await readFile(path, 'utf8'))).projects)
  } catch {
    return {}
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
    projectsIn(claudeConfigJson(), parsedOrNothing),
    projectsIn(join(codexHome(), 'config.toml'), parse),
  ])
  return [...foldersBetween(folder, top), project].some(
    (each) =>
      objectOrEmpty(claude[each.replaceAll('\\', '/')]).hasTrustDialogAccepted === true ||
      objectOrEmpty(codex[each]).trust_level === 'trusted',
  )
}

/** The user has said so, to us, to Claude Code or to Codex. */
export const isTrusted = async (folder: string): Promise<boolean> => isTrustedPlace(await placeOf(folder))

/** What a program leaves out until the user trusts the project. */
export interface Untrusted {
  project: string
  /** names of files and folders in it */
  settings: string[]
}

/** Nothing for a folder that is trusted, and for one that has nothing to trust: there is no need to ask. */
export async function untrustedSettings(folder: string, program: TrustingProgram): Promise<Untrusted | undefined> {
  const place = await placeOf(folder)
  const exists = (path: string) =>
    access(path).then(
      () => true,
      () => false,
    )
  const settings = new Set<string>()
  for (const each of foldersBetween(place.folder, place.top)) {
    for (const name of PROJECT_SETTINGS[program]) if (await exists(join(each, name))) settings.add(name)
  }
  if (settings.size === 0 || (await isTrustedPlace(place))) return undefined
  return { project: place.project, settings: [...settings] }
}

const writes = serialQueue()

export async function trustFolder(folder: string): Promise<void> {
  const { project } = await placeOf(folder)
  await writes.run(async () => {
    const folders = await ownAnswers()
    if (!folders.includes(project)) await writeJsonAtomic(answersFile(), { folders: [...folders, project] })
  })
}
