import { cp, mkdir, realpath, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { agentsHome } from '#main/base/platform'

let latest = 0

/** No agent program looks for skills here. */
export const skillBackups = (): string => join(agentsHome(), '.yelto-skill-backup')

/** Both copies of a skill may come within one millisecond. */
async function placeFor(name: string): Promise<string> {
  const backups = skillBackups()
  await mkdir(backups, { recursive: true })
  latest = Math.max(Date.now(), latest + 1)
  return join(backups, `${name}-${latest}`)
}

/** Keeps a skill folder as it is now, before something in it is written over, and answers where. */
export async function copyToSkillBackup(folder: string): Promise<string> {
  const kept = await placeFor(basename(folder))
  await cp(await realpath(folder), kept, { recursive: true, verbatimSymlinks: true })
  return kept
}

/** Takes a skill folder away from the agents without losing it, and answers where it is now. */
export async function moveToSkillBackup(folder: string, name = basename(folder)): Promise<string> {
  const kept = await placeFor(name)
  try {
    await rename(folder, kept)
  } catch (error) {
    // A project may lie on another disk.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await cp(folder, kept, { recursive: true, verbatimSymlinks: true })
    await rm(folder, { recursive: true, force: true })
  }
  return kept
}
