import { readFileSync } from 'node:fs'
import sharp from 'sharp'

/** 20 seconds of H.264 at 160 × 90, with a tone in AAC. */
export const film = (): Buffer => readFileSync(new URL('film.mp4', import.meta.url))

export const picture = (width: number, height: number): Promise<Buffer> =>
  sharp({ create: { width, height, channels: 3, background: '#336699' } })
    .png()
    .toBuffer()

/** A tone as a WAV file: 8,000 samples of one byte a second. */
export function tone(seconds: number): Buffer {
  const samples = Uint8Array.from({ length: 8000 * seconds }, (_, at) => 128 + 20 * Math.sin(at / 3))
  const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)
  return Buffer.concat([
    Buffer.from('RIFF'),
    numbers(36 + samples.length),
    Buffer.from('WAVEfmt '),
    numbers(16, 0x1_0001, 8000, 8000, 0x8_0001),
    Buffer.from('data'),
    numbers(samples.length),
    samples,
  ])
}

/** One page, all of it red. */
export const RED_PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents 4 0 R>> endobj
4 0 obj <</Length 25>> stream
1 0 0 rg 0 0 600 800 re f
endstream endobj
trailer <</Root 1 0 R>>
%%EOF
`
