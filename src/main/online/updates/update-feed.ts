import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { downloadChecked, fetchBySystemProxy } from '#main/base/http'
import { messageOf, textOnly } from '#shared/base'
import type { DownloadProgress } from '#shared/window/shell'

/** A feed that stalls is tried again at the next check. */
const FEED_MS = 15_000

/** The content of `<channel>.json` in the update feed. */
export interface Release {
  version: string
  /** File name of the installer, in the same folder of the feed. */
  file: string
  /** SHA-512 of the installer in base64. */
  sha512: string
  releaseName?: string
  releaseNotes?: unknown
  releaseDate?: string
}

const VERSION = /^\d+\.\d+\.\d+$/

export function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map((text) => text.split(/[.-]/).slice(0, 3).map(Number))
  const at = a!.findIndex((part, i) => part !== b![i])
  return at >= 0 && a![at]! > b![at]!
}

export async function readRelease(feed: string, channel: string): Promise<Release> {
  const response = await fetchBySystemProxy(`${feed.replace(/\/+$/, '')}/${channel}.json`, {
    signal: AbortSignal.timeout(FEED_MS),
  })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const { version, file, sha512, releaseName, releaseNotes, releaseDate } = (await response.json()) as Record<
    string,
    unknown
  >
  const plainName = typeof file === 'string' && /^[\w.-]+$/.test(file) && !file.startsWith('.')
  if (typeof version !== 'string' || !VERSION.test(version) || !plainName || typeof sha512 !== 'string') {
    throw new Error('Лента обновлений повреждена')
  }
  return { version, file, sha512, releaseNotes, releaseName: textOnly(releaseName), releaseDate: textOnly(releaseDate) }
}

/** Leaves the installer in `folder` only when all of it arrived and its digest is the feed's. */
export async function downloadRelease(
  feed: string,
  release: Release,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<string> {
  // Each installer has more than a hundred megabytes, and those of earlier releases have done their work.
  await rm(folder, { recursive: true, force: true }).catch((error) => console.error('[updater]', messageOf(error)))
  await mkdir(folder, { recursive: true })
  const path = join(folder, release.file)
  await downloadChecked(`${feed.replace(/\/+$/, '')}/${release.file}`, path, {
    digest: { algorithm: 'sha512', encoding: 'base64', value: release.sha512 },
    mismatch: 'Обновление скачалось с ошибкой',
    onProgress,
  })
  return path
}
