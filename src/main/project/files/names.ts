import { basename, dirname, join } from 'node:path'
import { words } from '#shared/base'

/** Never listed and never walked. */
export const SKIP_DIRS: ReadonlySet<string> = new Set(['.git'])

/** What tools fill by the thousand: changes in them are not reported. */
const NOISE_DIRS: ReadonlySet<string> = new Set(
  words('node_modules dist out .next .turbo .cache __pycache__ .venv venv coverage .gradle'),
)

/** Marked in the tree and left out of walks. The last three hold sources in some projects, so they are watched. */
export const HEAVY_DIRS: ReadonlySet<string> = new Set([...NOISE_DIRS, 'build', 'release', 'target'])

let tmpSeq = 0

/** The ending needs room within the 255 bytes of a file's name, of which a letter takes up to three. */
const TEMP_STEM_LETTERS = 60

/** Where a file's new text is written before it takes the file's place. */
export const tempBeside = (path: string): string =>
  join(dirname(path), `${basename(path).slice(0, TEMP_STEM_LETTERS)}.${process.pid}.${++tmpSeq}.tmp`)

const GIT_OR_TEMP = /\.git(?:[\\/]|$)|\.\d+\.\d+\.tmp$/

/** Whether a change of this path below a root is of no interest to the user. */
export const isNoise = (name: string): boolean =>
  GIT_OR_TEMP.test(name) || name.split(/[\\/]/).some((segment) => NOISE_DIRS.has(segment))
