import { accessSync, constants, lstatSync, mkdtempSync, rmSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isMissing, socketTmpdir } from '#shared/platform'
import { isFolderHeld } from '../system/instance-lock.ts'
import { type Holder, holderOf, isAlive, readHolder } from './holder.ts'
import { prepareProfile } from './preferences.ts'

/**
 * How long a browser gets to leave the data folder by itself, also when its main process has gone. It writes down meanwhile what
 * pages have stored, such as a message that no chat has taken yet; on a busy machine that takes seconds.
 */
export const LEAVE_TIMEOUT_MS = 10_000
/** For what is left of one that has ended. */
const HELPERS_TIMEOUT_MS = 1000
const LEAVE_POLL_MS = 20

export const browserFolder = (userData: string) => join(userData, 'browser')

const noteIn = (dataFolder: string) => join(dataFolder, 'process.json')

/** Writes a pid file: the browser's own SingletonLock comes late, and one that is just starting would be overlooked. */
export function noteBrowser(dataFolder: string, pid: number) {
  try {
    writeFileSync(noteIn(dataFolder), JSON.stringify(holderOf(pid)))
  } catch (error) {
    // On a full disk the window matters more.
    console.error('[desktop]', (error as Error).message)
  }
}

/** Whether the signal found anybody; a negative number names a process group. */
function signal(target: number, name: 'SIGKILL' | 0): boolean {
  try {
    return process.kill(target, name)
  } catch {
    return false
  }
}

/** The browser leads a process group. Its helpers in it outlive it for a moment, and write their caches meanwhile. */
const isAtWork = (browser: Holder) => isAlive(browser) || (!signal(browser.pid, 0) && signal(-browser.pid, 0))

async function hasEnded(browser: Holder, timeoutMs: number): Promise<boolean> {
  const until = Date.now() + timeoutMs
  while (isAtWork(browser)) {
    if (Date.now() > until) return false
    await sleep(LEAVE_POLL_MS)
  }
  return true
}

/** Ends a browser with its helpers. Windows has no process groups; there they go with it. */
export function killBrowser(pid: number) {
  if (!signal(-pid, 'SIGKILL')) signal(pid, 'SIGKILL')
}

/** Some versions of Node.js have an `rmSync` that leaves links without a target. */
function removeFile(path: string) {
  try {
    if (lstatSync(path, { throwIfNoEntry: false })) unlinkSync(path)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}

/** On Windows nobody can remove this file for as long as a browser has the folder. */
async function awaitLockFile(dataFolder: string, timeoutMs: number) {
  for (const until = Date.now() + timeoutMs; Date.now() < until; await sleep(LEAVE_POLL_MS)) {
    try {
      return removeFile(join(dataFolder, 'lockfile'))
    } catch {} // the browser is on its way out
  }
}

/**
 * A browser that outlived its main process still holds the data folder: a new one would hand its windows
 * over to it and end.
 */
export async function freeDataFolder(dataFolder: string, leaveMs = LEAVE_TIMEOUT_MS) {
  const holder = readHolder(noteIn(dataFolder))
  // Without a start time the pid may by now belong to any program.
  if (holder?.startedAt) {
    // So may the id of a group whose leader is gone: that is waited for, never killed.
    const ours = isAlive(holder)
    if (!(await hasEnded(holder, ours ? leaveMs : HELPERS_TIMEOUT_MS)) && ours) {
      killBrowser(holder.pid)
      await hasEnded(holder, HELPERS_TIMEOUT_MS)
    }
  }
  await awaitLockFile(dataFolder, leaveMs)
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) removeFile(join(dataFolder, name))
}

/** The browser's own lock is a symbolic link, except on Windows. Most removable drives know none. */
function checkLinks(dataFolder: string) {
  if (process.platform === 'win32') return
  const lock = join(dataFolder, 'SingletonLock')
  symlinkSync('-', lock)
  unlinkSync(lock)
}

/**
 * Makes the folder ready for a start of the browser. When it has become read-only, or lies on a drive on which no
 * browser starts, a temporary one serves until `release`: without a browser the application would quit, and end the
 * programs of all panes.
 */
export async function takeProfile(wanted: string): Promise<{ dataFolder: string; release(): void }> {
  try {
    await freeDataFolder(wanted)
    prepareProfile(wanted)
    accessSync(wanted, constants.W_OK)
    checkLinks(wanted)
    return { dataFolder: wanted, release() {} }
  } catch (error) {
    console.error('[desktop] папка браузера недоступна, работаем во временной:', (error as Error).message)
  }
  const dataFolder = mkdtempSync(join(socketTmpdir(), 'yelto-'))
  prepareProfile(dataFolder)
  const release = () => {
    try {
      rmSync(dataFolder, { recursive: true, force: true, maxRetries: 3 })
    } catch {} // a helper of the browser still writes; the system clears its temporary files
  }
  return { dataFolder, release }
}

/** Waits for an application that is on its way out, and for its browser; false when it stays longer than that. */
export async function hasLeft(userData: string, timeoutMs: number): Promise<boolean> {
  const until = Date.now() + timeoutMs
  while (isFolderHeld(userData)) {
    if (Date.now() > until) return false
    await sleep(LEAVE_POLL_MS)
  }
  await freeDataFolder(browserFolder(userData))
  return true
}
