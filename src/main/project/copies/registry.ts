import { instancePath } from '#main/base/platform'
import { objectOrEmpty, onlyTexts } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'
import { copyLocation, type PaneCopy } from './pane-copy.ts'

interface RegistryFile {
  version: 1
  copies: PaneCopy[]
}

function copyIn(entry: unknown): PaneCopy[] {
  const { paneId, copy, repo, links } = objectOrEmpty(entry)
  if (typeof paneId !== 'string' || typeof copy !== 'string' || typeof repo !== 'string') return []
  const defaults = { cwd: copy, branch: copyLocation(repo, paneId).branch, createdAt: 0 }
  return [{ ...defaults, ...(entry as object), paneId, copy, repo, links: onlyTexts(links) }]
}

function normalize(stored: unknown): RegistryFile | null {
  const { copies } = objectOrEmpty(stored)
  return Array.isArray(copies) ? { version: 1, copies: copies.flatMap(copyIn) } : null
}

/** The copies of this profile's panes, by pane id. */
export function createRegistry() {
  const fallback = (): RegistryFile => ({ version: 1, copies: [] })
  const file = atomicJsonFile(instancePath('pane-copies.json'), { fallback, normalize })
  const copies = new Map<string, PaneCopy>()
  let loading: Promise<void> | undefined

  return {
    copies,
    /** Reads the file at the first call; wait for it before looking at `copies`. */
    loaded(): Promise<void> {
      loading ??= file.load().then((stored) => {
        for (const copy of stored.copies) copies.set(copy.paneId, copy)
      })
      return loading
    },
    /** A copy that is missing from the file is found again at its pane's next start. */
    save: (): Promise<void> =>
      file
        .write({ version: 1, copies: [...copies.values()] })
        .catch((error: unknown) => console.warn('[parallel] реестр копий не записан', error)),
  }
}

export type Registry = ReturnType<typeof createRegistry>
