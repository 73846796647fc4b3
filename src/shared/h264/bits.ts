/** Reads one unit bit by bit. Past its end there are only zeros. */
export class Bits {
  private readonly bytes: Uint8Array
  private at = 0

  constructor(unit: Uint8Array) {
    // A 3 after two zeros only keeps the data from looking like a start code.
    this.bytes = unit.filter((byte, index) => byte !== 3 || unit[index - 1] !== 0 || unit[index - 2] !== 0)
  }

  bit(): number {
    const byte = this.bytes[this.at >> 3] ?? 0
    return (byte >> (7 - (this.at++ & 7))) & 1
  }

  bits(count: number): number {
    let value = 0
    for (let read = 0; read < count; read++) value = value * 2 + this.bit()
    return value
  }

  /** An unsigned Exp-Golomb number. */
  ue(): number {
    let zeros = 0
    while (zeros < 32 && this.bit() === 0) zeros++
    return 2 ** zeros - 1 + this.bits(zeros)
  }

  /** A signed one. */
  se(): number {
    const code = this.ue()
    return code % 2 ? (code + 1) / 2 : -code / 2
  }
}
