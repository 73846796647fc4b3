// What a repository says by itself about how git is to work, apart from the settings of the user and the system. Git itself
// is asked, so that both mean the same repository. Where it gives no clear answer nothing is done there: all failures reach
// the step that wanted to know.

import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isNowhere } from '#shared/platform'
import { plainFilesIn } from './index-file.ts'
import {
  Answers,
  ask,
  askForPlace,
  filesBehind,
  NO_TEXT,
  type Place,
  placeAround,
  settingsOfUser,
  stateOf,
} from './place.ts'

export type Setting = readonly [key: string, value: string]

interface Settings {
  /** the repository's own */
  settings: readonly Setting[]
  ofUser: ReadonlyMap<string, string>
  /** Those and all others. Of several values by one name the last counts. */
  inForce: ReadonlyMap<string, string>
}

export interface Checkout extends Place, Settings {}

const INCLUDE = /^include(?:if\..*)?\.path$/s
const INCLUDE_BY_BRANCH = /^includeif\.onbranch:/
/** Git takes a whole range of modes for submodules, and lists them as they are. */
const isSubmodule = (record: string) => (Number.parseInt(record, 8) & 0o170000) === 0o160000
const [SIX = 0, BLANK = 0] = Buffer.from('6 ')

/** To take the list apart as a text would hold up the keys, as long as it may be. The modes are like "160000" or longer. */
function mayNameSubmodules(list: Buffer): boolean {
  for (let at = 0; at < list.length; at = list.indexOf(0, at) + 1 || list.length) {
    if (list[at + 1] === SIX || list[at + 6] !== BLANK) return true
  }
  return false
}

/** What can't be looked at may be there: git goes other ways, by shorter paths. */
export const mayExist = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    (error) => !isNowhere(error),
  )

/** The settings that hold in the folder: git judges the conditions of includes. */
async function settingsIn(folder: string): Promise<Settings> {
  const settings: Setting[] = []
  const ofUser = new Map<string, string>()
  const inForce = new Map<string, string>()
  const listed = (await ask(folder, ['config', '--list', '--show-scope', '-z'])).toString().split('\0')
  for (let at = 0; at + 1 < listed.length; at += 2) {
    const [scope = '', record = ''] = listed.slice(at, at + 2)
    const [key = ''] = record.split('\n', 1)
    const value = record.slice(key.length + 1)
    inForce.set(key, value)
    if (scope === 'system' || scope === 'global') ofUser.set(key, value)
    else if (scope !== 'command') settings.push([key, value])
  }
  return { settings, ofUser, inForce }
}

const common = new Answers<Settings>()

/** All worktrees of a repository have the same, unless some files are read only in one of them. */
const settingsOf = async (folder: string, place: Place) =>
  (await common.get(place.common, async () => {
    const files = [join(place.common, 'config'), ...settingsOfUser()]
    const state = await stateOf(files)
    const value = await settingsIn(folder)
    const mayDiffer = [...value.inForce.keys()].some((key) => INCLUDE.test(key) || key === 'extensions.worktreeconfig')
    return mayDiffer ? { value } : { value, files, state }
  }))!

/** What git goes by in the folder: its repository's settings, the user's and those of the environment. None where it fails. */
export async function settingsInForce(folder: string): Promise<ReadonlyMap<string, string>> {
  try {
    const real = await realpath(folder)
    const place = await placeAround(real)
    if (place) return (await settingsOf(real, place)).inForce
  } catch {} // the step that wants to know tells what is wrong
  return new Map()
}

const checkouts = new Answers<Checkout>()
const submodules = new Answers<string[]>()

/** Nothing outside of repositories. */
export async function checkoutAround(given: string): Promise<Checkout | undefined> {
  const folder = await realpath(given).catch(() => given) // git tells that there is none
  return checkouts.get(folder, async () => {
    const place = await placeAround(folder)
    if (!place) return undefined
    const files = filesBehind(folder, place)
    const state = await stateOf(files)
    const value = { ...place, ...(await settingsOf(folder, place)) }
    // A file that is included may change without the others.
    const mayChange =
      value.settings.some(([key]) => INCLUDE.test(key)) ||
      [...value.ofUser.keys()].some((key) => INCLUDE_BY_BRANCH.test(key))
    // So may the folder of hooks that it names.
    return mayChange ? { value: { ...value, ...(await askForPlace(folder)) } } : { value, files, state }
  })
}

/** By the index: git looks into them whether or not `.gitmodules` names them. */
const submodulesIn = ({ top, gitDir, inForce }: Checkout): Promise<string[] | undefined> =>
  submodules.get(gitDir, async () => {
    const files = [join(gitDir, 'index')]
    const state = await stateOf(files)
    // With other digests the same file says something else.
    const isPlain = !inForce.has('extensions.objectformat') && (await plainFilesIn(gitDir, 'none'))
    if (isPlain) return { value: [], files, state }
    // Around the working tree there may be another repository.
    const listing = ['--git-dir', gitDir, 'ls-files', '--stage', '-z']
    const list = await ask(top, listing, Number.POSITIVE_INFINITY)
    const value = (mayNameSubmodules(list) ? list.toString().split('\0') : [])
      .filter(isSubmodule)
      .map((record) => record.replace(/^[^\t]*\t/, ''))
    const odd = value.find((path) => path.includes(NO_TEXT))
    if (odd) throw new Error(`Имя подмодуля не в UTF-8: ${odd}. Сначала подтвердите доверие к папке.`)
    return { value, files, state }
  })

async function collect(checkout: Checkout, found: Map<string, Checkout>): Promise<void> {
  if (found.has(checkout.gitDir)) return
  found.set(checkout.gitDir, checkout)
  for (const path of (await submodulesIn(checkout)) ?? []) {
    const folder = join(checkout.top, path)
    // A submodule that isn't checked out has an empty folder or none, and git has nothing to do there.
    if (!(await mayExist(join(folder, '.git')))) continue
    const submodule = await checkoutAround(folder)
    // A submodule of another user, say, can't be read from here, and yet git works in it when it comes from above.
    if (!submodule) throw new Error(`Подмодуль ${path} не читается: сначала подтвердите доверие к папке.`)
    await collect(submodule, found)
  }
}

/** The checkout around the folder, and all submodules that are checked out in it: git works there too. */
export async function checkoutsIn(folder: string): Promise<Checkout[]> {
  const found = new Map<string, Checkout>()
  const checkout = await checkoutAround(folder)
  if (checkout) await collect(checkout, found)
  return [...found.values()]
}
