import { appendFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { contentAt, replaceContent } from './working-tree.ts'

test('a line that the user saves at whatever moment is not written over', async () => {
  const main = testRepo({ 'a.txt': '' })
  const file = main.path('a.txt')
  let saved = 0
  const saving = setInterval(() => appendFileSync(file, `${++saved}\n`), 3)
  for (let replaced = 0; replaced < 5; ) {
    const own = await contentAt(file)
    const wanted = { bytes: Buffer.concat([own!.bytes, Buffer.from('агент\n')]), mode: 0o644 }
    if (await replaceContent(main.root, 'a.txt', own, wanted)) replaced++
  }
  clearInterval(saving)
  const lines = main.read('a.txt').trimEnd().split('\n')
  expect(lines.filter((line) => line !== 'агент')).toEqual(Array.from({ length: saved }, (_, at) => `${at + 1}`))
  expect(lines).toHaveLength(saved + 5)
})
