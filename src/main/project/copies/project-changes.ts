// What is changed for a project's agents in its main folder, such as a skill or a server, must also reach the copies
// in which they work.
import { existsSync } from 'node:fs'
import { cp, lstat, mkdir, readdir, readlink, realpath, rm } from 'node:fs/promises'
import { basename, dirname, join, posix, relative, sep } from 'node:path'
import {
  gitDirOf,
  gitLineOrEmpty,
  gitList,
  ignoredAmong,
  isDependencyFolder,
  isPrivateFile,
  prefixOf,
  safeFile,
} from '#main/base/git'
import { parseJsonObject, readOptional, reviseForeignText } from '#main/base/platform'
import { excludeServiceFiles } from '#main/project/files'
import { listOrEmpty, objectOrEmpty, parsedOrNothing, serialQueues, textOrEmpty } from '#shared/base'
import { copyFileAtomic, fileDigest, isInside, writeJsonAtomic } from '#shared/platform'
import { CopySettings } from './contents/settings.ts'
import { noteGiven } from './edits.ts'
import { excludeLocalFiles, lineFor } from './excludes.ts'
import type { PaneCopy } from './pane-copy.ts'

/** Python leaves it beside each script that another one loads. */
const LEFT_BY_SCRIPTS = '__pycache__'

/**
 * A file or folder with all that is in it, as one text to compare; empty when there is none. Of a skill's packages it has only
 * the names: to read them would take long, and what lists them changes with them.
 */
async function contentOf(path: string): Promise<string> {
  const entry = await lstat(path).catch(() => undefined)
  if (!entry) return ''
  if (entry.isSymbolicLink()) return `link ${await readlink(path)}`
  if (entry.isFile()) return fileDigest(path)
  if (!entry.isDirectory()) return `other ${path}`
  const names = (await readdir(path)).filter((name) => name !== LEFT_BY_SCRIPTS).sort()
  if (isDependencyFolder(basename(path))) return `folder ${JSON.stringify(names)}`
  const contents: [name: string, content: string][] = []
  for (const name of names) contents.push([name, await contentOf(join(path, name))])
  return `folder ${JSON.stringify(contents)}`
}

/** Of such a text only what somebody has written: an agent may install a skill's packages to use it. */
function writtenIn(content: string): string {
  if (!content.startsWith('folder [[')) return content
  const entries: [name: string, content: string][] = JSON.parse(content.slice('folder '.length))
  const written = entries.filter(([name]) => !isDependencyFolder(name))
  return `folder ${JSON.stringify(written.map(([name, inner]) => [name, writtenIn(inner)]))}`
}

const realPathOf = (path: string) => realpath(path).catch(() => path)

/** The copy has the file for itself, and not through a link to the main folder or elsewhere. */
const isItsOwn = (copy: string, twin: string): Promise<boolean> =>
  safeFile(copy, relative(copy, twin)).then(
    () => true,
    () => false,
  )

async function mirror(path: string, copy: string, twin: string): Promise<void> {
  const entry = await lstat(path).catch(() => undefined)
  await mkdir(dirname(twin), { recursive: true })
  // Only now can it turn out that a link above leads to the file just written.
  if (!(await isItsOwn(copy, twin))) return
  if (entry?.isFile()) return copyFileAtomic(path, twin)
  await rm(twin, { recursive: true, force: true })
  // Relative links would otherwise lead back into the main folder.
  if (entry) await cp(path, twin, { recursive: true, verbatimSymlinks: true })
}

/** The answers that hold on this machine alone: a release must never take them along. */
async function keepPrivate(repo: string, paths: readonly string[]): Promise<void> {
  const loose: string[] = []
  for (const path of paths) {
    if (!(await isPrivateFile(repo, path))) continue
    if (existsSync(join(repo, path)) && !(await gitLineOrEmpty(repo, ['ls-files', '--', path]))) loose.push(path)
  }
  await excludeLocalFiles(repo, loose)
}

/** What the library installs for a project. */
const INSTALLED = ['.mcp.json', '.claude/skills', '.agents/skills']
/** Claude Code's file of answers that hold on this machine alone. */
const ANSWERS = '.claude/settings.local.json'

const RULES = '.gitignore'
/** Where skills are hidden from git, the nearest place first. */
const HIDING = ['.claude/skills', '.agents/skills', '.claude', '.agents']

/** Rules there would be a file of the copy's own, and neither of its branch nor behind a link. */
async function mayHideIn(copy: string, folder: string): Promise<boolean> {
  for (const path of [folder, posix.dirname(folder)]) {
    const entry = path === '.' ? undefined : await lstat(join(copy, path)).catch(() => undefined)
    if (entry?.isSymbolicLink()) return false
  }
  return ((await readOptional(join(copy, folder, RULES))) ?? `/${RULES}`).startsWith(`/${RULES}`)
}

