import { randomBytes } from 'node:crypto'
import {
  appendFileSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server } from 'node:net'
import { dirname } from 'node:path'
import { stackOf } from '#shared/base'
import { leaveProgramUnit, PRIVATE_FILE, PRIVATE_FOLDER, renameWithRetry, withFileLock } from '#shared/platform'
import { TerminalDaemon } from './daemon.ts'
import { daemonPaths } from './paths.ts'
import { isServed } from './probe.ts'
import { DAEMON_AUTH_VERSION } from './proofs.ts'
import type { DaemonInfo } from './protocol.ts'

const IDLE_CHECK_MS = 10_000
const MAX_LOG_BYTES = 1_000_000

const paths = daemonPaths()

/** Runs the terminal daemon of this process's data folder until nothing is left to serve. */
export async function startDaemon(): Promise<void> {
  process.on('uncaughtException', (error) => log(`uncaught: ${stackOf(error)}`))
  process.on('unhandledRejection', (reason) => log(`unhandled: ${stackOf(reason)}`))
  try {
    await start()
  } catch (error) {
    log(`fatal: ${stackOf(error)}`)
    process.exit(1)
  }
}

async function start(): Promise<void> {
  mkdirSync(paths.root, { recursive: true, mode: PRIVATE_FOLDER })
  rotateLog()
  const token = randomBytes(24).toString('hex')
  const version = process.env.YELTO_PTYD_VERSION || '0.0.0'
  const exit = () => {
    server.close() // takes the socket's file away
    process.exit(0)
  }
  const daemon = new TerminalDaemon({ token, version, log, exit })
  const server = createServer((socket) => daemon.accept(socket))
  await leaveProgramUnit() // before a client can open the first terminal
  // Daemons that start at once take turns: one could remove the socket that another has just opened.
  const listening = await withFileLock(paths.info, async () => (await claimSocket()) && listen(server))
  if (!listening) {
    log('socket is served by a live daemon: exiting')
    process.exit(0)
  }
  await writeInfo({
    pipe: paths.pipe,
    token,
    pid: process.pid,
    version,
    auth: DAEMON_AUTH_VERSION,
    startedAt: Date.now(),
  })
  log(`daemon up pid=${process.pid} version=${version} pipe=${paths.pipe}`)
  setInterval(() => {
    if (!daemon.isIdle()) return
    log('idle exit')
    removeInfo()
    exit()
  }, IDLE_CHECK_MS).unref()
}

/** Makes room for our socket; false when a live daemon serves the one that is there. */
async function claimSocket(): Promise<boolean> {
  if (process.platform === 'win32') return true // a pipe ends with its process
  const folder = dirname(paths.pipe)
  if (folder !== paths.root) ownFolder(folder)
  if (await isServed(paths.pipe)) return false
  rmSync(paths.pipe, { force: true })
  return true
}

/** The parent folder is writable by every user: the socket's folder must be our own. */
function ownFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: PRIVATE_FOLDER })
  const { uid, mode } = lstatSync(path)
  if (uid !== process.getuid?.() || (mode & 0o170077) !== 0o040000) {
    throw new Error(`${path} must be a folder that only its owner may enter`)
  }
}

/** False when another daemon has taken the endpoint meanwhile. */
function listen(server: Server): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false)
      else reject(error)
    })
    server.listen(paths.pipe, () => resolve(true))
  })
}

async function writeInfo(info: DaemonInfo): Promise<void> {
  const text = JSON.stringify(info, null, 2)
  const draft = `${paths.info}.${process.pid}.tmp`
  try {
    writeFileSync(draft, text, { mode: PRIVATE_FILE })
    await renameWithRetry(draft, paths.info)
  } catch {
    rmSync(draft, { force: true })
    // A full disk still takes what fits into the place of the last daemon's file.
    writeFileSync(paths.info, text.padEnd(statSync(paths.info).size), { flag: 'r+' })
  }
}

function removeInfo(): void {
  try {
    const info = JSON.parse(readFileSync(paths.info, 'utf8')) as Partial<DaemonInfo>
    if (info.pid === process.pid) rmSync(paths.info)
  } catch {} // a client treats a stale file as no daemon
}

function log(line: string): void {
  try {
    appendFileSync(paths.log, `[${new Date().toISOString()}] ${line}\n`, { mode: PRIVATE_FILE })
  } catch {} // a full disk must not end the programs of the panes
}

function rotateLog(): void {
  try {
    if (statSync(paths.log).size > MAX_LOG_BYTES) renameSync(paths.log, `${paths.log}.1`)
  } catch {} // there is none yet
}
