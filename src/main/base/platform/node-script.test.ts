import { execFileSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { installNodeScript, nodeCommand } from './node-script.ts'

test('what the user has loaded into his agent’s programs, such as a proxy, is not loaded into our scripts', () => {
  const folder = mkdtempSync(join(tmpdir(), 'scripts-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const script = join(folder, 'script.mjs')
  installNodeScript(script, 'console.log(process.env.LD_PRELOAD, process.argv[2])')
  const [command, ...args] = nodeCommand(script)
  const env = { PATH: process.env.PATH, LD_PRELOAD: 'libc.so.6', NODE_OPTIONS: '--require ./tracing.cjs' }
  expect(execFileSync(command, [...args, 'an event'], { env, encoding: 'utf8' })).toBe('undefined an event\n')
})
