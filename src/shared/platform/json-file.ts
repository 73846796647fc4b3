import * as fs from 'node:fs'
import { constants } from 'node:fs'
import {
  access,
  copyFile,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { damagedFile, lockedFile } from './damaged-files.ts'
import { isNowhere, readTextRetry, readTextRetrySync, renameWithRetry, renameWithRetrySync } from './file-retry.ts'
import { PRIVATE_FILE, PRIVATE_FOLDER } from './private-folders.ts'

/** Turns what lay on disk into the store's own type; null (or throwing) rejects it as damaged. */
export type Normalizer<T> = (value: unknown) => T | null

export interface ReadResult<T> {
  value: T | null
  /** A file is there but could not be read: writing now would replace it by something older. */
  blocked: boolean
}

interface ReplaceOptions {
  /** permissions of the new file; when not given, those of the file replaced, else the owner's alone */
  mode?: number
  /** the file is another program's, so a new one and its folders get the usual permissions */
  foreign?: boolean
  /** the ending of a fixed name for the temporary file, where there is only one writer */
  tempEnding?: string
  /** Called right before the new file takes the old one's place: when it rejects, that one stays. */
  check?(): Promise<void>
}

interface SyncReplaceOptions extends Pick<ReplaceOptions, 'mode'> {
  /** Waits until the disk has it; on when not given. Without it only a power cut can cost the change, and no key waits. */
  flush?: boolean
}

export interface WriteOptions extends Pick<ReplaceOptions, 'mode'> {
  /** indented; on when not given */
  pretty?: boolean
  /** keep the previous good version as `.bak`; on when not given */
  backup?: boolean
  /** decides whether the present file is worth a backup */
  normalize?: Normalizer<unknown>
}

/** Under a fixed name a stranger may have left a link. */
const WRITE_ANEW = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | constants.O_NOFOLLOW

const TEMP_MAX_AGE_MS = 24 * 60 * 60 * 1000
const TEMP_TAIL = /^\.\d+\.[0-9a-z]+\.tmp$/
const PERMISSIONS = 0o777

let tempCount = 0

/** The process id keeps writers of several processes apart, the counter those of this one. */
const tempFor = (path: string): string => `${path}.${process.pid}.${(++tempCount).toString(36)}.tmp`

function parseStored<T>(text: string, normalize?: Normalizer<T>): T | null {
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value !== 'object' || value === null) return null
    return normalize ? normalize(value) : (value as T)
  } catch {
    return null
  }
}

function serialise(value: unknown, pretty = true): string {
  const text = JSON.stringify(value, null, pretty ? 2 : undefined)
  if (text === undefined) throw new TypeError('The value has no JSON form')
  return text
}

type Reading = { text: string } | { error: unknown }

/** Asks for one file after the other and judges what came; how they are read is the caller's business. */
function* readCandidates<T>(path: string, normalize?: Normalizer<T>): Generator<string, ReadResult<T>, Reading> {
  let blocked = false
  let isDamaged = false
  for (const candidate of [path, `${path}.bak`]) {
    const reading = yield candidate
    if ('error' in reading) {
      if (isNowhere(reading.error)) continue
      blocked = true
      console.error(`[json-file] ${candidate} не читается: ${(reading.error as Error).message}`)
      continue
    }
    const value = parseStored(reading.text, normalize)
    if (value === null) {
      isDamaged ||= candidate === path
      continue
    }
    if (candidate !== path) console.warn(`[json-file] ${path} повреждён — прочитан .bak`)
    if (isDamaged) damagedFile(path, 'backup')
    if (blocked) lockedFile(path, 'backup')
    return { value, blocked }
  }
  if (isDamaged) damagedFile(path)
  if (blocked) lockedFile(path, 'nothing')
  return { value: null, blocked }
}

export async function readWithBackup<T>(path: string, normalize?: Normalizer<T>): Promise<ReadResult<T>> {
  const reader = readCandidates(path, normalize)
  let step = reader.next()
  while (!step.done) {
    const reading: Reading = await readTextRetry(step.value).then(
      (text) => ({ text }),
      (error: unknown) => ({ error }),
    )
    step = reader.next(reading)
  }
  return step.value
}

export function readWithBackupSync<T>(path: string, normalize?: Normalizer<T>): ReadResult<T> {
  const reader = readCandidates(path, normalize)
  let step = reader.next()
  while (!step.done) {
    let reading: Reading
    try {
      reading = { text: readTextRetrySync(step.value) }
    } catch (error) {
      reading = { error }
    }
    step = reader.next(reading)
  }
  return step.value
}

export const readJsonSync = <T>(path: string, normalize?: Normalizer<T>): T | null =>
  readWithBackupSync(path, normalize).value

/**
 * Where a link leads, also to a file that isn't there yet: renaming over the link would cut the user's own set-up. Its folder
 * may be behind a link too, and the way goes on from where that really is: elsewhere another file may have the name.
 */
async function linkTarget(path: string): Promise<string> {
  const link = await readlink(path).catch(() => null)
  return link === null ? path : realpath(path).catch(async () => resolve(await realpath(dirname(path)), link))
}

function linkTargetSync(path: string): string {
  let link: string
  try {
    link = fs.readlinkSync(path)
  } catch {
    return path
  }
  try {
    return fs.realpathSync(path)
  } catch {
    return resolve(fs.realpathSync(dirname(path)), link)
  }
}

/** A failure tells of the file that the user knows, not of the temporary one beside it. */
function named(error: unknown, path: string, temp: string): unknown {
  return (error as NodeJS.ErrnoException).path === temp ? Object.assign(error as Error, { path }) : error
}

