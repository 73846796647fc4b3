import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { sha256 } from '#shared/platform'
import { verifyPublisher } from './publisher.ts'

/** Two failures within this time send every window back to the packaged page. */
const FAILURE_WINDOW_MS = 120_000
const FAILURES = 2

export interface HotfixDeps {
  /** Holds `version.txt`, `renderer/`, `manifest.json` and `manifest.sig`. */
  folder: string
  appVersion: string
  /** Empty when none is configured; then no replacement page is ever used. */
  publisherKey: string
  now?: () => number
}

export interface Hotfix {
  /** The folder of the replacement page when one may be used now. */
  folder(): string | undefined
  /** True exactly when this failure has just blocked replacement pages. */
  noteFailure(pageAddress: string): boolean
}

/** Replacement pages live under this part of the page address, whatever answers it. */
export const HOTFIX_PATH = '/hotfix/renderer/'

function filesBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(folder.length + 1)
        .replaceAll(sep, '/'),
    )
}

/** `manifest.json` names every file below `renderer/` with its SHA-256 in hex. */
function faultOf(folder: string, publisherKey: string): string | undefined {
  if (!publisherKey) return 'ключ издателя не настроен'
  const manifest = readFileSync(join(folder, 'manifest.json'))
  const signature = Buffer.from(readFileSync(join(folder, 'manifest.sig'), 'utf8').trim(), 'base64')
  if (!verifyPublisher(publisherKey, manifest, signature)) return 'подпись не сходится'
  const digests = new Map<string, unknown>(Object.entries(JSON.parse(manifest.toString())))
  const pages = join(folder, 'renderer')
  const present = filesBelow(pages)
  if (present.length !== digests.size) return 'состав файлов не совпадает с описью'
  for (const file of present) {
    const digest = sha256(readFileSync(join(pages, file)))
    if (digests.get(file) !== digest) return `файл изменён: ${file}`
  }
}

export function createHotfix({ folder, appVersion, publisherKey, now = Date.now }: HotfixDeps): Hotfix {
  let blocked = false
  let failures: number[] = []
  return {
    folder() {
      const pages = join(folder, 'renderer')
      if (blocked || !existsSync(join(pages, 'index.html'))) return
      try {
        if (readFileSync(join(folder, 'version.txt'), 'utf8').trim() !== appVersion) return
        const fault = faultOf(folder, publisherKey)
        if (!fault) return pages
        console.error('[hotfix]', fault)
      } catch (error) {
        console.error('[hotfix]', error)
      }
    },
    noteFailure(pageAddress) {
      if (blocked || !pageAddress.replaceAll('\\', '/').includes(HOTFIX_PATH)) return false
      const time = now()
      failures = [...failures.filter((at) => time - at <= FAILURE_WINDOW_MS), time]
      if (failures.length < FAILURES) return false
      blocked = true
      console.error('[hotfix] renderer-хотфикс упал дважды подряд — откат на упакованный renderer')
      return true
    },
  }
}
