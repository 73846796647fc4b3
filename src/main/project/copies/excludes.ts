import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  BESIDE_DATABASE,
  buildsIn,
  gitDirOf,
  gitList,
  ignoredAmong,
  isPrivateFile,
  plainFilesIn,
  rulesFor,
  topLevelOf,
  worktreesDirOf,
} from '#main/base/git'
import { excludeFromGit, includeInGit, linesBelow } from '#main/project/files'
import { isSecretFile } from '#shared/secrets'
import { isOfHugo, OF_HUGO } from './contents/hugo.ts'
import { ignoredEntries } from './working-tree.ts'

const LOCAL_HEADING = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
const GENERATED_HEADING = '# YeltoCode: что программы создают сами (пакеты, кеши, собранные сайты)'
const LINKS_HEADING = '# YeltoCode: папки, подключённые ссылкой в копии окон'

/** Matches this one path. A line end cannot be written in the file, so any character may stand in its place. */
export const lineFor = (path: string) => `/${path.replace(/[\\*?[\]!#]| $/g, '\\$&').replace(/[\r\n]/g, '?')}`

/**
 * `programs`: where an agent has built one called `api`, another agent may write sources in a folder of that name, and git goes on
 * seeing them.
 */
export const excludeLocalFiles = (
  repo: string,
  paths: readonly string[],
  programs: readonly string[] = [],
): Promise<void> =>
  excludeFromGit(
    repo,
    [...paths.map(lineFor), ...programs.map(lineFor).flatMap((line) => [line, `!${line}/`])],
    LOCAL_HEADING,
  )

/**
 * Those that git ignores in a checkout. Where another one has the rule for it, as on the branch of a pull request, a file with
 * secrets is hidden here first: whoever adds all would commit it. Never rejects.
 */
export async function hiddenIn(checkout: string, paths: readonly string[]): Promise<Set<string>> {
  const ignored = await ignoredAmong(checkout, paths)
  const secrets = paths.filter((path) => !ignored.has(path) && isSecretFile(path))
  if (secrets.length === 0) return ignored
  await excludeLocalFiles(checkout, secrets).catch(() => {}) // then they are not among the answer
  return ignoredAmong(checkout, paths)
}

/** Jekyll's too. */
const SITE_OF_ELEVENTY = '/**/_site'
/** Built sites. The user may publish or commit them, and have sources in such a folder once he has left Hugo. */
const SITES = [SITE_OF_ELEVENTY, ...OF_HUGO.map(lineFor)]

/**
 * Each appears as soon as somebody installs packages, runs the project or looks at it in Finder, as an agent's sandbox lets Go
 * write nowhere else, as dbt notes a number for the user, or as Claude Code gives a subagent a worktree. Nobody gives sources such
 * a name, as `venv`.
 */
const GENERATED = [
  '/**/.claude/worktrees',
  SITE_OF_ELEVENTY,
  '/**/.user.yml',
  ...['/**/node_modules', '/**/.venv', '/**/__pycache__', '/**/.DS_Store', '/**/.gocache', '/**/.gomodcache'],
  ...BESIDE_DATABASE.flatMap((part) => [`/**/*.db*${part}`, `/**/*.sqlite*${part}`]),
  ...['/**/*.ddb*.wal', '/**/*.duckdb*.wal'],
]

/** None that the project ignores itself: an agent that moves the site away from Hugo takes such a rule out in its copy. */
async function generatedIn(repo: string): Promise<string[]> {
  const ofHugo = OF_HUGO.filter((path) => isOfHugo(repo, path))
  const rules = await rulesFor(
    repo,
    ofHugo.map((path) => `${path}/`),
  )
  const ignored = rules.flatMap(({ source, path }) => (source.endsWith('info/exclude') ? [] : path.slice(0, -1)))
  return [...GENERATED, ...ofHugo.filter((path) => !ignored.includes(path)).map(lineFor)]
}

/** Finds what lies in the folders that a line names, as git does by `:(top,glob)` with `/**` behind the line. */
function withinLine(line: string): RegExp {
  const folder = line.slice(1).replace(/[.+()|{}^$]/g, '\\$&')
  return new RegExp(`^${folder.replace(/\*\*\/|\*/g, (stars) => (stars === '*' ? '[^/]*' : '(?:.*/)?'))}/`, 's')
}

async function trackedWithin(repo: string, lines: readonly string[]): Promise<string[]> {
  // Each new copy and each release asks, and starting git takes longer than reading what it would read.
  const known = await plainFilesIn(await gitDirOf(repo), 'all')
  if (known) {
    const within = lines.map(withinLine)
    return known.filter((path) => within.some((folder) => folder.test(path)))
  }
  const within = lines.map((line) => `:(top,glob)${line.slice(1)}/**`)
  return gitList(repo, ['--no-literal-pathspecs', 'ls-files', '-z', '--', ...within])
}

