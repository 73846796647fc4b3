import { parseManifest } from './manifest.ts'
import { readArchive, readFolder } from './reading.ts'
import type { InspectedPackage } from './types.ts'

const MANIFEST = 'yelto-plugin.json'

function parsed(stored: Uint8Array | undefined): unknown {
  try {
    return stored ? JSON.parse(Buffer.from(stored).toString('utf8')) : null
  } catch (cause) {
    throw new Error(`Неверный манифест: ${MANIFEST} — не JSON`, { cause })
  }
}

/** Reads a package whole and checks it. */
export async function inspectPackage(source: string, development: boolean): Promise<InspectedPackage> {
  const contents = await (development ? readFolder(source) : readArchive(source))
  const { files } = contents
  const manifest = parseManifest(parsed(files.get(MANIFEST)))
  const missing = [manifest.main, ...manifest.pages.map(({ entry }) => entry)].find((path) => !files.has(path))
  if (missing) throw new Error(`Отсутствует точка входа: ${missing}`)
  return { manifest, files, hash: contents.digest() }
}
