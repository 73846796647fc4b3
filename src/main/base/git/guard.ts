// A repository may name programs that git runs: hooks, filters, signers. An archive brings such a repository with it. So
// whatever the application starts by itself runs none of them until the user trusts the folder.

import { readdir } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { isTrusted } from '#main/base/trust'
import { type Checkout, checkoutAround, checkoutsIn, INCLUDE, type Setting } from './own-settings.ts'
import { GUARD, NO_TEXT } from './place.ts'
import { type GitGuard, spawnGit } from './process.ts'

/** Where all settings are of these, git works as usual. */
const HARMLESS = new RegExp(
  `^(?:${[
    String.raw`core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|worktree|quotepath|longpaths)`,
    String.raw`core\.(?:ignorecase|precomposeunicode|symlinks|autocrlf|eol|safecrlf|sparsecheckout|sparsecheckoutcone)`,
    String.raw`extensions\.(?:worktreeconfig|objectformat)`,
    String.raw`branch\..*\.(?:remote|merge|rebase|pushremote|description)`,
    String.raw`remote\..*\.(?:url|pushurl|fetch|tagopt|prune)`,
    String.raw`submodule\.(?:active|.*\.(?:url|active|branch))`,
    String.raw`user\.(?:name|email|signingkey)`,
    String.raw`(?:commit|tag)\.gpgsign|pull\.(?:rebase|ff)|push\.(?:default|autosetupremote)`,
  ].join('|')})$`,
  's',
)

const FILTER = /^filter\.(?:.*\.)?(?:clean|smudge|process)$/s
/** Set by `git lfs install --local`. */
const OF_LFS = /^git[- ](lfs (?:clean|smudge|filter-process)(?: --skip)?(?: --)?(?: %f)?)$/
const SIGNER = /^gpg\.(?:(.*)\.)?program$/s
const SIGNERS: Record<string, string> = { ssh: 'ssh-keygen', x509: 'gpgsm' }

/** The settings that make git or git-lfs run a program, and what stands in for it. */
const STAND_INS: readonly (readonly [setting: RegExp, standIn: string])[] = [
  // Git stops where it would need one of these: it never takes or writes a file in another form than its own.
  [FILTER, 'false'],
  // What git does by itself. A driver that merely failed would leave only one side of the file, as if nothing else were lost.
  [/^merge\.(?:.*\.)?driver$/s, 'git merge-file -L ours -L base -L theirs --marker-size=%L %A %O %B || exit 1'],
  [/^gpg\.ssh\.defaultkeycommand$/, 'false'],
  [/^lfs\.(?:extension\..*\.(?:clean|smudge)|customtransfer\..*\.path)$/s, 'false'],
  [/^core\.(?:sshcommand|askpass)$/, 'false'],
  [/^credential\.(?:.*\.)?helper$/s, ''],
  [/^hook\..*\.command$/s, 'true'],
]

/** A partial clone fetches what it lacks as soon as somebody looks at it, and may name the programs for that. */
const PARTIAL = /^(?:remote\..*\.(?:promisor|partialclonefilter)|extensions\.partialclone)$/s
/** What else of the same sections has no part in that. */
const NOT_FETCHING =
  /^core\.(?:hookspath|fsmonitor|untrackedcache|editor|pager|excludesfile|attributesfile|whitespace)$/
const FETCHING = /^(?:core|credential|extensions|fetch|http|include|includeif|protocol|remote|ssh|url)\./
const SOURCE = /^remote\..*\.url$/s
/** Also `host:path`, but not `C:\path` or the name of a helper, as in `ext::program`. */
const ON_THE_NETWORK = /^(?:(?:git|https?|ssh):\/\/|[^/\\]{2,}:(?!\/\/|:))/
/** Not from folders: another repository of the same stranger may lie there, and git would not be on its guard in it. */
const OVER_THE_NETWORK = { GIT_ALLOW_PROTOCOL: 'git:http:https:ssh' }

const isTrustedByVariable = () => process.env.YELTO_GIT_TRUST_LOCAL === '1'

const isForeignFilter = ([key, value]: Setting) => FILTER.test(key) && !OF_LFS.test(value)

const keysOf = (settings: readonly Setting[], isMeant: (setting: Setting) => boolean) => [
  ...new Set(settings.filter(isMeant).map(([key]) => key)),
]

/** Where a mere status runs a program that the repository names, or reads settings from elsewhere. */
const isRiskyForStatus = (setting: Setting) => isForeignFilter(setting) || INCLUDE.test(setting[0])