/** That of copying tells of what was to be copied, also where only the new file can't be written. */
async function copyNamed(error: unknown, path: string, temp: string): Promise<unknown> {
  const { path: from = '', dest } = error as NodeJS.ErrnoException & { dest?: string }
  if (dest !== temp) return named(error, path, temp)
  return access(from, constants.R_OK).then(
    () => Object.assign(error as Error, { path }),
    () => error,
  )
}

/** The temporary file takes the place of `path` once `fill` has written it whole. */
async function replaceFile(path: string, fill: (temp: string) => Promise<void>, temp = tempFor(path)) {
  try {
    await fill(temp)
    await renameWithRetry(temp, path)
  } catch (error) {
    await rm(temp, { force: true }).catch(() => {}) // the failed step is what the caller must hear of
    throw await copyNamed(error, path, temp)
  }
}

function replaceFileSync(path: string, fill: (temp: string) => void) {
  const temp = tempFor(path)
  try {
    fill(temp)
    renameWithRetrySync(temp, path)
  } catch (error) {
    try {
      fs.rmSync(temp, { force: true })
    } catch {} // as above
    throw named(error, path, temp)
  }
}

/** An older copy stays whole until the new one is. */
export const copyFileAtomic = (from: string, to: string): Promise<void> =>
  replaceFile(to, (temp) => copyFile(from, temp, constants.COPYFILE_FICLONE))

/** Takes also a text too long to be made in one go. The file is for its owner alone, and has no backup. */
export async function writeTextAtomic(
  path: string,
  pieces: string | AsyncIterable<string | Uint8Array>,
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
  await replaceFile(path, (temp) => writeFile(temp, pieces, { mode: PRIVATE_FILE, flush: true }))
}

/** Replaces a text file whole; a link stays one. */
export async function replaceText(path: string, text: string, options: ReplaceOptions = {}): Promise<void> {
  const target = await linkTarget(path)
  const fresh = options.foreign ? {} : { folder: PRIVATE_FOLDER, file: PRIVATE_FILE }
  await mkdir(dirname(target), { recursive: true, mode: fresh.folder })
  const replaced = await stat(target).catch(() => null)
  const mode = options.mode ?? (replaced ? replaced.mode & PERMISSIONS : fresh.file)
  const fill = async (temp: string) => {
    const file = await open(temp, WRITE_ANEW, mode)
    try {
      // The process's mask may have taken bits away.
      if (mode !== undefined && ((await file.stat()).mode & PERMISSIONS) !== mode) await file.chmod(mode)
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    await options.check?.()
  }
  await replaceFile(target, fill, options.tempEnding && target + options.tempEnding)
}

export function replaceTextSync(path: string, text: string, options: SyncReplaceOptions = {}): void {
  const target = linkTargetSync(path)
  fs.mkdirSync(dirname(target), { recursive: true, mode: PRIVATE_FOLDER })
  const replaced = fs.statSync(target, { throwIfNoEntry: false })
  const mode = options.mode ?? (replaced ? replaced.mode & PERMISSIONS : PRIVATE_FILE)
  replaceFileSync(target, (temp) => {
    const file = fs.openSync(temp, 'w', mode)
    try {
      if ((fs.fstatSync(file).mode & PERMISSIONS) !== mode) fs.fchmodSync(file, mode)
      fs.writeFileSync(file, text)
      if (options.flush !== false) fs.fsyncSync(file)
    } finally {
      fs.closeSync(file)
    }
  })
}

export async function writeJsonAtomic(
  path: string,
  value: unknown,
  options: WriteOptions & ReplaceOptions = {},
): Promise<void> {
  const text = serialise(value, options.pretty)
  if (options.backup !== false) await keepBackup(path, options.normalize)
  await replaceText(path, text, options)
}

export function writeJsonAtomicSync(
  path: string,
  value: unknown,
  options: WriteOptions & SyncReplaceOptions = {},
): void {
  const text = serialise(value, options.pretty)
  if (options.backup !== false) keepBackupSync(path, options.normalize)
  replaceTextSync(path, text, options)
}

/**
 * A damaged file never replaces a good copy, and neither does half a copy on a full disk. No failure here stops
 * the write: the file itself stays whole whatever happens to its copy.
 */
async function keepBackup(path: string, normalize?: Normalizer<unknown>) {
  try {
    if (parseStored(await readFile(path, 'utf8'), normalize) === null) return
    await copyFileAtomic(path, `${path}.bak`)
  } catch {}
}

function keepBackupSync(path: string, normalize?: Normalizer<unknown>) {
  try {
    if (parseStored(fs.readFileSync(path, 'utf8'), normalize) === null) return
    replaceFileSync(`${path}.bak`, (temp) => fs.copyFileSync(path, temp, constants.COPYFILE_FICLONE))
  } catch {}
}

/** Removes what writers that were killed left beside a file; answers how many. */
export async function sweepAtomicTemps(path: string, maxAgeMs = TEMP_MAX_AGE_MS): Promise<number> {
  const oldest = Date.now() - maxAgeMs
  let removed = 0
  for (const file of [await linkTarget(path), `${path}.bak`]) {
    for (const name of await readdir(dirname(file)).catch(() => [])) {
      if (!name.startsWith(basename(file)) || !TEMP_TAIL.test(name.slice(basename(file).length))) continue
      try {
        const temp = join(dirname(file), name)
        const entry = await lstat(temp)
        if (!entry.isFile() || entry.mtimeMs > oldest) continue
        await rm(temp)
        removed++
      } catch {} // another process swept it first
    }
  }
  return removed
}
