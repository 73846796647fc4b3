import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Holder, holderOf, isAlive, readHolder } from './holder.ts'
import { isFolderHeld } from './instance-lock.ts'

/** How long a browser that lost its main process gets to leave the data folder by itself. */
const LEAVE_TIMEOUT_MS = 1000
const LEAVE_POLL_MS = 20

/** Offers of a browser that mean nothing in an application. */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  spellcheck: { dictionaries: ['ru', 'en-US'] },
}

/** Before its first start the browser takes its preferences from us; later they are its own. */
export function prepareProfile(dataFolder: string) {
  const folder = join(dataFolder, 'Default')
  const file = join(folder, 'Preferences')
  if (existsSync(file)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify(PREFERENCES))
}

export const browserFolder = (userData: string) => join(userData, 'browser')

const noteIn = (dataFolder: string) => join(dataFolder, 'process.json')

/** The browser's own mark in its folder comes late: one that is just starting would be overlooked. */
export function noteBrowser(dataFolder: string, pid: number) {
  try {
    writeFileSync(noteIn(dataFolder), JSON.stringify(holderOf(pid)))
  } catch (error) {
    // On a full disk the window matters more.
    console.error('[desktop]', (error as Error).message)
  }
}

async function hasEnded(holder: Holder): Promise<boolean> {
  const until = Date.now() + LEAVE_TIMEOUT_MS
  while (isAlive(holder)) {
    if (Date.now() > until) return false
    await sleep(LEAVE_POLL_MS)
  }
  return true
}

/**
 * A browser that outlived its main process still holds the data folder: a new one would hand its windows
 * over to it and end.
 */
export async function freeDataFolder(dataFolder: string) {
  const holder = readHolder(noteIn(dataFolder))
  // Where no time of its start is known, the number may by now belong to any program.
  if (holder?.startedAt && !(await hasEnded(holder))) {
    try {
      process.kill(holder.pid, 'SIGKILL')
    } catch {
      // It went by itself in the last moment.
    }
    await hasEnded(holder)
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(dataFolder, name), { force: true })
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
