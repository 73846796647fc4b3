import type { ParsedProxy, ProxyServer } from '#main/base/http'

const OUT = 'proxy'

function atLeast(version: string, major: number, minor: number): boolean {
  const [hasMajor = 0, hasMinor = 0] = version.split('.').map((part) => Number.parseInt(part, 10))
  return hasMajor > major || (hasMajor === major && hasMinor >= minor)
}

/** The system names the proxy's server. What WireGuard carries has to be resolved before, by the server that it names. */
function resolvers(insideDns: string | undefined) {
  const inside = insideDns ? [{ type: 'udp', tag: 'inside', server: insideDns, detour: OUT }] : []
  return { servers: [{ type: 'local', tag: 'system' }, ...inside], final: insideDns ? 'inside' : 'system' }
}

/** Where the engine listens, on loopback and only for whoever knows the login. */
export type Entrance = Required<ProxyServer>

/** The engine's first minor version, after "1.", that speaks these kinds. */
const SINCE: Readonly<Record<string, { name: string; minor: number }>> = {
  wireguard: { name: 'WireGuard', minor: 11 },
  anytls: { name: 'AnyTLS', minor: 12 },
}

/** One way in, and the proxy as the only way out. */
export function engineConfig({ kind, host, port, outbound, dns }: ParsedProxy, entrance: Entrance, version: string) {
  const wireguard = kind === 'wireguard'
  const since = SINCE[kind]
  if (since && !atLeast(version, 1, since.minor)) {
    throw new Error(`для ${since.name} нужен sing-box 1.${since.minor} или новее`)
  }
  // Newer versions refuse a server's name without a resolver, older ones do not know this form.
  const { user: username, password } = entrance.login
  const typedDns = atLeast(version, 1, 12)
  return {
    log: { level: 'warn', timestamp: true },
    inbounds: [
      { type: 'mixed', tag: 'in', listen: entrance.host, listen_port: entrance.port, users: [{ username, password }] },
    ],
    ...(wireguard
      ? { endpoints: [{ type: kind, tag: OUT, ...outbound }] }
      : { outbounds: [{ type: kind, tag: OUT, server: host, server_port: port, ...outbound }] }),
    ...(typedDns && { dns: resolvers(dns) }),
    route: { final: OUT, ...(typedDns && { default_domain_resolver: 'system' }) },
  }
}

/** What must not appear in a log. */
export function secretsOf(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([name, field]) =>
    typeof field === 'string' && /^(uuid|password|private_key|pre_shared_key)$/.test(name) ? field : secretsOf(field),
  )
}
