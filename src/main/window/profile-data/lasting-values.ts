import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DEFAULT_PROFILE_ID, pathsFor, profilesDir } from '#main/base/platform'
import { serialQueues } from '#shared/base'
import { readTextRetry, sha256, writeTextAtomic } from '#shared/platform'
import type { LastingName } from '#shared/window/state'

export const lastingFolder = (userData: string): string => join(userData, 'common')

/**
 * What the pages know together and what must outlive them, such as text that was typed and not saved. Each value is a
 * file of its own: with every pause of the user only what he types is written. What is in it is the pages' affair.
 */
export function createLastingValues(folder: string) {
  const writes = serialQueues()
  const closed = new Set<LastingName>()
  const folderOf = (name: LastingName) => join(folder, name)

  return {
    async read(name: LastingName): Promise<string[]> {
      closed.delete(name)
      const files = await readdir(folderOf(name)).catch(() => [])
      const texts = files
        .filter((file) => file.endsWith('.json'))
        .map((file) => readTextRetry(join(folderOf(name), file)).catch(() => ''))
      return (await Promise.all(texts)).filter(Boolean)
    },

    /** `null` takes the value away. */
    keep(name: LastingName, key: string, value: string | null): Promise<void> {
      const path = join(folderOf(name), `${sha256(key).slice(0, 32)}.json`)
      return writes.run(path, async () => {
        if (value !== null && !closed.has(name)) await writeTextAtomic(path, value)
        if (value === null || closed.has(name)) await rm(path, { force: true })
      })
    },

    /** The user has given them all up. The last words of pages that are closing bring none back. */
    drop(name: LastingName): Promise<void> {
      closed.add(name)
      const folder = folderOf(name)
      // A write under way may put a file into the folder that is being removed.
      return writes.run(folder, () => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
    },

    /** What was handed over so far is on the disk, or was refused. */
    settled: writes.settled,
  }
}

/** Of these, what holds messages, prompts and tasks. */
const BEGUN: LastingName[] = ['typed', 'chat-inputs', 'left-input', 'new-task', 'first-tasks']

/**
 * Texts of all profiles that name pictures which are still needed: what the users have begun to write, or sent and not
 * seen taken, and their workspaces, whose media panes show what agents have made.
 */
export async function textsInUse(): Promise<string> {
  const profiles = [DEFAULT_PROFILE_ID, ...(await readdir(profilesDir()).catch(() => []))]
  const texts = profiles.flatMap((id) => {
    const { app } = pathsFor(id)
    const { read } = createLastingValues(lastingFolder(app))
    const workspaces = readTextRetry(join(app, 'state.json')).catch(() => '')
    return [...BEGUN.map(read), workspaces]
  })
  return (await Promise.all(texts)).flat().filter(Boolean).join('\n')
}

export type LastingValues = ReturnType<typeof createLastingValues>
