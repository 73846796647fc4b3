const SPS = 7

/** The length of the start code at this place: 00 00 01, or the same after one more zero. */
function startCodeLength(bytes: Uint8Array, at: number): number {
  if (bytes[at] !== 0 || bytes[at + 1] !== 0) return 0
  if (bytes[at + 2] === 1) return 3
  return bytes[at + 2] === 0 && bytes[at + 3] === 1 ? 4 : 0
}

/** The units of an H.264 stream (ITU-T H.264, Annex B), without their start codes. */
export function nalUnits(bytes: Uint8Array): Uint8Array[] {
  const units: Uint8Array[] = []
  let start: number | undefined
  let at = 0
  while (at < bytes.length) {
    const code = startCodeLength(bytes, at)
    if (code && start !== undefined) units.push(bytes.subarray(start, at))
    at += code || 1
    if (code) start = at
  }
  if (start !== undefined && start < bytes.length) units.push(bytes.subarray(start))
  return units
}

/** The unit that tells the picture's size and the codec's profile. */
export const findSps = (bytes: Uint8Array): Uint8Array | null =>
  nalUnits(bytes).find((unit) => unit.length > 4 && (unit[0]! & 0x1f) === SPS) ?? null
