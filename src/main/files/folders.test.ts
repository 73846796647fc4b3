import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { fsMkdir, fsTree } from './folders.ts'

const root = mkdtempSync(join(tmpdir(), 'files-'))
afterAll(() => rmSync(root, { recursive: true }))

test('a level lists folders first, in the order in which people count', async () => {
  for (const name of ['src10', 'src2', '.git', '.cache']) mkdirSync(join(root, name))
  writeFileSync(join(root, 'a.txt'), 'abc')
  symlinkSync('/etc', join(root, 'etc'))
  const level = await fsTree(root, '', false)
  expect(level.map(({ name, kind }) => [name, kind])).toEqual([
    ['src2', 'dir'],
    ['src10', 'dir'],
    ['a.txt', 'file'],
    ['etc', 'symlink'],
  ])
  expect(level[2]).toMatchObject({ size: 3, path: join(root, 'a.txt') })
  expect((await fsTree(root, '', true)).map(({ name }) => name)).toContain('.cache')
})

test('links and paths that lead out of the project are refused', async () => {
  await expect(fsTree(root, join(root, 'etc'), false)).rejects.toThrow('вне папки проекта')
  await expect(fsTree(root, '/etc', false)).rejects.toThrow('вне папки проекта')
  await expect(fsTree('//server/share', '', false)).rejects.toThrow('сетевые')
})

test('a name that begins with two dots leads nowhere else', async () => {
  mkdirSync(join(root, '..data/inner'), { recursive: true })
  expect(await fsTree(root, join(root, '..data'), false)).toMatchObject([{ name: 'inner' }])
})

test('a new folder comes with its parents', async () => {
  await fsMkdir(join(root, 'new/deep'))
  expect(existsSync(join(root, 'new/deep'))).toBe(true)
  await expect(fsMkdir(' ')).rejects.toThrow('пустой путь')
})
