// A repository may name programs that git runs: hooks, filters, signers. An archive brings such a repository with it. So
// until the user trusts the folder, whatever the application starts there has a guard, and runs none of them.

import { isAbsolute, join } from 'node:path'
import { isTrusted } from '#main/base/trust'
import { shellWord } from '#shared/platform'
import { hooksOfProject } from './hooks-of-project.ts'
import { type Checkout, checkoutsIn, mayExist, type Setting } from './own-settings.ts'
import { NO_TEXT } from './place.ts'
import type { GitGuard } from './process.ts'

const FILTER = /^filter\.(?:.*\.)?(?:clean|smudge|process)$/s
/** Set by `git lfs install --local`. */
const OF_LFS = /^git[- ](lfs (?:clean|smudge|filter-process)(?: --skip)?(?: --)?(?: %f)?)$/

/**
 * What makes git or git-lfs run a program or write a file of the repository's choice, and what stands in for it. Where the
 * user himself has set the same, that does.
 */
const PROGRAMS: readonly (readonly [setting: RegExp, standIn: string])[] = [
  // Git stops where it would need one of these: it never takes or writes a file in another form than its own.
  [FILTER, 'false'],
  [/^diff\.(?:external|(?:.*\.)?(?:command|textconv))$/s, 'false'],
  // What git does by itself. A driver that merely failed would leave only one side of the file, as if nothing else were lost.
  [/^merge\.(?:.*\.)?driver$/s, 'git merge-file -L ours -L base -L theirs --marker-size=%L %A %O %B || exit 1'],
  [/^gpg\.(?:openpgp\.)?program$/, 'gpg'],
  [/^gpg\.ssh\.program$/, 'ssh-keygen'],
  [/^gpg\.x509\.program$/, 'gpgsm'],
  [/^gpg\.ssh\.defaultkeycommand$/, 'false'],
  // Git-lfs finds these in the midst of other names too.
  [/lfs\.(?:extension\..*\.(?:clean|smudge)|customtransfer\..*\.path)/is, 'false'],
  [/^core\.(?:sshcommand|askpass|alternaterefscommand)$/, 'false'],
  // An empty one also takes away all others.
  [/^credential\.(?:.*\.)?helper$/s, ''],
  [/^hook\..*\.command$/s, 'true'],
]
/**
 * Git takes the first of these that it finds, so nothing can stand in for them. Or they lead the connection elsewhere, and the
 * user's password with it. Git then fetches and sends nothing.
 */
const FETCHER =
  /^(?:core\.gitproxy|remote\..*\.(?:uploadpack|receivepack|proxy)|http\.(?!(?:.*\.)?(?:postbuffer|version|lowspeed\w+|maxrequests)$).*)$/s
/** Git-lfs knows no such order, but finds nobody there and goes on with the files that it has. */
export const WITHOUT_LFS_SERVER: readonly Setting[] = [
  ['lfs.url', 'https://0.0.0.0:9'],
  ['lfs.standaloneTransferAgent', ''],
  ['lfs.skipDownloadErrors', 'true'],
  ['lfs.transfer.maxretries', '1'],
]