/**
 * From git, and in this copy alone: in the project the user may want to commit them. Others that were hidden before are seen
 * again, since they are committed by now, or somebody else's.
 */
async function hide(copy: string, skills: readonly string[]): Promise<void> {
  const places: string[] = []
  for (const folder of HIDING) if (await mayHideIn(copy, folder)) places.push(folder)
  const hasRules = (folder: string) => existsSync(join(copy, folder, RULES))
  if (skills.length === 0 && !places.some(hasRules)) return
  // A changed rule would itself count as work.
  const committed = await gitList(copy, ['ls-files', '-z', '--', ...places.map((folder) => `${folder}/${RULES}`)])
  const free = places.filter((folder) => !committed.includes(`${folder}/${RULES}`))
  for (const folder of free) {
    // Not by rules within the skill: it may be a link or a repository, and have its own.
    const lines = skills
      .filter((path) => free.find((place) => path.startsWith(`${place}/`)) === folder)
      .map((path) => lineFor(posix.relative(folder, path)))
    if (lines.length === 0 && !hasRules(folder)) continue
    await mkdir(join(copy, folder), { recursive: true })
    await reviseForeignText(await safeFile(copy, `${folder}/${RULES}`), (text) => {
      const others = text.split(/\r?\n/).filter((line) => line && !line.startsWith('/'))
      return `${[`/${RULES}`, ...lines, ...others].join('\n')}\n`
    })
  }
}

/** What the user has said about the project's servers. All else that he allows holds where he looks on. */
const answersOf = ({ enabledMcpjsonServers, disabledMcpjsonServers }: Record<string, unknown>) => ({
  enabledMcpjsonServers,
  disabledMcpjsonServers,
})

async function answersIn(file: string): Promise<string> {
  const text = (await readOptional(file).catch(() => undefined)) ?? ''
  const answers = JSON.stringify(answersOf(objectOrEmpty(parsedOrNothing(text))))
  return answers === '{}' ? '' : answers
}

/** In the copy's own git folder: by path, what it was last given, as it stood in the project and in the copy. */
const GIVEN = 'yelto-installed.json'

/**
 * Brings servers and skills, as far as they are loose files, into a copy of the project, and later what has become of them
 * in the project. What the copy's agent has changed stays so; what is missing there comes back. Both are folders that a user
 * would open. Answers whether there was anything to bring, of which a program that runs in the copy knows nothing.
 */
export async function bringInstalled(project: string, copy: string): Promise<boolean> {
  const notes = join(await gitDirOf(copy), GIVEN)
  const given = objectOrEmpty(parsedOrNothing((await readOptional(notes)) ?? ''))
  // One file for all folders of the copy.
  const prefix = await prefixOf(copy)
  const keyOf = (path: string) => posix.join(prefix, path)
  let hasBrought = false
  async function bring(path: string, read: typeof contentOf, write: (target: string) => Promise<void>) {
    const target = await safeFile(copy, path)
    const [inProject = '', inCopy = ''] = listOrEmpty(given[keyOf(path)]).map(textOrEmpty)
    const [coming, there] = await Promise.all([join(project, path), target].map(read))
    if (there ? writtenIn(there) !== writtenIn(inCopy) || coming === inProject : !coming) return
    // What git sees would count as work, or get into the user's own branch.
    if (coming && !(await ignoredAmong(copy, [path])).has(path)) return
    await write(target)
    hasBrought = true
    if (coming) given[keyOf(path)] = [coming, await read(target)]
    else delete given[keyOf(path)]
    await writeJsonAtomic(notes, given, { backup: false })
  }

  const isAnyThere = INSTALLED.some((path) => existsSync(join(project, path)))
  const files = isAnyThere ? await gitList(project, ['ls-files', '--others', '-z', '--', ...INSTALLED]) : []
  // A skill has a folder. What was taken out of the project goes from the copy too.
  const before = Object.keys(given).map((key) => posix.relative(prefix, key))
  const isInstalled = (path: string) => INSTALLED.some((place) => path === place || path.startsWith(`${place}/`))
  const named = new Set([...files.map((file) => file.split('/', 3).join('/')), ...before.filter(isInstalled)])
  const committed = await gitList(copy, ['ls-files', '-z', '--', ...INSTALLED, ANSWERS])
  // Committed files would count as changed. Rules beside the skills are the copy's own, like all that it has itself.
  const isOwn = (path: string) =>
    posix.basename(path) === RULES ||
    committed.some((file) => file === path || file.startsWith(`${path}/`)) ||
    !(given[keyOf(path)] || !existsSync(join(copy, path)))
  const paths = [...named].filter((path) => !isOwn(path))
  // Only here: one that the agent writes belongs to its work.
  if (paths.includes('.mcp.json')) await excludeServiceFiles(copy)
  const skills = paths.filter((path) => path.includes('/'))
  await hide(copy, skills).catch((error) => console.warn(`[parallel] навыки в ${copy} видны git как новые:`, error))
  for (const path of paths) await bring(path, contentOf, (target) => mirror(join(project, path), copy, target))

  if (committed.includes(ANSWERS)) return hasBrought
  // Nobody commits it.
  if (await answersIn(join(project, ANSWERS))) {
    await excludeLocalFiles(copy, [keyOf(ANSWERS)]).catch(() => {}) // then it isn't brought
  }
  await bring(ANSWERS, answersIn, async (target) => {
    const answers = objectOrEmpty(parsedOrNothing(await answersIn(join(project, ANSWERS))))
    // Claude Code notes there what the user allows the copy's agent.
    await reviseForeignText(target, (text) => {
      const own = text.trim() ? parseJsonObject(text) : {}
      return `${JSON.stringify({ ...own, ...answersOf(answers) }, null, 2)}\n`
    })
  })
  return hasBrought
}

