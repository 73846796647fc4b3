import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const cache = fileURLToPath(new URL('../../node_modules/.cache/test-server', import.meta.url))
/** Debian keeps these below usr/, and a real folder of that name would hide the machine's own programs. */
const MOVED = ['bin', 'sbin', 'lib', 'lib64']

/** A folder that is made once. Runs beside each other may make it at the same time: what the first has made stays. */
export function madeOnce(name: string, make: (fresh: string) => void) {
  const folder = join(cache, name)
  if (existsSync(folder)) return folder
  const fresh = `${folder}.${process.pid}`
  mkdirSync(fresh, { recursive: true })
  make(fresh)
  try {
    renameSync(fresh, folder)
  } catch (error) {
    if (!existsSync(folder)) throw error
    rmSync(fresh, { recursive: true, maxRetries: 5 })
  }
  return folder
}

/**
 * A folder with Debian packages and what they need beyond this machine's own programs. They are unpacked there and
 * installed nowhere: a test server gets them as a layer over this machine's disk.
 */
export const unpacked = (...names: string[]) => madeOnce(names.join('+'), (fresh) => unpack(names, fresh))

function unpack(names: string[], fresh: string) {
  const archives = join(cache, 'archives')
  mkdirSync(join(archives, 'partial'), { recursive: true })
  const run = (command: string, ...args: string[]) =>
    execFileSync(command, args, { cwd: fresh, stdio: ['ignore', 'pipe', 'inherit'] })

  const options = ['install', '-y', '--no-install-recommends', '-o', `Dir::Cache::archives=${archives}`]
  run('apt-get', 'update', '-qq')
  run('apt-get', ...options, '--download-only', '-qq', ...names)
  // The archives may hold packages of an earlier call.
  const wanted = `${run('apt-get', ...options, '--simulate', ...names)}`.matchAll(/^Inst (\S+)/gm)
  const files = readdirSync(archives)
  for (const [, name] of wanted) {
    const file = files.find((file) => file.startsWith(`${name!.split(':')[0]}_`))
    if (!file) throw new Error(`apt-get has not fetched ${name}`)
    run('dpkg-deb', '-x', join(archives, file), fresh)
  }
  for (const name of MOVED.filter((name) => existsSync(join(fresh, name)))) {
    cpSync(join(fresh, name), join(fresh, 'usr', name), { recursive: true, verbatimSymlinks: true })
    rmSync(join(fresh, name), { recursive: true, maxRetries: 5 })
  }
}
