import { createHash } from 'node:crypto'
import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { configuration } from '#main/base/platform'
import { MAX_PACKAGE_BYTES } from './limits.ts'

const PACKAGE_PATH = /^\/developers\/downloads\/[a-z\d.-]+\.yelto-plugin$/
const HASH = /^[\da-f]{64}$/
const DOWNLOAD_MS = 15_000

/** A package that the library's catalog offers, as its digest proves. */
export async function downloadCatalogExtension(
  address: string,
  sha256: string,
  origin = configuration.extensionDownloads,
): Promise<Uint8Array> {
  const url = new URL(address)
  // Without user name, password, query and fragment nothing but these two parts is left.
  const isKnown = url.origin === origin && PACKAGE_PATH.test(url.pathname) && url.href === `${origin}${url.pathname}`
  if (!isKnown || !HASH.test(sha256)) throw new Error('Неверный адрес или хеш каталога')

  const pieces: Uint8Array[] = []
  const hash = createHash('sha256')
  let size = 0
  try {
    const signal = AbortSignal.timeout(DOWNLOAD_MS)
    const { ok, body } = await fetchBySystemProxy(url.href, { redirect: 'error', credentials: 'omit', signal })
    for await (const piece of (ok && body) || []) {
      size += piece.length
      // Leaving the loop cancels the download.
      if (size > MAX_PACKAGE_BYTES) break
      hash.update(piece)
      pieces.push(piece)
    }
  } catch (cause) {
    throw new Error(`Не удалось скачать пакет расширения: ${networkReason(cause)}.`, { cause })
  }
  if (size === 0) throw new Error('Не удалось скачать пакет расширения')
  if (size > MAX_PACKAGE_BYTES) throw new Error('Пакет больше 32 МиБ')
  if (hash.digest('hex') !== sha256) throw new Error('Хеш пакета не совпадает с каталогом')
  return Buffer.concat(pieces)
}
