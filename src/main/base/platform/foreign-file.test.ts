import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readOptional } from './foreign-file.ts'

test.skipIf(process.platform === 'win32')('a pipe or a device in the place of a file holds nobody up', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreign-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const at = (name: string) => join(folder, name)
  execFileSync('mkfifo', [at('pipe')])
  symlinkSync('/dev/zero', at('device'))
  writeFileSync(at('file'), 'text')
  const read = ['pipe', 'device', 'missing', 'file'].map((name) => readOptional(at(name)))
  expect(await Promise.all(read)).toEqual([undefined, undefined, undefined, 'text'])
})