export interface StatusRisk {
  /** settings of the repository itself */
  keys: string[]
  inSubmodules: boolean
}

/** None where the user trusts the folder. */
export async function riskForStatus(folder: string): Promise<StatusRisk> {
  if (isTrustedByVariable() || (await isTrusted(folder))) return { keys: [], inSubmodules: false }
  const [own, ...submodules] = await checkoutsIn(folder)
  return {
    keys: keysOf(own?.settings ?? [], isRiskyForStatus),
    inSubmodules: submodules.some(({ settings }) => settings.some(isRiskyForStatus)),
  }
}

/** The program that the user himself has named for it. */
async function ownSigner(folder: string, key: string, format = ''): Promise<string> {
  const outside = { args: [], env: { GIT_DIR: '/dev/null' } }
  const own = await spawnGit(folder, ['config', '--get', key], {}, outside).catch(() => '')
  return own.toString().replace(/\n$/, '') || (SIGNERS[format] ?? 'gpg')
}

async function standInFor(folder: string, [key, value]: Setting): Promise<string | undefined> {
  // Not "git lfs": where that isn't installed, the repository may say what it means.
  if (FILTER.test(key) && OF_LFS.test(value)) return value.replace(OF_LFS, 'git-$1')
  const signer = SIGNER.exec(key)
  return signer ? ownSigner(folder, key, signer[1]) : STAND_INS.find(([setting]) => setting.test(key))?.[1]
}

/** The settings to lay over those that name programs. */
async function standInsFor(folder: string, settings: readonly Setting[]): Promise<Map<string, string>> {
  const standIns = new Map<string, string>()
  for (const setting of settings) {
    const [key] = setting
    const standIn = await standInFor(folder, setting)
    // A submodule may mean another program by the same name.
    if (standIn === undefined || standIns.get(key) === 'false') continue
    if (key.includes(NO_TEXT)) throw new Error(`Недопустимая настройка в .git/config проекта: ${key}`)
    standIns.set(key, standIn)
    if (isForeignFilter(setting)) standIns.set(`${key.slice(0, key.lastIndexOf('.'))}.required`, 'true')
  }
  return standIns
}

/** As `-c` takes them, and as variables those whose name has a "=". */
function laidOver(settings: ReadonlyMap<string, string>) {
  const named: string[] = []
  const env: Record<string, string> = {}
  let count = Number(process.env.GIT_CONFIG_COUNT) || 0
  for (const [key, value] of settings) {
    if (!key.includes('=')) named.push(`${key}=${value}`)
    else {
      Object.assign(env, { [`GIT_CONFIG_KEY_${count}`]: key, [`GIT_CONFIG_VALUE_${count}`]: value })
      env.GIT_CONFIG_COUNT = String(++count)
    }
  }
  return { named, env }
}

const isPartial = (settings: readonly Setting[]) => settings.some(([key]) => PARTIAL.test(key))

const namesFetcher = ([key]: Setting) =>
  FETCHING.test(key) && !PARTIAL.test(key) && !NOT_FETCHING.test(key) && !SOURCE.test(key)

const isInFolder = ([key, value]: Setting) => SOURCE.test(key) && !ON_THE_NETWORK.test(value)

const protocolsFor = (settings: readonly Setting[]) => (settings.some(namesFetcher) ? GUARD.env : OVER_THE_NETWORK)

async function settingsOfAll(folder: string): Promise<Setting[]> {
  const settings = (await checkoutsIn(folder)).flatMap((checkout: Checkout) => checkout.settings)
  const mayFetch = isPartial(settings)
  return settings.filter((setting) => !HARMLESS.test(setting[0]) || (mayFetch && isInFolder(setting)))
}

/** Nothing where the user trusts the folder, and where its repository says nothing out of the ordinary. */
export async function guardFor(folder: string): Promise<GitGuard | undefined> {
  if (isTrustedByVariable() || (await isTrusted(folder))) return undefined
  const settings = await settingsOfAll(folder)
  if (settings.length === 0) return undefined
  const { named, env } = laidOver(await standInsFor(folder, settings))
  return {
    args: [...GUARD.args, ...named.flatMap((setting) => ['-c', setting])],
    env: { ...protocolsFor(settings), ...env },
  }
}

/** They show changes in a form of their own. */
const DRIVER = /^diff\.(?:external|(?:.*\.)?(?:command|textconv))$/s
/** Nobody misses these. */
const NEEDLESS = [
  ['core.fsmonitor', 'false'],
  ['log.showSignature', 'false'],
] as const

/**
 * Settings by which git runs a program of the repository for an agent that looks at the status, changes or history, or
 * reads settings from elsewhere. Agent programs do that without a question.
 */
