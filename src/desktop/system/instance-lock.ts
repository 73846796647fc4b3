import { randomUUID } from 'node:crypto'
import {
  closeSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isMissing, PRIVATE_FILE, PRIVATE_FOLDER, socketTmpdir } from '#shared/platform'
import { type Holder, holderOf, isAlive, readHolder } from '../browser/holder.ts'
import type { InstanceLock } from '../types.ts'

/** Taking over a dead holder's lock is a matter of microseconds; a guard older than this was left behind. */
const GUARD_WAIT_MS = 200
const HAND_OVER_TRIES = 50
const HAND_OVER_PAUSE_MS = 100
/** What was sent waits for a holder that is busy; this process need not. */
const ANSWER_MS = 10_000
/** A command line is far shorter; more is no command line of ours. */
const LONGEST_COMMAND_LINE = 1_000_000

interface LockHolder extends Holder {
  socket: string
}

const lockOf = (folder: string) => join(folder, 'instance.lock')

const readLock = (file: string) => readHolder<LockHolder>(file)

/** Windows tells no start times, and soon gives a number to another program. But there a pipe goes with its process. */
function isHolding(holder: LockHolder): boolean {
  if (process.platform !== 'win32') return isAlive(holder)
  try {
    closeSync(openSync(String(holder.socket), 'r+'))
    return true
  } catch (error) {
    return !isMissing(error)
  }
}

/** Whether a live process holds the folder's lock, be it one that is quitting. */
export function isFolderHeld(folder: string): boolean {
  const holder = readLock(lockOf(folder))
  return holder !== undefined && isHolding(holder)
}

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EEXIST'

/** Puts our lock in the place of a dead holder's; false when somebody else was quicker. */
function takeOver(file: string, own: string, dead: LockHolder | undefined): boolean {
  const guard = `${file}.guard`
  try {
    mkdirSync(guard)
  } catch (error) {
    if (!isTaken(error)) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, GUARD_WAIT_MS)
    rmSync(guard, { recursive: true, force: true })
    return false
  }
  try {
    if (JSON.stringify(readLock(file)) !== JSON.stringify(dead)) return false
    renameSync(own, file)
    return true
  } finally {
    rmSync(guard, { recursive: true, force: true })
  }
}

function newSocketPath(): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\yelto-${randomUUID()}`
  // A fresh folder is open to its owner alone, and short enough for the path of a socket.
  return join(mkdtempSync(join(socketTmpdir(), 'yelto-')), 'lock')
}

function removeSocket(path: string) {
  if (process.platform === 'win32') return
  try {
    rmSync(path, { force: true })
    rmdirSync(dirname(path))
  } catch {
    // A dead holder's may be long gone. What else lies there is not ours.
  }
}

function listen(socket: string, onSecondStart: (commandLine: string[]) => void) {
  const server = createServer({ allowHalfOpen: true }, (client) => {
    let text = ''
    client.setEncoding('utf8')
    client.on('error', () => {})
    client.on('data', (part) => {
      text += part
      if (text.length > LONGEST_COMMAND_LINE) client.destroy()
    })
    client.on('end', () => {
      client.end()
      if (!text) return // it only looked whether we are here
      try {
        onSecondStart(JSON.parse(text))
      } catch (error) {
        console.error('[instance]', error)
      }
    })
  })
  server.on('error', (error) => console.error('[instance]', error.message))
  server.listen(socket)
  server.unref()
  return server
}

/** An application that restarts is away for a moment. */
async function handOver(file: string) {
  for (let tries = 0; tries < HAND_OVER_TRIES; tries++) {
    const holder = readLock(file)
    const done = await new Promise<boolean>((resolve) => {
      if (!holder) {
        resolve(false)
        return
      }
      const client = connect(holder.socket)
      client.on('error', () => resolve(false))
      client.on('close', () => resolve(true))
      client.setTimeout(ANSWER_MS, () => client.destroy())
      client.resume()
      client.end(JSON.stringify(process.argv))
    })
    if (done) {
      // Its window may be on another screen, such as that of a remote session.
      console.log(`YeltoCode уже запущен, команда передана ему (процесс ${holder?.pid}).`)
      return
    }
    await sleep(HAND_OVER_PAUSE_MS)
  }
  console.error('YeltoCode уже запущен, но не отвечает.')
}

/**
 * Decides at once whether this process is the first of the folder. A later one gets nothing: its command line
 * is on the way to the first, and it ends by itself when that has arrived, so it must not be ended by force.
 */
export function takeInstanceLock(
  folder: string,
  onSecondStart: (commandLine: string[]) => void,
): InstanceLock | undefined {
  mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER })
  const file = lockOf(folder)
  const socket = newSocketPath()
  const holder: LockHolder = { ...holderOf(process.pid), socket }
  const own = `${file}.${process.pid}`

  const claim = (): boolean => {
    for (;;) {
      try {
        // Making a link is atomic: the lock never exists without its content.
        linkSync(own, file)
        return true
      } catch {
        // Taken, or a removable drive that knows no links. A folder that can't be written refuses the next step as well.
      }
      const present = readLock(file)
      if (present && isHolding(present)) return false
      if (takeOver(file, own, present)) {
        if (present) removeSocket(present.socket)
        return true
      }
    }
  }
  // Before the lock is taken: by this the holder is known.
  const server = listen(socket, onSecondStart)
  let held = false
  try {
    writeFileSync(own, JSON.stringify(holder), { mode: PRIVATE_FILE })
    held = claim()
  } finally {
    rmSync(own, { force: true })
    if (!held) {
      server.close()
      removeSocket(socket)
    }
  }
  if (!held) {
    void handOver(file)
    return
  }
  return {
    release() {
      server.close()
      removeSocket(socket)
      try {
        if (readLock(file)?.socket === socket) rmSync(file, { force: true })
      } catch (error) {
        // A folder that has become read-only: the next start takes over the lock of a process that has ended.
        console.error('[instance]', error)
      }
    },
  }
}
