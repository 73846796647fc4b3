export const OPENCODE_SESSION_RE = /^ses_[A-Za-z0-9]{8,64}$/

const BASE62 = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const ID_BODY_TAIL = 14
const STAMP_MASK = (1n << 48n) - 1n

/** An id of OpenCode: the low 48 bits of a stamp, then a letter or digit for each of 14 bytes. */
export const opencodeId = (prefix: string, stamp: bigint, bytes: Uint8Array): string =>
  `${prefix}_${(stamp & STAMP_MASK).toString(16).padStart(12, '0')}${opencodeIdTail(bytes)}`

export const opencodeIdTail = (bytes: Uint8Array): string =>
  Array.from(bytes.subarray(0, ID_BODY_TAIL), (byte) => BASE62[byte % 62]).join('')

/** Ids sort by their time, and within a millisecond by the counter. */
export const opencodeStamp = (ms: number, counter: number): bigint =>
  BigInt(Math.max(0, Math.floor(ms))) * 4096n + BigInt(counter & 0xfff)

/** A session id in OpenCode's own form, whose inverted time stamp makes newer sessions sort first. */
export function newOpencodeSessionId(now = Date.now(), counter = Math.floor(Math.random() * 4096)): string {
  return opencodeId('ses', ~opencodeStamp(now, counter), crypto.getRandomValues(new Uint8Array(ID_BODY_TAIL)))
}
