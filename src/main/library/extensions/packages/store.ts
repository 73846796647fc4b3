import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { serialQueue } from '#shared/base'
import { copyFileAtomic, moveNew, PRIVATE_FILE, PRIVATE_FOLDER, writeJsonAtomic } from '#shared/platform'
import type { PackageChecks } from './checks.ts'
import { readRegistry } from './registry.ts'
import type { ExtensionRecord, ExtensionStore, InspectedPackage } from './types.ts'

const DATA = 'state.json'
/** The storage as the previous version left it. */
const DATA_BEFORE = 'state.json.previous'
const NO_DATA = { values: {}, operations: [] }

/** The installed extensions of a profile on disk. Fails when their registry is unreadable. */
export async function openExtensionStore(folder: string, checks: PackageChecks): Promise<ExtensionStore> {
  const file = join(folder, 'registry.json')
  const staging = join(folder, 'staging')
  const { records, others, selections } = await readRegistry(file, checks)
  const writes = serialQueue()
  // What an installation that was cut off has left.
  await rm(staging, { recursive: true, force: true })

  const versionDir = (id: string, hash: string) => join(folder, 'packages', id, hash)

  /** No digest for a folder that is missing or damaged: it fits no version. */
  const digestIn = (dir: string) => checks.digest(dir).catch(() => '')

  /** The files appear in the version's folder all at once, or not at all. */
  async function writeVersion({ manifest, files, hash }: InspectedPackage) {
    const target = versionDir(manifest.id, hash)
    // A version that was changed since is written anew, or no new installation would mend it.
    if ((await digestIn(target)) === hash) return
    const draft = join(staging, randomUUID())
    try {
      for (const [path, bytes] of files) {
        await mkdir(dirname(join(draft, path)), { recursive: true, mode: PRIVATE_FOLDER })
        await writeFile(join(draft, path), bytes, { mode: PRIVATE_FILE })
      }
      await mkdir(dirname(target), { recursive: true, mode: PRIVATE_FOLDER })
      await rm(target, { recursive: true, force: true })
      await moveNew(draft, target)
    } finally {
      await rm(draft, { recursive: true, force: true })
    }
  }

  /** Who develops an extension installs a new version with every change. Only the last two can serve again. */
  async function dropOldVersions({ manifest, hash, previous }: ExtensionRecord) {
    const versions = join(folder, 'packages', manifest.id)
    const old = (await readdir(versions)).filter((name) => name !== hash && name !== previous?.hash)
    // One that is still in use goes with the next installation.
    await Promise.allSettled(old.map((name) => rm(join(versions, name), { recursive: true, force: true })))
  }

  /** Keeps the storage as it is now, for the way back to this version. */
  async function keepData(id: string, kept = join(store.dataDir(id), DATA_BEFORE)) {
    const now = join(store.dataDir(id), DATA)
    if (existsSync(now)) await copyFileAtomic(now, kept)
    else await writeJsonAtomic(kept, NO_DATA, { backup: false })
  }

  async function swapData(id: string) {
    const before = join(store.dataDir(id), DATA_BEFORE)
    if (!existsSync(before)) return
    // A full disk refuses the copy, and leaves both as they were.
    const fresh = `${before}.new`
    await keepData(id, fresh)
    await moveNew(before, join(store.dataDir(id), DATA))
    await moveNew(fresh, before)
  }

  const store: ExtensionStore = {
    selections,
    staging,
    records: () => Object.values(records),
    get(id) {
      const record = Object.hasOwn(records, id) ? records[id] : undefined
      if (!record) throw new Error('Расширение не установлено')
      return record
    },
    save: () =>
      writes.run(() => {
        const registry = { version: 1, records: { ...others, ...records }, selections: store.selections }
        return writeJsonAtomic(file, registry, { backup: false })
      }),
    settled: writes.settled,
    packageDir: (id) => versionDir(id, store.get(id).hash),
    dataDir: (id) => join(folder, 'data', store.get(id).manifest.id),
    inspect: checks.inspect,
    digestOf: (id) => digestIn(store.packageDir(id)),

    async install(pkg, development) {
      const { manifest, hash } = pkg
      const { id } = manifest
      const old: ExtensionRecord | undefined = Object.hasOwn(records, id) ? records[id] : undefined
      await writeVersion(pkg)
      const isNew = old && old.hash !== hash
      if (isNew) await keepData(id)
      const record: ExtensionRecord = {
        manifest,
        hash,
        enabled: false,
        grants: [],
        workspaceRoots: old?.workspaceRoots ?? [],
        agentRoots: [],
        development,
        previous: isNew ? { manifest: old.manifest, hash: old.hash } : old?.previous,
        staysOnFailure: old?.hash === hash && old.staysOnFailure,
      }
      records[id] = record
      delete others[id]
      await store.save()
      await dropOldVersions(record)
      return record
    },

    async rollback(id) {
      const record = store.get(id)
      const { previous, manifest, hash } = record
      if (!previous) throw new Error('Предыдущей версии нет')
      await swapData(id)
      Object.assign(record, {
        ...previous,
        previous: { manifest, hash },
        staysOnFailure: true,
        enabled: false,
        grants: [],
        agentRoots: [],
        error: undefined,
      })
      await store.save()
      return record
    },

    async uninstall(id, clearData) {
      const dataDir = store.dataDir(id)
      await rm(join(folder, 'packages', id), { recursive: true, force: true })
      if (clearData) await rm(dataDir, { recursive: true, force: true })
      delete records[id]
      const isOwn = (provider = '') => provider.startsWith(`${id}/`)
      // What another extension gives to the same sessions stays: nobody would notice that his VPN is gone.
      store.selections = store.selections.flatMap((chosen) => {
        const { ai, network } = chosen
        if (!isOwn(ai) && !isOwn(network)) return [chosen]
        const left = {
          ...chosen,
          ...(isOwn(ai) && { ai: undefined, model: '' }),
          ...(isOwn(network) && { network: undefined }),
        }
        return left.ai || left.network ? [left] : []
      })
      await store.save()
    },
  }
  return store
}
