import { flag, isRecord, objectOrEmpty, oneOf, onlyObjects, onlyTexts, textOnly, textOrEmpty } from '#shared/base'
import {
  EXTENSION_PERMISSIONS,
  type ExtensionManifest,
  type ExtensionPermission,
  type ExtensionSelection,
} from '#shared/library/items'
import { damagedFile } from '#shared/platform'
import { programsWith } from '#shared/programs/harness'
import type { PackageChecks } from './checks.ts'
import { readJson } from './json.ts'
import type { ExtensionRecord } from './types.ts'

const HASH = /^[\da-f]{64}$/

export interface Registry {
  records: Record<string, ExtensionRecord>
  /** Those that don't fit this version, as they stand in the file: a newer one may know them. */
  others: Record<string, unknown>
  selections: ExtensionSelection[]
}

interface Version {
  manifest: ExtensionManifest
  hash: string
}

const isHash = (value: unknown): value is string => typeof value === 'string' && HASH.test(value)

const isPermission = (value: string): value is ExtensionPermission =>
  EXTENSION_PERMISSIONS.some((permission) => permission === value)

function recordFrom(version: Version, previous: Version | undefined, stored: Record<string, unknown>): ExtensionRecord {
  return {
    ...version,
    enabled: flag(stored.enabled),
    grants: onlyTexts(stored.grants).filter(isPermission),
    workspaceRoots: onlyTexts(stored.workspaceRoots),
    agentRoots: onlyTexts(stored.agentRoots),
    development: textOnly(stored.development),
    previous,
    staysOnFailure: flag(stored.staysOnFailure),
    error: textOnly(stored.error),
  }
}

function selectionIn({ root, engine, ai, network, model }: Record<string, unknown>): ExtensionSelection {
  return {
    root: textOrEmpty(root),
    engine: oneOf(programsWith('oneShot'), 'claude')(engine),
    ai: textOnly(ai),
    network: textOnly(network),
    model: textOrEmpty(model),
  }
}

async function storedIn(file: string): Promise<Record<string, unknown>> {
  try {
    return objectOrEmpty(await readJson(file, { version: 1 }))
  } catch (cause) {
    if (!(cause instanceof SyntaxError)) throw cause
    damagedFile(file)
    throw new Error(`Список расширений повреждён, в файле не JSON: ${file}`, { cause })
  }
}

/** Sets apart the records that are damaged, or don't fit this application. Fails for a file that is not readable. */
export async function readRegistry(file: string, { areManifests }: PackageChecks): Promise<Registry> {
  const stored = await storedIn(file)
  if (stored.version !== 1) throw new Error('Неизвестная версия реестра расширений')
  const found = Object.entries(objectOrEmpty(stored.records)).map(
    ([id, record]) => [id, objectOrEmpty(record)] as const,
  )
  const manifests = found.flatMap(([, { manifest, previous }]) => [manifest, objectOrEmpty(previous).manifest])
  const present = manifests.filter(isRecord)
  const good = present.length > 0 ? await areManifests(present) : []
  const known = new Set<unknown>(present.filter((_, place) => good[place]))

  const versionIn = (id: string, { manifest, hash }: Record<string, unknown>): Version | undefined => {
    if (!known.has(manifest) || !isHash(hash)) return undefined
    const version = { manifest: manifest as ExtensionManifest, hash }
    return version.manifest.id === id ? version : undefined
  }
  const records = found.flatMap(([id, record]) => {
    const current = versionIn(id, record)
    return current ? [[id, recordFrom(current, versionIn(id, objectOrEmpty(record.previous)), record)] as const] : []
  })
  const fitting = new Set(records.map(([id]) => id))
  return {
    records: Object.fromEntries(records),
    others: Object.fromEntries(found.filter(([id]) => !fitting.has(id))),
    selections: onlyObjects(stored.selections).map(selectionIn),
  }
}