export async function riskyForAgents(folder: string): Promise<string[]> {
  if (isTrustedByVariable() || (await isTrusted(folder))) return []
  const settings = await settingsOfAll(folder).catch(() => undefined)
  if (!settings) return ['.git'] // what can't be read may say anything
  const mayFetch = isPartial(settings)
  return keysOf(
    settings,
    (setting) =>
      isRiskyForStatus(setting) ||
      DRIVER.test(setting[0]) ||
      (mayFetch && (namesFetcher(setting) || isInFolder(setting))),
  )
}

/** With this an agent program's git stops where it would need one of them. Nothing where `guardFor` gives nothing. */
export async function agentGitEnvironment(folder: string): Promise<Record<string, string>> {
  if (isTrustedByVariable() || (await isTrusted(folder))) return {}
  const settings = await settingsOfAll(folder)
  if (settings.length === 0) return {}
  const standIns = await standInsFor(
    folder,
    settings.filter(([key]) => FILTER.test(key)),
  )
  for (const [key] of settings) if (DRIVER.test(key)) standIns.set(key, 'false')
  const { named, env } = laidOver(new Map([...NEEDLESS, ...standIns]))
  const quoted = named.map((setting) => `'${setting.replaceAll("'", "'\\''")}'`)
  return {
    GIT_CONFIG_PARAMETERS: [process.env.GIT_CONFIG_PARAMETERS, ...quoted].filter(Boolean).join(' '),
    ...(isPartial(settings) && protocolsFor(settings)),
    ...env,
  }
}

/** Git only reads the first two, and names the files in the others by their content. */
const HARMLESS_LINKS = new Set(['hooks', 'config', 'lfs', 'objects'])

/**
 * A link in the place of a file that git writes: each commit adds a line to some, with a name of the repository's choice. Or
 * a pipe, on which git would wait.
 */
async function oddFileIn(common: string): Promise<string | undefined> {
  const top = await readdir(common, { withFileTypes: true })
  const logs = ['info', 'logs', 'refs'].map((folder) =>
    readdir(join(common, folder), { withFileTypes: true, recursive: true }).catch(() => []),
  )
  const odd = [...top, ...(await Promise.all(logs)).flat()].filter((entry) => entry.isSymbolicLink() || entry.isFIFO())
  const found = odd.find(({ name, parentPath }) => parentPath !== common || !HARMLESS_LINKS.has(name))
  return found && relative(common, join(found.parentPath, found.name))
}

/** Why the application makes no commits and copies in a folder by itself. */
export interface Obstacle {
  reason: string
  /** What of the repository the user has to trust for them; nothing where that doesn't help. */
  toTrust?: string
}

export async function distrust(repo: string): Promise<Obstacle | undefined> {
  if (isTrustedByVariable() || (await isTrusted(repo))) return undefined
  const [setting] = keysOf(await settingsOfAll(repo), isRiskyForStatus)
  const checkout = setting ? undefined : await checkoutAround(repo)
  const link = checkout && (await oddFileIn(checkout.common))
  if (!setting && !link) return undefined
  const found = setting ? `команда ${setting}` : `ссылка ${link}`
  return {
    reason: `в .git проекта есть ${found}: сначала подтвердите доверие к папке`,
    toTrust: setting ? '.git/config' : `.git/${link}`,
  }
}

/** Those that may refuse or change a commit, and what follows a merge. */
const OF_COMMITS = ['pre-commit', 'pre-merge-commit', 'prepare-commit-msg', 'commit-msg', 'post-merge']

/** Without these a commit may lack its signature, and a merge may end in a conflict. */
const COMMITTING = /^(?:gpg\.(?:.*\.)?program|gpg\.ssh\.defaultkeycommand|merge\.(?:.*\.)?driver)$/s

export async function riskyForCommits(repo: string): Promise<string[]> {
  if (isTrustedByVariable() || (await isTrusted(repo))) return []
  return keysOf(await settingsOfAll(repo), ([key]) => COMMITTING.test(key))
}

/** The project has hooks that commits of the application leave out until the user trusts it. */
export async function leavesOutHooks(repo: string): Promise<boolean> {
  if (!(await guardFor(repo))) return false
  // With the guard git would name an empty place.
  const folder = (await spawnGit(repo, ['rev-parse', '--git-path', 'hooks'])).toString().replace(/\n$/, '')
  const hooks = await readdir(resolve(repo, folder)).catch(() => [])
  return hooks.some((hook) => OF_COMMITS.includes(hook))
}
