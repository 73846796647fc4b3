// A repository may name programs that git runs: hooks, filters, signers. An archive brings such a repository with it. So
// whatever the application starts by itself runs none of them until the user trusts the folder.

import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { isTrusted } from '#main/trust'
import { checkoutAround, INCLUDE, ownSettings } from './own-settings.ts'
import type { GitGuard } from './process.ts'

const FILTER = /^filter\..+\.(?:clean|smudge|process)$/
/** Set by `git lfs install --local`. */
const OF_LFS = /^git[- ]lfs (?:clean|smudge|filter-process)(?: --skip)?(?: --)?(?: %f)?$/

/** The settings that make git or git-lfs run a program, and what stands in for it. */
const STAND_INS: readonly (readonly [setting: RegExp, standIn: string])[] = [
  // Git stops where it would need one of these: it never takes or writes a file in another form than its own.
  [FILTER, 'false'],
  [/^merge\..+\.driver$/, 'false'],
  [/^gpg\.(?:(?:.+\.)?program|ssh\.defaultkeycommand)$/, 'false'],
  [/^lfs\.(?:extension\..+\.(?:clean|smudge)|customtransfer\..+\.path)$/, 'false'],
  [/^core\.(?:sshcommand|askpass)$/, 'false'],
  [/^credential\.(?:.+\.)?helper$/, ''],
  [/^hook\..+\.command$/, 'true'],
]
/** Those that `GUARD` switches off as a whole: hooks, upkeep, and programs that fetch what a partial clone lacks. */
const SWITCHED_OFF = /^(?:core\.hookspath|gc\.recentobjectshook|remote\..+\.promisor|extensions\.partialclone)$/
const GUARD: GitGuard = {
  args: ['-c', 'core.hooksPath=/dev/null', '-c', 'maintenance.auto=false'],
  env: { GIT_ALLOW_PROTOCOL: 'none' },
}

const standInFor = (key: string) => STAND_INS.find(([setting]) => setting.test(key))?.[1]

/** The keys of such settings, and of those that include others. */
async function programsNamedIn(folder: string): Promise<string[]> {
  if (process.env.YELTO_GIT_TRUST_LOCAL === '1') return []
  const named = (await ownSettings(folder)).filter(([key, value]) =>
    FILTER.test(key)
      ? !OF_LFS.test(value)
      : standInFor(key) !== undefined || SWITCHED_OFF.test(key) || INCLUDE.test(key),
  )
  return [...new Set(named.map(([key]) => key))]
}

/** Settings by which a mere status runs a program that the repository names, or reads settings from elsewhere. */
export const riskyForStatus = async (folder: string): Promise<string[]> =>
  (await programsNamedIn(folder)).filter((key) => FILTER.test(key) || INCLUDE.test(key))

/** Nothing where no program is named, or where the user trusts the folder. */
export async function guardFor(folder: string): Promise<GitGuard | undefined> {
  const programs = await programsNamedIn(folder)
  if (programs.length === 0 || (await isTrusted(folder))) return undefined
  const args = [...GUARD.args]
  for (const key of programs) {
    const standIn = standInFor(key)
    if (standIn === undefined) continue
    if (key.includes('=')) throw new Error(`Недопустимая настройка в .git/config проекта: ${key}`) // `-c` can't name it
    args.push('-c', `${key}=${standIn}`)
    if (FILTER.test(key)) args.push('-c', `${key.slice(0, key.lastIndexOf('.'))}.required=true`)
  }
  return { ...GUARD, args }
}

/** Git only reads the first two, and names the files in the others by their content. */
const HARMLESS_LINKS = new Set(['hooks', 'config', 'lfs', 'objects'])

/** A link in the place of a file that git writes: each commit adds a line to some, with a name of the repository's choice. */
async function linkIn(common: string): Promise<string | undefined> {
  const top = await readdir(common, { withFileTypes: true })
  const logs = ['info', 'logs', 'refs'].map((folder) =>
    readdir(join(common, folder), { withFileTypes: true, recursive: true }).catch(() => []),
  )
  const links = [...top, ...(await Promise.all(logs)).flat()].filter((entry) => entry.isSymbolicLink())
  const found = links.find(({ name, parentPath }) => parentPath !== common || !HARMLESS_LINKS.has(name))
  return found && relative(common, join(found.parentPath, found.name))
}

/** Why the application makes no commits and copies here by itself; nothing once the user trusts the folder. */
export async function distrust(repo: string): Promise<string | undefined> {
  const checkout = await checkoutAround(repo)
  if (!checkout || process.env.YELTO_GIT_TRUST_LOCAL === '1') return undefined
  const filter = (await programsNamedIn(repo)).find((key) => FILTER.test(key))
  const found = filter ? `команда ${filter}` : await linkIn(checkout.common).then((link) => link && `ссылка ${link}`)
  if (!found || (await isTrusted(repo))) return undefined
  return `в .git проекта есть ${found}: сначала подтвердите доверие к папке`
}
