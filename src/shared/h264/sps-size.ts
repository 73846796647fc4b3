import { Bits } from './bits.ts'

/** Profiles whose SPS tells about colours. */
const WITH_CHROMA = new Set([100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135])
/** The standard's limit. A damaged unit may name four thousand million. */
const MAX_ORDER_CYCLE = 255

function skipScalingList(sps: Bits, length: number) {
  let last = 8
  let next = 8
  for (let read = 0; read < length; read++) {
    if (next !== 0) next = (last + sps.se() + 256) % 256
    if (next !== 0) last = next
  }
}

/** Answers chroma_format_idc: 0 is grey, 1 halves both directions, 2 the width, 3 none. */
function readChroma(sps: Bits, profile: number): number {
  if (!WITH_CHROMA.has(profile)) return 1
  const chroma = sps.ue()
  if (chroma === 3) sps.bit() // separate colour planes
  sps.ue() // bit depths
  sps.ue()
  sps.bit() // transform bypass
  const lists = sps.bit() ? (chroma === 3 ? 12 : 8) : 0
  for (let list = 0; list < lists; list++) if (sps.bit()) skipScalingList(sps, list < 6 ? 16 : 64)
  return chroma
}

function skipPictureOrder(sps: Bits) {
  const type = sps.ue()
  if (type === 0) sps.ue()
  if (type !== 1) return
  sps.bit()
  sps.se()
  sps.se()
  const cycle = sps.ue()
  if (cycle > MAX_ORDER_CYCLE) throw new RangeError('damaged SPS')
  for (let read = 0; read < cycle; read++) sps.se()
}

function readSize(unit: Uint8Array) {
  const sps = new Bits(unit)
  sps.bits(8) // the unit's header
  const profile = sps.bits(8)
  sps.bits(16) // constraints and level
  sps.ue() // id
  const chroma = readChroma(sps, profile)
  sps.ue() // frame numbers
  skipPictureOrder(sps)
  sps.ue() // reference frames
  sps.bit()
  const columns = sps.ue() + 1
  const rows = sps.ue() + 1
  const fields = sps.bit() ? 1 : 2
  if (fields === 2) sps.bit()
  sps.bit()
  const [left, right, top, bottom] = sps.bit() ? [sps.ue(), sps.ue(), sps.ue(), sps.ue()] : [0, 0, 0, 0]
  const cropX = chroma === 1 || chroma === 2 ? 2 : 1
  const cropY = (chroma === 1 ? 2 : 1) * fields
  return { w: columns * 16 - (left + right) * cropX, h: rows * 16 * fields - (top + bottom) * cropY }
}

/** The picture's size in pixels, as an SPS unit tells it; null when that can't be read. */
export function spsSize(sps: Uint8Array): { w: number; h: number } | null {
  try {
    const size = readSize(sps)
    return size.w > 0 && size.h > 0 ? size : null
  } catch {
    return null
  }
}
