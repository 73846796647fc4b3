import { randomBytes } from 'node:crypto'

const SEQ_MAX = 4095

let lastMs = 0
let sequence = 0

/** An id whose order is that of its making, also within one millisecond and over a clock that steps back. */
export function uuidV7(): string {
  const now = Date.now()
  if (now > lastMs) {
    lastMs = now
    sequence = 0
  } else if (sequence < SEQ_MAX) {
    sequence += 1
  } else {
    lastMs += 1
    sequence = 0
  }
  const bytes = randomBytes(16)
  bytes.writeUIntBE(lastMs, 0, 6)
  bytes[6] = 0x70 | (sequence >> 8)
  bytes[7] = sequence & 0xff
  bytes[8] = 0x80 | (bytes.readUInt8(8) & 0x3f)
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')
}
