import { execFileSync } from 'node:child_process'
import { nalUnits } from '../../../src/shared/h264/index.ts'

const DELIMITER = 9
const KEY_SLICE = 5
const SETTINGS = [7, 8]

export interface FilmOptions {
  w: number
  h: number
  /** One colour, as "#336699"; without it a moving test picture. */
  colour?: string
  seconds?: number
}

export interface Film {
  w: number
  h: number
  /** What a decoder needs first. */
  config: Buffer
  frames: { key: boolean; data: Buffer }[]
}

const films = new Map<string, Film>()

const typeOf = (unit: Uint8Array) => unit[0]! & 0x1f
const joined = (units: Uint8Array[]) => Buffer.concat(units.flatMap((unit) => [Buffer.of(0, 0, 0, 1), unit]))

/** Real H.264 at 30 pictures a second, as a phone's encoder hands it out. */
export function makeFilm({ w, h, colour, seconds = 1 }: FilmOptions): Film {
  const source = colour ? `color=c=${colour.replace('#', '0x')}` : 'testsrc2'
  const input = `${source}${colour ? ':' : '='}s=${w}x${h}:r=30:d=${seconds}`
  const known = films.get(input)
  if (known) return known
  const encode = ['-c:v', 'libx264', '-profile:v', 'baseline', '-pix_fmt', 'yuv420p', '-x264-params', 'aud=1']
  const bytes = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', input, ...encode, '-f', 'h264', '-'], {
    maxBuffer: 256 * 1024 * 1024,
  })
  const units = nalUnits(bytes)
  const config = joined(units.filter((unit) => SETTINGS.includes(typeOf(unit))).slice(0, 2))
  const frames: Uint8Array[][] = []
  for (const unit of units) {
    if (typeOf(unit) === DELIMITER) frames.push([])
    else if (!SETTINGS.includes(typeOf(unit))) frames.at(-1)!.push(unit)
  }
  const film = {
    w,
    h,
    config,
    frames: frames.map((parts) => ({ key: parts.some((unit) => typeOf(unit) === KEY_SLICE), data: joined(parts) })),
  }
  films.set(input, film)
  return film
}
