// A copy sees each ignored folder of the main folder through a link. For dependencies it leads to a shelf in git's own
// folder, which holds one more link for each entry: `npm ci` and `rm -rf node_modules/` empty what a link leads to, and
// so they clear the shelf, and not the folder of the user. Git removes the shelf together with the copy.
import { mkdir, readdir, readFile, readlink, symlink } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { pathKey, platform } from '#shared/platform'
import type { PaneCopy } from './pane-copy.ts'

const SHELVES = 'yelto-shared'
const DEPENDENCIES = /^(node_modules|\.?venv)$/
/** More links than these would take too long: the folder is linked as a whole. */
const MOST_SHELVED = 5000

/** The file `.git` of a linked worktree names its folder in the main folder's git. */
export const shelvesOf = async (copy: string): Promise<string> =>
  resolve(copy, (await readFile(join(copy, '.git'), 'utf8')).replace(/^gitdir: |\r?\n$/g, ''), SHELVES)

/** What the shelf has already stays: it may be the copy's own. */
async function fillShelf(shelf: string, source: string): Promise<void> {
  const present = new Set(await readdir(shelf))
  const missing = (await readdir(source)).filter((name) => !present.has(name))
  await Promise.all(missing.map((name) => symlink(join(source, name), join(shelf, name))))
}

export async function shareFolder(source: string, link: string, shelf: string): Promise<void> {
  await mkdir(dirname(link), { recursive: true })
  // Git for Windows may follow the links of a shelf when it removes the copy.
  const shelved =
    !platform.isWindows && DEPENDENCIES.test(basename(source)) && (await readdir(source)).length <= MOST_SHELVED
  if (shelved) {
    await mkdir(shelf, { recursive: true })
    await fillShelf(shelf, source)
  }
  await symlink(shelved ? shelf : source, link, 'junction')
}

/** Nothing when the copy has something of its own in the link's place. */
async function shelfBehind(link: string): Promise<string | undefined> {
  const target = await readlink(link).catch(() => '')
  return target.includes(`${sep}${SHELVES}${sep}`) ? target : undefined
}

export const isShared = async (source: string, link: string): Promise<boolean> =>
  !!(await shelfBehind(link)) || pathKey(await readlink(link).catch(() => '')) === pathKey(source)

/** Links what the main folder got since, such as the packages that another pane's release needs. Never rejects. */
export async function refreshShared({ repo, copy, links }: PaneCopy): Promise<void> {
  for (const link of links) {
    const shelf = await shelfBehind(link)
    if (shelf) await fillShelf(shelf, join(repo, relative(copy, link))).catch(() => {})
  }
}
