// What a repository says by itself about how git is to work, apart from the settings of the user and the system. Git itself
// is asked, so that both mean the same repository. Where it gives no clear answer nothing is done there: all failures reach
// the step that wanted to know.

import { readdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { versionOf } from '#main/base/platform'
import { Answers, ask, filesBehind, NO_TEXT, type Place, placeAround, stateOf } from './place.ts'

export type Setting = readonly [key: string, value: string]

export interface Checkout extends Place {
  settings: readonly Setting[]
}

export const INCLUDE = /^include(?:if\..*)?\.path$/s
const SUBMODULE = '160000 '

async function settingsIn(folder: string, file: string): Promise<Setting[]> {
  if (!(await versionOf(file))) return []
  const listed = await ask(folder, ['config', '--file', file, '--includes', '--list', '-z'])
  return listed
    .toString()
    .split('\0')
    .filter(Boolean)
    .map((record) => {
      const [key = ''] = record.split('\n', 1)
      return [key, record.slice(key.length + 1)]
    })
}

async function settingsOf({ top, gitDir, common }: Place): Promise<Setting[]> {
  const own = await settingsIn(top, join(common, 'config'))
  const hasMore = own.some(([key]) => key === 'extensions.worktreeconfig')
  const ofWorktree = hasMore ? await settingsIn(top, join(gitDir, 'config.worktree')) : []
  const hooks = await readdir(join(common, 'hooks')).catch(() => [])
  const hasHooks = hooks.some((hook) => !hook.endsWith('.sample'))
  return [...(hasHooks ? [['core.hookspath', 'hooks'] as const] : []), ...own, ...ofWorktree]
}

const checkouts = new Answers<Checkout>()
const submodules = new Answers<string[]>()

export async function checkoutAround(given: string): Promise<Checkout | undefined> {
  const folder = await realpath(given).catch(() => given) // git tells that there is none
  return checkouts.get(folder, async () => {
    const place = await placeAround(folder)
    if (!place) return undefined
    const files = filesBehind(folder, place)
    const state = await stateOf(files)
    const value = { ...place, settings: await settingsOf(place) }
    // A file that is included may change without the others.
    return value.settings.some(([key]) => INCLUDE.test(key)) ? { value } : { value, files, state }
  })
}

/** By the index: git looks into them whether or not `.gitmodules` names them. */
const submodulesIn = ({ top, gitDir }: Checkout): Promise<string[] | undefined> =>
  submodules.get(gitDir, async () => {
    const files = [join(gitDir, 'index')]
    const state = await stateOf(files)
    if (!state) return undefined
    const index = await ask(top, ['ls-files', '--stage', '-z'], Number.POSITIVE_INFINITY)
    // The list may be huge.
    const records = index.includes(SUBMODULE) ? index.toString().split('\0') : []
    const value = records
      .filter((record) => record.startsWith(SUBMODULE))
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
    // One that isn't checked out has an empty folder or none, and git has nothing to do there.
    if (!(await versionOf(join(folder, '.git')))) continue
    const submodule = await checkoutAround(folder)
    if (submodule) await collect(submodule, found)
  }
}

/** The one around the folder, and all submodules that are checked out in it: git works there too. */
export async function checkoutsIn(folder: string): Promise<Checkout[]> {
  const found = new Map<string, Checkout>()
  const checkout = await checkoutAround(folder)
  if (checkout) await collect(checkout, found)
  return [...found.values()]
}
