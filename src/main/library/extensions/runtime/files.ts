// What an extension's pages can load: the files of its package, and the document that starts it.

import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { SealedAnswer } from '#desktop'
import type { ExtensionManifest } from '#shared/library/items'
import { scopedPath } from '../packages/index.ts'

export const HOST_PAGE = '__host__.html'
const HOST_MODULE = '__host__.mjs'

const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self'",
  "connect-src 'none'",
  "frame-src 'none'",
  "worker-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}

export const addressPath = (path: string): string => `/${path.split('/').map(encodeURIComponent).join('/')}`

const hostPage = `<!doctype html><head></head><body><script type="module" src="/${HOST_MODULE}"></script></body>`

const hostModule = ({ main }: ExtensionManifest) => `import * as extension from ${JSON.stringify(addressPath(main))}
await extension.activate(yeltoPlugin)
yeltoPlugin.ready()
`

const answer = (status: number, type = 'text/plain', body: string | Uint8Array = ''): SealedAnswer => ({
  status,
  headers: {
    'Content-Type': type.startsWith('text/') ? `${type}; charset=utf-8` : type,
    'Content-Security-Policy': POLICY,
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
  },
  body: Buffer.from(body),
})

/** Answers the requests of one extension's pages while it runs. */
export function servePackage(manifest: ExtensionManifest, folder: string, isRunning: () => boolean) {
  return async ({ method, path }: { method: string; path: string }): Promise<SealedAnswer> => {
    if (method !== 'GET' || !isRunning()) return answer(403)
    try {
      const file = decodeURIComponent(path.slice(1))
      if (file === HOST_PAGE) return answer(200, 'text/html', hostPage)
      if (file === HOST_MODULE) return answer(200, 'text/javascript', hostModule(manifest))
      const body = await readFile(await scopedPath(folder, file))
      return answer(200, TYPES[extname(file)] ?? 'application/octet-stream', body)
    } catch {
      // Whatever the reason, the page learns only that there is no such file.
      return answer(404)
    }
  }
}
