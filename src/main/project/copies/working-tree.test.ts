import { appendFileSync } from 'node:fs'
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { contentAt, replaceContent } from './working-tree.ts'

test('a line that the user saves at whatever moment is not written over', async () => {
  const main = testRepo({ 'a.txt': '' })
  const file = main.path('a.txt')
  let saved = 0
  async function saveAfter(turns: number) {
    for (let passed = 0; passed < turns; passed++) await turn()
    appendFileSync(file, `${++saved}\n`)
  }
  // A little later each time, until the file has been replaced before he saves it.
  for (let replaced = 0, turns = 1; replaced < 5; turns *= 1.05) {
    const own = await contentAt(file)
    const wanted = { bytes: Buffer.concat([own!.bytes, Buffer.from('агент\n')]), mode: 0o644 }
    const [isReplaced] = await Promise.all([replaceContent(main.root, 'a.txt', own, wanted), saveAfter(turns)])
    if (isReplaced) replaced++
  }
  const lines = main.read('a.txt').trimEnd().split('\n')
  expect(lines.filter((line) => line !== 'агент')).toEqual(Array.from({ length: saved }, (_, at) => `${at + 1}`))
  expect(lines).toHaveLength(saved + 5)
})
