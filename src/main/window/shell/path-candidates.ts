import { homedir } from 'node:os'
import { isAbsolute, normalize, resolve } from 'node:path'
import { isNetworkPath } from '#shared/base'

const TEXT_MAX = 1024

function pathOfFileAddress(text: string): string | undefined {
  try {
    const path = decodeURIComponent(new URL(text).pathname)
    return /^\/[a-z]:/i.test(path) ? path.slice(1) : path
  } catch {
    return
  }
}

/** The local paths that a piece of text may denote, the likeliest first. */
export function pathCandidates(text: string, cwd: string): string[] {
  const written = text.trim()
  const bare = written.replace(/^["'`]+|["'`]+$/g, '').trim()
  if (!bare || bare.length > TEXT_MAX || bare.includes('\0') || isNetworkPath(bare)) return []

  const found: string[] = []
  const add = (path: string | undefined) => {
    if (path === undefined) return
    const candidate = normalize(path)
    if (!isNetworkPath(candidate) && !found.includes(candidate)) found.push(candidate)
  }

  // A folder's own name may end with a quote.
  if (isAbsolute(written)) add(written)
  const path = /^file:\/\//i.test(bare) ? pathOfFileAddress(bare) : bare
  if (path === undefined) return []
  if (/^~[/\\]/.test(path)) add(resolve(homedir(), path.slice(2)))
  else if (path === '~') add(homedir())
  else {
    const absolute = isAbsolute(path)
    if (absolute) add(path)
    if (!absolute || /^[/\\](?![/\\])/.test(path)) {
      if (cwd.trim()) add(resolve(cwd, path))
      add(resolve(homedir(), path))
    }
  }
  return found
}