/** On another branch or in a copy it may name any of them. */
const isChanging = ([key, value]: Setting) =>
  /^includeif\..*\.path$/s.test(key) || (key === 'include.path' && /^\/(?:proc|dev)\//.test(value))

/** A partial clone fetches what it lacks as soon as somebody looks at it. */
const PARTIAL = /^(?:remote\..*\.(?:promisor|partialclonefilter)|extensions\.partialclone)$/s
const SOURCE = /^remote\..*\.(?:url|pushurl)$/s
/** Addresses of other machines: also `host:path`, but not `C:\path` or the name of a helper, as in `ext::program`. */
const ON_THE_NETWORK = /^(?:(?:git|https?|ssh):\/\/|[^/\\]{2,}:(?!\/\/|:))/
/** Not from folders: another repository of the same stranger may lie there, and git would not be on its guard in it. */
const OVER_THE_NETWORK = 'git:http:https:ssh'

/** What is about to be done in a repository. */
export type OwnStep = 'copy' | 'worktree' | 'commit' | 'push'

/** The user would miss these. Those for a commit may refuse or change it; what only follows one, as git-lfs has it, may not. */
const HOOKS: Record<OwnStep | 'look', readonly string[]> = {
  copy: [],
  worktree: ['post-checkout'],
  commit: ['pre-commit', 'pre-merge-commit', 'prepare-commit-msg', 'commit-msg'],
  push: ['pre-push'],
  look: ['post-index-change'],
}

const standInFor = (key: string) => PROGRAMS.find(([setting]) => setting.test(key))?.[1]
const isOfLfs = ([key, value]: Setting) => FILTER.test(key) && OF_LFS.test(value)
const isForeignFilter = (setting: Setting) => FILTER.test(setting[0]) && !isOfLfs(setting)
const isInFolder = ([key, value]: Setting) => SOURCE.test(key) && !ON_THE_NETWORK.test(value)
/** Settings with which git can't check out or take in files as usual. */
export const isAboutFiles = (setting: Setting) => isForeignFilter(setting) || isChanging(setting)
const namesProgram = (setting: Setting) =>
  (standInFor(setting[0]) !== undefined && !isOfLfs(setting)) || FETCHER.test(setting[0]) || isChanging(setting)

export const settingsOf = (checkouts: readonly Checkout[]) => checkouts.flatMap(({ settings }) => settings)
const isClosedBy = (settings: readonly Setting[]) => settings.some(([key]) => FETCHER.test(key))
const isPartial = (settings: readonly Setting[]) => settings.some(([key]) => PARTIAL.test(key))

/** The repositories in which git would work. Nothing where the user trusts the folder. */
export const untrustedIn = async (folder: string): Promise<Checkout[] | undefined> =>
  process.env.YELTO_GIT_TRUST_LOCAL === '1' || (await isTrusted(folder)) ? undefined : checkoutsIn(folder)

function standInsFor(checkouts: readonly Checkout[]): Map<string, string> {
  const standIns = new Map<string, string>()
  for (const { settings, ofUser } of checkouts) {
    for (const setting of settings) {
      const [key, value] = setting
      const standIn = standInFor(key)
      // A submodule may mean another program by the same name.
      if (standIn === undefined || standIns.get(key) === 'false') continue
      if (key.includes(NO_TEXT)) throw new Error(`Недопустимая настройка в .git/config проекта: ${key}`)
      // Not "git lfs": where that isn't installed, the repository may say what it means.
      if (isOfLfs(setting)) standIns.set(key, value.replace(OF_LFS, 'git-$1'))
      else standIns.set(key, standIn && (ofUser.get(key) ?? standIn))
      if (isForeignFilter(setting)) standIns.set(`${key.slice(0, key.lastIndexOf('.'))}.required`, 'true')
    }
  }
  return standIns
}

/** In the form in which `git -c` hands settings on. Git before 2.31 doesn't know the one for names with a "=", and stops. */
function laidOver(settings: Iterable<Setting>): GitGuard {
  const all = [...settings].map(([key, value]) =>
    key.includes('=') ? `${shellWord(key)}=${shellWord(value)}` : shellWord(`${key}=${value}`),
  )
  return { GIT_CONFIG_PARAMETERS: [process.env.GIT_CONFIG_PARAMETERS, ...all].filter(Boolean).join(' ') }
}

/** A relative path of his would lead to hooks of the repository. */
function hooksOfUser(checkout: Checkout | undefined): string | undefined {
  const path = checkout?.ofUser.get('core.hookspath') ?? ''
  return isAbsolute(path) || /^(?:~|%\(prefix\)\/)/.test(path) ? path : undefined
}

const withoutHooks = ([checkout]: readonly Checkout[]): Setting => [
  'core.hooksPath',
  hooksOfUser(checkout) ?? '/dev/null',
]

/** The hooks of the repository itself. */
async function hooksFor(step: keyof typeof HOOKS, checkout: Checkout): Promise<string[]> {
  if (hooksOfUser(checkout) && !checkout.settings.some(([key]) => key === 'core.hookspath')) return []
  const there = await Promise.all(HOOKS[step].map((hook) => mayExist(join(checkout.hooks, hook))))
  return HOOKS[step].filter((_, at) => there[at])
}

const hooksOfLooking = async (checkouts: readonly Checkout[]) =>
  (await Promise.all(checkouts.map((checkout) => hooksFor('look', checkout)))).flat()

/** For each git that the application starts. Nothing where the user trusts the folder. */
export async function guardFor(folder: string): Promise<GitGuard | undefined> {
  const checkouts = await untrustedIn(folder)
  if (!checkouts) return undefined
  const isClosed = isClosedBy(settingsOf(checkouts))
  return {
    ...laidOver([
      withoutHooks(checkouts),
      ['maintenance.auto', 'false'],
      ...standInsFor(checkouts),
      ...(isClosed ? WITHOUT_LFS_SERVER : []),
    ]),
    GIT_ALLOW_PROTOCOL: isClosed ? 'none' : OVER_THE_NETWORK,
  }
}

/** For commits with the project's hooks, where git by itself would find none. What `guard` says of hooks holds. */
export async function hooksEnvironment(folder: string, guard: GitGuard = {}): Promise<GitGuard> {
  const settings = await hooksOfProject(folder)
  if (settings.length === 0) return {}
  const { GIT_CONFIG_PARAMETERS } = laidOver(settings)
  return { GIT_CONFIG_PARAMETERS: [GIT_CONFIG_PARAMETERS, guard.GIT_CONFIG_PARAMETERS].filter(Boolean).join(' ') }
}

/**
 * For the git of an agent program, which looks at status, changes and history without a question. Its commits have the
 * project's hooks.
 */
export async function agentGitEnvironment(folder: string): Promise<GitGuard> {
  const checkouts = (await untrustedIn(folder)) ?? []
  if (checkouts.length === 0) return hooksEnvironment(folder)
  const settings = settingsOf(checkouts)
  const isClosed = isClosedBy(settings)
  return {
    ...laidOver([
      ['core.fsmonitor', 'false'],
      ['protocol.ext.allow', 'never'],
      ...(await hooksOfProject(folder)),
      ...((await hooksOfLooking(checkouts)).length > 0 ? [withoutHooks(checkouts)] : []),
      ...standInsFor(checkouts),
      ...(isClosed ? WITHOUT_LFS_SERVER : []),
    ]),
    ...((isClosed || isPartial(settings)) && { GIT_ALLOW_PROTOCOL: isClosed ? 'none' : OVER_THE_NETWORK }),
  }
}

/** What of the repository the guard keeps from an agent that works there, and from these steps. */
export async function leftOutOf(folder: string, steps: readonly OwnStep[]): Promise<string[]> {
  const checkouts = (await untrustedIn(folder)) ?? []
  const settings = settingsOf(checkouts)
  const mayFetch = isPartial(settings) || steps.includes('push')
  const isNamed = settings.some((setting) => namesProgram(setting) || (mayFetch && isInFolder(setting)))
  const hooks = checkouts.slice(0, 1).flatMap((checkout) => steps.map((step) => hooksFor(step, checkout)))
  const all = new Set([...(await Promise.all(hooks)).flat(), ...(await hooksOfLooking(checkouts))])
  return [...(isNamed ? ['.git/config'] : []), ...(all.size > 0 ? [`хуки Git (${[...all].join(', ')})`] : [])]
}

/** The project has hooks that commits of the application leave out until the user trusts it. */
export async function leavesOutHooks(repo: string): Promise<boolean> {
  const [checkout] = (await untrustedIn(repo)) ?? []
  return checkout !== undefined && (await hooksFor('commit', checkout)).length > 0
}

export interface StatusRisk {
  /** settings of the repository itself */
  keys: string[]
  inSubmodules: boolean
}

/** Where a mere status runs a program that the repository names. */
export async function riskForStatus(folder: string): Promise<StatusRisk> {
  const [own, ...submodules] = (await untrustedIn(folder)) ?? []
  const keys = own?.settings.filter(isForeignFilter).map(([key]) => key)
  return { keys: [...new Set(keys)], inSubmodules: settingsOf(submodules).some(isForeignFilter) }
}
