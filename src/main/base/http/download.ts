import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { DownloadProgress } from '#shared/window/shell'
import { fetchBySystemProxy } from './service-requests.ts'

const PROGRESS_MS = 500

interface Download {
  digest: { algorithm: 'sha256' | 'sha512'; encoding: 'hex' | 'base64'; value: string }
  /** The error's text when the digest is another one. */
  mismatch: string
  onProgress(progress: DownloadProgress): void
  signal?: AbortSignal
}

/** Leaves a file at `path` only when all of it arrived and its digest is the expected one. */
export async function downloadChecked(url: string, path: string, { digest, mismatch, onProgress, signal }: Download) {
  const response = await fetchBySystemProxy(url, { signal })
  if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
  const total = Number(response.headers.get('content-length') ?? 0)
  const started = Date.now()
  const hash = createHash(digest.algorithm)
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
    if (hash.digest(digest.encoding) !== digest.value) throw new Error(mismatch)
    await rename(`${path}.part`, path)
  } catch (error) {
    await rm(`${path}.part`, { force: true })
    throw error
  }
}
