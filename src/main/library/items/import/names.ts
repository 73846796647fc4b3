import type { ImportCandidate, ImportServer } from '#shared/library/items'
import { secretKeysOf } from './secrets.ts'

const NAME_RE = /^[a-z\d][\w.-]{0,63}$/i

export const isServerName = (name: string): boolean => NAME_RE.test(name)

function safeName(text: string): string {
  const name = text
    .trim()
    .replace(/^@/, '')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 64)
  return isServerName(name) ? name : 'mcp-server'
}

function hostName(address: string): string {
  const host = URL.canParse(address) ? new URL(address).hostname.replace(/^(?:www|api|mcp)\./, '') : ''
  return host.split('.', 1)[0] || 'remote'
}

/** "@scope/server-files@1.2" is called "files". */
function packageName({ command, args }: { command: string; args: readonly string[] }): string {
  const word = args.find((arg) => !arg.startsWith('-') && !['run', 'x', 'dlx'].includes(arg)) ?? command
  const name = word
    .replace(/@[\d^~][^/]*$/, '')
    .split('/')
    .at(-1)!
  return name.replace(/^(?:mcp-server-|server-)/, '').replace(/(?:-mcp-server|-mcp)$/, '') || 'server'
}

const guessName = (server: ImportServer): string => ('url' in server ? hostName(server.url) : packageName(server))

/** `name`: what the source calls it, where it does. */
export function serverCandidate(server: ImportServer, from: string, name = guessName(server)): ImportCandidate {
  return { kind: 'mcp', name: safeName(name), server, from, secretKeys: secretKeysOf(server) }
}

const identityOf = (candidate: ImportCandidate): string => {
  if (candidate.kind === 'mcp') return `mcp:${candidate.name}`
  if (candidate.kind === 'catalog') return `catalog:${candidate.slug}`
  return `skill:${candidate.repo}/${candidate.path ?? ''}/${candidate.skill ?? ''}`
}

/** The first of each name. */
export function dedupe(candidates: readonly ImportCandidate[]): ImportCandidate[] {
  const first = new Map<string, ImportCandidate>()
  for (const candidate of candidates) {
    const identity = identityOf(candidate)
    if (!first.has(identity)) first.set(identity, candidate)
  }
  return [...first.values()]
}
