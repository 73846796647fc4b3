import { isOwnKey, originalOf } from '#shared/secrets'

/** Never sent, and never looked into. */
const SKIP_DIRS: ReadonlySet<string> = new Set(
  [
    'node_modules .git .svn .hg .venv venv __pycache__ .next .nuxt .svelte-kit .turbo .cache .parcel-cache .vercel',
    '.netlify coverage .pytest_cache .mypy_cache .ruff_cache .yelto .claude .codex .idea .vscode .ssh .aws .gradle',
    '.dart_tool',
  ].flatMap((names) => names.split(' ')),
)
/** The server builds these anew. */
const BUILD_DIRS = ['dist', 'build', 'out']
/** Some projects keep code of their own under these names. */
const MAY_HOLD_CODE = [...BUILD_DIRS, 'coverage']

/** These stay at home beside the developer's own keys. */
const ALSO_SECRET = /^id_(?:rsa|ed25519|ecdsa)\.pub$|\.(?:tfvars|env)$/

export type SkipReason = 'junk' | 'env' | 'secret' | 'ignored'

export const isSkippedFolder = (name: string) => SKIP_DIRS.has(name)

/** The names from the project's folder down to the one that makes a path junk. */
function junkIn(path: string, rebuilds: boolean): string[] {
  const parts = path.split('/')
  const isBuilt = rebuilds && parts.length > 1 && BUILD_DIRS.includes(parts[0]!)
  return parts.slice(0, isBuilt ? 1 : parts.findIndex(isSkippedFolder) + 1)
}

/** The folder for which a path counts as junk though it may be code. */
export function doubtfulFolder(path: string, rebuilds: boolean): string | undefined {
  const junk = junkIn(path, rebuilds)
  return MAY_HOLD_CODE.includes(junk.at(-1) ?? '') ? junk.join('/') : undefined
}

/** Why a file stays at home; nothing for one that is sent. */
export function skipReason(path: string, rebuilds: boolean, rules: readonly RegExp[]): SkipReason | undefined {
  if (junkIn(path, rebuilds).length > 0) return 'junk'
  const name = originalOf(path).split('/').at(-1)!.toLowerCase()
  if (/^\.env(?:\.|$)/.test(name) && !/\.(?:example|sample|template)$/.test(name)) return 'env'
  if (['.ds_store', 'thumbs.db', 'desktop.ini'].includes(name)) return 'junk'
  if (isOwnKey(name) || ALSO_SECRET.test(name)) return 'secret'
  return rules.some((rule) => rule.test(path)) ? 'ignored' : undefined
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

const pieceOf = (text: string) => escaped(text).replaceAll('\\*', '[^/]*').replaceAll('\\?', '[^/]')

/** The rules of an ignore file; `folder` is the one that a nested file lies in. Exceptions (`!`) are not known. */
export function parseIgnore(text: string, folder = ''): RegExp[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const rule = line.trim()
    const pattern = rule.replace(/^\/+|\/+$/g, '')
    if (!pattern || /^[#!]/.test(rule)) return []
    const isAnchored = rule.startsWith('/') || pattern.includes('/')
    const start = folder ? `^${escaped(folder)}/${isAnchored ? '' : '(?:.*/)?'}` : isAnchored ? '^' : '(?:^|/)'
    const body = pattern.split('**').map(pieceOf).join('.*')
    return [new RegExp(start + body + (rule.endsWith('/') ? '/' : '(?:/|$)'))]
  })
}
