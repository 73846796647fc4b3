import { expect, test } from 'vitest'
import { obstacleTo } from './obstacles.ts'
import { folderAt, testRepo } from './testing.ts'

test('to look at the line ends fetches no file that the user has left on the server', async () => {
  const server = testRepo({ 'a.txt': 'a\n', 'models/b.txt': 'b\n' })
  server.git('config', 'uploadpack.allowFilter', 'true')
  server.git('config', 'uploadpack.allowAnySHA1InWant', 'true')
  const root = `${server.root}-clone`
  server.git('clone', '-q', '--filter=blob:none', '--sparse', `file://${server.root}`, root)
  const clone = folderAt(root)
  clone.git('config', 'core.filemode', 'false')
  const missing = () => clone.git('rev-list', '--objects', '--all', '--missing=print').match(/^\?.+$/gm)
  const before = missing()
  expect(before).toHaveLength(1)
  expect(await obstacleTo(root)).toBeUndefined()
  expect(missing()).toEqual(before)
  // Nor where nothing at all is checked out.
  clone.git('sparse-checkout', 'set', '--no-cone', 'nothing')
  expect(await obstacleTo(root)).toBeUndefined()
  expect(missing()).toEqual(before)
})