const turns = serialQueues()

/** Two changes of one file at once would miss one another, here and in the agent program that makes them. */
const inTurn = <T>(paths: readonly string[], change: () => Promise<T>): Promise<T> =>
  // In one order for all, so that no two wait for each other.
  [...new Set(paths)].sort().reduce((next, path) => () => turns.run(path, next), change)()

/**
 * Runs a change of these files or folders of a project, then repeats what came of it in the copies. A copy whose agent
 * has changed one of them keeps its own.
 */
export async function changeInCopies<T>(
  copies: () => Iterable<PaneCopy>,
  root: string,
  paths: readonly string[],
  change: () => Promise<T>,
): Promise<T> {
  const folder = await realPathOf(root)
  const places = paths.map((path) => join(folder, path))
  return inTurn(places, () => changeNow([...copies()], folder, places, change))
}

/** A file of the project with its counterpart in a copy, which had the same content. */
interface Pair {
  path: string
  place: PaneCopy
  twin: string
  before: string
}

async function changeNow<T>(
  copies: readonly PaneCopy[],
  folder: string,
  places: readonly string[],
  change: () => Promise<T>,
): Promise<T> {
  const concerned = copies.filter(({ repo, copy }) => isInside(repo, folder) && existsSync(copy))
  const pairs: Pair[] = []
  for (const place of concerned) {
    const { repo, copy } = place
    for (const path of places) {
      const twin = join(copy, relative(repo, path))
      // What can't be read must not keep the user from his change.
      const [before, there] = await Promise.all([path, twin].map((file) => contentOf(file).catch(() => undefined)))
      if (before !== undefined && before === there && (await isItsOwn(copy, twin))) {
        pairs.push({ path, place, twin, before })
      }
    }
  }

  try {
    return await change()
  } finally {
    // Brought also after a change that failed half-way: a copy that differs from the project would miss all later ones.
    await bringToCopies(concerned, places, pairs)
  }
}

const inRepository = (repo: string, path: string) => relative(repo, path).replaceAll(sep, '/')

async function bringToCopies(copies: readonly PaneCopy[], places: readonly string[], pairs: readonly Pair[]) {
  try {
    const [repo] = copies.map((copy) => copy.repo)
    if (repo) await keepPrivate(repo, [...new Set(pairs.map(({ path }) => inRepository(repo, path)))])
    const brought = new Map<PaneCopy, string[]>()
    for (const pair of pairs) {
      const { path, place, twin, before } = pair
      // An install can take minutes, in which agents go on working.
      if ((await contentOf(twin)) !== before) continue
      await mirror(path, place.copy, twin)
      brought.set(place, [...(brought.get(place) ?? []), inRepository(place.repo, path)])
    }
    for (const [place, paths] of brought) await noteGiven(place, paths)
    // Claude Code notes each permission in the copy's own file: that one has to keep them, and get the rest.
    for (const copy of copies) await new CopySettings(copy).bring(places.map((path) => inRepository(copy.repo, path)))
  } catch (error) {
    // The project itself has the change, and the next copies get it from there.
    console.error('[parallel] изменение не дошло до копий окон:', error)
  }
}
