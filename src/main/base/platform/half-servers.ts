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
/** On macOS and Linux npx soon names itself "npm exec". */
const NPX = /^npm(?: exec |$)|[\\/]npx(?:-cli\.js)?(?:["\s]|$)/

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
  const parents = new Set(processes?.map(({ ppid }) => ppid))
  return processes
    ?.filter(({ cmd }) => NPX.test(cmd))
    .map(({ pid, cmd }) => ({ installs: !parents.has(pid), folders: cmd.split(/["\s]+/).map(folderFor) }))
}

/** False when some may still be installed, or have just been cut off. */
async function tidyUp(): Promise<boolean> {
  const cache = cacheFolder()
  const all = await namesIn(cache)
  const look = async (names: readonly string[]) => {
    const found = await Promise.all(names.map(async (name) => ({ name, left: await leftIn(join(cache, name)) })))
    return found.flatMap(({ name, left }) => (left ? { name, left } : []))
  }
  const found = (await look(all)).map(({ name }) => name)
  if (found.length === 0) return true
  const running = await runningNow()
  const installing = running?.filter(({ installs }) => installs) ?? []
  // Nobody can tell what it is about to install.
  if (!running || installing.some(({ folders }) => !folders.some((name) => all.includes(name)))) return false
  const used = running.flatMap(({ folders }) => folders)
  // Some may have been finished meanwhile.
  const halves = await look(found.filter((name) => !used.includes(name)))
  await Promise.all(halves.map(({ left }) => rm(left, { recursive: true, force: true }).catch(() => {})))
  return !installing.some(({ folders }) => folders.some((name) => found.includes(name)))
}

/** Before an agent starts, or a server is fetched: npx then installs anew what was cut off. */
export const removeHalfServers = sharedRun(async () => {
  // An npx that has just started soon shows what for, and one that was killed may not be gone yet.
  for (let looks = 1; !(await tidyUp()) && looks < LOOKS; looks++) await pause(LOOK_AGAIN_MS)
})