/** A project that has some of them in its history decides about them itself. */
async function untrackedAmong(repo: string, lines: readonly string[]): Promise<string[]> {
  if (lines.length === 0) return []
  const tracked = await trackedWithin(repo, lines)
  const kept = new Set(tracked.flatMap((path) => path.split('/')))
  return lines.filter((line) => !kept.has(basename(line)))
}

/** An agent that installs packages in its copy says "add all" in the same turn: git has to ignore them before they are there. */
export const excludeGenerated = async (repo: string): Promise<void> =>
  excludeFromGit(repo, await generatedIn(repo), GENERATED_HEADING, (missing) => untrackedAmong(repo, missing))

const copiesIn = async (repo: string): Promise<string[]> => {
  const folder = worktreesDirOf(repo)
  return (await readdir(folder).catch(() => [])).map((name) => join(folder, name))
}

const pathOf = (line: string) => line.replace(/^!?\/|\/$/g, '').replace(/\\(.)/g, '$1')

/** The whole paths of those that git ignores by one of these lines, and by no rule of the user's. */
async function hiddenBy(top: string, lines: readonly string[], paths: readonly string[]): Promise<string[]> {
  const rules = await rulesFor(top, paths)
  return rules.flatMap(({ source, rule, path }) =>
    source.endsWith('info/exclude') && lines.includes(rule) ? join(top, path) : [],
  )
}

/**
 * Older versions hid sources from git too, for their size or for a name such as `credentials.ts`, and installed skills. What an
 * agent has built only its copy may have.
 */
export async function showSources(repo: string): Promise<void> {
  const ownBuilt = buildsIn(repo)
  const builtInCopies = (await copiesIn(repo)).map((copy) => buildsIn(copy))
  await includeInGit(repo, LOCAL_HEADING, async (line) => {
    const path = pathOf(line)
    if (await isPrivateFile(repo, path, ownBuilt)) return false
    // What is left of a removed copy may be no repository any more.
    const built = await Promise.all(builtInCopies.map((builtPlace) => builtPlace(path).catch(() => undefined)))
    return !built.some(Boolean)
  })
  const generated = await generatedIn(repo)
  const built = await untrackedAmong(
    repo,
    generated.filter((line) => SITES.includes(line)),
  )
  await includeInGit(repo, GENERATED_HEADING, async (line) => SITES.includes(line) && !built.includes(line))
}

/** Built sites that only the application's own rules hide. */
export async function hiddenSites(dir: string): Promise<string[]> {
  const lines = (await linesBelow(dir, GENERATED_HEADING)).filter((line) => SITES.includes(line))
  if (lines.length === 0) return []
  const top = await topLevelOf(dir)
  const { folders } = await ignoredEntries(top)
  return hiddenBy(top, lines, folders)
}

/** Files with secrets that only the application's own rules hide. */
export async function hiddenSecrets(dir: string): Promise<string[]> {
  const lines = (await linesBelow(dir, LOCAL_HEADING)).filter((line) => isSecretFile(pathOf(line)))
  if (lines.length === 0) return []
  return hiddenBy(await topLevelOf(dir), lines, lines.map(pathOf))
}

/** For this computer alone, whatever they hold. */
const LOCAL = /\.local$/i

/** Those of a checkout's paths that git may lack though a build from there needs them: only these rules hide them. Never rejects. */
export async function unversionedAmong(checkout: string, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const hidden = await hiddenSecrets(checkout).catch((): string[] => []) // the list may lead out of the project
  const top = await topLevelOf(checkout)
  return paths.filter((path) => hidden.includes(join(top, path)) && !LOCAL.test(path))
}

/** The usual `node_modules/` matches no link. Committed and released, the link would replace the real folder. */
export const excludeLinks = (repo: string, paths: readonly string[]): Promise<void> =>
  excludeFromGit(repo, paths.map(lineFor), LINKS_HEADING)

/** Folders that no copy has as a link any more: the user may want to commit them one day. */
export async function forgetLinks(repo: string): Promise<void> {
  const copies = await copiesIn(repo)
  const isLink = (path: string) =>
    lstat(path).then(
      (entry) => entry.isSymbolicLink(),
      () => false,
    )
  await includeInGit(repo, LINKS_HEADING, async (line) => {
    const path = pathOf(line)
    // Older versions wrote local files below this heading too.
    if ((await lstat(join(repo, path)).catch(() => undefined))?.isFile()) return false
    return !(await Promise.all(copies.map((copy) => isLink(join(copy, path))))).includes(true)
  })
}
