// The usual rules for git ignore outputs by the names of their folders, such as `logs` and `[Rr]elease/`, wherever these lie.
// People give folders of sources the same names, and nobody hears that what is new there comes into no commit.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { filesOf, rulesFor } from '#main/base/git'
import { ignoredPaths } from '../working-tree.ts'
import type { Places } from './tree-calls.ts'

const NAMES = /(?:^|\/)(?:build|coverage|debug|downloads|lib|logs?|packages|parts|releases?|target)(?:\/|$)/i
/** Bundles of JavaScript may lie anywhere else than among logs. CodeIgniter writes logs as PHP, with their dates as names. */
const SOURCE =
  /(?:(?<!\.d)\.[cm]?ts|\.(?:[jt]sx|vue|svelte|cs|cshtml|razor|fs|vb|py|go|rs|java|kt|scala|groovy|swift|mm?|dart|rb|erb|exs?|c|cc|cpp|h|hpp)|(?<!\d)\.php|(?:^|\/)logs?\/[^/]+\.[cm]?js)$/i
/**
 * Builds have sources too, generated or of packages, in folders further inside, and trainings have copies of their code there.
 * These don't.
 */
const DEEP = /(?:^|\/)(?:debug|logs?|releases?)\/.*\.(?:tsx?|vue|cs|cshtml|razor|fs|vb|java|kt)$/i
/** Tools write into folders beside these files. */
const PROJECT =
  /^(?:(?:package|composer)\.json|pyproject\.toml|setup\.py|Cargo\.toml|pom\.xml|build\.(?:xml|sbt)|CMakeLists\.txt|Makefile|Podfile|Package\.swift|pubspec\.yaml)$|\.(?:gradle|gradle\.kts|slnx?|vcxproj|pro|xcodeproj)$/i
/** But none of these. */
const BESIDE_PROJECT = /(?:^|\/)(?:(?:downloads|logs?|parts)\/|lib\/[^/]+\.tsx?$)/i
/** Programs may write any number of logs, and each message to an agent waits for this. */
const MOST_FILES = 1000

/** Empty for a rule that tells the place too, as `/lib` and `app/logs/*` do: that is meant for what lies there. */
function nameIn(rule: string): string {
  const [, anywhere, alone = ''] = /^(?:\*\*\/([^/]+)(?:\/\**)?|([^/]+)\/?)$/.exec(rule) ?? []
  return (anywhere ?? alone).replace(/\[(.).\]/g, '$1').toLowerCase()
}

/** The file itself, or those in the folder: first what lies right there. */
async function sourcesAt(root: string, path: string): Promise<string[]> {
  if (SOURCE.test(path)) return [path]
  const found: string[] = []
  const folders = [path]
  let seen = 0
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      const inside = `${folder}/${entry.name}`
      if (entry.isDirectory()) {
        if (DEEP.test(`${inside}/a.cs`)) folders.push(inside)
      } else if (SOURCE.test(inside) && (folder === path || DEEP.test(inside))) found.push(inside)
    }
    seen += entries.length
    if (seen > MOST_FILES) break
  }
  return found
}

/** With `.ts` those of `.tsx` are meant too. */
const kindOf = (file: string) => extname(file).replace(/x$/, '')

/** Those of a checkout's ignored files and folders that hold sources of a kind that git tracks around them. */
export async function misnamedAmong(root: string, ignored: readonly string[]): Promise<Set<string>> {
  const projects = new Map<string, Promise<boolean>>()
  const isProject = async (folder: string) =>
    !folder || (await readdir(join(root, folder)).catch(() => [])).some((name) => PROJECT.test(name))
  let tracked: Promise<string[]> | undefined

  async function isMisnamed({ rule, path }: { rule: string; path: string }): Promise<boolean> {
    const name = nameIn(rule)
    if (!NAMES.test(name)) return false
    const names = path.split('/')
    const at = names.findIndex((each) => each.toLowerCase() === name)
    const around = [...names.slice(0, at), ''].join('/')
    if (!projects.has(around)) projects.set(around, isProject(around))
    const isBeside = await projects.get(around)
    if (isBeside && !BESIDE_PROJECT.test(`${name}/a.ts`)) return false
    const sources = (await sourcesAt(root, path)).filter((file) => !isBeside || BESIDE_PROJECT.test(file))
    if (sources.length === 0) return false
    const kinds = new Set(sources.map(kindOf))
    tracked ??= filesOf(root)
    return (await tracked).some((file) => file.startsWith(around) && kinds.has(kindOf(file)))
  }

  const suspected = ignored.filter((path) => NAMES.test(path) && (!extname(path) || SOURCE.test(path)))
  const rules = await rulesFor(root, suspected)
  const areMisnamed = await Promise.all(rules.map(isMisnamed))
  return new Set(rules.flatMap(({ path }, at) => (areMisnamed[at] ? path : [])))
}

/** New ones in a task's copy. What the user has there too, and doesn't commit, is no part of its result. */
export async function misnamedWork({ repo, copy }: Places): Promise<string[]> {
  const misnamed = await misnamedAmong(copy, await ignoredPaths(copy))
  return [...misnamed].filter((path) => !existsSync(join(repo, path)))
}
