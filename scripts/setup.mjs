// Brings a fresh machine to the point where the application can run: modules, browser, build.
// With nothing to do it only compares a few times and sizes, so that a start is not held up.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

const MODULES = join(root, 'node_modules')
const MODULES_STAMP = join(MODULES, '.installed-from')
const DIST = join(root, 'dist')
const BUILD_STAMP = join(DIST, '.built-from')
/** What runs has files of its own: `running/<modules>/<build>`, and later also `running/<modules>/node_modules`. */
const RUNNING = join(root, 'running')
const BUILD_INPUTS = ['src', 'assets', 'scripts/build.mjs', 'package-lock.json']

function run(command, args, { cwd = root, env = process.env } = {}) {
  const { status, error } = spawnSync(command, args, { cwd, stdio: 'inherit', env })
  if (status !== 0) throw new Error(`${command} ${args.join(' ')}: ${error?.message ?? `exit code ${status}`}`)
}

const readOr = (path, fallback) => (existsSync(path) ? readFileSync(path, 'utf8') : fallback)

const shortDigest = (text) => createHash('sha256').update(text).digest('hex').slice(0, 12)

/** Where the copies lie that run with the modules installed now. */
const runningWithModules = () => join(RUNNING, shortDigest(readOr(MODULES_STAMP, '')))

export function ensureModules() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(process.version)
    .digest('hex')
  if (readOr(MODULES_STAMP, '') === wanted) return
  console.log('Installing Node modules…')
  // Beside the old ones, which are exchanged at once: an application that runs goes on loading from them.
  clearCopies()
  const next = join(RUNNING, 'next')
  mkdirSync(next, { recursive: true })
  for (const file of ['package.json', 'package-lock.json']) copyFileSync(join(root, file), join(next, file))
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], { cwd: next })
  const users = runningWithModules()
  if (existsSync(users)) renameSync(MODULES, join(users, 'node_modules'))
  else rmSync(MODULES, { recursive: true, force: true })
  renameSync(join(next, 'node_modules'), MODULES)
  rmSync(next, { recursive: true })
  writeFileSync(MODULES_STAMP, wanted)
}

function onPath(names) {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of names) {
      try {
        accessSync(join(folder, name), constants.X_OK)
        return true
      } catch {}
    }
  }
  return false
}

/** Installs the Debian packages of missing programs where we may; answers the programs that are still missing. */
export function installPrograms(needed) {
  const missing = needed.filter(({ programs }) => !onPath(programs))
  if (missing.length === 0) return []
  if (process.getuid?.() !== 0 || !onPath(['apt-get'])) return missing.map((need) => need.programs[0])
  const packages = [...new Set(missing.flatMap((need) => need.debian))]
  console.log(`Installing ${packages.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  run('apt-get', ['update', '-qq'], { env })
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], { env })
  return []
}

/** As `installPrograms`, for what cannot go on without them: the user gets one line that says what is missing. */
export function ensurePrograms(needed) {
  const missing = installPrograms(needed)
  if (missing.length > 0) throw new Error(`Please install: ${missing.join(', ')}`)
}

const BROWSER = {
  programs: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
  // The browser alone has no Cyrillic letters, no emoji, and opens no links in the user's own programs.
  debian: ['chromium', 'fonts-dejavu-core', 'fonts-noto-color-emoji', 'xdg-utils'],
}

/** What it takes to run the application in real windows on a screen of its own. */
export const TEST_SCREEN = [
  BROWSER,
  { programs: ['Xvfb'], debian: 'xvfb' },
  { programs: ['openbox'], debian: 'openbox' },
]

/** Only Linux keeps its browsers on PATH; on the others the window layer knows where they are installed. */
export function ensureBrowser() {
  if (process.env.YELTO_BROWSER_PATH || process.platform !== 'linux') return
  ensurePrograms([BROWSER])
}

function newest(path) {
  const stat = statSync(path)
  if (!stat.isDirectory()) return `${stat.mtimeMs}:${stat.size}`
  let latest = 0
  let count = 0
  const walk = (folder) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const child = join(folder, entry.name)
      if (entry.isDirectory()) walk(child)
      else {
        latest = Math.max(latest, statSync(child).mtimeMs)
        count++
      }
    }
  }
  walk(path)
  return `${latest}:${count}`
}

export function ensureBuild() {
  const wanted = BUILD_INPUTS.map((input) => newest(join(root, input))).join('\n')
  if (readOr(BUILD_STAMP, '') === wanted) return
  console.log('Building…')
  // In a process of its own: the bundler changes its environment, which the application would hand on to every shell.
  run(process.execPath, [join(root, 'scripts', 'build.mjs')])
  writeFileSync(BUILD_STAMP, wanted)
}

/** The command lines of all processes. */
function commandLines() {
  if (process.platform === 'linux') {
    const processes = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
    return processes.map((pid) => {
      try {
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      } catch {
        return '' // it has just ended
      }
    })
  }
  const [command, ...args] =
    process.platform === 'win32'
      ? ['powershell', '-NoProfile', '-Command', '(Get-CimInstance Win32_Process).CommandLine']
      : ['ps', '-Awwo', 'args=']
  const { status, stdout } = spawnSync(command, args, { encoding: 'utf8' })
  if (status !== 0) throw new Error(`${command} does not list the processes`)
  return stdout.split('\n')
}

const foldersIn = (folder) => (existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [])

const isModules = (folder) => basename(folder) === 'node_modules'

/** Removes the copies that no process runs any more; terminals and background tasks may outlive their application. */
function clearCopies(kept) {
  const copies = foldersIn(RUNNING).flatMap(foldersIn)
  const old = copies.filter((copy) => copy !== kept && !isModules(copy))
  if (old.length === 0) return
  const commands = commandLines()
  for (const copy of old) {
    if (!commands.some((command) => command.includes(copy))) rmSync(copy, { recursive: true, force: true })
  }
  for (const group of foldersIn(RUNNING)) {
    if (foldersIn(group).every(isModules)) rmSync(group, { recursive: true })
  }
}

/**
 * The build to start: a copy, so that the next build leaves a running application the files that it has yet to load.
 */
export function copyToRun() {
  const copy = join(runningWithModules(), shortDigest(readFileSync(BUILD_STAMP)))
  clearCopies(copy)
  if (existsSync(copy)) return copy
  const draft = `${copy}.${process.pid}`
  cpSync(DIST, draft, { recursive: true })
  renameSync(draft, copy)
  return copy
}
