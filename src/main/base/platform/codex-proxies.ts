import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { platform } from '#shared/platform'
import { codexHome } from './data-roots.ts'

/** Codex takes the names in capitals first; on Windows the others are the same. */
const OWN_PROXY = new RegExp(
  String.raw`^[ \t]*(?:export[ \t]+)?(HTTPS_PROXY|NO_PROXY)[ \t]*=[ \t]*(.*)`,
  platform.isWindows ? 'gim' : 'gm',
)

/** What Codex's own file says of proxies: that wins over the environment. */
export function codexProxies(home = codexHome()) {
  const file = join(home, '.env')
  let text = ''
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    // Codex can't read it either.
  }
  const lines = [...text.matchAll(OWN_PROXY)].map(([, name = '', value = '']) => [name.toUpperCase(), value])
  const proxies: Partial<Record<'HTTPS_PROXY' | 'NO_PROXY', string>> = Object.fromEntries(lines)
  return { file, ...proxies }
}
