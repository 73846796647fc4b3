import { execFileSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { installNodeScript, nodeCommand } from './node-script.ts'

test('a proxy that the user has loaded into his agent’s programs does not lead our scripts away', () => {
  const folder = mkdtempSync(join(tmpdir(), 'scripts-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const script = join(folder, 'script.mjs')
  installNodeScript(script, 'console.log(process.env.LD_PRELOAD, process.argv[2])')
  const [command, ...args] = nodeCommand(script)
  const env = { PATH: process.env.PATH, LD_PRELOAD: 'libc.so.6' }
  expect(execFileSync(command, [...args, 'an event'], { env, encoding: 'utf8' })).toBe('undefined an event\n')
})
