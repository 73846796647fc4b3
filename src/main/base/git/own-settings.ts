// What a repository says by itself about how git is to work, apart from the settings of the user and the system. Git itself
// is asked, so that both mean the same repository. Where it gives no clear answer nothing is done there: all failures reach
// the step that wanted to know.

import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isNowhere } from '#shared/platform'
import { Answers, ask, filesBehind, NO_TEXT, type Place, placeAround, stateOf } from './place.ts'

export type Setting = readonly [key: string, value: string]

export interface Checkout extends Place {
  /** the repository's own */
  settings: readonly Setting[]
  ofUser: ReadonlyMap<string, string>
}

const INCLUDE = /^include(?:if\..*)?\.path$/s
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
async function settingsIn(folder: string): Promise<Pick<Checkout, 'settings' | 'ofUser'>> {
  const settings: Setting[] = []
  const ofUser = new Map<string, string>()
  const listed = (await ask(folder, ['config', '--list', '--show-scope', '-z'])).toString().split('\0')
  for (let at = 0; at + 1 < listed.length; at += 2) {
    const [scope = '', record = ''] = listed.slice(at, at + 2)
    const [key = ''] = record.split('\n', 1)
    const value = record.slice(key.length + 1)
    if (scope === 'system' || scope === 'global') ofUser.set(key, value)
    else if (scope !== 'command') settings.push([key, value])
  }
  return { settings, ofUser }
}

const checkouts = new Answers<Checkout>()
const submodules = new Answers<string[]>()

async function checkoutAround(given: string): Promise<Checkout | undefined> {
  const folder = await realpath(given).catch(() => given) // git tells that there is none
  return checkouts.get(folder, async () => {
    const place = await placeAround(folder)
    if (!place) return undefined
    const files = filesBehind(folder, place)
    const state = await stateOf(files)
    const value = { ...place, ...(await settingsIn(folder)) }
    // A file that is included may change without the others.
    return value.settings.some(([key]) => INCLUDE.test(key)) ? { value } : { value, files, state }
  })
}

/** By the index: git looks into them whether or not `.gitmodules` names them. */
const submodulesIn = ({ top, gitDir }: Checkout): Promise<string[] | undefined> =>
  submodules.get(gitDir, async () => {
    const files = [join(gitDir, 'index')]
    const state = await stateOf(files)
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
