// Brings a fresh machine to the point where the application can run: modules, browser, build.
// With nothing to do it only compares a few times and sizes, so that a start is not held up.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  accessSync,
  chmodSync,
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { basename, delimiter, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

const MODULES = join(root, 'node_modules')
const INSTALLED = '.installed-from'
/** The name of the same stamp until the modules are compiled. */
const UNPACKED = '.unpacked-from'
const MODULES_STAMP = join(MODULES, INSTALLED)
const DIST = join(root, 'dist')
const BUILD_STAMP = join(DIST, '.built-from')
/** What runs has files of its own: `running/<modules>/<build>`, and later also `running/<modules>/node_modules`. */
const RUNNING = join(root, 'running')
/** A link to the number of the process that changes modules, build or copies. */
const TURN = join(RUNNING, 'turn')
const TURN_POLL_MS = 200
/** A virus scanner is through with thousands of new files by then. */
const SCANNED_MS = 10_000
const BUILD_INPUTS = ['src', 'assets', 'scripts/build.mjs', 'package-lock.json']

async function run(command, args, { cwd = root, env = process.env } = {}) {
  // On Windows npm is a batch file, which only a shell starts.
  const shell = process.platform === 'win32' && command === 'npm'
  const [status] = await once(spawn(command, args, { cwd, stdio: 'inherit', env, shell }), 'exit')
  if (status !== 0) throw new Error(`${command} ${args.join(' ')}: код выхода ${status}`)
}

/** Work that goes on at the same time. All of it has ended when a failure is told. */
export async function together(...works) {
  const ends = await Promise.allSettled(works)
  const failure = ends.find(({ status }) => status === 'rejected')
  if (failure) throw failure.reason
  return ends.map(({ value }) => value)
}

const readOr = (path, fallback) => (existsSync(path) ? readFileSync(path, 'utf8') : fallback)

const shortDigest = (text) => createHash('sha256').update(text).digest('hex').slice(0, 12)

/** Where the copies lie that run with the modules installed now. */
const runningWithModules = () => join(RUNNING, shortDigest(readOr(MODULES_STAMP, '')))

/** Gives a folder of new files its name. Windows refuses that for as long as a virus scanner reads one of them. */
async function moveNew(from, to) {
  for (const end = Date.now() + SCANNED_MS; ; await sleep(TURN_POLL_MS)) {
    try {
      return renameSync(from, to)
    } catch (error) {
      const isScanned = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(error.code)
      if (!isScanned || Date.now() > end) throw error
    }
  }
}

function isAlive(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** Some versions of Node.js have an `rmSync` that leaves links without a target. */
function endTurn() {
  try {
    unlinkSync(TURN)
  } catch (error) {
    if (error.code !== 'ENOENT') throw error
  }
}

function takeTurn() {
  try {
    // A link is there with its content, or not at all.
    symlinkSync(String(process.pid), TURN, 'junction')
    return true
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  try {
    const pid = Number(basename(readlinkSync(TURN)))
    const isOfThisBoot = lstatSync(TURN).mtimeMs > Date.now() - uptime() * 1000
    if (pid === process.pid || !isOfThisBoot || !isAlive(pid)) endTurn()
  } catch (error) {
    if (error.code !== 'ENOENT') throw error // it has just been given back
  }
  return false
}

/** Two starts at once would install, build and tidy up into each other. */
async function inTurn(work) {
  mkdirSync(RUNNING, { recursive: true })
  for (let tries = 0; !takeTurn(); tries++) {
    if (tries === 1) console.log('Жду, пока закончится другой запуск…')
    await sleep(TURN_POLL_MS)
  }
  try {
    await work()
  } finally {
    endTurn()
  }
}

/** `isReady` is asked again in the turn: whoever had the last one may have done the work. */
async function ensure(isReady, work) {
  if (!isReady()) await inTurn(() => isReady() || work())
}

/** Older ones fail in the middle of the set-up, with errors that don't tell the reason. */
function ensureNode() {
  const needed = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).engines?.node.replace('>=', '') ?? '0.0'
  const [[major, minor], [least, leastMinor]] = [process.versions.node, needed].map((text) =>
    text.split('.').map(Number),
  )
  if (major > least || (major === least && minor >= leastMinor)) return
  throw new Error(`Установите Node.js ${needed} или новее: сейчас ${process.version}`)
}

const wantedModules = () =>
  createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    // Compiled packages serve all versions of Node.js with this number, so its patches need no network.
    .update(process.versions.modules)
    .digest('hex')

const areCompiled = () => existsSync(MODULES_STAMP)

const hasModules = () => readOr(MODULES_STAMP, '') === wantedModules()

/** On a fresh machine the packages that have to be compiled work only after `ensureBuild`. */
export async function ensureModules() {
  ensureNode()
  await ensure(() => hasModules() || readOr(join(MODULES, UNPACKED), '') === wantedModules(), unpackModules)
  allowTerminals()
}

/** node-pty brings the program that starts all others on macOS without the right to run it. */
function allowTerminals() {
  for (const folder of foldersIn(join(MODULES, 'node-pty', 'prebuilds'))) {
    const starter = join(folder, 'spawn-helper')
    try {
      if (existsSync(starter) && !(statSync(starter).mode & 0o111)) chmodSync(starter, 0o755)
    } catch {} // the checkout is somebody else's, who has to start it once
  }
}

/** The library for terminals comes without a build for Linux, so npm compiles it. */
const COMPILER = [
  { programs: ['python3'], debian: 'python3' },
  { programs: ['make'], debian: 'make' },
  { programs: ['g++'], debian: 'g++' },
]

/** All that must be there before the modules are installed. */
export async function ensureCompiler() {
  ensureNode()
  // CXX may name another compiler.
  if (process.platform === 'linux' && !process.env.CXX && !hasModules()) await ensurePrograms(COMPILER)
}

/**
 * Windows moves no folder from which a program has something open, and the old modules have to make way. Better known before
 * minutes of installing.
 */
async function ensureMovable() {
  if (process.platform !== 'win32' || !existsSync(MODULES)) return
  const aside = join(RUNNING, 'aside')
  try {
    await moveNew(MODULES, aside)
  } catch (error) {
    const reason = 'Закройте YeltoCode и его терминалы: обновление меняет пакеты, которыми они пользуются'
    throw new Error(reason, { cause: error })
  }
  await moveNew(aside, MODULES)
}

async function unpackModules() {
  const wanted = wantedModules()
  await ensureCompiler()
  console.log('Ставлю пакеты Node.js…')
  // Beside the old ones, which are exchanged at once: an application that runs goes on loading from them.
  clearCopies()
  await ensureMovable()
  const next = join(RUNNING, 'next')
  mkdirSync(next, { recursive: true })
  for (const file of ['package.json', 'package-lock.json']) copyFileSync(join(root, file), join(next, file))
  await run('npm', ['ci', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'], { cwd: next })
  writeFileSync(join(next, 'node_modules', UNPACKED), wanted)
  // Modules that work make way only for others that work.
  if (areCompiled()) await compileModules(next)
  const users = runningWithModules()
  const theirs = join(users, 'node_modules')
  // They have theirs already when these modules were installed once more since.
  if (existsSync(users) && !existsSync(theirs)) renameSync(MODULES, theirs)
  else rmSync(MODULES, { recursive: true, force: true })
  await moveNew(join(next, 'node_modules'), MODULES)
  rmSync(next, { recursive: true })
}

/**
 * Most installations of Node.js bring the headers for compiling. Unless told where, node-gyp fetches them from nodejs.org, which a
 * company's network may not reach.
 */
function headersOfNode() {
  const prefix = dirname(dirname(process.execPath))
  const header = readOr(join(prefix, 'include', 'node', 'node_version.h'), '')
  const numbers = ['MAJOR', 'MINOR', 'PATCH'].map((part) => header.match(`NODE_${part}_VERSION (\\d+)`)?.[1])
  return numbers.join('.') === process.versions.node ? { npm_config_nodedir: prefix } : {}
}

/** Runs the packages' own scripts of installation. */
async function compileModules(folder) {
  console.log('Компилирую пакеты…')
  // On all cores, and SQLite's one large file in three quarters of the time.
  const env = { JOBS: 'max', CFLAGS: '-O2', ...headersOfNode(), ...process.env }
  // The links to the packages' programs are there, and in use by what runs at the same time.
  await run('npm', ['rebuild', '--no-bin-links', '--loglevel=error'], { cwd: folder, env })
  const modules = join(folder, 'node_modules')
  renameSync(join(modules, UNPACKED), join(modules, INSTALLED))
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
export async function installPrograms(needed) {
  const missing = needed.filter(({ programs }) => !onPath(programs))
  if (missing.length === 0) return []
  if (process.getuid?.() !== 0 || !onPath(['apt-get'])) return missing.map((need) => need.programs[0])
  const packages = [...new Set(missing.flatMap((need) => need.debian))]
  console.log(`Ставлю ${packages.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  await run('apt-get', ['update', '-qq'], { env })
  // Debian's own updates may be at work, as they are after a computer was switched on.
  const patient = ['-o', 'DPkg::Lock::Timeout=600']
  await run('apt-get', ['install', '-y', '-qq', ...patient, '--no-install-recommends', ...packages], { env })
  return []
}

/** As `installPrograms`, for what cannot go on without them: the user gets one line that says what is missing. */
export async function ensurePrograms(needed) {
  const missing = await installPrograms(needed)
  if (missing.length > 0) throw new Error(`Установите: ${missing.join(', ')}`)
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
export async function ensureBrowser() {
  if (process.env.YELTO_BROWSER_PATH || process.platform !== 'linux') return
  await ensurePrograms([BROWSER])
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

const buildInputs = () => BUILD_INPUTS.map((input) => newest(join(root, input))).join('\n')

const hasBuild = () => readOr(BUILD_STAMP, '') === buildInputs()

/** Compiles what is new and builds the application, both at once: SQLite alone keeps one core busy for most of a minute. */
export async function ensureBuild() {
  await ensure(
    () => areCompiled() && hasBuild(),
    () => together(areCompiled() || compileModules(root), hasBuild() || build()),
  )
}

async function build() {
  console.log('Собираю…')
  const inputs = buildInputs()
  // In a process of its own: the bundler changes its environment, which the application would hand on to every shell.
  await run(process.execPath, [join(root, 'scripts', 'build.mjs')])
  writeFileSync(BUILD_STAMP, inputs)
}

/** Russian names in paths come whole only in UTF-8. */
const WINDOWS_COMMAND_LINES =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; (Get-CimInstance Win32_Process).CommandLine'

/** The command lines of all processes; nothing when the system does not tell them. */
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
      ? ['powershell', '-NoProfile', '-Command', WINDOWS_COMMAND_LINES]
      : ['ps', '-Awwo', 'args=']
  const { status, stdout } = spawnSync(command, args, { encoding: 'utf8', maxBuffer: 2 ** 26 })
  return status === 0 ? stdout.split('\n') : undefined
}

const foldersIn = (folder) =>
  existsSync(folder)
    ? readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
        entry.isDirectory() ? join(folder, entry.name) : [],
      )
    : []

const isModules = (folder) => basename(folder) === 'node_modules'

/** Removes the copies that no process runs any more; terminals and background tasks may outlive their application. */
function clearCopies(kept) {
  const copies = foldersIn(RUNNING).flatMap(foldersIn)
  const old = copies.filter((copy) => copy !== kept && !isModules(copy))
  if (old.length === 0) return
  // Windows starts the same file by a path in any letter case.
  const commands = commandLines()?.map((command) => command.toLowerCase())
  if (!commands) return
  for (const copy of old) {
    if (!commands.some((line) => line.includes(copy.toLowerCase()))) rmSync(copy, { recursive: true, force: true })
  }
  for (const group of foldersIn(RUNNING)) {
    if (foldersIn(group).every(isModules)) rmSync(group, { recursive: true })
  }
}

async function makeCopy(copy) {
  clearCopies(copy)
  if (existsSync(copy)) return
  const draft = `${copy}.new`
  try {
    cpSync(DIST, draft, { recursive: true })
    await moveNew(draft, copy)
  } catch (error) {
    rmSync(draft, { recursive: true, force: true })
    throw error
  }
}

/**
 * The build to start: a copy, so that the next build leaves a running application the files that it has yet to load.
 */
export async function copyToRun() {
  const copy = join(runningWithModules(), shortDigest(readFileSync(BUILD_STAMP)))
  try {
    await inTurn(() => makeCopy(copy))
  } catch (error) {
    // The checkout is read-only, or the disk is full. The build itself runs as well, as long as none replaces it.
    console.error(`Сборка не скопирована: ${error.message}`)
  }
  return existsSync(copy) ? copy : DIST
}
