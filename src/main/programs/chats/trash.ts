import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { yeltoPath } from '#main/base/platform'
import { PRIVATE_FOLDER } from '#shared/platform'

const TRASH_KEEP_MS = 30 * 24 * 60 * 60 * 1000
/** A program that has just been ended may still hold its files. */
const MOVE_ATTEMPTS = 4
const MOVE_PAUSE_MS = 150

const trashRoot = () => yeltoPath('trash')

/** As bytes: on Linux archives made by Windows bring names that are no UTF-8. */
const placeIn = (folder: string, name: Buffer) => Buffer.concat([Buffer.from(folder + sep), name])

async function move(from: Buffer, to: Buffer) {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt === MOVE_ATTEMPTS) throw error
      await pause(MOVE_PAUSE_MS)
    }
  }
}

/** What cannot go now is tried again the next day. */
export async function purgeOldTrash(): Promise<void> {
  const root = trashRoot()
  for (const name of await readdir(root).catch(() => [])) {
    const path = join(root, name)
    await lstat(path)
      .then(({ mtimeMs }) => (Date.now() - mtimeMs > TRASH_KEEP_MS ? rm(path, { recursive: true }) : undefined))
      .catch(() => {})
  }
}

/** Moves the user's files out of a folder that is about to be deleted, all or none, and answers where they went. */
export async function salvageUserFiles(
  folder: string,
  serviceRule: RegExp,
  label: string,
): Promise<string | undefined> {
  const all = await readdir(folder, { encoding: 'buffer' }).catch((error) => {
    if (error.code === 'ENOENT') return []
    throw error // a folder that cannot be read may hold files
  })
  const names = all.filter((name) => !serviceRule.test(name.toString()))
  if (names.length === 0) return undefined
  const stamp = new Date().toISOString().replace(/[:.]/g, '-')
  const target = join(trashRoot(), `${label.replace(/[^\w.-]/g, '_').slice(0, 60)}-${stamp}`)
  await mkdir(target, { recursive: true, mode: PRIVATE_FOLDER })
  const moved: Buffer[] = []
  try {
    for (const name of names) {
      await move(placeIn(folder, name), placeIn(target, name))
      moved.push(name)
    }
  } catch (error) {
    await returnUserFiles(target, folder, moved)
    throw error
  }
  return target
}

/** For a folder that stays after all, so it keeps its files. One that cannot go back is safe in the trash. */
export async function returnUserFiles(trashed: string, folder: string, names?: readonly Buffer[]): Promise<void> {
  for (const name of names ?? (await readdir(trashed, { encoding: 'buffer' }).catch(() => []))) {
    await move(placeIn(trashed, name), placeIn(folder, name)).catch(console.error)
  }
}
