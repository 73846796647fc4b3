import { expect, test } from 'vitest'
import { plainFilesIn, plainListIn } from './index-file.ts'
import { ODD_NAMES, testRepo } from './testing.ts'

test('git’s index is read as git itself lists it, also in a conflict and with files that git overlooks', async () => {
  const repo = testRepo(Object.fromEntries([...ODD_NAMES, 'a.txt', 'b.txt', 'c/d.txt'].map((name) => [name, name])))
  repo.git('switch', '-q', '-c', 'other')
  repo.commit({ 'a.txt': 'other' })
  repo.git('switch', '-q', 'main')
  repo.commit({ 'a.txt': 'main' })
  expect(() => repo.git('merge', 'other')).toThrow()
  repo.git('update-index', '--assume-unchanged', 'b.txt')
  repo.git('update-index', '--skip-worktree', 'c/d.txt')
  repo.write({ 'new.txt': 'new' })
  repo.git('add', '-N', 'new.txt')

  const listed = repo.git('ls-files', '--stage', '-z')
  expect((await plainListIn(repo.path('.git')))?.toString()).toBe(listed)
  expect(await plainFilesIn(repo.path('.git'), 'overlooked')).toEqual(['b.txt', 'c/d.txt'])
  expect(await plainFilesIn(repo.path('.git'), 'in conflict')).toEqual(['a.txt', 'a.txt', 'a.txt'])
})
