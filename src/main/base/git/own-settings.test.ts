import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { checkoutsIn } from './own-settings.ts'
import { initRepo, testRepo } from './testing.ts'

vi.setConfig({ testTimeout: 60_000 })

test('submodules are found however the index is written, and as soon as it has one', async () => {
  const repo = testRepo({ 'a.txt': '', [`${'long/'.repeat(30)}b.txt`]: '' })
  const module = initRepo(repo.path('module'), { 'a.txt': '' })
  const found = async () => (await checkoutsIn(repo.root)).map(({ top }) => top)
  expect(await found()).toEqual([repo.root])

  repo.git('add', 'module')
  const asUsual = readFileSync(repo.path('.git/index'))
  const at = asUsual.indexOf(Buffer.from([0, 0, 0xe0, 0]))
  const withMode = (mode: number) => {
    const index = Buffer.from(asUsual)
    index.writeUInt32BE(mode, at)
    writeFileSync(repo.path('.git/index'), index)
  }
  const both = [repo.root, module.root]
  expect(await found()).toEqual(both)
  // Git works in these as in any submodule.
  for (const mode of [0o160644, 0o2000160000]) {
    withMode(mode)
    expect(await found()).toEqual(both)
  }
  withMode(0o160000)
  for (const form of ['--index-version=4', '--split-index']) {
    repo.git('update-index', form)
    expect(await found()).toEqual(both)
  }
  repo.git('update-index', '--no-split-index', '--index-version=2')
  repo.git('-c', 'index.threads=2', '-c', 'index.recordEndOfIndexEntries=true', 'update-index', '--force-write-index')
  expect(await found()).toEqual(both)
  repo.git('rm', '-qf', '--cached', 'module')
  expect(await found()).toEqual([repo.root])
})
