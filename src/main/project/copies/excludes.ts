import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  BESIDE_DATABASE,
  builtPlace,
  gitList,
  ignoredAmong,
  isPrivateFile,
  rulesFor,
  topLevelOf,
  worktreesDirOf,
} from '#main/base/git'
import { excludeFromGit, includeInGit, linesBelow } from '#main/project/files'
import { isSecretFile } from '#shared/secrets'
import { isOfHugo, OF_HUGO } from './contents/hugo.ts'

const LOCAL_HEADING = '# YeltoCode: локальные файлы проекта (секреты, крупные файлы) — не версионируются'
const GENERATED_HEADING = '# YeltoCode: что программы создают сами (пакеты, кеши, собранные сайты)'
const LINKS_HEADING = '# YeltoCode: папки, подключённые ссылкой в копии окон'

/** Matches this one path. A line end cannot be written in the file, so any character may stand in its place. */
export const lineFor = (path: string) => `/${path.replace(/[\\*?[\]!#]| $/g, '\\$&').replace(/[\r\n]/g, '?')}`

export const excludeLocalFiles = (repo: string, paths: readonly string[]): Promise<void> =>
  excludeFromGit(repo, paths.map(lineFor), LOCAL_HEADING)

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

/**
 * Each appears as soon as somebody installs packages, runs the project or looks at it in Finder, as an agent's sandbox lets Go
 * write nowhere else, as dbt notes a number for the user, or as Claude Code gives a subagent a worktree. Nobody gives sources such
 * a name, as `venv`.
 */
const GENERATED = [
  '/**/.claude/worktrees',
  '/**/_site', // as Eleventy and Jekyll build it
  '/**/.user.yml',
  ...['/**/node_modules', '/**/.venv', '/**/__pycache__', '/**/.DS_Store', '/**/.gocache', '/**/.gomodcache'],
  ...BESIDE_DATABASE.flatMap((part) => [`/**/*.db*${part}`, `/**/*.sqlite*${part}`]),
  ...['/**/*.ddb*.wal', '/**/*.duckdb*.wal'],
]

const generatedIn = (repo: string) => [...GENERATED, ...OF_HUGO.filter((path) => isOfHugo(repo, path)).map(lineFor)]

/**
 * An agent that installs packages in its copy says "add all" in the same turn: git has to ignore them before they are there.
 * A project that has some of them in its history decides about them itself.
 */
export const excludeGenerated = (repo: string): Promise<void> =>
  excludeFromGit(repo, generatedIn(repo), GENERATED_HEADING, async (missing) => {
    if (missing.length === 0) return missing
    const within = missing.map((line) => `:(top,glob)${line.slice(1)}/**`)
    const tracked = await gitList(repo, ['--no-literal-pathspecs', 'ls-files', '-z', '--', ...within])
    const kept = new Set(tracked.flatMap((path) => path.split('/')))
    return missing.filter((line) => !kept.has(basename(line)))
  })

const copiesIn = async (repo: string): Promise<string[]> => {
  const folder = worktreesDirOf(repo)
  return (await readdir(folder).catch(() => [])).map((name) => join(folder, name))
}

const pathOf = (line: string) => line.slice(1).replace(/\\(.)/g, '$1')

/**
 * Older versions hid sources from git too, for their size or for a name such as `credentials.ts`, and installed skills. What an
 * agent has built only its copy may have.
 */
export async function showSources(repo: string): Promise<void> {
  const copies = await copiesIn(repo)
  await includeInGit(repo, LOCAL_HEADING, async (line) => {
    const path = pathOf(line)
    return !(await isPrivateFile(repo, path)) && !copies.some((copy) => builtPlace(copy, path))
  })
}

/** The whole paths of files with secrets that git ignores by no rule of the user's, but only by the application's own. */
export async function hiddenSecrets(dir: string): Promise<string[]> {
  const lines = (await linesBelow(dir, LOCAL_HEADING)).filter((line) => isSecretFile(pathOf(line)))
  if (lines.length === 0) return []
  const top = await topLevelOf(dir)
  const rules = await rulesFor(top, lines.map(pathOf))
  return rules.flatMap(({ source, rule, path }) =>
    source.endsWith('info/exclude') && lines.includes(rule) ? join(top, path) : [],
  )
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
