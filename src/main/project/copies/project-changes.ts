// What is changed for a project's agents in its main folder, such as a skill or a server, must also reach the copies
// in which they work.
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { branchOf, gitLineOrEmpty, isPrivateFile } from '#main/base/git'
import { serialQueues } from '#shared/base'
import { isInside } from '#shared/platform'
import { CopySettings } from './contents/settings.ts'
import { noteGiven, outdatedIn, unfinishedIn } from './edits.ts'
import { excludeLocalFiles } from './excludes.ts'
import { contentOf, isItsOwn, mirror } from './mirror.ts'
import type { PaneCopy } from './pane-copy.ts'

const realPathOf = (path: string) => realpath(path).catch(() => path)

/** The answers that hold on this machine alone: a release must never take them along. */
async function keepPrivate(repo: string, paths: readonly string[]): Promise<void> {
  const loose: string[] = []
  for (const path of paths) {
    if (!(await isPrivateFile(repo, path))) continue
    if (existsSync(join(repo, path)) && !(await gitLineOrEmpty(repo, ['ls-files', '--', path]))) loose.push(path)
  }
  await excludeLocalFiles(repo, loose)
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

/**
 * What users write for their agents: instructions, and what they forbid or offer them. Each package of a project may have its
 * own.
 */
const FOR_AGENTS = [
  ...['CLAUDE.md', 'AGENTS.md', '.agents/skills'],
  ...['settings.json', 'commands', 'agents', 'skills', 'hooks', 'rules'].map((name) => `.claude/${name}`),
]

/**
 * Brings the user's own changes of these into a copy that doesn't follow the project for now: he may just have forbidden its agent
 * something. What that has changed itself stays. Never rejects.
 */
export async function bringRules(place: PaneCopy): Promise<void> {
  const { repo, copy, branch, target } = place
  try {
    // Into a pull request they would get with its next commit. Those of the project's other branches may be older.
    if ((await branchOf(copy)) !== branch || (await branchOf(repo)) !== target) return
    const pairs: Pair[] = []
    for (const path of await outdatedIn(place, FOR_AGENTS)) {
      const twin = join(copy, path)
      if (await isItsOwn(copy, twin)) pairs.push({ path: join(repo, path), place, twin, before: await contentOf(twin) })
    }
    // Amid a merge they may have marks of conflicts.
    if (pairs.length === 0 || (await unfinishedIn(repo))) return
    // Only theirs: an agent's start would wait for an install that may take minutes.
    await inTurn(
      pairs.map(({ path }) => path),
      () => bringToCopies([place], [], pairs),
    )
  } catch (error) {
    console.warn(`[parallel] правила для агентов не дошли до ${copy}:`, error)
  }
}
