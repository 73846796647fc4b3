import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Temporary files of an agent program's run, and the folder of one turn of the global agent. */
const LEFTOVER = /^(?:yelt-(?:mcp|brief|system|answer)-[\da-f]+\.(?:json|txt)|turn-\w{6})$/

/**
 * Each run removes what it has written, unless the application is killed meanwhile. What is younger than this process
 * belongs to a run of its own.
 */
export async function removeRunLeftovers(folders: readonly string[]): Promise<void> {
  const startedAt = Date.now() - process.uptime() * 1000
  for (const folder of folders) {
    const names = await readdir(folder).catch(() => []) // nothing has run there yet
    for (const path of names.filter((name) => LEFTOVER.test(name)).map((name) => join(folder, name))) {
      const entry = await lstat(path).catch(() => undefined)
      if (entry && entry.mtimeMs < startedAt) await rm(path, { recursive: true, force: true }).catch(() => {})
    }
  }
}
