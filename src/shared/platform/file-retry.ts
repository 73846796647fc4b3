import { readFileSync, renameSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

/** Errors of virus scanners, backup tools and indexers that hold a file for a moment, and the waits that outlast them. */
interface RetryRule {
  codes: readonly string[]
  waitsMs: readonly number[]
}

const READING: RetryRule = {
  codes: ['EBUSY', 'EPERM', 'EACCES', 'EMFILE', 'ENFILE', 'EAGAIN'],
  waitsMs: [20, 40, 80, 160, 320],
}
const RENAMING: RetryRule = { codes: ['EPERM', 'EBUSY', 'EACCES'], waitsMs: [10, 20, 40, 80] }
/** A virus scanner is through with thousands of new files in these ten seconds. */
const SCANNING: RetryRule = { codes: RENAMING.codes, waitsMs: Array(50).fill(200) }
const movingNew = (): RetryRule => (process.platform === 'win32' ? SCANNING : RENAMING)

export const errorCode = (error: unknown): string => (error as NodeJS.ErrnoException | undefined)?.code ?? ''

/** There is no such file or folder. */
export const isMissing = (error: unknown): boolean => errorCode(error) === 'ENOENT'

/** Neither is there one, nor could there be: a file stands in the place of one of its folders. */
export const isNowhere = (error: unknown): boolean => isMissing(error) || errorCode(error) === 'ENOTDIR'

/**
 * What was read, or nothing where there is none. Rejects for what is there and can't be read now: taken for missing, it would
 * be written over, or be lost to the user.
 */
export async function orMissing<T>(reading: Promise<T>): Promise<T | undefined> {
  try {
    return await reading
  } catch (error) {
    if (isNowhere(error)) return undefined
    throw error
  }
}

/** Blocks the thread: the synchronous twins serve the start and the quit, where nothing else may run in between. */
const sleepSync = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)

export async function retry<T>({ codes, waitsMs }: RetryRule, action: () => Promise<T>): Promise<T> {
  for (const wait of waitsMs) {
    try {
      return await action()
    } catch (error) {
      if (!codes.includes(errorCode(error))) throw error
      await sleep(wait)
    }
  }
  return action()
}

export function retrySync<T>({ codes, waitsMs }: RetryRule, action: () => T): T {
  for (const wait of waitsMs) {
    try {
      return action()
    } catch (error) {
      if (!codes.includes(errorCode(error))) throw error
      sleepSync(wait)
    }
  }
  return action()
}

/** `read` starts anew after each wait. */
export const readWithRetry = <T>(read: () => Promise<T>): Promise<T> => retry(READING, read)
export const readTextRetry = (path: string): Promise<string> => readWithRetry(() => readFile(path, 'utf8'))
export const readTextRetrySync = (path: string): string => retrySync(READING, () => readFileSync(path, 'utf8'))

export const renameWithRetry = (from: string, to: string): Promise<void> => retry(RENAMING, () => rename(from, to))
export const renameWithRetrySync = (from: string, to: string): void => retrySync(RENAMING, () => renameSync(from, to))

/** Gives new files, or a folder of them, their place. Windows refuses that while a virus scanner reads one of them. */
export const moveNew = (from: string, to: string): Promise<void> => retry(movingNew(), () => rename(from, to))
export const moveNewSync = (from: string, to: string): void => retrySync(movingNew(), () => renameSync(from, to))
