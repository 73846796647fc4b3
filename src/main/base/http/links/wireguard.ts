import { isIP } from 'node:net'
import { type Found, splitAddress } from './proxy.ts'

/** Fields of a variant that disguises its packets; a plain WireGuard client would wait for its server for ever. */
const DISGUISED = ['interface.jc', 'interface.s1', 'interface.h1']

export const isWireGuard = (text: string): boolean => /^[ \t]*\[interface][ \t]*\r?$/im.test(text)

/** The values by "section.name", in lower case. Of several peers the first one counts. */
function fieldsOf(text: string): Map<string, string> {
  const fields = new Map<string, string>()
  let section = ''
  let peers = 0
  for (const line of text.split('\n').map((each) => each.replace(/#.*/, '').trim())) {
    section = /^\[(\w+)]$/.exec(line)?.[1]?.toLowerCase() ?? section
    if (/^\[peer]$/i.test(line) && ++peers > 1) section = ''
    const [, name, value = ''] = /^(\w+)\s*=\s*(.*)$/.exec(line) ?? []
    const key = `${section}.${name?.toLowerCase()}`
    if (name) fields.set(key, fields.has(key) ? `${fields.get(key)},${value}` : value)
  }
  return fields
}

const listOf = (value = '') => value.split(/[\s,]+/).filter(Boolean)

const withPrefix = (address: string) =>
  address.includes('/') ? address : `${address}/${address.includes(':') ? 128 : 32}`

export function parseWireGuard(text: string): Found {
  const fields = fieldsOf(text)
  const need = (section: string, name: string) => {
    const value = fields.get(`${section}.${name}`.toLowerCase())
    if (!value) throw new Error(`в разделе [${section}] нет ${name}`)
    return value
  }
  if (DISGUISED.some((name) => fields.has(name))) throw new Error('вариант WireGuard с маскировкой не поддерживается')
  const { host, port } = splitAddress(need('Peer', 'Endpoint'))
  const peer = {
    address: host,
    port,
    public_key: need('Peer', 'PublicKey'),
    pre_shared_key: fields.get('peer.presharedkey'),
    allowed_ips: ['0.0.0.0/0', '::/0'],
    persistent_keepalive_interval: Number(fields.get('peer.persistentkeepalive')) || undefined,
  }
  const outbound = {
    address: listOf(need('Interface', 'Address')).map(withPrefix),
    private_key: need('Interface', 'PrivateKey'),
    mtu: Number(fields.get('interface.mtu')) || undefined,
    peers: [peer],
  }
  return {
    kind: 'wireguard',
    name: '',
    host,
    port,
    summary: 'WireGuard',
    outbound,
    dns: listOf(fields.get('interface.dns')).find(isIP),
  }
}
