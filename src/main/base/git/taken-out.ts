import { randomUUID } from 'node:crypto'
import { copyFile, link, lstat, mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { copyFileAtomic, isThere, PRIVATE_FOLDER } from '#shared/platform'
import { gitDirOf } from './repository.ts'
import { safeFile } from './revisions.ts'
import { gitList } from './runner.ts'

/** There may be tens of thousands: packages are taken out of git too. */
const FILES_AT_ONCE = 100

async function forAll<T>(all: readonly T[], work: (each: T) => Promise<unknown>): Promise<void> {
  for (let at = 0; at < all.length; at += FILES_AT_ONCE) {
    await Promise.all(all.slice(at, at + FILES_AT_ONCE).map(work))
  }
}

async function fileIn(checkout: string, path: string): Promise<string | undefined> {
  const file = await safeFile(checkout, path).catch(() => undefined)
  const entry = file === undefined ? undefined : await lstat(file).catch(() => undefined)
  return entry?.isFile() ? file : undefined
}

/**
 * Runs a step of git that takes a folder to this commit, and keeps the files there that the commit has taken out of git alone,
 * such as a database: `origin`, where it was made, still has them. Git would delete them.
 */
export async function keepTakenOut<T>(
  dir: string,
  { commit, origin }: { commit: string; origin: string },
  step: () => Promise<T>,
): Promise<T> {
  const deleted = ['diff-tree', '-r', '-z', '--name-only', '--no-renames', '--diff-filter=D', 'HEAD', commit]
  const spares = join(await gitDirOf(dir), `yelto-kept-${randomUUID()}`)
  const kept: { file: string; spare: string }[] = []
  try {
    await forAll(await gitList(dir, deleted), async (path) => {
      const file = (await fileIn(origin, path)) && (await fileIn(dir, path))
      if (file) kept.push({ file, spare: join(spares, String(kept.length)) })
    })
    if (kept.length > 0) await mkdir(spares, { mode: PRIVATE_FOLDER })
    // The same file under a second name: whoever has it open goes on in it.
    await forAll(kept, ({ file, spare }) => link(file, spare).catch(() => copyFile(file, spare)))
    return await step()
  } finally {
    await bringBack(kept)
      .then(() => rm(spares, { recursive: true, force: true }))
      .catch((error: unknown) => console.warn(`[git] файлы, убранные из git, остались в ${spares}:`, error))
  }
}

const bringBack = (kept: readonly { file: string; spare: string }[]): Promise<void> =>
  forAll(kept, async ({ file, spare }) => {
    if (await isThere(file)) return
    await mkdir(dirname(file), { recursive: true })
    await rename(spare, file).catch(() => copyFileAtomic(spare, file))
  })
