import { lookup } from 'node:dns/promises'
import { isIPv6 } from 'node:net'

/** The first two numbers of an IPv4 address decide whether it lies in a local or private range. */
function isPrivateIPv4(a: number, b: number): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 192 && b === 168) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 100 && b >= 64 && b <= 127)
  )
}

/** The eight groups of an IPv6 address, or nothing for a text that is none. */
function ipv6Groups(text: string): number[] | undefined {
  const address = text.replace(/%.*$/, '')
  if (!isIPv6(address)) return
  const dotted = address.match(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/)
  const plain = dotted
    ? address.slice(0, dotted.index) +
      [dotted.slice(1, 3), dotted.slice(3, 5)]
        .map(([high, low]) => (Number(high) * 256 + Number(low)).toString(16))
        .join(':')
    : address
  const [head = '', tail] = plain.split('::')
  const read = (part: string) => (part ? part.split(':').map((group) => Number.parseInt(group, 16)) : [])
  const front = read(head)
  if (tail === undefined) return front
  const back = read(tail)
  return [...front, ...new Array<number>(8 - front.length - back.length).fill(0), ...back]
}

/** An IPv4 address that travels inside an IPv6 one: mapped, compatible, NAT64 or 6to4. */
function embeddedIPv4(groups: number[]): [number, number] | undefined {
  const bytes = (group = 0): [number, number] => [group >> 8, group & 255]
  const leadingZeros = groups.findIndex((group) => group !== 0)
  if (leadingZeros >= 6 || (leadingZeros === 5 && groups[5] === 0xffff)) return bytes(groups[6])
  if (groups[0] === 0x64 && groups[1] === 0xff9b) return bytes(groups[6])
  if (groups[0] === 0x2002) return bytes(groups[1])
}

/** Local or private by its text alone. */
export function isPrivateHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[/, '').replace(/\]$/, '').replace(/\.$/, '')
  if (name === 'localhost' || name.endsWith('.localhost')) return true
  const four = name.match(/^(\d{1,3})\.(\d{1,3})\.\d{1,3}\.\d{1,3}$/)
  if (four) return isPrivateIPv4(Number(four[1]), Number(four[2]))
  const groups = ipv6Groups(name)
  if (!groups) return false
  if (groups.slice(0, 7).every((group) => group === 0) && (groups[7] ?? 0) <= 1) return true
  const embedded = embeddedIPv4(groups)
  if (embedded) return isPrivateIPv4(...embedded)
  return /^f[cd]|^fe[89ab]/.test(name)
}

export interface HostAddress {
  address: string
  family: number
}

export type ResolveHost = (host: string) => Promise<HostAddress[]>

const resolveAll: ResolveHost = (host) => lookup(host, { all: true })

/**
 * The addresses of a public host, or nothing when any of them is private. Whoever connects uses these
 * addresses: a second look-up could answer differently.
 */
export async function publicAddresses(host: string, resolve = resolveAll): Promise<HostAddress[] | undefined> {
  if (isPrivateHost(host)) return
  const name = host.replace(/^\[/, '').replace(/\]$/, '')
  if (isIPv6(name)) return [{ address: name, family: 6 }]
  if (/^[\d.]+$/.test(name)) return [{ address: name, family: 4 }]
  try {
    const addresses = await resolve(name)
    if (addresses.length > 0 && !addresses.some(({ address }) => isPrivateHost(address))) return addresses
  } catch {
    // A name that does not resolve counts as private.
  }
}
