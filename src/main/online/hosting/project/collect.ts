import { lstatSync } from 'node:fs'
import { mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { runGit } from '#main/base/git'
import { PathGuardError, projectFile, projectText } from '#main/base/path-guards'
import { objectOrEmpty } from '#shared/base'
import { parseDotenv } from './dotenv.ts'
import { isSkippedFolder, parseIgnore, type SkipReason, skipReason } from './ignore.ts'

const MAX_FILES = 50_000
const MAX_BUNDLE_BYTES = 500 * 1024 * 1024
const MOST_NOTED = 30

const GIT = { timeoutMs: 60_000 }
const LEADS_OUT = 'ссылка за пределы проекта'

/** What a publication sends, without the names of the files, which may be very many. */
export interface ProjectSummary {
  files: number
  bytes: number
  env: Record<string, string>
  envFiles: string[]
  /** Variables that cannot travel. */
  envSkipped: string[]
  skipped: Record<SkipReason, number>
  /** Some of the paths that stay at home, with the reason. */
  skippedPaths: string[]
}

export interface ProjectBundle extends Omit<ProjectSummary, 'files'> {
  root: string
  /** Relative, with slashes, sorted. */
  files: string[]
}

const readOrEmpty = (root: string, name: string) =>
  projectText(root, name).then(
    (text = '') => text,
    () => '',
  )

const namesIn = (output: string) => output.split('\0').filter(Boolean)

/** All files that the project's own ignore files let through, by git's rules; nothing when git cannot tell. */
async function gitFiles(root: string): Promise<string[] | undefined> {
  const others = ['ls-files', '--others', '--exclude-standard', '-z']
  try {
    const top = await runGit(root, ['rev-parse', '--show-toplevel'], GIT).catch(() => '')
    if (top) {
      const files = namesIn(await runGit(root, [...others, '--cached', '--', '.'], GIT))
      if (files.length > 0 || (await realpath(top.trim())) === root) return files
    }
    // Outside a repository, or in a folder that the repository around it ignores.
    const empty = await mkdtemp(join(tmpdir(), 'yelto-host-'))
    try {
      await runGit(empty, ['init', '--template=', '-q'], GIT)
      return namesIn(await runGit(empty, [`--work-tree=${root}`, ...others], GIT))
    } finally {
      await rm(empty, { recursive: true, force: true })
    }
  } catch {
    return undefined
  }
}

async function walk(root: string, folder = '', found: string[] = []): Promise<string[]> {
  for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
    if (found.length > MAX_FILES) break
    const path = folder + entry.name
    if (entry.isFile()) found.push(path)
    else if (entry.isDirectory() && !isSkippedFolder(entry.name)) await walk(root, `${path}/`, found)
  }
  return found
}

async function listed(root: string) {
  const rules = parseIgnore(await readOrEmpty(root, '.yeltoignore'))
  const known = await gitFiles(root)
  if (known) return { paths: [...new Set(known)], rules }
  const paths = await walk(root)
  const ignoreFiles = paths.filter((path) => path === '.gitignore' || path.endsWith('/.gitignore'))
  const texts = await Promise.all(ignoreFiles.map((path) => readOrEmpty(root, path)))
  rules.push(...texts.flatMap((text, i) => parseIgnore(text, ignoreFiles[i]!.slice(0, -'/.gitignore'.length))))
  return { paths, rules }
}

async function rebuildsOnServer(root: string): Promise<boolean> {
  try {
    return 'build' in objectOrEmpty(objectOrEmpty(JSON.parse(await readOrEmpty(root, 'package.json'))).scripts)
  } catch {
    return false
  }
}

/** A copy that an agent made by itself has none of these files: the project, `origin`, has them. */
async function variables(root: string, origin: string) {
  const envSkipped: string[] = []
  const env = new Map<string, string>()
  const envFiles: string[] = []
  for (const name of ['.env', '.env.production', '.env.local']) {
    const read = (folder: string) =>
      projectText(folder, name).catch((error: unknown) => {
        if (error instanceof PathGuardError) envSkipped.push(`все из ${name} (${LEADS_OUT})`)
        return undefined
      })
    const text = (await read(root)) ?? (await read(origin))
    if (text === undefined) continue
    envFiles.push(name)
    for (const [key, value] of parseDotenv(text, envSkipped)) {
      // What holds for this computer alone only fills gaps.
      if (name !== '.env.local' || !env.has(key)) env.set(key, value)
    }
  }
  return { env: Object.fromEntries(env), envFiles, envSkipped: [...new Set(envSkipped)] }
}

/**
 * Decides what of a project's folder a publication sends. Rejects with the reason, for the user. Looks at one file after
 * the other without a pause, so it belongs in a thread of its own.
 */
export async function collectProject(folder: string, origin = folder): Promise<ProjectBundle> {
  const root = await realpath(folder)
  if (!(await stat(root)).isDirectory()) throw new Error('Папка проекта не найдена')
  if (dirname(root) === root) throw new Error('Нужна папка проекта, а не корень диска')
  const [{ paths, rules }, rebuilds, env] = await Promise.all([
    listed(root),
    rebuildsOnServer(root),
    variables(root, origin),
  ])
  const bundle: ProjectBundle = {
    root,
    files: [],
    bytes: 0,
    ...env,
    skipped: { env: 0, secret: 0, junk: 0, ignored: 0 },
    skippedPaths: [],
  }
  const note = (path: string, reason: string) => {
    if (bundle.skippedPaths.length < MOST_NOTED) bundle.skippedPaths.push(`${path} (${reason})`)
  }
  const links = new Map([['.', false]])
  function hasLink(place: string): boolean {
    const known = links.get(place)
    if (known !== undefined) return known
    const entry = lstatSync(join(root, place), { throwIfNoEntry: false })
    const found = entry?.isSymbolicLink() || hasLink(dirname(place))
    links.set(place, found)
    return found
  }
  // By code units, whatever the user's language.
  paths.sort((one, other) => (one < other ? -1 : 1))
  for (const path of paths) {
    const reason = skipReason(path, rebuilds, rules)
    if (reason) {
      bundle.skipped[reason]++
      if (reason !== 'junk') note(path, reason)
      continue
    }
    const entry = lstatSync(join(root, path), { throwIfNoEntry: false })
    // Git names another repository inside this one as a single entry.
    if (entry?.isDirectory()) note(path, 'отдельный репозиторий')
    if (!entry?.isFile()) continue
    // Git lists what it has tracked, also where a link has taken the place of its folder.
    if (hasLink(dirname(path)) && !(await projectFile(root, path).catch(() => undefined))) {
      note(path, LEADS_OUT)
      continue
    }
    bundle.files.push(path)
    bundle.bytes += entry.size
    if (bundle.files.length > MAX_FILES) {
      throw new Error('В проекте больше 50 000 файлов. Исключите лишнее в .yeltoignore')
    }
    if (bundle.bytes > MAX_BUNDLE_BYTES) throw new Error('Проект больше 500 МБ. Исключите лишнее в .yeltoignore')
  }
  if (bundle.files.length === 0) throw new Error('В папке нет файлов проекта')
  return bundle
}
