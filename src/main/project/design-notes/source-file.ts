import { stat } from 'node:fs/promises'
import { isAbsolute, relative, sep } from 'node:path'
import { originOf, safeFile } from '#main/base/git'
import type { DesignNote } from '#shared/browser'
import { fileDigest } from '#shared/platform'

const MAX_BYTES = 2 * 1024 * 1024

/** "webpack:///./src/app.tsx?a1b2:12:7" → the path and its line. */
function placeIn(hint: string): { path: string; line: number } | undefined {
  const [, path = '', line] = /^(.*?)(?::(\d+))?(?::\d+)?$/.exec(hint.trim()) ?? []
  const plain = path
    .replace(/^file:\/\//i, '')
    .replace(/^[a-z-]+:\/\/[^/]*\//i, '')
    .replace(/\?.*$/, '')
    .replace(/^(?:\([^)]*\)\/)?(?:\.\/)+/, '')
  return plain ? { path: plain, line: Number(line) || 1 } : undefined
}

const digestOf = async (repo: string, path: string): Promise<string | undefined> => {
  const file = await safeFile(repo, path)
  const { size } = await stat(file)
  return size <= MAX_BYTES ? fileDigest(file) : undefined
}

/** The digest now; nothing when the file has gone. */
export const digestNow = (repo: string, path: string): Promise<string | undefined> =>
  digestOf(repo, path).catch(() => undefined)

/** A page may name any file: only one of this repository counts. */
export async function sourceFileOf(repo: string, prefix: string, hint = ''): Promise<DesignNote['source']> {
  const place = placeIn(hint)
  if (!place) return undefined
  // The page may come from the server of an agent, which runs in its copy.
  const absolute = isAbsolute(place.path) && relative(repo, originOf(place.path)).split(sep).join('/')
  // A build names its files from the folder it ran in, which need not be the top one; "/" may stand for that folder.
  const built = place.path.replace(/^\/+/, '')
  for (const path of [absolute, prefix && `${prefix}/${built}`, built]) {
    const sha256 = path ? await digestNow(repo, path) : undefined
    if (path && sha256) return { path, line: place.line, sha256 }
  }
  return undefined
}
