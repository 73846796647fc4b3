// What a project has for its agents as loose files: servers, skills, and instructions that its user keeps out of git. How copies
// of tasks and worktrees get them, and what is made of them there.
import { existsSync } from 'node:fs'
import { mkdir, readdir, realpath, rm, symlink } from 'node:fs/promises'
import { dirname, join, posix, relative, sep } from 'node:path'
import {
  commonDirOf,
  filesInEmptySubmodules,
  gitDirOf,
  ignoredAmong,
  prefixOf,
  safeFile,
  topLevelOf,
  trackedIn,
} from '#main/base/git'
import { readOptional } from '#main/base/platform'
import { excludeServiceFiles } from '#main/project/files'
import { listOrEmpty, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { isInside, writeJsonAtomic } from '#shared/platform'
import { ANSWERS, answersFor } from './answers.ts'
import { excludeLocalFiles } from './excludes.ts'
import { hideSkills } from './hidden-skills.ts'
import { contentOf, mirror, writtenIn } from './mirror.ts'
import { ignoredPaths } from './working-tree.ts'

const SERVERS = '.mcp.json'
/** Where agent programs look for skills. Some tools keep them in the first folder, with links to them in the other one. */
const SKILLS = ['.agents/skills', '.claude/skills']
/** What the user tells agents. */
const INSTRUCTIONS = ['CLAUDE.md', 'CLAUDE.local.md', 'AGENTS.md', 'AGENTS.override.md', 'GEMINI.md']
/** Where users have agents write commands, helpers and rules for agents. Many keep these folders out of git. */
const WRITTEN = ['.claude', '.opencode'].flatMap((folder) =>
  ['agent', 'agents', 'command', 'commands', 'output-styles', 'rules'].map((name) => `${folder}/${name}`),
)
/** All others are skills. */
const FILES = [SERVERS, ...INSTRUCTIONS]
const INSTALLED = [...FILES, ...SKILLS]

/** By its path in a repository, with the folder that has it there. */
const PLACE = /^(?:(.*)\/)?(\.mcp\.json|(?:CLAUDE|AGENTS|GEMINI)(?:\.\w+)?\.md|\.(?:agents|claude)\/skills\/.+)$/

export const isInstalled = (path: string): boolean => PLACE.test(path)

/** In the copy's own git folder: by path, what it was last given, as it stood in the project and in the copy. */
const noteOf = async (copy: string) => join(await gitDirOf(copy), 'yelto-installed.json')
const givenIn = async (note: string) => objectOrEmpty(parsedOrNothing((await readOptional(note)) ?? ''))
const sidesOf = (given: unknown) => {
  const [inProject = '', inCopy = ''] = listOrEmpty(given).map(textOrEmpty)
  return { inProject, inCopy }
}

/**
 * What a folder has of them, by their paths in it. Git isn't asked: all skills together may be one link or one repository, of
 * which it names nothing.
 */
async function installedIn(folder: string): Promise<string[]> {
  const skillsAt = async (place: string) => {
    const entries = await readdir(join(folder, place), { withFileTypes: true }).catch(() => [])
    return entries.filter((entry) => !entry.isFile() && entry.name !== '.git').map(({ name }) => `${place}/${name}`)
  }
  const skills = await Promise.all(SKILLS.map(skillsAt))
  return [...FILES.filter((name) => existsSync(join(folder, name))), ...skills.flat()]
}

async function writtenForAgents(folder: string): Promise<string[]> {
  const filesAt = async (place: string) => {
    const names = await readdir(join(folder, place), { recursive: true }).catch(() => [])
    return names.filter((name) => name.endsWith('.md')).map((name) => posix.join(place, name.replaceAll(sep, '/')))
  }
  return (await Promise.all(WRITTEN.map(filesAt))).flat()
}

/** The path itself is tracked, or something in it, or a link in the place of a folder around it. */
const isTracked = (tracked: readonly string[], path: string): boolean =>
  tracked.some((file) => file === path || file.startsWith(`${path}/`) || path.startsWith(`${file}/`))

/** What a copy is to have in some place; without content nothing. */
interface Coming {
  content: string
  write(target: string): Promise<unknown>
}

/** From the copy a link could lead elsewhere, or into the main folder. */
async function comingFrom(project: string, copy: string, path: string): Promise<Coming> {
  const places = [project, join(project, path)].map((each) => realpath(each).catch(() => ''))
  const [home = '', real = ''] = await Promise.all(places)
  const asIn = async (source: string): Promise<Coming> => ({
    content: await contentOf(source),
    write: (target) => mirror(source, copy, target),
  })
  if (!real || FILES.includes(path) || real === join(home, path)) return asIn(real)
  const [top = '', ownTop = ''] = await Promise.all([project, copy].map(topLevelOf))
  const twin = join(ownTop, relative(top, real))
  // On that one the copy's agent may be at work.
  if (isInside(top, real) && existsSync(twin))
    return { content: `link ${twin}`, write: (target) => linkTo(twin, target) }
  // A link may lead to a folder with far more than a skill.
  return asIn(existsSync(join(real, 'SKILL.md')) ? real : '')
}

async function linkTo(place: string, link: string): Promise<void> {
  await rm(link, { recursive: true, force: true })
  await mkdir(dirname(link), { recursive: true })
  await symlink(place, link, 'junction')
}

/**
 * Brings into a copy of the project what git doesn't, and later what has become of it in the project. What the copy's agent has
 * changed stays so; what is missing there comes back. Both are folders that a user would open. Answers whether there was
 * anything to bring, of which a program that runs in the copy knows nothing.
 *
 * Without `instructions` those stay out: of files that are in no commit a task gets what the user has approved for it.
 */
export async function bringInstalled(project: string, copy: string, { instructions = false } = {}): Promise<boolean> {
  const note = await noteOf(copy)
  const given = await givenIn(note)
  // One file for all folders of the copy.
  const prefix = await prefixOf(copy)
  const keyOf = (path: string) => posix.join(prefix, path)
  let hasBrought = false
  async function bring(path: string, { content, write }: Coming, read = contentOf, key = keyOf(path)) {
    const target = await safeFile(copy, path)
    const { inProject, inCopy } = sidesOf(given[key])
    const there = await read(target)
    if (there ? writtenIn(there) !== writtenIn(inCopy) || content === inProject : !content) return
    // What git sees would count as work, or get into the user's own branch.
    if (content && !(await ignoredAmong(copy, [path])).has(path)) return
    await write(target)
    hasBrought = true
    if (content) given[key] = [content, await read(target)]
    else delete given[key]
    await writeJsonAtomic(note, given, { backup: false })
  }

  const found = (await installedIn(project)).filter((path) => instructions || !INSTRUCTIONS.includes(path))
  const tracked = found.length > 0 ? await trackedIn(project, INSTALLED) : []
  // What was taken out of the project goes from the copy too.
  const before = Object.keys(given).flatMap((key) => {
    const [, folder = '', path = ''] = PLACE.exec(key) ?? []
    return path && folder === prefix ? [path] : []
  })
  const named = new Set([...found.filter((path) => !isTracked(tracked, path)), ...before])
  const committed = await trackedIn(copy, [...INSTALLED, ANSWERS])
  // Committed files would count as changed. All that the copy has itself is its own.
  const isOwn = (path: string) => isTracked(committed, path) || !(given[keyOf(path)] || !existsSync(join(copy, path)))
  const paths = [...named].filter((path) => !isOwn(path))
  // Only here: one that the agent writes belongs to its work.
  if (paths.includes(SERVERS)) await excludeServiceFiles(copy)
  const skills = paths.filter((path) => !FILES.includes(path))
  await hideSkills(copy, skills).catch((error) =>
    console.warn(`[parallel] навыки в ${copy} видны git как новые:`, error),
  )
  for (const path of paths) await bring(path, await comingFrom(project, copy, path))

  if (committed.includes(ANSWERS)) return hasBrought
  const { servers, plugins } = await answersFor(project, copy)
  // Nobody commits that file.
  if (servers.content || plugins.content) {
    await excludeLocalFiles(copy, [keyOf(ANSWERS)]).catch(() => {}) // then they aren't brought
  }
  await bring(ANSWERS, servers, servers.read)
  await bring(ANSWERS, plugins, plugins.read, `${keyOf(ANSWERS)} plugins`)
  return hasBrought
}

/**
 * Servers, skills, instructions and the like, by their paths in a worktree, that it alone has as they are and that git doesn't show
 * there: they would be lost with it. So would all that lies in the folder of an empty submodule.
 */
export async function hiddenWork(worktree: string): Promise<string[]> {
  if (!existsSync(worktree)) return []
  const given = await givenIn(await noteOf(worktree))
  const project = dirname(await commonDirOf(worktree))
  const top = await realpath(worktree)
  // Agents also write instructions of other names, and for other folders, such as `api/CLAUDE.local.md`.
  const found = new Set((await ignoredPaths(top)).filter((path) => isInstalled(posix.basename(path))))
  for (const path of await writtenForAgents(top)) found.add(path)
  for (const folder of new Set(['', ...Object.keys(given).map((key) => PLACE.exec(key)?.[1] ?? '')])) {
    for (const path of await installedIn(join(top, folder))) found.add(posix.join(folder, path))
  }
  // What a link leads to stays, or is found itself.
  const places = await Promise.all([...found].map((path) => realpath(join(top, path)).catch(() => '')))
  const own = [...found].filter((path, at) => places[at] === join(top, path))
  const hidden = [...(await ignoredAmong(top, own))]
  const isOnlyHere = async (path: string) => {
    const known = [sidesOf(given[path]).inCopy, await contentOf(join(project, path))]
    return !known.map(writtenIn).includes(writtenIn(await contentOf(join(top, path))))
  }
  const areOnlyHere = await Promise.all(hidden.map(isOnlyHere))
  return [...hidden.filter((_, at) => areOnlyHere[at]), ...(await filesInEmptySubmodules(top, project))]
}
