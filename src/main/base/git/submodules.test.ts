import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fillSubmodules, ownSubmodules, requireKnownSubmodules } from './submodules.ts'
import { folderAt, initRepo, testRepo } from './testing.ts'
import { removeWorktree } from './worktrees.ts'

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
  await expect(requireKnownSubmodules({ from: place.to, to: place.from })).rejects.toThrow('vendor/lib')
  main.git('-C', own, 'clean', '-fq')

  main.write({ [`${own}/lib.c`]: 'new' })
  main.git('-C', own, 'commit', '-aqm', 'new')
  main.git('-C', '../copy', 'commit', '-aqm', 'newer lib')
  const before = main.head()
  await expect(requireKnownSubmodules({ from: place.to, to: place.from })).rejects.toThrow('vendor/lib')
  main.git('merge', '-q', '--ff-only', 'work')
  await fillSubmodules({ from: place.to, to: place.from, before })
  expect([main.read('vendor/lib/lib.c'), main.git('status', '--porcelain')]).toEqual(['new', ''])
  expect(main.git('-C', 'vendor/lib', 'branch', '--show-current')).toBe('main')

  const removal = { path: place.to, deleteBranch: false, force: false }
  expect(await removeWorktree(main.root, removal)).toMatchObject({ ok: true })
  expect([main.has('../copy'), main.read('vendor/lib/deep/deep.c')]).toEqual([false, 'deep'])
})

test.each(['on a branch', 'on none'])(
  'a submodule %s keeps files of the user that git ignores there',
  async (place) => {
    const main = testRepo({ 'a.txt': '' })
    const lib = initRepo(main.path('../source'), { '.gitignore': '.env\n' })
    main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root, 'lib')
    main.commit({})
    if (place === 'on none') main.git('-C', 'lib', 'checkout', '-q', '--detach')
    main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
    const copy = main.path('../copy')
    await fillSubmodules({ from: main.root, to: copy })
    main.write({ 'lib/.env': 'свой', '../copy/lib/.env': 'чужой' })
    main.git('-C', '../copy/lib', 'add', '-f', '.env')
    main.git('-C', '../copy/lib', 'commit', '-q', '-m', 'ключ')
    main.git('-C', '../copy', 'commit', '-q', '-a', '-m', 'новая lib')

    const before = main.head()
    main.git('merge', '-q', '--ff-only', 'work')
    await expect(fillSubmodules({ from: copy, to: main.root, before })).rejects.toThrow('.env')
    expect(main.read('lib/.env')).toBe('свой')
  },
)

/** Does for files what git-lfs does without a server. */
const LFS = `#!/bin/sh
store=$(git rev-parse --git-dir)/lfs/objects
mkdir -p "$store/ab"
if [ "$1" = smudge ]; then exec cat "$store/ab/$(cat)"; fi
cat > "$store/new"
id=$(git hash-object --no-filters "$store/new")
mv "$store/new" "$store/ab/$id"
echo "$id"
`

