import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'

const SOURCE = join(import.meta.dirname, 'quick-starts.c')
const FOLDER = join(import.meta.dirname, '../node_modules/.cache/quick-starts')

/** Starts programs in each way that changes something of the process. */
const TRIAL = `
const { execFileSync, spawnSync } = require('node:child_process')
for (const A of ['1', '2']) if (execFileSync('sh', ['-c', 'echo $A$PWD'], { cwd: '/', env: { A } }) + '' !== A + '/\\n') throw 0
if (spawnSync('/nowhere').error?.code !== 'ENOENT' || process.env.LD_PRELOAD) throw 0
process.stdout.write('works')`

/**
 * The library with which test processes start their programs faster; nothing where it isn't known to work, and they start
 * them as ever.
 */
export function quickStarts(): string | undefined {
  if (process.platform !== 'linux' || process.arch !== 'x64') return
  const source = readFileSync(SOURCE)
  const library = join(FOLDER, `${createHash('sha256').update(source).update(process.version).digest('hex')}.so`)
  if (existsSync(library)) return library
  const made = `${library}.${process.pid}`
  try {
    mkdirSync(FOLDER, { recursive: true })
    execFileSync('cc', ['-O2', '-shared', '-fPIC', '-o', made, SOURCE], { stdio: 'ignore' })
    const env = { ...process.env, LD_PRELOAD: made }
    const said = execFileSync(process.execPath, ['-e', TRIAL], { env, encoding: 'utf8', stdio: 'pipe' })
    if (said !== 'works') return
    renameSync(made, library)
    return library
  } catch {
    return
  }
}
