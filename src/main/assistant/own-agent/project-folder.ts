import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { trustWhenEmpty } from '#main/base/trust'

const NAME_LENGTH = 48
const TRIES = 100

/** Where new projects get their folders, from the setting: "~" is the home folder there too. */
export const workspacesRoot = (chosen: string, usual = join(homedir(), 'YeltoCode')): string =>
  chosen.trim().replace(/^~(?=[\\/]|$)/, homedir) || usual

const folderName = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
    .slice(0, NAME_LENGTH) || 'workspace'

/**
 * The folder in which a new project shall lie. One that is made here is empty, and the programs needn't ask whether a
 * stranger has filled it. `isUsers`: the user has named it, or it lies where he keeps his projects.
 */
export async function makeProjectFolder(path: string, isUsers: boolean): Promise<void> {
  const isNew = (await mkdir(path, { recursive: true })) !== undefined
  if (isNew && isUsers) await trustWhenEmpty(path)
}

/** A new, empty folder for a workspace of that name; answers its path. */
export async function createProjectFolder(name: string, base: string): Promise<string> {
  if (!isAbsolute(base)) throw new Error('Укажите в настройках YeltoAgent полный путь к папке для новых проектов')
  const wanted = folderName(name)
  await mkdir(base, { recursive: true })
  for (let number = 1; number <= TRIES; number++) {
    const path = join(base, number === 1 ? wanted : `${wanted}-${number}`)
    try {
      await mkdir(path)
      await trustWhenEmpty(path)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
  throw new Error(`не удалось завести папку для воркспейса в ${base}`)
}
