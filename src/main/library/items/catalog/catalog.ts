import { fetchBySystemProxy } from '#main/base/http'
import { sharedRun } from '#shared/base'
import type { CatalogStamp } from '#shared/library/items'
import { type CatalogMeta, hasDocument, readMeta, writeMeta } from './cache.ts'
import { CatalogCopy } from './catalog-copy.ts'
import { type CatalogAddresses, conditional } from './network.ts'
import { type CatalogPart, headOf, packParts } from './parts.ts'
import type { ReaderJob, ReaderOutcome, readCatalog } from './reader.ts'

const REFRESH_MS = 6 * 60 * 60 * 1000
const IDLE_UNLOAD_MS = 5 * 60 * 1000
const PROBE_MS = 15_000
/** Every install asks for the catalog, and an address that doesn't answer takes 15 seconds to fail. */
const FAILED_FOR_MS = 60_000

const NO_ADDRESS = 'адрес каталога не задан'

export interface CatalogDeps {
  folder: string
  addresses: CatalogAddresses
  read: typeof readCatalog
}

/** A clock that was once wrong must not freeze the catalog. */
const isFresh = (time: number, longest = REFRESH_MS): boolean => {
  const age = Date.now() - time
  return age >= 0 && age < longest
}

/** The catalog always answers: from memory, the cache on disk, the network, or what the application was built with. */
export function createCatalog({ folder, addresses, read }: CatalogDeps) {
  let memory: CatalogCopy | undefined
  let etag: string | undefined
  let knownVersion: string | undefined
  let lastTryAt = 0
  /** Why there was no catalog but the built-in one. */
  let failure = { at: 0, error: '' }
  let refreshing = false
  let idle: NodeJS.Timeout | undefined
  let builtIn: CatalogCopy | undefined

  function unloadLater() {
    clearTimeout(idle)
    idle = setTimeout(() => {
      if (refreshing) unloadLater()
      else memory = undefined
    }, IDLE_UNLOAD_MS).unref()
  }

  function hold(copy: CatalogCopy): CatalogCopy {
    memory = copy
    knownVersion = copy.version
    unloadLater()
    return copy
  }

  async function bundled(error?: string): Promise<CatalogCopy> {
    if (!builtIn) {
      const { BUNDLED_CATALOG } = await import('#shared/library/built-in-catalog')
      const packed = { head: headOf(BUNDLED_CATALOG), parts: [...packParts(BUNDLED_CATALOG)], community: false }
      builtIn = CatalogCopy.of(packed, 'bundled', 0)
    }
    return error ? builtIn.with({ error }) : builtIn
  }

  async function run(refresh?: ReaderJob['refresh']): Promise<{ outcome: ReaderOutcome; copy?: CatalogCopy }> {
    const parts: CatalogPart[] = []
    const outcome = await read({ folder, refresh }, (part) => parts.push(part))
    if (outcome.status !== 'ok') return { outcome }
    const { catalog, meta } = outcome
    return { outcome, copy: CatalogCopy.of({ ...catalog, parts }, refresh ? 'network' : 'disk', meta.fetchedAt) }
  }

  /** Takes the cached document into memory. */
  const fromDisk = sharedRun(async (): Promise<CatalogCopy | undefined> => {
    if (!hasDocument(folder)) return
    const { outcome, copy } = await run()
    if (!copy || outcome.status !== 'ok') return
    etag = outcome.meta.etag
    return hold(copy)
  })

  /** A failure costs one more question to the network, some time. */
  const noteConfirmed = (fetchedAt: number) =>
    writeMeta(folder, { etag, fetchedAt, version: knownVersion } satisfies CatalogMeta).catch(() => {})

  async function fetchNewer(): Promise<CatalogCopy> {
    if (!addresses.catalog) return memory?.with({ error: NO_ADDRESS }) ?? bundled(NO_ADDRESS)
    lastTryAt = Date.now()
    const { outcome, copy } = await run({ addresses, etag, community: memory?.community ?? false })
    if (copy && outcome.status === 'ok') {
      etag = outcome.meta.etag
      return hold(copy)
    }
    if (outcome.status === 'error') {
      const { error } = outcome
      if (memory) return memory.with({ error })
      failure = { at: Date.now(), error }
      return bundled(error)
    }
    if (!memory) {
      // Unchanged, but the document has gone: the next question asks for all of it.
      etag = undefined
      return bundled()
    }
    const fetchedAt = Date.now()
    await noteConfirmed(fetchedAt)
    return hold(memory.with({ fetchedAt }))
  }

  const refresh = sharedRun(async () => {
    refreshing = true
    try {
      return await fetchNewer()
    } catch (error) {
      console.error('[catalog] неожиданная ошибка обновления:', error)
      return memory ?? bundled('не удалось обновить каталог')
    } finally {
      refreshing = false
    }
  })

  async function get(force = false): Promise<CatalogCopy> {
    const held = memory ?? (await fromDisk().catch((error) => console.error('[catalog] кэш не прочитан:', error)))
    if (!held && !force && isFresh(failure.at, FAILED_FOR_MS)) return bundled(failure.error)
    if (!held || force) return refresh()
    if (isFresh(held.fetchedAt)) {
      unloadLater()
      return held
    }
    return isFresh(lastTryAt) ? held : refresh()
  }

  /** Whether the endpoint still has the document that lies in the cache; true also when it can't be asked. */
  async function isUnchanged(known: string): Promise<boolean> {
    try {
      const signal = AbortSignal.timeout(PROBE_MS)
      const response = await fetchBySystemProxy(addresses.catalog, {
        method: 'HEAD',
        headers: conditional(known),
        signal,
      })
      if (response.status !== 304 && !(response.ok && response.headers.get('etag') === known)) return false
      etag = known
      lastTryAt = Date.now()
      await noteConfirmed(lastTryAt)
    } catch {
      // No network at the start is no reason to download a catalog.
    }
    return true
  }

  return {
    get,

    /** Some time after the start: answers a catalog only when a new one has come, and keeps none in memory. */
    async prefetch(): Promise<CatalogCopy | undefined> {
      if (memory || refreshing || !addresses.catalog) return
      const meta = await readMeta(folder)
      if (meta && isFresh(meta.fetchedAt)) return
      knownVersion ??= meta?.version
      if (meta?.etag && (await isUnchanged(meta.etag))) return
      const copy = await get()
      if (copy.source !== 'network') return
      if (copy === memory) memory = undefined
      return copy
    },

    /** Which catalog there is, without reading it. */
    async stamp(): Promise<CatalogStamp | null> {
      if (memory) return { version: memory.version, source: memory.source }
      knownVersion ??= (await readMeta(folder))?.version
      return knownVersion ? { version: knownVersion, source: 'disk' } : null
    },

    /** Nothing once another copy has taken the place of that one. */
    partText: (copy: number, part: number): string | undefined =>
      memory?.id === copy ? memory.partText(part) : undefined,
  }
}
