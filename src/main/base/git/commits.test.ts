import { expect, test } from 'vitest'
import { differences } from './commits.ts'
import { testRepo } from './testing.ts'
import { trackedIn } from './working-tree.ts'

test('what differs from a branch is looked at anew when that has moved', async () => {
  const repo = testRepo({ 'a.txt': 'one\n' })
  const first = repo.head()
  const names = async () => [...(await differences(repo.root, first, 'HEAD')).keys()]
  expect(await names()).toEqual([])
  repo.commit({ 'b.txt': '' })
  expect(await names()).toEqual(['b.txt'])
})

test('tracked files are found from a folder of the project, with and without a submodule in it', async () => {
  const repo = testRepo({ 'web/.mcp.json': '', 'web/skills/a/b.md': '', 'web/skills.md': '', 'skills/c.md': '' })
  const found = () => trackedIn(repo.path('web'), ['.mcp.json', 'skills'])
  expect(await found()).toEqual(['.mcp.json', 'skills/a/b.md'])
  repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.head()},module`)
  expect(await found()).toEqual(['.mcp.json', 'skills/a/b.md'])
})
