import { copyFileSync, readFileSync, renameSync, statfsSync, statSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { pretendWindows } from '../../../../../tests/as-windows.ts'
import { openProject } from '../testing.ts'
import { copyFiles } from './plain-files.ts'
import { bringTrees } from './trees.ts'

vi.mock('node:fs', { spy: true })

test('packages that a program has in use under Windows are brought once it has ended', async () => {
  const { path, read, write } = testRepo()
  write({ 'shop/node_modules/dep/a.js': 'new', 'copy/node_modules/dep/a.js': 'old' })
  const job = { repo: path('shop'), copy: path('copy'), trees: [{ path: 'node_modules', kind: 'packages' as const }] }
  pretendWindows()
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('held'), { code: 'EPERM', syscall: 'rename' })
  })
  expect(await bringTrees(job, copyFiles)).toEqual({ brought: [], leftOut: [], noRoom: [] })
  expect(read('copy/node_modules/dep/a.js')).toBe('old')
  expect((await bringTrees(job, copyFiles)).brought).toHaveLength(1)
  expect(read('copy/node_modules/dep/a.js')).toBe('new')
})

test.each([
  ['its own large programs, since there nobody replaces one that the user runs', 1000, 1],
  ['the same large programs where the disk has no room for more', 50, 2],
  ['the same ones there also when it gets its packages back', 50, 2, true],
])('under Windows a copy has %s', async (_, megabytes, names, isReturn = false) => {
  const { path, write } = testRepo()
  write({ 'shop/node_modules/dep/engine.node': Buffer.alloc(17_000_000), 'copy/a.txt': '' })
  pretendWindows()
  // The first one tries whether the disk clones files.
  vi.mocked(copyFileSync).mockImplementationOnce(() => {
    throw new Error('EOPNOTSUPP')
  })
  // A fifth of it may be taken.
  vi.mocked(statfsSync).mockReturnValueOnce({ bavail: megabytes, bsize: 1_000_000 } as never)
  const trees = [{ path: 'node_modules', kind: 'packages' as const }]
  const { brought } = await bringTrees({ repo: path('shop'), copy: path('copy'), trees, isReturn }, copyFiles)
  expect([brought.length, statSync(path('copy/node_modules/dep/engine.node')).nlink]).toEqual([1, names])
})

test('what the disk had no room for comes into the copy at the next start after some was made', async () => {
  const { main, app } = await openProject({ '.gitignore': 'data/\nnode_modules/\n' })
  main.write({ 'node_modules/dep/a.js': 'dep', 'data/a.txt': 'данные' })
  const startedOnFullDisk = (paneId: string) => {
    vi.mocked(copyFileSync).mockImplementationOnce(() => {
      throw new Error('no clones here')
    })
    vi.mocked(statfsSync).mockReturnValueOnce({ bavail: 1, bsize: 4 } as ReturnType<typeof statfsSync>)
    return started(paneId)
  }
  const started = async (paneId: string) => {
    const { extras, has, write } = await app.launch(paneId)
    const told = readFileSync(extras.promptFiles?.plain ?? '', 'utf8')
    const lacking = /в основной папке: (.+?)\. Там/.exec(told)?.[1]
    return { write, state: [has('node_modules/dep/a.js'), has('data/a.txt'), lacking] }
  }
  expect((await startedOnFullDisk('pane-a')).state).toEqual([false, false, 'node_modules, data'])
  expect((await started('pane-a')).state).toEqual([true, true, undefined])
  // Or its agent has made them itself.
  const { write } = await startedOnFullDisk('pane-b')
  write({ 'node_modules/dep/a.js': 'own', 'data/a.txt': 'own' })
  expect((await started('pane-b')).state).toEqual([true, true, undefined])
})

test('where not all packages fit into a copy, it has those of its workspace', async () => {
  const main = testRepo({ 'a.txt': '' })
  const copy = folderAt(`${main.root}-copy`)
  copy.write({ 'a.txt': '' })
  const sizes = { part1: 30, part2: 40, part9: 70, 'part9/app': 200 }
  const trees = Object.keys(sizes).map((folder) => ({ path: `${folder}/node_modules`, kind: 'packages' as const }))
  for (const [folder, size] of Object.entries(sizes)) {
    main.write({ [`${folder}/node_modules/dep/index.js`]: 'x'.repeat(size) })
  }
  // The first one tries whether the disk clones files.
  vi.mocked(copyFileSync).mockImplementationOnce(() => {
    throw new Error('EOPNOTSUPP')
  })
  // A fifth of it may be taken.
  vi.mocked(statfsSync).mockReturnValue({ bavail: 550, bsize: 1 } as never)
  const { brought, noRoom } = await bringTrees({ repo: main.root, copy: copy.root, trees, sub: 'part9' }, copyFiles)
  expect(brought.map(({ path }) => path)).toEqual(['part9/node_modules', 'part1/node_modules'])
  expect(noRoom.sort()).toEqual(['part2/node_modules', 'part9/app/node_modules'])
  // Large disks, too, may run out of places for files, and then refuse any program a new one. Some make these numbers up.
  for (const [files, brought] of [
    [99, ['part9/node_modules', 'part9/app/node_modules']],
    [30, Object.keys(sizes).map((folder) => `${folder}/node_modules`)],
  ] as const) {
    vi.mocked(copyFileSync).mockImplementationOnce(() => {
      throw new Error('EOPNOTSUPP')
    })
    vi.mocked(statfsSync).mockReturnValueOnce({ bavail: 1e9, bsize: 1, files, ffree: 30 } as never)
    const few = await bringTrees({ repo: main.root, copy: copy.root, trees, sub: 'part9' }, copyFiles)
    expect(few.brought.map(({ path }) => path).sort()).toEqual(brought.toSorted())
  }
  // What was taken out to save room comes back whole.
  const back = await bringTrees({ repo: main.root, copy: copy.root, trees, isReturn: true }, copyFiles)
  expect(back.noRoom).toEqual([])
})

test('what Android has compiled in packages of the main folder neither comes into copies nor keeps the packages out', async () => {
  const main = testRepo({ 'a.txt': '' })
  const copy = folderAt(`${main.root}-copy`)
  copy.write({ 'a.txt': '' })
  const ofPackage = ['index.js', 'build/index.js', 'android/build.gradle', 'android/build/outputs/a.aar']
  const compiled = ['android/.cxx/Debug/CMakeCache.txt', 'android/build/intermediates/cxx/a.o']
  for (const name of ofPackage) main.write({ [`node_modules/screens/${name}`]: 'x' })
  for (const name of compiled) main.write({ [`node_modules/screens/${name}`]: 'x'.repeat(1000) })
  vi.mocked(copyFileSync).mockImplementationOnce(() => {
    throw new Error('EOPNOTSUPP')
  })
  vi.mocked(statfsSync).mockReturnValue({ bavail: 1000, bsize: 1 } as never)
  const trees = [{ path: 'node_modules', kind: 'packages' as const }]
  expect((await bringTrees({ repo: main.root, copy: copy.root, trees }, copyFiles)).noRoom).toEqual([])
  const brought = [...ofPackage, ...compiled].filter((name) => copy.has(`node_modules/screens/${name}`))
  expect(brought).toEqual(ofPackage)
})
