import { expect, test } from 'vitest'
import { emptySubmodules, fillSubmodules } from './submodules.ts'
import { initRepo, testRepo } from './testing.ts'

test('a worktree has the submodules of its project, in both directions, and can be removed again', async () => {
  const main = testRepo({ 'a.txt': '' })
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add']
  const deep = initRepo(main.path('../deep'), { 'deep.c': 'deep' })
  const lib = initRepo(main.path('../lib'), { 'lib.c': 'old' })
  lib.git(...add, deep.root, 'deep')
  lib.commit({})
  main.git(...add, lib.root, 'vendor/lib')
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init', '--recursive')
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
  const place = { from: main.root, to: main.path('../copy') }
  await fillSubmodules(place)
  expect(main.read('../copy/vendor/lib/deep/deep.c')).toBe('deep')
  expect(main.git('-C', '../copy', 'status', '--porcelain')).toBe('')

  const own = '../copy/vendor/lib'
  main.git('-C', own, 'config', 'status.showUntrackedFiles', 'no')
  main.write({ [`${own}/notes.txt`]: '' })
  await expect(emptySubmodules({ from: place.to, to: place.from })).rejects.toThrow('vendor/lib')
  main.git('-C', own, 'clean', '-fq')

  main.write({ [`${own}/lib.c`]: 'new' })
  main.git('-C', own, 'commit', '-aqm', 'new')
  main.git('-C', '../copy', 'commit', '-aqm', 'newer lib')
  const before = main.head()
  await expect(emptySubmodules({ from: place.to, to: place.from })).rejects.toThrow('vendor/lib')
  main.git('merge', '-q', '--ff-only', 'work')
  await fillSubmodules({ from: place.to, to: place.from, before })
  expect([main.read('vendor/lib/lib.c'), main.git('status', '--porcelain')]).toEqual(['new', ''])

  await emptySubmodules({ from: place.to, to: place.from })
  main.git('worktree', 'remove', '../copy')
  expect(main.read('vendor/lib/deep/deep.c')).toBe('deep')
})
