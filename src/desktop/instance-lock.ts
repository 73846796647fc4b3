import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { linkSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { InstanceLock } from './types.ts'

/** Taking over a dead holder's lock is a matter of microseconds; a guard older than this was left behind. */
const GUARD_WAIT_MS = 200
const HAND_OVER_TRIES = 50
const HAND_OVER_PAUSE_MS = 100
/** A command line is far shorter; more is no command line of ours. */
const LONGEST_COMMAND_LINE = 1_000_000

interface Holder {
  pid: number
  /** Tells the holder from a later process that got its number. */
  startedAt: string
  socket: string
}

function startOf(pid: number): string {
  try {
    if (process.platform === 'linux') {
      const stat = readFileSync(`/proc/${pid}/stat`, 'latin1')
      // The program's name stands in brackets and may itself hold spaces and brackets.
      const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
      // One that has ended stays listed until its parent takes note.
      return fields[0] === 'Z' ? '' : (fields[19] ?? '')
    }
    if (process.platform === 'darwin')
      return execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)])
        .toString()
        .trim()
  } catch {
    // No such process.
  }
  return ''
}

function isAlive({ pid, startedAt }: Holder): boolean {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false
  }
  return startOf(pid) === startedAt
}

const lockOf = (folder: string) => join(folder, 'instance.lock')

/** Some process works in the folder, perhaps only to leave it. */
export function isFolderHeld(folder: string): boolean {
  const holder = readHolder(lockOf(folder))
  return holder !== undefined && isAlive(holder)
}

function readHolder(file: string): Holder | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return
  }
}

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EEXIST'

/** Puts our lock in the place of a dead holder's; false when somebody else was quicker. */
function takeOver(file: string, own: string, dead: Holder | undefined): boolean {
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
    if (JSON.stringify(readHolder(file)) !== JSON.stringify(dead)) return false
    renameSync(own, file)
    return true
  } finally {
    rmSync(guard, { recursive: true, force: true })
  }
}

function newSocketPath(): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\yelto-${randomUUID()}`
  // A fresh folder is open to its owner alone, and short enough for the path of a socket.
  return join(mkdtempSync(join(tmpdir(), 'yelto-')), 'lock')
}

const removeSocket = (path: string) => {
  if (process.platform !== 'win32') rmSync(dirname(path), { recursive: true, force: true })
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

/** The holder may have taken its lock a moment ago and not listen yet. */
async function handOver(file: string) {
  for (let tries = 0; tries < HAND_OVER_TRIES; tries++) {
    const holder = readHolder(file)
    const done = await new Promise<boolean>((resolve) => {
      if (!holder) {
        resolve(false)
        return
      }
      const client = connect(holder.socket)
      client.on('error', () => resolve(false))
      client.on('close', () => resolve(true))
      client.resume()
      client.end(JSON.stringify(process.argv))
    })
    if (done) return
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
  mkdirSync(folder, { recursive: true })
  const file = lockOf(folder)
  const socket = newSocketPath()
  const holder: Holder = { pid: process.pid, startedAt: startOf(process.pid), socket }
  const own = `${file}.${process.pid}`
  writeFileSync(own, JSON.stringify(holder), { mode: 0o600 })

  const claim = (): boolean => {
    for (;;) {
      try {
        // A link appears with its whole content or not at all.
        linkSync(own, file)
        return true
      } catch (error) {
        if (!isTaken(error)) throw error
      }
      const present = readHolder(file)
      if (present && isAlive(present)) return false
      if (takeOver(file, own, present)) {
        if (present) removeSocket(present.socket)
        return true
      }
    }
  }
  let held = false
  try {
    held = claim()
  } finally {
    rmSync(own, { force: true })
    if (!held) removeSocket(socket)
  }
  if (!held) {
    void handOver(file)
    return
  }
  const server = listen(socket, onSecondStart)
  return {
    release() {
      server.close()
      if (readHolder(file)?.socket === socket) rmSync(file, { force: true })
      removeSocket(socket)
    },
  }
}
