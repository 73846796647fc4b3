// A database in which some program writes while it is copied: piece by piece the copy would be damaged.
import { lstatSync, rmSync, writeFileSync } from 'node:fs'
import { BESIDE_DATABASE, DATABASE_HEAD } from '#main/base/git'
import { openDatabase } from '#main/programs/sessions'
import { firstBytesOfSync } from '#shared/platform'
import { type Entry, unlessGone } from './entries.ts'

/** So long a program that writes without a pause is waited for. */
const BUSY_MS = 5000

const isDatabase = (path: string) =>
  unlessGone(() => firstBytesOfSync(path, DATABASE_HEAD.length))?.toString('latin1') === DATABASE_HEAD

/** The databases in which a program has written since these files were listed. */
export function databasesInUse(entries: readonly Entry[]): string[] {
  const changed = entries.filter(({ path, stats }) => {
    const now = stats.isFile() ? lstatSync(path, { throwIfNoEntry: false }) : stats
    return now?.mtimeMs !== stats.mtimeMs || now.size !== stats.size
  })
  return [...new Set(changed.map(({ path }) => path.replace(/-(?:wal|shm|journal)$/, '')))].filter(isDatabase)
}

/** Writes the database as it is at one moment. */
export function copyDatabase(from: string, place: string): void {
  const database = openDatabase(from, { readonly: true, busyMs: BUSY_MS })
  try {
    writeFileSync(place, database.serialize())
  } finally {
    database.close()
  }
  for (const ending of BESIDE_DATABASE) rmSync(`${place}${ending}`, { force: true })
}
