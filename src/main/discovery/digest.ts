import { createHash } from 'node:crypto'

export const sha256 = (bytes: string | Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

/** Depends on the order of the keys, so a stored record is digested as it was parsed. */
export const digestOf = (value: unknown): string => sha256(JSON.stringify(value))
