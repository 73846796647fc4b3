import { execFileSync, spawn } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { packagesIn } from './packages.ts'

test('what an unpacked project has in place of a package’s description is not read', () => {
  const folder = testRepo({ 'left/package.json': '{"version":"1.0.0"}', 'right/index.js': '' })
  const pipe = folder.path('right/package.json')
  execFileSync('mkfifo', [pipe])
  const writer = spawn('sh', ['-c', `echo '{"version":"2.0.0"}' >"$0"`, pipe])
  onTestFinished(() => void writer.kill())
  expect(packagesIn(folder.root)).toEqual(['left@1.0.0', 'right'])
})
