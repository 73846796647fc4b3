import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { gitList } from '#main/base/git'
import { assertPlainPath, realpathDeepest } from '#main/base/path-guards'
import { forEachPaced } from '#main/base/timing'
import { searchable, words } from '#shared/base'
import { fuzzyScore } from './fuzzy.ts'
import { walkFiles } from './walk.ts'

const MOST_RESULTS = 500
/** Only names are kept, so this may be far more than a search without git reads. */
const INDEX_CAP = 500_000
/** No answer comes from an older list of files. */
const INDEX_TTL_MS = 10_000
/** From this age on a query also starts the next list, so that who keeps typing never waits for one. */
const INDEX_RENEW_MS = 5_000
/** Paths scored in one turn of the event loop: a few milliseconds. */
const PATHS_AT_ONCE = 10_000

interface Index {
  paths: string[]
  lower: string[]
  builtAt: number
}

const indexCache = new Map<string, Index>()
const building = new Map<string, Promise<Index>>()

/** The walk takes them for outputs. In Java they are packages too, such as `adapter/out`, and then git has files of them. */
const ALSO_SOURCES = words('out build release target')
const PACKAGE = new RegExp(`^(?:.*?/)?(?:${ALSO_SOURCES.join('|')})/`)
const packageOf = (path: string) => PACKAGE.exec(path)?.[0]

/** With those that git doesn't have yet, such as an agent's new ones. */
async function sourcesIn(top: string): Promise<string[]> {
  const places = ALSO_SOURCES.map((name) => `:(glob)**/${name}/**`)
  const list = (...which: string[]) =>
    gitList(top, ['--no-literal-pathspecs', 'ls-files', '-z', ...which, '--', ...places])
  const tracked = await list()
  if (tracked.length === 0) return []
  const packages = new Set(tracked.map(packageOf))
  const others = await list('--others', '--exclude-standard')
  // In a conflict git names a file once for each side.
  return [...new Set(tracked), ...others.filter((path) => packages.has(packageOf(path)))]
}

async function listFiles(top: string): Promise<string[]> {
  const ofGit = sourcesIn(top).catch(() => []) // it may be no repository
  const [found, sources] = await Promise.all([walkFiles(top, INDEX_CAP), ofGit])
  return found.concat(sources)
}

async function buildIndex(root: string): Promise<Index> {
  const paths = await listFiles(await realpathDeepest(root))
  const lower: string[] = []
  await forEachPaced(paths, (path) => lower.push(searchable(path)))
  const index = { paths, lower, builtAt: Date.now() }
  indexCache.set(root, index)
  setTimeout(() => indexCache.get(root) === index && indexCache.delete(root), INDEX_TTL_MS).unref()
  return index
}

function indexOf(root: string): Index | Promise<Index> {
  const cached = indexCache.get(root)
  if (cached && Date.now() - cached.builtAt < INDEX_RENEW_MS) return cached
  const next = building.get(root) ?? buildIndex(root).finally(() => building.delete(root))
  building.set(root, next)
  return cached ?? next
}

interface Scored {
  path: string
  score: number
}

/** Adds a path to the best ones so far, which are in order: by score, then the shorter, then the one found first. */
function rank(best: Scored[], most: number, path: string, score: number): void {
  let place = best.length
  for (; place > 0; place--) {
    const above = best[place - 1]!
    if (above.score > score || (above.score === score && above.path.length <= path.length)) break
  }
  if (place === most) return
  best.splice(place, 0, { path, score })
  if (best.length > most) best.pop()
}

/** The absolute paths of the files that answer a query best. */
export async function fsFindFiles(root: string, query: string, limit: number): Promise<string[]> {
  const folder = assertPlainPath(root)
  const { paths, lower } = await indexOf(folder)
  const wanted = searchable(query.trim())
  const most = Math.min(Math.max(1, Math.floor(limit)), MOST_RESULTS)
  const best: Scored[] = []
  for (let at = 0; at < paths.length; at++) {
    if (at > 0 && at % PATHS_AT_ONCE === 0) await nextTurn()
    const score = fuzzyScore(wanted, lower[at]!)
    if (score > 0) rank(best, most, paths[at]!, score)
  }
  return best.map(({ path }) => join(folder, path))
}
