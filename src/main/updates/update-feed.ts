import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { textOnly } from '#shared/forms'
import type { DownloadProgress } from '#shared/shell'

/** A feed that stalls is tried again at the next check. */
const FEED_MS = 15_000
const PROGRESS_MS = 500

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
  const response = await fetch(`${feed.replace(/\/+$/, '')}/${channel}.json`, { signal: AbortSignal.timeout(FEED_MS) })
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
  const response = await fetch(`${feed.replace(/\/+$/, '')}/${release.file}`)
  if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
  await mkdir(folder, { recursive: true })
  const path = join(folder, release.file)
  const total = Number(response.headers.get('content-length') ?? 0)
  const started = Date.now()
  const hash = createHash('sha512')
  let transferred = 0
  let reported = 0
  const meter = new Transform({
    transform(piece: Buffer, _encoding, done) {
      hash.update(piece)
      transferred += piece.length
      const now = Date.now()
      if (now - reported >= PROGRESS_MS || transferred === total) {
        reported = now
        const bytesPerSecond = Math.round(transferred / Math.max(0.001, (now - started) / 1000))
        onProgress({ percent: total ? (transferred / total) * 100 : 0, transferred, total, bytesPerSecond })
      }
      done(null, piece)
    },
  })
  try {
    await pipeline(Readable.from(response.body as AsyncIterable<Uint8Array>), meter, createWriteStream(`${path}.part`))
    if (hash.digest('base64') !== release.sha512) throw new Error('Обновление скачалось с ошибкой')
    await rename(`${path}.part`, path)
  } catch (error) {
    await rm(`${path}.part`, { force: true })
    throw error
  }
  return path
}
