import { isIP } from 'node:net'

/** Ranges of IPv4 that lead to this machine, its neighbours, or nobody in particular. */
const PRIVATE_V4 = [
  /^(?:0|10|127)\./,
  /^(?:22[4-9]|2[3-5]\d)\./, // groups and reserved
  /^169\.254\./,
  /^172\.(?:1[6-9]|2\d|3[01])\./,
  /^192\.168\./,
  /^100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./, // behind a provider's translation
  /^198\.1[89]\./,
]

/** Of IPv6 only what the registries hand out; 2001:db8 is for documents, and 2002 hides an IPv4 address. */
const isPublicV6 = (address: string) =>
  /^2[\da-f]{3}:/.test(address) && !address.startsWith('2001:db8:') && !address.startsWith('2002:')

/** Whether an address may lead to this machine or its network. So does anything that is no address. */
export function privateAddress(address: string): boolean {
  const literal = address.toLowerCase().replace(/^\[/, '').replace(/\]$/, '')
  if (isIP(literal) === 4) return PRIVATE_V4.some((range) => range.test(literal))
  return isIP(literal) === 0 || !isPublicV6(literal)
}
