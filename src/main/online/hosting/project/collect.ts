import { existsSync, lstatSync, statSync } from 'node:fs'
import { mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, relative, sep } from 'node:path'
import { BESIDE_DATABASE, databaseOf, runGit } from '#main/base/git'
import { PathGuardError, projectFile, projectText } from '#main/base/path-guards'
import { hiddenSecrets, hiddenSites } from '#main/project/copies'
import { objectOrEmpty } from '#shared/base'
import { isGathering, isInside } from '#shared/platform'
import { ENV_FILES, filledIn, fitsServer, parseDotenv, SECRETS_OF_STREAMLIT } from './dotenv.ts'
import { doubtfulFolder, isSkippedFolder, parseIgnore, type SkipReason, skipReason } from './ignore.ts'

const MAX_FILES = 50_000
const MAX_BUNDLE_BYTES = 500 * 1024 * 1024
const MOST_NOTED = 30

const GIT = { timeoutMs: 60_000 }
const LEADS_OUT = 'ссылка за пределы проекта'
const NOT_SENT = 'ссылка на то, что не отправляется'
const WITH_VARIABLES = 'переносится только вместе с переменными из .env'
const REASONS: Readonly<Record<string, string>> = { secret: 'похож на ключ или пароль' }

/** What a publication sends, without the names of the files, which may be very many. */
export interface ProjectSummary {
  files: number
  bytes: number
  env: Record<string, string>
  envFiles: string[]
  /** Variables that cannot travel. */
  envSkipped: string[]
  /** The file with secrets that travels though git ignores it. */
  secretsFile?: string
  skipped: Record<SkipReason, number>
  /** Some of the paths that stay at home, with the reason. */
  skippedPaths: string[]
  /** Those of them that the application may miss: the user has not asked to leave them out. */
  left: string[]
  /** Folders that stay at home because they are usually built anew, though the project has committed files there. */
  doubtful: string[]
}

export interface ProjectBundle extends Omit<ProjectSummary, 'files'> {
  root: string
  /** Relative, with slashes, sorted. */
  files: string[]
  /** Where the files really lie that are sent in place of links. */
  linked: ReadonlyMap<string, string>
  /** Those of them that no visitor of a site may see. */
  secret: ReadonlySet<string>
}

const INNER_PROGRAM = /^(.+)\/(?:package\.json|requirements\.txt|pyproject\.toml)$/

const OWN_ADDRESS = /^(?:localhost|127\.0\.0\.1)$/i
/**
 * With the first, strangers would get the version for development, which shows them its errors; with the others, the
 * application would listen to nobody but itself.
 */
const DEVELOPERS_OWN: readonly [name: string, value: RegExp, reason: string][] = [
  ['NODE_ENV', /^dev/i, 'режим разработки'],
  ['HOST', OWN_ADDRESS, 'адрес вашего компьютера'],
  ['HOSTNAME', OWN_ADDRESS, 'адрес вашего компьютера'],
]

type Replacements = Readonly<Record<string, Readonly<Record<string, string>>>>
/**
 * Variables with which frameworks show everybody their errors with code and settings, and what a site gets in their place.
 * Left out, they would stay on the server from earlier publications.
 */
const FOR_STRANGERS: Replacements = {
  APP_DEBUG: { true: 'false', 1: '0' },
  CI_ENVIRONMENT: { development: 'production' },
  FLASK_DEBUG: { true: 'false', 1: '0' },
  FLASK_ENV: { development: 'production' },
  RAILS_ENV: { development: 'production' },
  RACK_ENV: { development: 'production' },
}
/** Laravel opens its dashboards to everybody with the first, and Symfony its profiler with the other. */
const OF_PHP: Replacements = { APP_ENV: { local: 'production', dev: 'prod' } }

/** Rejects for a file that can't be read now: what the user has excluded there would go out. */
const readOrEmpty = (root: string, name: string) =>
  projectText(root, name).then(
    (text = '') => text,
    (error: unknown) => {
      if (error instanceof PathGuardError) return ''
      throw error
    },
  )

const namesIn = (output: string) => output.split('\0').filter(Boolean)

