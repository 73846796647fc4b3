import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { deletedProfiles, instanceDirOf, instancePath, isPrimaryProfileInstance } from '#main/base/platform'
import { objectOrEmpty, onlyTexts, textOrEmpty } from '#shared/base'
import { atomicJsonFile, readWithBackup } from '#shared/platform'
import type { NoCopy, ParallelPaneView } from '#shared/project/git'
import { copyLocation, type PaneCopy } from './pane-copy.ts'

const FILE = 'pane-copies.json'

/** Where the release of a pane's work stands. */
export type Phase = Pick<ParallelPaneView, 'phase' | 'at' | 'note' | 'position'>

interface RegistryFile {
  version: 1
  copies: PaneCopy[]
  /** by pane id */
  withoutCopy?: Record<string, NoCopy>
  phases?: Record<string, Phase>
}

function copyIn(entry: unknown): PaneCopy[] {
  const { paneId, copy, repo, links } = objectOrEmpty(entry)
  if (typeof paneId !== 'string' || typeof copy !== 'string' || typeof repo !== 'string') return []
  const defaults = { cwd: copy, branch: copyLocation(repo, paneId).branch, createdAt: 0 }
  return [{ ...defaults, ...(entry as object), paneId, copy, repo, links: onlyTexts(links) }]
}

function withoutIn(entries: unknown): Record<string, NoCopy> {
  const known = Object.entries(objectOrEmpty(entries)).map(([paneId, entry]) => {
    const { reason, failed } = objectOrEmpty(entry)
    return [paneId, { reason: textOrEmpty(reason), failed: failed === true }] as const
  })
  return Object.fromEntries(known)
}

function phasesIn(entries: unknown): Record<string, Phase> {
  const isPhase = (entry: unknown): entry is Phase => typeof objectOrEmpty(entry).phase === 'string'
  return Object.fromEntries(
    Object.entries(objectOrEmpty(entries)).flatMap(([paneId, entry]) => (isPhase(entry) ? [[paneId, entry]] : [])),
  )
}

function normalize(stored: unknown): RegistryFile | null {
  const { copies, withoutCopy, phases } = objectOrEmpty(stored)
  if (!Array.isArray(copies)) return null
  return {
    version: 1,
    copies: copies.flatMap(copyIn),
    withoutCopy: withoutIn(withoutCopy),
    phases: phasesIn(phases),
  }
}

/** The copies of this profile's panes, by pane id. */
export function createRegistry() {
  const fallback = (): RegistryFile => ({ version: 1, copies: [] })
  const file = atomicJsonFile(instancePath(FILE), { fallback, normalize })
  const copies = new Map<string, PaneCopy>()
  const withoutCopy = new Map<string, NoCopy>()
  const phases = new Map<string, Phase>()
  let loading: Promise<void> | undefined

  /** A copy that is missing from the file is found again at its pane's next start. */
  const save = (): Promise<void> =>
    file.keep({
      version: 1,
      copies: [...copies.values()],
      withoutCopy: Object.fromEntries(withoutCopy),
      phases: Object.fromEntries(phases),
    })

  return {
    copies,
    /** Panes that share the main folder with others. Their programs outlive the application. */
    withoutCopy,
    /** The releases of such programs go on too. */
    phases,
    /** Reads the file at the first call; wait for it before looking at `copies`. */
    loaded(): Promise<void> {
      loading ??= file.load().then((stored) => {
        for (const copy of stored.copies) copies.set(copy.paneId, copy)
        for (const [paneId, why] of Object.entries(stored.withoutCopy ?? {})) withoutCopy.set(paneId, why)
        for (const [paneId, phase] of Object.entries(stored.phases ?? {})) phases.set(paneId, phase)
      })
      return loading
    },
    save,
    /** The copies of deleted profiles, as those of closed panes: nobody else would remove them, or show the work in them. */
    async takeOverDeleted(): Promise<void> {
      if (!isPrimaryProfileInstance()) return
      for (const profile of deletedProfiles()) {
        const left = join(instanceDirOf(profile), FILE)
        const { value } = await readWithBackup(left, normalize)
        if (!value) continue
        for (const copy of value.copies) {
          // A copied profile has panes with the same ids.
          const paneId = `${profile}:${copy.paneId}`
          copies.set(paneId, { title: 'из удалённого профиля', ...copy, paneId })
        }
        await save()
        // Rejects when that wasn't written: nothing else names these copies.
        await file.flush()
        for (const path of [left, `${left}.bak`]) await rm(path, { force: true })
      }
    },
  }
}

export type Registry = ReturnType<typeof createRegistry>
