import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { copyFiles, copyInParts } from './plain-files.ts'

function manyFiles() {
  const { path, write } = testRepo()
  const names = Array.from({ length: 1001 }, (_, at) => `${at}.js`)
  write(Object.fromEntries(names.map((name) => [`from/${name}`, name])))
  mkdirSync(path('to'))
  const mtime = new Date(1_000_000)
  const files = names.map((name) => ({ from: path(`from/${name}`), to: path(`to/${name}`), atime: mtime, mtime }))
  return { path, files }
}

test('many files are copied several at a time, without those that are gone by then', async () => {
  const { path, files } = manyFiles()
  rmSync(path('from/700.js'))
  let underWay = 0
  await copyInParts(files, async (part) => {
    underWay += 1
    await vi.waitUntil(() => underWay === 3)
    return copyFiles(part)
  })
  expect([readdirSync(path('to')).length, existsSync(path('to/700.js'))]).toEqual([1000, false])
  expect(statSync(path('to/1000.js')).mtimeMs).toBe(1_000_000)
})

test('a copying that fails has ended in all threads when it tells so', async () => {
  const { path, files } = manyFiles()
  const copying = copyInParts(files, async ([first, ...others]) => {
    if (first === files[0]) throw new Error('Диск полон')
    await new Promise(setImmediate)
    return copyFiles([first!, ...others])
  })
  await expect(copying).rejects.toThrow('Диск полон')
  expect(readdirSync(path('to')).length).toBe(501)
})
