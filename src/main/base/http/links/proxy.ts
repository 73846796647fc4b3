import type { ProxyFacts, ProxyKind } from '#shared/programs/network'

/** Settings of the way out, in the words of the tunnel engine's configuration. */
export type Outbound = Record<string, unknown>

export interface ParsedProxy {
  kind: ProxyKind
  /** The text that the user pasted, secrets included. */
  raw: string
  name: string
  host: string
  port: number
  summary: string
  /** For the kinds that our own forwarder speaks. */
  login?: { user: string; password: string }
  /** For the kinds that need the engine. */
  outbound?: Outbound
  /** The address of the resolver behind the proxy. */
  dns?: string
}

/** What it takes to go through a proxy without the engine. */
export type ProxyServer = Pick<ParsedProxy, 'kind' | 'host' | 'port' | 'login'>

/** What the parser of one kind finds. It throws a reason in the user's words, which never quotes the link. */
export type Found = Omit<ParsedProxy, 'raw'>

export const serverOf = ({ host, port }: Pick<ParsedProxy, 'host' | 'port'>): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`

export const factsOf = (proxy: ParsedProxy): ProxyFacts => ({
  kind: proxy.kind,
  name: proxy.name,
  server: serverOf(proxy),
  summary: proxy.summary,
  needsEngine: proxy.outbound !== undefined,
})

export const holdsSecret = ({ login, outbound }: ParsedProxy): boolean => !!login || !!outbound

export const withoutBrackets = (host: string): string => host.replace(/^\[(.*)]$/, '$1')

export function address(host: string, port: unknown): { host: string; port: number } {
  const number = Number(port)
  if (!/^[^\s/@]+$/.test(host)) throw new Error('не указан адрес сервера')
  if (!Number.isInteger(number) || number < 1 || number > 65_535) throw new Error('порт не указан или указан неверно')
  return { host: withoutBrackets(host), port: number }
}

/** "host:port", where the host may be an IPv6 address in brackets. */
export function splitAddress(text: string, defaultPort?: number) {
  const [, host = '', port = defaultPort] = /^(\[[^\]]+]|[^:]*)(?::(.*))?$/.exec(text) ?? []
  return address(host, port)
}

/** Either alphabet, with or without padding; nothing for another text. */
export function fromBase64(text: string): string | undefined {
  const packed = text.replace(/\s/g, '')
  return /^[\w+/-]+={0,2}$/.test(packed) ? Buffer.from(packed, 'base64').toString() : undefined
}
