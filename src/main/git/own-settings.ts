// What a repository says by itself about how git is to work, apart from the settings of the user and the system.

import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { versionOf } from '#main/platform'
import { spawnGit } from './process.ts'

export type Setting = readonly [key: string, value: string]

export interface Checkout {
  top: string
  gitDir: string
  /** shared with the repository's other worktrees */
  common: string
}

export const INCLUDE = /^include(?:if\..+)?\.path$/
const SUBMODULE = '160000 '

/** Nothing for a folder, and for a pipe, on which reading would wait for ever. */
async function lineIn(path: string): Promise<string | undefined> {
  const entry = await stat(path).catch(() => undefined)
  return entry?.isFile() ? (await readFile(path, 'utf8')).replace(/\r?\n$/, '') : undefined
}

/** Git isn't asked: this is wanted before each of its steps. */
async function checkoutAt(top: string): Promise<Checkout | undefined> {
  const mark = join(top, '.git')
  const gitDir = resolve(top, (await lineIn(mark))?.replace(/^gitdir: /, '') ?? mark)
  if (!(await versionOf(join(gitDir, 'HEAD')))) return undefined
  return { top, gitDir, common: resolve(gitDir, (await lineIn(join(gitDir, 'commondir'))) ?? '') }
}

export async function checkoutAround(folder: string): Promise<Checkout | undefined> {
  for (let top = resolve(folder); ; top = dirname(top)) {
    const found = await checkoutAt(top)
    if (found || dirname(top) === top) return found
  }
}

const known = new Map<string, { state: string; value: Promise<unknown> }>()

/** Reads again only when one of the files has changed. */
async function unlessKnown<T>(files: readonly string[], read: (name: string) => Promise<T>): Promise<T> {
  const name = files.join('\0')
  const state = (await Promise.all(files.map(versionOf))).join()
  const before = known.get(name)
  if (before?.state === state) return before.value as Promise<T>
  const value = read(name)
  known.set(name, { state, value })
  return value
}

const settingsIn = ({ top, gitDir, common }: Checkout): Promise<Setting[]> =>
  unlessKnown([join(common, 'config'), join(gitDir, 'config.worktree'), join(common, 'hooks')], async (name) => {
    const list = async (scope: string) =>
      // Where git finds no settings in this way, it takes none from there in its other work either.
      (await spawnGit(top, ['config', scope, '--includes', '--list', '-z']).catch(() => '')).toString().split('\0')
    const hooks = await readdir(join(common, 'hooks')).catch(() => [])
    const records = (await Promise.all([list('--local'), list('--worktree')])).flat().filter(Boolean)
    const settings = records.map((record): Setting => {
      const [key = ''] = record.split('\n', 1)
      return [key, record.slice(key.length + 1)]
    })
    // The file that is included may change without these.
    if (settings.some(([key]) => INCLUDE.test(key))) known.delete(name)
    const hasHooks = hooks.some((hook) => !hook.endsWith('.sample'))
    return hasHooks ? [['core.hookspath', 'hooks'], ...settings] : settings
  })

/** By the index: git looks into them whether or not `.gitmodules` names them. */
const submodulesIn = ({ top, gitDir }: Checkout): Promise<string[]> =>
  unlessKnown([join(gitDir, 'index')], async () => {
    const options = { outputLimit: Number.POSITIVE_INFINITY }
    // No other step gets further with an index that can't be read.
    const index = await spawnGit(top, ['ls-files', '--stage', '-z'], options).catch(() => Buffer.alloc(0))
    if (!index.includes(SUBMODULE)) return [] // the list may be huge
    const records = index.toString().split('\0')
    return records.filter((record) => record.startsWith(SUBMODULE)).map((record) => record.replace(/^[^\t]*\t/, ''))
  })

async function collect(checkout: Checkout, settings: Setting[], seen: Set<string>): Promise<void> {
  const place = await realpath(checkout.top)
  if (seen.has(place)) return
  seen.add(place)
  const [own, submodules] = await Promise.all([settingsIn(checkout), submodulesIn(checkout)])
  settings.push(...own)
  const worktree = own.findLast(([key]) => key === 'core.worktree')?.[1]
  const top = worktree ? resolve(checkout.gitDir, worktree) : checkout.top
  for (const path of submodules) {
    const submodule = await checkoutAt(join(top, path))
    if (submodule) await collect(submodule, settings, seen)
  }
}

/** Those of the repository around the folder and of all submodules that are checked out in it, where git works too. */
export async function ownSettings(folder: string): Promise<Setting[]> {
  const settings: Setting[] = []
  const checkout = await checkoutAround(folder)
  if (checkout) await collect(checkout, settings, new Set())
  return settings
}