test('a picture that git-lfs keeps arrives with its submodule, and takes no room twice', async () => {
  const main = testRepo({ 'a.txt': '' })
  folderAt(main.home).write({ 'bin/git-lfs': LFS }, 0o755)
  vi.stubEnv('PATH', `${main.home}/bin:${process.env.PATH}`)
  const art = initRepo(main.path('../source'), { '.gitattributes': '*.png filter=lfs\n' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', art.root, 'art')
  const settings = { clean: 'git-lfs clean -- %f', smudge: 'git-lfs smudge -- %f', required: 'true' }
  for (const [name, value] of Object.entries(settings)) main.git('-C', 'art', 'config', `filter.lfs.${name}`, value)
  folderAt(main.path('art')).commit({ 'old.png': 'old' })
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
  const copy = main.path('../copy')
  await fillSubmodules({ from: main.root, to: copy })
  expect(main.read('../copy/art/old.png')).toBe('old')
  const store = main.path('.git/modules/art/lfs/objects/ab')
  expect(readdirSync(store).map((name) => statSync(join(store, name)).nlink)).toEqual([2])

  folderAt(join(copy, 'art')).commit({ 'icon.png': 'icon' })
  main.git('-C', '../copy', 'commit', '-aqm', 'значок')
  const before = main.head()
  main.git('merge', '-q', '--ff-only', 'work')
  await fillSubmodules({ from: copy, to: main.root, before })
  expect([main.read('art/icon.png'), main.git('status', '--porcelain')]).toEqual(['icon', ''])
})

test('a submodule on a branch also goes back with its project, and the branch keeps its commits', async () => {
  const main = testRepo({ 'a.txt': '' })
  const lib = initRepo(main.path('../source'), { 'lib.c': 'old' })
  lib.commit({ 'lib.c': 'new' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root, 'lib')
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
  const place = { from: main.root, to: main.path('../copy') }
  await fillSubmodules(place)
  main.git('-C', '../copy/lib', 'switch', '-q', '-c', 'own')

  const before = main.head()
  main.git('-C', 'lib', 'checkout', '-q', '--detach', 'HEAD^')
  main.commit({})
  main.git('-C', '../copy', 'merge', '-q', '--ff-only', 'main')
  await fillSubmodules({ ...place, before })
  expect([main.read('../copy/lib/lib.c'), main.git('-C', '../copy', 'status', '--porcelain')]).toEqual(['old', ''])
  expect(main.git('-C', '../copy/lib', 'show', 'own:lib.c')).toBe('new')
})

test('commits inside of a submodule in which the user is at work arrive beside his, and git never clears them away', async () => {
  const main = testRepo({ 'a.txt': '' })
  const allowed = ['-c', 'protocol.file.allow=always']
  const deep = initRepo(main.path('../deep'), { 'deep.c': '' })
  const lib = initRepo(main.path('../lib'), { 'lib.c': '' })
  lib.git(...allowed, 'submodule', '--quiet', 'add', deep.root, 'deep')
  lib.commit({})
  main.git(...allowed, 'submodule', '--quiet', 'add', lib.root, 'lib')
  main.git(...allowed, 'submodule', '--quiet', 'update', '--init', '--recursive')
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
  const copy = main.path('../copy')
  await fillSubmodules({ from: main.root, to: copy })
  folderAt(main.path('lib')).commit({ 'own.c': '' })
  for (const path of ['lib/deep', 'lib', '']) folderAt(join(copy, path)).commit({ 'new.c': '' })

  const before = main.head()
  main.git('merge', '-q', '--ff-only', 'work')
  await fillSubmodules({ from: copy, to: main.root, before })
  expect([main.has('lib/own.c'), main.has('lib/new.c')]).toEqual([true, false])
  for (const path of ['lib', 'lib/deep']) {
    main.git('-C', path, 'gc', '-q', '--prune=now')
    expect(
      main.git('-C', path, 'ls-tree', '--name-only', main.git('-C', `../copy/${path}`, 'rev-parse', 'HEAD')),
    ).toContain('new.c')
  }
})

test('a copy can be removed when the user has amended the commit of a submodule that was brought there', async () => {
  const main = testRepo({ 'a.txt': '' })
  const source = initRepo(main.path('../source'), { 'lib.c': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', source.root, 'lib')
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '--detach')
  const place = { from: main.root, to: main.path('../copy') }
  await fillSubmodules(place)
  const lib = folderAt(main.path('lib'))
  for (const how of [[], ['--amend']]) {
    const before = main.head()
    lib.git('commit', '-q', '--allow-empty', '-m', `правка ${how}`, ...how)
    main.git('commit', '-q', '-a', '-m', 'новая lib')
    main.git('-C', '../copy', 'checkout', '-q', '--detach', 'main')
    await fillSubmodules({ ...place, before })
    expect(main.git('-C', '../copy', 'status', '--porcelain')).toBe('')
  }
  lib.git('reflog', 'expire', '--expire=now', '--all')
  lib.git('gc', '-q', '--prune=now')
  expect(await requireKnownSubmodules({ from: place.to, to: place.from })).toEqual(['lib'])
})

test('the history of a shallow submodule can still be read when it has moved', async () => {
  const main = testRepo({ 'a.txt': '' })
  const lib = initRepo(main.path('../source'), { 'lib.c': '1' })
  lib.commit({ 'lib.c': '2' }, 'вторая')
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', '--depth', '1']
  main.git(...add, `file://${lib.root}`, 'lib')
  main.commit({})
  main.git('worktree', 'add', '-q', '../copy', '-b', 'work')
  const place = { from: main.root, to: main.path('../copy') }
  await fillSubmodules(place)

  for (const version of ['третья', 'четвёртая']) lib.commit({ 'lib.c': version }, version)
  main.git('-C', 'lib', 'fetch', '-q', '--depth', '1', 'origin', 'main')
  main.git('-C', 'lib', 'checkout', '-q', 'FETCH_HEAD')
  const before = main.head()
  main.commit({})
  main.git('-C', '../copy', 'merge', '-q', '--ff-only', 'main')
  await fillSubmodules({ ...place, before })
  expect(main.git('-C', '../copy/lib', 'log', '--format=%s')).toBe('четвёртая')
})

test('only what the user has done in a submodule counts as his own, not one that stays behind the project', async () => {
  const main = testRepo()
  const [sdk, part] = [
    initRepo(main.path('../sdk'), { 'a.h': '' }),
    initRepo(main.path('../part'), { 'a.c': 'старое' }),
  ]
  const allowed = ['-c', 'protocol.file.allow=always']
  sdk.git(...allowed, 'submodule', '--quiet', 'add', part.root, 'part')
  sdk.commit({})
  main.git(...allowed, 'submodule', '--quiet', 'add', sdk.root, 'sdk')
  main.commit({})
  main.git(...allowed, 'submodule', '--quiet', 'update', '--init', '--recursive')
  const former = sdk.head()
  part.commit({ 'a.c': 'новое' })
  sdk.git('update-index', '--cacheinfo', `160000,${part.head()},part`)
  sdk.git('commit', '-q', '-m', 'новее')
  main.git('-C', 'sdk', ...allowed, 'pull', '-q')
  main.commit({}, 'новее')
  const own = () => ownSubmodules(main.root)
  expect([main.git('status', '--porcelain'), await own()]).toEqual([' M sdk', []])
  main.write({ 'sdk/part/a.c': 'правка' })
  expect(await own()).toEqual(['sdk'])
  main.write({ 'sdk/part/a.c': 'старое' })
  expect(await own()).toEqual([])

  // He tries the version of before, which the project has named too.
  main.git('-C', 'sdk', 'checkout', '-q', former)
  const log = '.git/modules/sdk/logs/HEAD'
  const later = String(Math.floor(Date.now() / 1000) + 60)
  main.write({ [log]: main.read(log).replace(/\d+(?= \+\d+\t.*\n$)/, later) })
  expect(await own()).toEqual(['sdk'])
})
