import type { Stats } from 'node:fs'
import { lstat, readdir, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { isPrimaryProfileInstance } from './instance-markers.ts'
import { tempFolderNames } from './temp-folder.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const SWEEP_EVERY_MS = 6 * HOUR
const FOLDER_CAP = 500 * 1024 * 1024

export interface CleanRule {
  dir: string
  prefix?: string
  ext?: string
  maxAgeMs: number
  /** for the matching files together; no cap when absent */
  maxBytes?: number
  /** The files that this text names stay. */
  needed?: string
}

export function defaultRules(tempDir: string): CleanRule[] {
  const everyFolder = (name: string, rule: Omit<CleanRule, 'dir'>): CleanRule[] =>
    tempFolderNames(name).map((folder) => ({ dir: join(tempDir, folder), ...rule }))
  return [
    // Two rules for what earlier versions have left: these pictures now lie in the profile.
    ...everyFolder('yeltocode-paste', { prefix: 'img-', maxAgeMs: 24 * HOUR, maxBytes: FOLDER_CAP }),
    ...everyFolder('yelto-shot', { prefix: 'shot-', ext: '.png', maxAgeMs: 24 * HOUR, maxBytes: FOLDER_CAP }),
    // crops whose secrets are not masked yet: deleted after use, this catches what a crash left
    ...everyFolder('yelto-shot', { prefix: 'ocr-', ext: '.png', maxAgeMs: 15 * MINUTE }),
    // agents look at these right after they are taken; nothing else deletes them
    ...everyFolder('yelto-browser', { prefix: 'shot-', ext: '.png', maxAgeMs: 2 * HOUR }),
    ...everyFolder('yelto-print', { ext: '.pdf', maxAgeMs: 24 * HOUR }),
  ]
}

let started = false

/**
 * Sweeps now and every six hours while the process lives. Of all open profiles the one that was opened first does it.
 * `inUse`: begun prompts, which may wait for days, and lists of what is shown. The pictures that they name stay.
 */
export function startTempCleaner(tempDir: string, inUse: () => Promise<string>): void {
  if (started) return
  started = true
  const sweep = async () => {
    if (!isPrimaryProfileInstance()) return
    const needed = await inUse()
    for (const rule of defaultRules(tempDir)) void cleanOldFiles({ ...rule, needed })
  }
  void sweep()
  setInterval(sweep, SWEEP_EVERY_MS).unref()
}

/** Applies one rule and answers how many files it deleted. Never fails. */
export async function cleanOldFiles({
  dir,
  prefix = '',
  ext = '',
  maxAgeMs,
  maxBytes = 0,
  needed = '',
}: CleanRule): Promise<number> {
  const deadline = Date.now() - maxAgeMs
  const kept: { path: string; at: number; size: number }[] = []
  let deleted = 0
  for (const name of await namesIn(dir)) {
    if (!name.startsWith(prefix) || !name.endsWith(ext) || needed.includes(name)) continue
    const path = join(dir, name)
    const file = await statusOf(path)
    if (!file?.isFile()) continue
    if (file.mtimeMs >= deadline) kept.push({ path, at: file.mtimeMs, size: file.size })
    else if (await remove(path)) deleted++
  }
  if (maxBytes <= 0) return deleted

  let total = kept.reduce((sum, { size }) => sum + size, 0)
  for (const { path, size } of kept.sort((a, b) => a.at - b.at)) {
    if (total <= maxBytes) break
    if (!(await remove(path))) continue
    deleted++
    total -= size
  }
  return deleted
}

/** The temporary folder is common to all users: a link that somebody put in the folder's place leads to other files. */
async function namesIn(dir: string): Promise<string[]> {
  if (!(await statusOf(dir))?.isDirectory()) return []
  return readdir(dir).catch(() => [])
}

const statusOf = (path: string): Promise<Stats | undefined> => lstat(path).catch(() => undefined)

const remove = (path: string): Promise<boolean> =>
  unlink(path).then(
    () => true,
    () => false,
  )