/** What agents must not commit may be just what the program needs on its server, or the site itself. */
async function hiddenFromAgents(root: string, hiddenIn: (dir: string) => Promise<string[]>): Promise<string[]> {
  // It can't be told where the list of ignored files is a link out of the project: nothing was ever added there.
  const hidden = await hiddenIn(root).catch(() => [])
  return hidden
    .filter((path) => isInside(root, path) && existsSync(path))
    .map((path) => relative(root, path).split(sep).join('/'))
}

/** A built site, of which the project may still track an earlier build. */
async function isIgnoredSite(root: string): Promise<boolean> {
  if (!existsSync(join(root, 'index.html'))) return false
  // Who ignores all but his pages has written them himself, and keeps the rest to himself.
  const args = ['--no-literal-pathspecs', 'check-ignore', '--no-index', '.', 'index.html']
  // Git ends with a failure when it ignores neither.
  return (await runGit(root, args, GIT).catch(() => '')).trim().split('\n').length === 2
}

/**
 * All files that the project's own ignore files let through, by git's rules; nothing when git cannot tell. `secret` gets the
 * whole paths of those that are hidden from agents.
 */
async function gitFiles(root: string, secret: Set<string>): Promise<string[] | undefined> {
  const others = ['ls-files', '--others', '--exclude-standard', '-z']
  try {
    const top = await runGit(root, ['rev-parse', '--show-toplevel'], GIT).catch(() => '')
    if (top) {
      const isTop = (await realpath(top.trim())) === root
      const files = namesIn(await runGit(root, [...others, '--cached', '--', '.'], GIT))
      if (isTop || (files.length > 0 && !(await isIgnoredSite(root)))) {
        const hidden = await hiddenFromAgents(root, hiddenSecrets)
        // A database would lack its latest records.
        const beside = [...files, ...hidden].flatMap((path) => BESIDE_DATABASE.map((part) => path + part))
        hidden.push(...beside.filter((path) => databaseOf(path) !== path && existsSync(join(root, path))))
        for (const path of hidden) secret.add(join(root, path))
        return [...files, ...hidden, ...(await hiddenFromAgents(root, hiddenSites))]
      }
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

/** Git names a submodule, and any other repository inside this one, as a single entry. */
async function withNested(
  root: string,
  paths: readonly string[],
  rules: readonly RegExp[],
  secret: Set<string>,
): Promise<string[]> {
  const found: string[] = []
  for (const path of paths) {
    const folder = join(root, path)
    const isFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()
    const name = path.replace(/\/$/, '')
    if (!isFolder) found.push(name)
    if (!isFolder || skipReason(`${name}/`, false, rules)) continue
    const known = existsSync(join(folder, '.git')) ? await gitFiles(folder, secret) : undefined
    const inner = known ? await withNested(folder, known, [], secret) : await walk(folder)
    // An empty one stays in the list, to be told.
    if (inner.length === 0) found.push(name)
    for (const each of inner) found.push(`${name}/${each}`)
  }
  return found
}

async function listed(root: string) {
  const rules = parseIgnore(await readOrEmpty(root, '.yeltoignore'))
  const secret = new Set<string>()
  const known = await gitFiles(root, secret)
  if (known) return { paths: [...new Set(await withNested(root, known, rules, secret))], rules, secret }
  const paths = await walk(root)
  const ignoreFiles = paths.filter((path) => path === '.gitignore' || path.endsWith('/.gitignore'))
  const texts = await Promise.all(ignoreFiles.map((path) => readOrEmpty(root, path)))
  rules.push(...texts.flatMap((text, i) => parseIgnore(text, ignoreFiles[i]!.slice(0, -'/.gitignore'.length))))
  return { paths, rules, secret }
}

async function rebuildsOnServer(root: string): Promise<boolean> {
  try {
    return 'build' in objectOrEmpty(objectOrEmpty(JSON.parse(await readOrEmpty(root, 'package.json'))).scripts)
  } catch {
    return false
  }
}

/** `paths`: what the user has not excluded. */
async function committedJunk(root: string, paths: readonly string[], rebuilds: boolean): Promise<string[]> {
  const foldersOf = (files: readonly string[]) => [
    ...new Set(files.flatMap((path) => doubtfulFolder(path, rebuilds) ?? [])),
  ]
  const folders = foldersOf(paths).slice(0, MOST_NOTED)
  if (folders.length === 0) return []
  return foldersOf(namesIn(await runGit(root, ['ls-files', '-z', '--', ...folders], GIT).catch(() => '')))
}

/** A copy that an agent made by itself has none of these files: the project, `origin`, has them. */
async function variables(root: string, origin: string) {
  const envSkipped: string[] = []
  const given = new Map<string, string>()
  const envFiles: string[] = []
  for (const name of ENV_FILES) {
    const read = (folder: string) =>
      projectText(folder, name).catch((error: unknown) => {
        if (error instanceof PathGuardError) envSkipped.push(`все из ${name} (${LEADS_OUT})`)
        return undefined
      })
    const text = (await read(root)) ?? (await read(origin))
    if (text === undefined) continue
    envFiles.push(name)
    for (const [key, value] of parseDotenv(text, envSkipped)) {
      // What holds for this computer alone only fills gaps. An empty value isn't one: it may mean the site's own address.
      if (name !== '.env.local' || !given.has(key)) given.set(key, value)
    }
  }
  const env = new Map<string, string>()
  for (const key of given.keys()) {
    const value = filledIn(key, given)
    if (fitsServer(key, value)) env.set(key, value)
    else envSkipped.push(key)
  }
  for (const [name, value, reason] of DEVELOPERS_OWN) {
    if (!value.test(env.get(name) ?? '')) continue
    env.delete(name)
    envSkipped.push(`${name} (${reason})`)
  }
  // Other projects may know no such value.
  const replacements = existsSync(join(root, 'composer.json')) ? { ...OF_PHP, ...FOR_STRANGERS } : FOR_STRANGERS
  for (const [name, values] of Object.entries(replacements)) {
    const value = values[(env.get(name) ?? '').toLowerCase()]
    if (value === undefined) continue
    env.set(name, value)
    envSkipped.push(`${name} (режим разработки, вместо него ${value})`)
  }
  return { env: Object.fromEntries(env), envFiles, envSkipped: [...new Set(envSkipped)] }
}

/** A server beside its pages, for one, has its variables in its own folder. Answers the files with any but `known` ones. */
async function innerVariables(
  roots: readonly string[],
  files: readonly string[],
  known: ReadonlySet<string>,
): Promise<string[]> {
  const found: string[] = []
  for (const folder of new Set(files.flatMap((path) => INNER_PROGRAM.exec(path)?.[1] ?? []))) {
    for (const path of ENV_FILES.map((name) => `${folder}/${name}`)) {
      const texts = await Promise.all(roots.map((root) => projectText(root, path).catch(() => undefined)))
      const names = parseDotenv(texts.find((text) => text !== undefined) ?? '').keys()
      if ([...names].some((name) => !known.has(name))) found.push(path)
    }
  }
  return found
}

/**
 * Decides what of a project's folder a publication sends. Rejects with the reason, for the user. Looks at one file after
 * the other without a pause, so it belongs in a thread of its own. `syncEnv`: whether the user's variables are to travel.
 */
export async function collectProject(folder: string, origin = folder, syncEnv = true): Promise<ProjectBundle> {
  const root = await realpath(folder)
  if (!(await stat(root)).isDirectory()) throw new Error('Папка проекта не найдена')
  if (dirname(root) === root) throw new Error('Нужна папка проекта, а не корень диска')
  if (await isGathering(root)) {
    throw new Error('Нужна папка проекта, а не вся домашняя папка, «Загрузки», «Документы» или «Рабочий стол»')
  }
  const [{ paths, rules, secret }, rebuilds, env] = await Promise.all([
    listed(root),
    rebuildsOnServer(root),
    variables(root, origin),
  ])
  const linked = new Map<string, string>()
  const secretNames = new Set<string>()
  const bundle: ProjectBundle = {
    root,
    files: [],
    linked,
    secret: secretNames,
    bytes: 0,
    ...env,
    skipped: { env: 0, secret: 0, junk: 0, ignored: 0 },
    skippedPaths: [],
    left: [],
    doubtful: await committedJunk(
      root,
      paths.filter((path) => doubtfulFolder(path, rebuilds) && !rules.some((rule) => rule.test(path))),
      rebuilds,
    ),
  }
  const note = (path: string, reason: string) => {
    if (bundle.skippedPaths.length < MOST_NOTED) bundle.skippedPaths.push(`${path} (${reason})`)
    if (reason === 'env' || reason === 'ignored') return
    if (bundle.left.length < MOST_NOTED) bundle.left.push(`${path} (${REASONS[reason] ?? reason})`)
    else if (bundle.left.length === MOST_NOTED) bundle.left.push('и другие')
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
  const names = new Set<string>()
  /** `real`: where a file lies that is sent in place of a link. */
  function add(name: string, size: number, real?: string) {
    if (names.has(name)) return
    names.add(name)
    if (real) linked.set(name, real)
    if (secret.has(real ?? join(root, name))) secretNames.add(name)
    bundle.bytes += size
    if (names.size > MAX_FILES) throw new Error('В проекте больше 50 000 файлов. Исключите лишнее в .yeltoignore')
    if (bundle.bytes > MAX_BUNDLE_BYTES) throw new Error('Проект больше 500 МБ. Исключите лишнее в .yeltoignore')
  }
  /** Whether a file stays at home for its own name; what a link means is told then in any case. */
  function staysHome(path: string, name: string, isLinked = false): boolean {
    const reason = skipReason(path, rebuilds, rules)
    if (!reason) return false
    bundle.skipped[reason]++
    if (reason !== 'junk') note(name, reason)
    else if (isLinked) note(name, NOT_SENT)
    return true
  }

  /** Servers take no links, so what one leads to is sent in its place. `within`: the linked folders that led here. */
  async function follow(path: string, name: string, within: readonly string[]) {
    const real = await projectFile(root, path).catch(() => undefined)
    const target = real && statSync(real, { throwIfNoEntry: false })
    if (!target) return note(name, real ? 'ссылка в никуда' : LEADS_OUT)
    const place = relative(root, real).split(sep).join('/')
    if (target.isFile()) {
      if (!staysHome(place, name, true)) add(name, target.size, real)
    } else if (within.includes(real) || isInside(real, join(root, path))) note(name, 'ссылка по кругу')
    else if (isInside(root, real)) {
      const inner = paths.filter((each) => each.startsWith(`${place}/`))
      for (const each of inner) await send(each, name + each.slice(place.length), [...within, real])
      if (inner.length === 0) note(name, NOT_SENT)
    } else if (place.split('/').some(isSkippedFolder)) note(name, NOT_SENT)
    else {
      // The user trusts the project: else its path would have been refused.
      for (const each of (await walk(real)).map((inner) => `/${inner}`)) {
        if (!staysHome(name + each, name + each)) add(name + each, statSync(real + each).size, real + each)
      }
    }
  }

  async function send(path: string, name = path, within: readonly string[] = []) {
    if (staysHome(path, name)) return
    const entry = lstatSync(join(root, path), { throwIfNoEntry: false })
    if (entry?.isSymbolicLink()) return follow(path, name, within)
    if (entry?.isDirectory()) note(name, 'пустой подмодуль')
    if (!entry?.isFile()) return
    // Git lists what it has tracked, also where a link has taken the place of its folder.
    if (hasLink(dirname(path)) && !(await projectFile(root, path).catch(() => undefined))) note(name, LEADS_OUT)
    else add(name, entry.size, name === path ? undefined : join(root, path))
  }

  // By code units, whatever the user's language.
  paths.sort((one, other) => (one < other ? -1 : 1))
  for (const path of paths) await send(path)
  if (!paths.includes(SECRETS_OF_STREAMLIT)) {
    for (const folder of [root, origin]) {
      const real = await projectFile(folder, SECRETS_OF_STREAMLIT).catch(() => undefined)
      const target = real ? statSync(real, { throwIfNoEntry: false }) : undefined
      if (!real || !target?.isFile()) continue
      secret.add(real)
      if (!syncEnv) note(SECRETS_OF_STREAMLIT, WITH_VARIABLES)
      else if (!staysHome(SECRETS_OF_STREAMLIT, SECRETS_OF_STREAMLIT)) {
        add(SECRETS_OF_STREAMLIT, target.size, real)
        bundle.secretsFile = SECRETS_OF_STREAMLIT
      }
      break
    }
  }
  bundle.files.push(...[...names].sort())
  if (bundle.files.length === 0) throw new Error('В папке нет файлов проекта')
  // Those of the root that stay at home are told by their names.
  const known = new Set([...Object.keys(bundle.env), ...bundle.envSkipped.map((each) => each.split(' ')[0]!)])
  const inner = await innerVariables([root, origin], bundle.files, known)
  bundle.envSkipped.push(...inner.map((path) => `все из ${path} (берутся только из .env в корне проекта)`))
  return bundle
}
