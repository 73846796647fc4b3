import type { ParsedProxy } from '../links/proxy.ts'

const OUT = 'proxy'

function atLeast(version: string, major: number, minor: number): boolean {
  const [hasMajor = 0, hasMinor = 0] = version.split('.').map((part) => Number.parseInt(part, 10))
  return hasMajor > major || (hasMajor === major && hasMinor >= minor)
}

/** One way in, on loopback, and the proxy as the only way out. */
export function engineConfig({ kind, host, port, outbound }: ParsedProxy, localPort: number, version: string) {
  const wireguard = kind === 'wireguard'
  if (wireguard && !atLeast(version, 1, 11)) throw new Error('для WireGuard нужен sing-box 1.11 или новее')
  return {
    log: { level: 'warn', timestamp: true },
    inbounds: [{ type: 'mixed', tag: 'in', listen: '127.0.0.1', listen_port: localPort }],
    ...(wireguard
      ? { endpoints: [{ type: kind, tag: OUT, ...outbound }] }
      : { outbounds: [{ type: kind, tag: OUT, server: host, server_port: port, ...outbound }] }),
    route: { final: OUT },
  }
}

/** What must not appear in a log. */
export function secretsOf(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([name, field]) =>
    typeof field === 'string' && /^(uuid|password|private_key|pre_shared_key)$/.test(name) ? field : secretsOf(field),
  )
}
