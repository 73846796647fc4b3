import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { folderWith } from '#main/base/path-guards/testing'
import { fsDelete, fsMkdir, fsRename, fsStat } from './entries.ts'
import { fsTree } from './folders.ts'

const list = (root: string, dir = '', showHidden = false) => fsTree(root, dir, { showHidden })

test('a level lists folders first, in the order in which people count', async () => {
  const at = folderWith({ 'src10/a': '', 'src2/a': '', 'dist/a': '', '.git/a': '', '.cache/a': '', 'a.txt': 'abc' })
  symlinkSync('/etc', at('etc'))
  const level = await list(at())
  expect(level.map(({ name, kind, heavy }) => [name, kind, heavy])).toEqual([
    ['dist', 'dir', true],
    ['src2', 'dir', undefined],
    ['src10', 'dir', undefined],
    ['a.txt', 'file', undefined],
    ['etc', 'symlink', undefined],
  ])
  expect(level[3]).toMatchObject({ size: 3, path: at('a.txt') })
  expect((await list(at(), '', true)).filter(({ hidden }) => hidden)).toMatchObject([{ name: '.cache' }])
})

test('links and paths that lead out of the project are refused, and a pipe is not waited for', async () => {
  const at = folderWith()
  symlinkSync('/etc', at('etc'))
  execFileSync('mkfifo', [at('pipe')])
  await expect(list(at(), at('etc'))).rejects.toThrow('выходит за пределы папки')
  await expect(list(at(), '/etc')).rejects.toThrow('выходит за пределы папки')
  await expect(list('//server/share')).rejects.toThrow('сетевые')
  await expect(list(at(), 'pipe')).rejects.toThrow('не удалось прочитать папку')
})

test('a name that begins with two dots leads nowhere else', async () => {
  const at = folderWith({ '..data/inner': '' })
  expect(await list(at(), at('..data'))).toMatchObject([{ name: 'inner' }])
})

test('a project that is opened through a link has its paths below the link', async () => {
  const at = folderWith({ 'real/src/a.ts': '' })
  symlinkSync('real', at('link'))
  expect(await list(at('link'), at('link/src'))).toMatchObject([{ path: at('link/src/a.ts') }])
})

test('a new folder comes with its parents', async () => {
  const at = folderWith()
  await fsMkdir(at('new/deep'))
  expect(existsSync(at('new/deep'))).toBe(true)
  await expect(fsMkdir(' ')).rejects.toThrow('пустой путь')
  const both = await Promise.allSettled([fsMkdir(at('new/project-1'), true), fsMkdir(at('new/project-1'), true)])
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
})

test('the facts of a link name the version of its target', async () => {
  const at = folderWith({ a: 'abc' })
  symlinkSync('a', at('link'))
  expect(await fsStat(at('link'))).toMatchObject({ kind: 'symlink', targetMtime: statSync(at('a')).mtimeMs })
  expect(await fsStat('//server/a')).toEqual({ exists: false })
})

test('renaming replaces nothing, not even a link to nothing', async () => {
  const at = folderWith({ a: 'first', b: 'second' })
  symlinkSync('gone', at('link'))
  for (const taken of ['b', 'link']) await expect(fsRename(at('a'), at(taken))).rejects.toThrow('такое имя уже занято')
  await fsRename(at('a'), at('a'))
  await fsRename(at('a'), at('A'))
  await fsRename(at('A'), at('new/c'))
  expect(readFileSync(at('new/c'), 'utf8')).toBe('first')
})

test('what the trash refuses stays', async () => {
  const at = folderWith({ a: '' })
  await expect(fsDelete(at('a'), () => Promise.reject(new Error('EXDEV')))).rejects.toThrow('Файл не удалён.')
  expect(existsSync(at('a'))).toBe(true)
})
