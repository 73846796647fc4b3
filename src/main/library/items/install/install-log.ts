import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import type { InstallScope } from '#shared/library/items'
import { encodeFrame, PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'

/** One line of the log of all installs and removals, which the user may read too. */
export interface InstallRecord {
  action: 'marketplace' | 'install' | 'uninstall'
  itemId: string
  scope: InstallScope
  workspaceId?: string
  /** What ran, without secrets. */
  cmd: string
  exitCode: number | null
  /** Only of a failure. */
  stderrTail?: string
}

/** Beginnings of logged commands that tell copies of skill folders from what Claude Code did. */
export const COPIED = 'skill-copy '
export const REMOVED = 'rm -r '

const keyOf = (itemId: string, scope: string): string => `${itemId}|${scope}`

/** Which items' skill folders the library installed, at which level, and has not removed since. */
export class InstalledSkills {
  constructor(private readonly keys: ReadonlySet<string> = new Set()) {}
  has = (itemId: string, scope: InstallScope): boolean => this.keys.has(keyOf(itemId, scope))
  hasAnywhere = (itemId: string): boolean => this.has(itemId, 'user') || this.has(itemId, 'project')
}

export type InstallLog = ReturnType<typeof createInstallLog>

export function createInstallLog(path: string) {
  /** What has succeeded, in order. */
  async function successes() {
    const text = await readFile(path, 'utf8').catch(() => '')
    const lines = text.split('\n').filter((line) => line.includes('"exitCode":0'))
    return lines.flatMap((line) => {
      const { action, itemId, scope, workspaceId, cmd } = objectOrEmpty(parsedOrNothing(line))
      if (typeof itemId !== 'string' || typeof cmd !== 'string') return []
      return [{ action, itemId, scope: String(scope), workspaceId, cmd }]
    })
  }

  return {
    path,

    /** An install that could not be recorded has happened all the same. */
    async add(record: InstallRecord): Promise<void> {
      try {
        await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
        await appendFile(path, encodeFrame({ ts: new Date().toISOString(), ...record }), { mode: PRIVATE_FILE })
      } catch (error) {
        console.error('[library] аудит не записан:', error)
      }
    },

    async skills(): Promise<InstalledSkills> {
      const keys = new Set<string>()
      for (const { action, itemId, scope, cmd } of await successes()) {
        const key = keyOf(itemId, scope)
        if (action === 'install' && cmd.startsWith(COPIED)) keys.add(key)
        if (action === 'uninstall' && cmd.startsWith(REMOVED)) keys.delete(key)
      }
      return new InstalledSkills(keys)
    },

    /** The items that were removed, and from wherever they had been installed. */
    async removed(): Promise<string[]> {
      const places = new Map<string, Set<unknown>>()
      for (const { action, itemId, scope, workspaceId } of await successes()) {
        const left = places.get(itemId) ?? new Set()
        const place = scope === 'project' ? workspaceId : scope
        if (action === 'install') places.set(itemId, left.add(place))
        if (action !== 'uninstall') continue
        left.delete(place)
        places.set(itemId, left)
      }
      return [...places].flatMap(([itemId, left]) => (left.size === 0 ? itemId : []))
    },
  }
}
