import { request as httpRequest, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { join } from 'node:path'
import { picturesFolder } from '#desktop'
import { writePromptPicture } from '#main/base/platform'
import { bytesUpTo, writeNewFile } from '#shared/platform'
import { publicAddresses, type ResolveHost } from './private-hosts.ts'

const IMAGE_URL_MAX_BYTES = 26_214_400
const FETCH_MS = 15_000
const REQUESTS = 6

export function extFromMime(type: string): string {
  const mime = type.toLowerCase()
  if (mime.includes('jpeg') || mime.includes('jpg')) return 'jpg'
  return ['gif', 'webp', 'bmp'].find((name) => mime.includes(name)) ?? 'png'
}

let saved = 0

export const savePasted = (bytes: Uint8Array, extension: string): Promise<string> =>
  writePromptPicture('pasted', `img-${Date.now()}-${saved++}.${extension}`, bytes)

/** As "2026-10-20T14-05-09", by the user's clock. */
const timeInName = (time: Date) => time.toLocaleString('sv').replace(' ', 'T').replaceAll(':', '-')

/** Puts a picture among the user's own, where no sweeper comes; answers its path. */
export const keepPicture = async (png: Uint8Array, of: 'phone' | 'screen', time = new Date()): Promise<string> =>
  writeNewFile(join(await picturesFolder(), 'YeltoCode'), `${of}-${timeInName(time)}`, '.png', png)

async function readBodyLimited(response: IncomingMessage, max: number): Promise<Uint8Array | undefined> {
  if (Number(response.headers['content-length'] ?? 0) > max) {
    response.destroy()
    return
  }
  return bytesUpTo(response, max)
}

function decodeDataAddress(address: string): { type: string; bytes: Uint8Array } | undefined {
  const match = address.match(/^data:([^,]*?)(;base64)?,(.*)$/is)
  if (!match) return
  const body = match[3] ?? ''
  return {
    type: match[1]?.split(';')[0] || 'image/png',
    bytes: match[2] ? Buffer.from(body, 'base64') : Buffer.from(decodeURIComponent(body)),
  }
}

async function fetchOnce(url: URL, signal: AbortSignal, resolve?: ResolveHost): Promise<IncomingMessage | undefined> {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return
  const addresses = await publicAddresses(url.hostname, resolve)
  if (!addresses) return
  const send = url.protocol === 'https:' ? httpsRequest : httpRequest
  return new Promise((done, fail) => {
    const request = send(url, {
      signal,
      // The connection goes to an address that was checked, not to what a second look-up would say.
      lookup: (_host, options, callback) => {
        const first = addresses[0]!
        if (options.all) callback(null, addresses)
        else callback(null, first.address, first.family)
      },
    })
    request.on('response', done).on('error', fail).end()
  })
}

/** Fetches a picture into a file without reaching into the local network; null for every refusal. */
export async function saveImageFromUrl(address: string, resolve?: ResolveHost): Promise<string | null> {
  try {
    if (/^data:image\//i.test(address)) {
      const picture = decodeDataAddress(address)
      return picture && picture.bytes.length > 0 ? await savePasted(picture.bytes, extFromMime(picture.type)) : null
    }
    const signal = AbortSignal.timeout(FETCH_MS)
    let url = new URL(address)
    for (let i = 0; i < REQUESTS; i++) {
      const response = await fetchOnce(url, signal, resolve)
      if (!response) return null
      const status = response.statusCode ?? 0
      if (status >= 300 && status < 400) {
        const location = response.headers.location
        response.destroy()
        if (!location) return null
        url = new URL(location, url)
        continue
      }
      const type = response.headers['content-type'] ?? ''
      if (status < 200 || status > 299 || !type.startsWith('image/')) {
        response.destroy()
        return null
      }
      const bytes = await readBodyLimited(response, IMAGE_URL_MAX_BYTES)
      return bytes && bytes.length > 0 ? await savePasted(bytes, extFromMime(type)) : null
    }
  } catch {
    // Whatever went wrong on the way, the page only learns that there is no picture.
  }
  return null
}
