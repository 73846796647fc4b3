import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderWith } from '#main/base/path-guards/testing'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { fsWrite } from '../write.ts'
import { watchTree } from './tree-watcher.ts'

const WAIT = { timeout: 10_000, interval: 10 }

async function watching(root: string) {
  const names = new Set<string>()
  const lost = vi.fn()
  const watcher = watchTree(root, { changed: (name) => names.add(name), lost })
  onTestFinished(watcher.close)
  await watcher.ready
  const heard = (name: string) => vi.waitFor(() => expect([...names]).toContain(name), WAIT)
  return { names, lost, heard }
}

test('noise and temporary files are not reported, and build folders are', async () => {
  const at = folderWith({ 'node_modules/a/b': '', '.git/index': '', 'src/dist/a': '', 'build/a': '' })
  const { names, heard } = await watching(at())
  for (const name of ['node_modules/a/b', '.git/index', 'src/dist/a', '.gitignore']) writeFileSync(at(name), 'new')
  await fsWrite(at('build/a'), 'new')
  await heard('build/a')
  expect([...names].sort()).toEqual(['.gitignore', 'build/a'])
})

test("of git's own folder only commits, branches and the index are reported", async () => {
  const branches = ['refs/heads/main', 'reftable/tables.list']
  const files = ['index.lock', 'objects/ab/c', 'config', 'index', ...branches]
  const at = folderWith(Object.fromEntries(files.map((name) => [`.git/${name}`, ''])))
  const { names, heard } = await watching(at('.git'))
  for (const name of files) writeFileSync(at(`.git/${name}`), 'new')
  for (const name of branches) await heard(name)
  expect([...names].sort()).toEqual(['index', ...branches])
})

test.each<[string, (at: (name: string) => string) => void]>([
  ['made at once', (at) => mkdirSync(at('app/new/a/b'), { recursive: true })],
  ['moved in', (at) => renameSync(at('outside'), at('app/new'))],
  ['renamed', (at) => renameSync(at('app/old'), at('app/new'))],
  [
    'made anew under its name',
    (at) => {
      renameSync(at('app/old'), at('app/new'))
      removeFolder(at('app/new'))
      mkdirSync(at('app/new/a/b'), { recursive: true })
    },
  ],
])('files are noticed in a tree that was %s', async (_, make) => {
  const at = folderWith({ 'outside/a/b/c': '', 'app/old/a/b/c': '' })
  symlinkSync('app', at('link'))
  const { heard } = await watching(at('link'))
  make(at)
  for (const name of ['new/a/b/at-once', 'new/a/b/later']) {
    writeFileSync(at(`app/${name}`), '')
    await heard(name)
  }
})

test('a folder that replaces a watched one is watched', async () => {
  const at = folderWith({ 'src/a': '' })
  const { heard } = await watching(at())
  removeFolder(at('src'))
  mkdirSync(at('src'))
  writeFileSync(at('src/b'), '')
  await heard('src/b')
})

test('a folder that is not there is lost, but not for who watches it no more', async () => {
  const missing = folderWith()('missing')
  expect((await watching(missing)).lost).toHaveBeenCalledOnce()
  const lost = vi.fn()
  const watcher = watchTree(missing, { changed: () => {}, lost })
  watcher.close()
  await watcher.ready
  expect(lost).not.toHaveBeenCalled()
})

test.runIf(process.platform === 'linux')('the end of the root is told', async () => {
  const at = folderWith({ 'app/a': '' })
  const { lost } = await watching(at('app'))
  removeFolder(at('app'))
  await vi.waitFor(() => expect(lost).toHaveBeenCalled(), WAIT)
})
