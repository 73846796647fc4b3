import { createPublicKey, verify } from 'node:crypto'

/** The DER (SPKI) prefix that Node needs before the 32 raw bytes of an Ed25519 key. */
const ED25519_SPKI = Buffer.from('302a300506032b6570032100', 'hex')
const KEY_BYTES = 32

/** The publisher's key is configured as 32 raw bytes in base64; a malformed one verifies nothing. */
export function verifyPublisher(publisherKey: string, text: Uint8Array, signature: Uint8Array): boolean {
  const raw = Buffer.from(publisherKey, 'base64')
  if (raw.length !== KEY_BYTES) return false
  const key = createPublicKey({ key: Buffer.concat([ED25519_SPKI, raw]), format: 'der', type: 'spki' })
  return verify(null, text, key, signature)
}
