export const OPENCODE_SESSION_RE = /^ses_[A-Za-z0-9]{8,64}$/

const BASE62 = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const STAMP_MASK = (1n << 48n) - 1n

/** A session id in OpenCode's own form, whose inverted time stamp makes newer sessions sort first. */
export function newOpencodeSessionId(now = Date.now()): string {
  const stamp = BigInt(Math.max(0, Math.floor(now))) * 4096n + BigInt(Math.floor(Math.random() * 4096))
  const digits = (~stamp & STAMP_MASK).toString(16).padStart(12, '0')
  const tail = Array.from(crypto.getRandomValues(new Uint8Array(14)), (byte) => BASE62[byte % 62]).join('')
  return `ses_${digits}${tail}`
}
