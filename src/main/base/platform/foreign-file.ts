// Configuration files of other programs, which may rewrite them at any moment.
import { mkdir, rmdir, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isRecord, parsedOrNothing, serialQueues } from '#shared/base'
import { isMissing, readTextRetry, replaceText } from '#shared/platform'

/** A program that keeps rewriting its file must not hold us up for ever: the last pass counts in any case. */
const MERGE_PASSES = 3

/** How long to wait before each look at a file that its own program may just be writing. */
const LOOKS_MS = [0, 20, 100]

/** A Claude Code has its file for some hundredths of a second; one that was killed meanwhile leaves it locked. */
const LONGEST_LOCKED_MS = 2000
const LEFT_LOCKED_MS = 10_000
const LOOK_AGAIN_MS = 20

const turns = serialQueues()

/** False when the others keep it, or it can't be locked: the change then does without. */
async function lockFolder(folder: string): Promise<boolean> {
  for (const began = Date.now(); Date.now() - began < LONGEST_LOCKED_MS; await pause(LOOK_AGAIN_MS)) {
    try {
      await mkdir(folder)
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return false
    }
    const found = await stat(folder).catch(() => undefined)
    if (found && Date.now() - found.mtimeMs > LEFT_LOCKED_MS) await rmdir(folder).catch(() => {})
  }
  return false
}

/**
 * Every running Claude Code keeps writing its `.claude.json`, with all that it read there a moment before. Whoever has made this
 * folder beside the file does so alone.
 */
async function besideClaude<T>(path: string, change: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`
  const isLocked = basename(path) === '.claude.json' && (await lockFolder(lock))
  try {
    return await change()
  } finally {
    if (isLocked) await rmdir(lock).catch(() => {})
  }
}

/** Changes of one file run one after another, whoever in this process makes them. */
export const inFileTurn = <T>(path: string, change: () => Promise<T>): Promise<T> =>
  turns.run(resolve(path), () => besideClaude(path, change))

class Overtaken extends Error {}

/**
 * Writes what `make` makes of the file as it is, if anything; answers whether it did. `write` has `check` called right
 * before the new file takes the old one's place: a change that arrived meanwhile is read again and kept.
 */
export async function writeRevision<T>(
  path: string,
  make: () => Promise<T | undefined>,
  write: (next: T, check: () => Promise<void>) => Promise<void>,
): Promise<boolean> {
  for (let pass = 1; ; pass++) {
    const seen = await versionOf(path)
    const next = await make()
    if (next === undefined) return false
    const check = async () => {
      if (pass < MERGE_PASSES && (await versionOf(path)) !== seen) throw new Overtaken()
    }
    try {
      await write(next, check)
      return true
    } catch (error) {
      if (!(error instanceof Overtaken)) throw error
    }
  }
}

/** Empty when there is no file. The modification time alone is too coarse: two writes within some milliseconds share one. */
export async function versionOf(path: string): Promise<string> {
  try {
    const { mtimeMs, size, ino } = await stat(path)
    return `${mtimeMs} ${size} ${ino}`
  } catch {
    return ''
  }
}

/** Nothing when there is no such file. A stranger's project may have a pipe or a device in its place, which never ends. */
export async function readOptional(path: string): Promise<string | undefined> {
  try {
    const found = await stat(path)
    if (found.isFIFO() || found.isCharacterDevice()) return undefined
    return await readTextRetry(path)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

/** The object in a JSON file, as far as it can be read: nothing for a missing or damaged one. */
export async function readForeignObject(path: string): Promise<Record<string, unknown> | undefined> {
  for (const wait of LOOKS_MS) {
    if (wait > 0) await pause(wait)
    const text = await readOptional(path).catch(() => undefined)
    if (text === undefined) return undefined
    const value = parsedOrNothing(text)
    if (isRecord(value)) return value
  }
}

/** As `writeRevision`, while nothing else in this process changes the file. */
export const reviseFile: typeof writeRevision = (path, make, write) =>
  inFileTurn(path, () => writeRevision(path, make, write))

/**
 * Changes a text file that belongs to another program: its permissions stay, and so does a link. `revise` may be called
 * again, and answers the text that it got to leave the file as it is.
 */
export async function reviseForeignText(path: string, revise: (text: string) => string): Promise<void> {
  const make = async () => {
    const text = (await readOptional(path)) ?? ''
    const revised = revise(text)
    return revised === text ? undefined : revised
  }
  await reviseFile(path, make, (next, check) => replaceText(path, next, { foreign: true, check }))
}
