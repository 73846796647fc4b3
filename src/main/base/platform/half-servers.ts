// npx keeps each server of tools in a folder of its cache. Whoever ends it while it installs, as by closing a pane or quitting an
// agent, leaves half a server there, which npx takes for the whole from then on: it never starts again, in no program.

import { createHash } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { sharedRun } from '#shared/base'
import { platform } from '#shared/platform'

/** npm writes it last. */
const WHOLE = '.package-lock.json'
/** How npm names the old version of a package until the new one is in its place. */
const OLD_VERSION = /^\..+-[A-Za-z0-9]{8}$/
/** Newer versions of npm have it while they work there. After a kill the next start would wait for it longer than agents do. */
const LOCK = 'concurrency.lock'
/** What installs there. On macOS and Linux npx soon names itself "npm exec", and tells none of its options any more. */
const NPX = /^npm$|[\\/]npx(?:-cli\.js)?(?:["\s]|$)|(?:^|[\\/])npm(?:-cli\.js)?"? (?:exec|x|init|create)(?: |$)/
/** There the scripts work that belong to an installation. */
const IN_CACHE = /[\\/]_npx[\\/]/

const LOOKS = 4
const LOOK_AGAIN_MS = 400

const namesIn = (folder: string) => readdir(folder).catch((): string[] => [])

function cacheFolder(): string {
  const { npm_config_cache: own, LOCALAPPDATA: local } = process.env
  return join(own || (platform.isWindows && local ? join(local, 'npm-cache') : join(homedir(), '.npm')), '_npx')
}

/** What is to go: the folder where it holds half a server, or its lock alone. */
async function leftIn(folder: string): Promise<string | undefined> {
  const modules = join(folder, 'node_modules')
  const [names, packages] = await Promise.all([namesIn(folder), namesIn(modules)])
  const scopes = packages.filter((name) => name.startsWith('@')).map((scope) => namesIn(join(modules, scope)))
  const isWhole =
    packages.includes(WHOLE) &&
    ![packages, ...(await Promise.all(scopes))].flat().some((name) => OLD_VERSION.test(name))
  if (names.includes('node_modules') && !isWhole) return folder
  return names.includes(LOCK) ? join(folder, LOCK) : undefined
}

/** npx names the folder after what it was asked for. */
const folderFor = (word: string) => createHash('sha512').update(word).digest('hex').slice(0, 16)

/** Each npx that runs, with the folders that it may work in. One that has started its program installs nothing more. */
async function runningNow(): Promise<{ installs: boolean; folders: string[] }[] | undefined> {
  const processes = await platform.processTable().catch(() => null)
  const running = processes
    ?.filter(({ cmd }) => NPX.test(cmd))
    .map(async ({ pid, cmd }) => {
      const started = processes.filter(({ ppid }) => ppid === pid)
      const places = await Promise.all(started.map((child) => platform.workingFolder?.(child.pid)))
      return {
        installs: started.length === 0 || places.some((place) => place && IN_CACHE.test(place)),
        folders: cmd.split(/["\s=]+/).map(folderFor),
      }
    })
  return running && Promise.all(running)
}

async function halvesAmong(names: readonly string[]): Promise<{ name: string; left: string }[]> {
  const found = await Promise.all(names.map(async (name) => ({ name, left: await leftIn(join(cacheFolder(), name)) })))
  return found.flatMap(({ name, left }) => (left ? { name, left } : []))
}

/** False when some may still be installed, or have just been cut off. */
async function tidyUp(): Promise<boolean> {
  const found = await halvesAmong(await namesIn(cacheFolder()))
  if (found.length === 0) return true
  const running = await runningNow()
  // Not all of them tell where.
  if (!running || running.some(({ installs }) => installs)) return false
  const used = running.flatMap(({ folders }) => folders)
  // Some may have been finished meanwhile.
  const halves = await halvesAmong(found.map(({ name }) => name).filter((name) => !used.includes(name)))
  await Promise.all(halves.map(({ left }) => rm(left, { recursive: true, force: true }).catch(() => {})))
  return true
}

/** Before an agent starts, or a server is fetched: npx then installs anew what was cut off. */
export const removeHalfServers = sharedRun(async () => {
  // One that was killed may not be gone yet.
  for (let looks = 1; !(await tidyUp()) && looks < LOOKS; looks++) await pause(LOOK_AGAIN_MS)
})
