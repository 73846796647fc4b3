import type { WebView } from '#desktop'
import { withDeadline } from '#shared/base'
import { isWebUrl } from '#shared/browser'
import { dataUrl } from '#shared/platform'

/** Of the data: address, which travels with every state of the pane. */
const FAVICON_MAX_BYTES = 65_536
const FAVICON_CACHE_MAX = 200
const FETCH_MS = 5000
/** A larger picture is not worth scaling down. */
const FETCH_BYTES = 2 * 1024 * 1024
const WIDTH = 32

const TYPES = new Map(
  Object.entries({ ico: 'x-icon', png: 'png', svg: 'svg+xml', gif: 'gif', jpg: 'jpeg', jpeg: 'jpeg', webp: 'webp' }),
)

export function faviconMime(contentType: string, url: string): string {
  const type = contentType.replace(/;.*/s, '').trim().toLowerCase()
  if (type.startsWith('image/')) return type === 'image/vnd.microsoft.icon' ? 'image/x-icon' : type
  if (type && !/^(?:application|binary)\/octet-stream$/.test(type)) return ''
  const known = TYPES.get(/\.([a-z\d]{2,4})(?:[?#]|$)/i.exec(url)?.[1]?.toLowerCase() ?? '')
  return known ? `image/${known}` : ''
}

async function scaledDown(body: Uint8Array): Promise<string | undefined> {
  const { default: sharp } = await import('sharp')
  const png = await sharp(body, { limitInputPixels: 4096 * 4096 })
    .resize({ width: WIDTH, withoutEnlargement: true })
    .png()
    .toBuffer()
  const address = dataUrl('image/png', png)
  return address.length <= FAVICON_MAX_BYTES ? address : undefined
}

/** Empty for an icon that is of no use; rejects when it could not be fetched. */
async function fetchIcon(view: WebView, url: string): Promise<string> {
  const { status, type: contentType, body } = await view.fetch(url, { maxBytes: FETCH_BYTES })
  const type = faviconMime(contentType, url)
  if (status < 200 || status > 299 || !type || !body?.length) return ''
  // What does not decode is passed on as it is.
  const scaled = /^image\/(?:png|jpeg)$/.test(type) ? await scaledDown(body).catch(() => undefined) : undefined
  return scaled ?? (body.length > FAVICON_MAX_BYTES * 0.75 ? '' : dataUrl(type, body))
}

/** The application's pages show no picture from the network, so icons travel as data: addresses. */
export function createFavicons() {
  const cache = new Map<string, string>()
  return async function resolveFavicon(view: WebView, url: string): Promise<string | undefined> {
    if (/^data:image\//i.test(url)) return url.length <= FAVICON_MAX_BYTES ? url : undefined
    if (!isWebUrl(url)) return undefined
    // A failure is not remembered: the site's next page tries again.
    const icon =
      cache.get(url) ?? (await withDeadline(fetchIcon(view, url), FETCH_MS, () => undefined).catch(() => undefined))
    if (icon !== undefined) cache.set(url, icon)
    const [oldest = ''] = cache.keys()
    if (cache.size > FAVICON_CACHE_MAX) cache.delete(oldest)
    return icon || undefined
  }
}
