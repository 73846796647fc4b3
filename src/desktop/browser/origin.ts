import { readFile } from 'node:fs/promises'
import { extname, join, normalize, sep } from 'node:path'
import type { Session } from '../protocol/devtools.ts'

/** Made up and never looked up: the window layer answers every request for it. */
export const ORIGIN = 'https://yelto.invalid'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/mp4',
  '.webm': 'video/webm',
  '.mkv': 'video/webm',
  '.ogv': 'video/ogg',
  '.m4a': 'audio/mp4',
  '.oga': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.flac': 'audio/flac',
  '.aac': 'audio/aac',
  '.pdf': 'application/pdf',
}

export const typeOf = (path: string): string => TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'

export interface PageRequest {
  url: string
  /** The browser's resource type: "Image", "Script", "Document", … */
  kind: string
  /** As the browser writes them: "Range", "X-Name". */
  headers: Readonly<Record<string, string>>
  /** A navigation of the top frame. */
  navigation: boolean
  /** Sent by the page itself, not by an iframe. */
  topFrame: boolean
  body: string
}

export interface PageAnswer {
  /** 200 unless given. */
  status?: number
  headers?: Record<string, string>
  type: string
  body: Uint8Array | string
}

/** `refuse` fails the request as if the user had stopped it; `pass` leaves it to the network. */
export type Answerer = (request: PageRequest) => Promise<PageAnswer | undefined | 'refuse' | 'pass'>

/** The file with that path below the folder. */
export async function answerFile(folder: string, path: string): Promise<PageAnswer | undefined> {
  const file = normalize(join(folder, path))
  if (!file.startsWith(normalize(folder + sep))) return
  try {
    return { type: typeOf(file), body: await readFile(file) }
  } catch {
    return
  }
}

/** Hands every request for our origin, and every attempt to load another document, to `answer`. */
export async function answerRequests(session: Session, topFrame: string, answer: Answerer): Promise<void> {
  session.on('Fetch.requestPaused', async ({ requestId, frameId, resourceType, request }) => {
    const isTop = frameId === topFrame
    const asked: PageRequest = {
      url: request.url,
      kind: resourceType,
      headers: request.headers,
      navigation: isTop && resourceType === 'Document',
      topFrame: isTop,
      body: request.postData ?? '',
    }
    const result = await answer(asked).catch((error) => console.error(`[desktop] ${request.url}:`, error))
    const reply =
      result === 'pass'
        ? session.send('Fetch.continueRequest', { requestId })
        : result === 'refuse'
          ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          : session.send('Fetch.fulfillRequest', {
              requestId,
              responseCode: result ? (result.status ?? 200) : 404,
              responseHeaders: [
                { name: 'content-type', value: result?.type ?? 'text/plain' },
                { name: 'cache-control', value: 'no-store' },
                { name: 'x-content-type-options', value: 'nosniff' },
                ...Object.entries(result?.headers ?? {}).map(([name, value]) => ({ name, value })),
              ],
              body: typeof result?.body === 'object' ? result.body : Buffer.from(result?.body ?? ''),
            })
    // The page may be gone before its answer.
    await reply.catch(() => {})
  })
  await session.send('Fetch.enable', {
    patterns: [{ urlPattern: `${ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
  })
}
