import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { checkoutsIn } from './own-settings.ts'
import { folderAt, initRepo, testRepo } from './testing.ts'
import { authorIn } from './working-tree.ts'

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

test('worktrees share the settings of their repository, but not those of one alone', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const copy = join(repo.home, 'copy')
  const settingsIn = async (folder: string) => {
    const [checkout] = await checkoutsIn(folder)
    return checkout?.settings.filter(([key]) => key.startsWith('x.')).map(([, value]) => value)
  }
  repo.git('config', 'x.y', 'one')
  repo.git('worktree', 'add', '-q', '-b', 'copy', copy)
  expect([await settingsIn(repo.root), await settingsIn(copy)]).toEqual([['one'], ['one']])
  repo.git('config', 'x.y', 'two')
  expect([await settingsIn(copy), await settingsIn(repo.root)]).toEqual([['two'], ['two']])

  repo.git('config', 'extensions.worktreeConfig', 'true')
  repo.git('config', '--worktree', 'x.z', 'main folder')
  expect([await settingsIn(repo.root), await settingsIn(copy)]).toEqual([['two', 'main folder'], ['two']])
  repo.git('config', '--unset', 'extensions.worktreeConfig')

  repo.write({ '.git/more': '[x]\n\tz = on a branch\n' })
  repo.git('config', 'includeIf.onbranch:copy.path', 'more')
  expect([await settingsIn(repo.root), await settingsIn(copy)]).toEqual([['two'], ['two', 'on a branch']])
  repo.git('branch', '-m', 'main', 'other')
  repo.git('-C', copy, 'branch', '-m', 'copy', 'main')
  repo.git('branch', '-m', 'other', 'copy')
  expect([await settingsIn(repo.root), await settingsIn(copy)]).toEqual([['two', 'on a branch'], ['two']])
})

test('hooks that are named for one branch alone are known as soon as it is chosen', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const hooks = async () => (await checkoutsIn(repo.root))[0]?.hooks
  repo.write({ '.git/more': '[core]\n\thooksPath = .git/named\n' })
  repo.git('config', 'includeIf.onbranch:other.path', 'more')
  expect(await hooks()).toBe(repo.path('.git/hooks'))
  repo.git('checkout', '-q', '-b', 'other')
  expect(await hooks()).toBe(repo.path('.git/named'))
})

test.each(['.gitconfig', '.config/git/config'])('the name in ~/%s counts as soon as it stands there', async (file) => {
  const repo = testRepo({ 'a.txt': '' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', undefined)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  const isKnown = async () => (await authorIn(repo.root)).identity.length === 0
  expect(await isKnown()).toBe(false)
  folderAt(repo.home).write({ [file]: '[user]\n\tname = Аня\n\temail = anya@example.invalid\n' })
  expect(await isKnown()).toBe(true)
})
