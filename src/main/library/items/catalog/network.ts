import { fetchBySystemProxy, networkReason } from '#main/base/http'
import type { LibraryCatalog } from '#shared/library/items'
import { normalizeCatalog, sameCommunity, takesCommunity, withCommunity } from './document.ts'

const HEADERS_MS = 15_000
const BODY_MS = 180_000
const MAX_CHARACTERS = 256 * 1024 * 1024
const COMMUNITY_MS = 5000
const COMMUNITY_MAX_CHARACTERS = 2 * 1024 * 1024

export interface CatalogAddresses {
  catalog: string
  /** Without this address the community's entries stay as the main document has them. */
  community: string
}

export type Fetched =
  | { status: 'ok'; catalog: LibraryCatalog; body: string; etag?: string }
  | { status: 'not-modified' }
  | { status: 'error'; error: string }

class TooLong extends Error {}

async function readText(response: Response, most: number): Promise<string> {
  const decoder = new TextDecoder()
  const pieces: string[] = []
  let length = 0
  for await (const chunk of response.body ?? []) {
    const piece = decoder.decode(chunk, { stream: true })
    length += piece.length
    if (length > most) throw new TooLong()
    pieces.push(piece)
  }
  return pieces.join('') + decoder.decode()
}

/** The catalog with the community's present entries, or the very same one when they can't be had. */
async function mergeCommunity(catalog: LibraryCatalog, address: string): Promise<LibraryCatalog> {
  if (!address) return catalog
  try {
    const response = await fetchBySystemProxy(address, {
      credentials: 'omit',
      signal: AbortSignal.timeout(COMMUNITY_MS),
    })
    if (!response.ok) return catalog
    return withCommunity(catalog, JSON.parse(await readText(response, COMMUNITY_MAX_CHARACTERS)))
  } catch {
    return catalog
  }
}

export const conditional = (etag: string | undefined): Record<string, string> => ({
  accept: 'application/json',
  ...(etag && { 'if-none-match': etag }),
})

/** `held`: the copy at hand, for when only the community's entries have changed. */
export async function fetchCatalog(
  addresses: CatalogAddresses,
  etag: string | undefined,
  held: () => Promise<LibraryCatalog | undefined>,
): Promise<Fetched> {
  const control = new AbortController()
  let timer = setTimeout(() => control.abort(), HEADERS_MS)
  const failed = (error: string): Fetched => ({ status: 'error', error })
  try {
    const response = await fetchBySystemProxy(addresses.catalog, { headers: conditional(etag), signal: control.signal })
    clearTimeout(timer)
    timer = setTimeout(() => control.abort(), BODY_MS)
    if (response.status === 304) return await onlyCommunity(addresses, etag, await held())
    if (!response.ok) {
      await response.body?.cancel()
      return failed(`сервер каталога ответил ${response.status}`)
    }
    const text = await readText(response, MAX_CHARACTERS)
    let raw: unknown
    try {
      raw = JSON.parse(text)
    } catch {
      return failed('сервер вернул не JSON')
    }
    const received = normalizeCatalog(raw)
    if (!received) return failed('формат каталога не распознан')
    const catalog = takesCommunity(received) ? await mergeCommunity(received, addresses.community) : received
    const body = catalog === received ? text : JSON.stringify(catalog)
    return { status: 'ok', catalog, body, etag: response.headers.get('etag') ?? undefined }
  } catch (error) {
    if (error instanceof TooLong) return failed('каталог подозрительно большой — пропускаем')
    if (control.signal.aborted) return failed('сервер каталога не ответил вовремя')
    return failed(networkReason(error) || 'сетевая ошибка')
  } finally {
    clearTimeout(timer)
  }
}

async function onlyCommunity(
  { community }: CatalogAddresses,
  etag: string | undefined,
  held: LibraryCatalog | undefined,
): Promise<Fetched> {
  if (!held || !takesCommunity(held)) return { status: 'not-modified' }
  const catalog = await mergeCommunity(held, community)
  if (catalog === held || sameCommunity(catalog, held)) return { status: 'not-modified' }
  return { status: 'ok', catalog, body: JSON.stringify(catalog), etag }
}
