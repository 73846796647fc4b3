import { mkdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs'
import { uptime } from 'node:os'
import { dirname, join } from 'node:path'
import { isFolderHeld } from '#desktop'
import { namesIn, PRIVATE_FILE, PRIVATE_FOLDER, pidAlive, renameWithRetrySync } from '#shared/platform'
import {
  activeProfileId,
  DEFAULT_PROFILE_ID,
  globalPath,
  instanceDirOf,
  instancePath,
  profilesDir,
} from './data-roots.ts'

const MARK = 'instance.json'
/** The clock may have been set since boot; a marker this close to it still counts as newer. */
const BOOT_SLACK_MS = 60_000

export interface LiveProfile {
  profile: string
  pid: number
  version: string
  /** not a number when the marker gives none */
  startedAt: number
}

/** After a reboot the process id of an old marker may belong to any program. */
export function markerPredatesBoot(startedAt: number, now: number, uptimeSec: number): boolean {
  if (!Number.isFinite(startedAt) || startedAt <= 0) return false
  return startedAt < now - uptimeSec * 1000 - BOOT_SLACK_MS
}

export function markInstanceAlive(version: string): void {
  const marker: LiveProfile = { profile: activeProfileId(), pid: process.pid, version, startedAt: Date.now() }
  try {
    writeOwnerOnly(instancePath(MARK), JSON.stringify(marker, null, 2))
  } catch (error) {
    console.error('[instance] маркер запуска не записан:', error)
  }
}

export const clearInstanceMark = (): void => cleanupInstanceJson(MARK)

/**
 * Publishes port and token of a local server of this profile. Programs that don't know their profile read the
 * copy in the global folder, which belongs to the first live process that wrote it.
 */
export function writeInstanceJson(name: string, data: object): void {
  const text = JSON.stringify({ ...data, pid: process.pid }, null, 2)
  const own = instancePath(name)
  const shared = globalPath(name)
  writeOwnerOnly(own, text)
  if (own === shared || !sharedCopyFree(shared)) return
  try {
    writeOwnerOnly(shared, text)
  } catch {
    // only a convenience for programs outside the panes
  }
}

function writeOwnerOnly(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
  // The hooks of agents read it at any moment, and report nothing when it is half written.
  const draft = `${path}.${process.pid}.tmp`
  writeFileSync(draft, text, { mode: PRIVATE_FILE })
  renameWithRetrySync(draft, path)
}

function sharedCopyFree(path: string): boolean {
  const owner = readInstance(path)
  return !owner || owner.pid === process.pid || !pidAlive(owner.pid)
}

export function cleanupInstanceJson(name: string): void {
  for (const path of new Set([instancePath(name), globalPath(name)])) {
    const owner = readInstance(path)
    if (!owner || (owner.pid && owner.pid !== process.pid)) continue
    try {
      unlinkSync(path)
    } catch {
      // the next start writes it anew
    }
  }
}

function readInstance(path: string): Partial<LiveProfile> | undefined {
  try {
    const parsed = JSON.parse(readFileSync(path, 'utf8')) as Partial<LiveProfile> | null
    return typeof parsed === 'object' && parsed !== null ? parsed : undefined
  } catch {
    return undefined // missing, or half written by its owner just now
  }
}

/** The profiles that are open right now, by id. */
export function liveProfiles(): Map<string, LiveProfile> {
  const existing = new Set([DEFAULT_PROFILE_ID, ...namesIn(profilesDir())])
  const live = new Map<string, LiveProfile>()
  for (const id of new Set([DEFAULT_PROFILE_ID, ...namesIn(globalPath('instances'))])) {
    const marker = existing.has(id) ? liveMarker(id) : undefined
    if (marker) live.set(id, marker)
  }
  return live
}

function liveMarker(id: string): LiveProfile | undefined {
  const marker = readInstance(join(instanceDirOf(id), MARK))
  if (!marker?.pid || !pidAlive(marker.pid)) return undefined
  const startedAt = typeof marker.startedAt === 'number' ? marker.startedAt : Number.NaN
  // A clock that was set forward since makes the marker look that old too. The lock of the folder goes by no clock.
  const looksOld = marker.pid !== process.pid && markerPredatesBoot(startedAt, Date.now(), uptime())
  if (looksOld && !isFolderHeld(instanceDirOf(id))) return undefined
  return { profile: id, pid: marker.pid, version: String(marker.version ?? ''), startedAt }
}

/** No profile but this process's own is open. */
export function isSoleInstance(): boolean {
  return [...liveProfiles().keys()].every((id) => id === activeProfileId())
}

/** This process serves the profile that was opened first; it alone updates the application and cleans up. */
export function isPrimaryProfileInstance(): boolean {
  const live = liveProfiles()
  const own = activeProfileId()
  const ownStart = live.get(own)?.startedAt ?? Date.now()
  return [...live].every(([id, { startedAt }]) => !(startedAt < ownStart || (startedAt === ownStart && id < own)))
}
