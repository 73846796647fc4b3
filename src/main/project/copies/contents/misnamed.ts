// The usual rules for git ignore outputs by the names of their folders, such as `logs` and `[Rr]elease/`, wherever these lie.
// People give folders of sources the same names, and nobody hears that what is new there comes into no commit.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { extname, join, posix } from 'node:path'
import { filesOf, rulesFor } from '#main/base/git'
import { ignoredPaths } from '../working-tree.ts'
import type { Places } from './tree-calls.ts'

const FOLDER = /^((?:.*?\/)?)(build|coverage|debug|lib|logs?|packages|releases?|target)\//i
/** Tools write sources too, but into folders beside these. */
const PROJECT =
  /^(?:package\.json|pyproject\.toml|setup\.py|pyvenv\.cfg|Cargo\.toml|pom\.xml|build\.(?:xml|sbt)|CMakeLists\.txt|Makefile|Podfile|Package\.swift|pubspec\.yaml)$|\.(?:gradle|gradle\.kts|sln|vcxproj|pro|xcodeproj)$/i
/** Bundles of JavaScript may lie anywhere else than among logs. */
const SOURCE =
  /(?:(?<!\.d)\.[cm]?ts|\.(?:[jt]sx|vue|svelte|cs|cshtml|razor|fs|vb|py|go|rs|java|kt|scala|groovy|swift|mm?|dart|rb|erb|php|exs?|c|cc|cpp|h|hpp)|\blogs?\/.*\.[cm]?js)$/i

/** The rule has nothing but the name, as `[Ll]ogs/` has. One that tells the place too is meant for what lies there. */
const isForName = (rule: string, name: string) =>
  rule
    .replace(/^\*\*\/|\/\*{0,2}$/g, '')
    .replace(/\[(.).\]/g, '$1')
    .toLowerCase() === name.toLowerCase()

/** Those of a checkout's ignored files and folders that hold sources of a kind that git tracks around them. */
export async function misnamedAmong(root: string, ignored: readonly string[]): Promise<Set<string>> {
  const named = new Map<string, string>()
  const places = new Map<string, { isProject: boolean; kinds: ReadonlySet<string> }>()
  let tracked: string[] | undefined
  for (const path of ignored) {
    const [, around, name] = FOLDER.exec(`${path}/`) ?? []
    if (around === undefined || !name) continue
    // No tool writes sources right into a folder for logs.
    const isForLogs = /^logs?$/i.test(name)
    if (around === '' && !isForLogs) continue
    tracked ??= await filesOf(root)
    const { isProject, kinds } = places.get(around) ?? {
      isProject: around === '' || (await readdir(join(root, around))).some((beside) => PROJECT.test(beside)),
      kinds: new Set(tracked.filter((file) => file.startsWith(around)).map((file) => extname(file))),
    }
    places.set(around, { isProject, kinds })
    if (kinds.size === 0 || (isProject && !isForLogs)) continue
    const inside = await readdir(join(root, path), { recursive: !isProject }).catch(() => ['']) // it is a file itself
    const isSource = (file: string) => kinds.has(extname(file)) && SOURCE.test(file)
    if (inside.some((file) => isSource(posix.join(path, file)))) named.set(path, name)
  }
  const rules = await rulesFor(root, [...named.keys()])
  return new Set(rules.flatMap(({ rule, path }) => (isForName(rule, named.get(path) ?? '') ? path : [])))
}

/** New ones in a task's copy. What the user has there too, and doesn't commit, is no part of its result. */
export async function misnamedWork({ repo, copy }: Places): Promise<string[]> {
  const misnamed = await misnamedAmong(copy, await ignoredPaths(copy))
  return [...misnamed].filter((path) => !existsSync(join(repo, path)))
}
