import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { treesInThread } from './thread.ts'

test('of copies that are filled at the same time one is filled by many threads', async () => {
  const { path, write } = testRepo()
  write({
    'package.json': '{"type":"module"}',
    'copy-contents.js': `import { parentPort, workerData } from 'node:worker_threads'
      parentPort.postMessage({ value: workerData.name })`,
  })
  const { bringTrees } = treesInThread(dirname(path('copy-contents.js')))
  const bring = () => bringTrees({ repo: '', copy: '', trees: [] })
  expect(await Promise.all([bring(), bring(), bring()])).toEqual(['bringInParts', 'bringTrees', 'bringTrees'])
  expect(await bring()).toBe('bringInParts')
})
