import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'

/** A daemon with this version or above answers the nonce challenge. */
export const DAEMON_AUTH_VERSION = 2

export const newNonce = (): string => randomBytes(16).toString('hex')

// Each direction has its own label, so that a proof can never be sent back as an answer.
export const clientProof = (token: string, nonce: string): string => proof(token, 'c', nonce)
export const serverProof = (token: string, nonce: string): string => proof(token, 's', nonce)

const proof = (token: string, direction: string, nonce: string): string =>
  createHmac('sha256', token).update(direction).update(nonce).digest('hex')

/** Compares a received secret in constant time. */
export function proofEqual(received: unknown, expected: string): boolean {
  if (typeof received !== 'string') return false
  const a = Buffer.from(received)
  const b = Buffer.from(expected)
  return a.length === b.length && timingSafeEqual(a, b)
}
