import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const cache = fileURLToPath(new URL('../../node_modules/.cache/test-server', import.meta.url))
/** Debian keeps these below usr/, and a real folder of that name would hide the machine's own programs. */
const MOVED = ['bin', 'sbin', 'lib', 'lib64']

/**
 * A folder with Debian packages and what they need beyond this machine's own programs. They are unpacked there and
 * installed nowhere: a test server gets them as a layer over this machine's disk.
 */
export function unpacked(...names: string[]) {
  const folder = join(cache, names.join('+'))
  if (existsSync(folder)) return folder
  const archives = join(cache, 'archives')
  const fresh = `${folder}.${process.pid}`
  mkdirSync(join(archives, 'partial'), { recursive: true })
  mkdirSync(fresh, { recursive: true })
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
  // Another run may have been quicker.
  if (existsSync(folder)) rmSync(fresh, { recursive: true, maxRetries: 5 })
  else renameSync(fresh, folder)
  return folder
}
