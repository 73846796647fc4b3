import { mkdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { placesOf, reflogOf } from './reflog.ts'
import { folderAt, testRepo } from './testing.ts'

test('the places of a branch are the same whether its log is read or git has to tell', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const first = repo.head()
  repo.git('commit', '-q', '--allow-empty', '-m', 'a > 1 +0000\u2028b')
  const second = repo.head()
  repo.git('worktree', 'add', '-q', '-b', 'work/one', `${repo.home}/copy`, first)
  const copy = folderAt(`${repo.home}/copy`)
  copy.git('checkout', '-q', '--detach', second)
  copy.git('checkout', '-q', 'work/one')

  const ask = () =>
    Promise.all([
      reflogOf(repo.root, 'refs/heads/main'),
      reflogOf(copy.root, 'refs/heads/work/one'),
      reflogOf(copy.root, 'HEAD'),
      reflogOf(repo.root, 'refs/heads/none'),
      placesOf(copy.root, 'main'),
    ])
  const read = await ask()
  expect(read[0].map(({ commit, said }) => [commit, said])).toEqual([
    [second, 'commit: a > 1 +0000\u2028b'],
    [first, 'commit (initial): начало'],
  ])
  expect(read[2].map(({ commit, said }) => [commit, said]).slice(0, 2)).toEqual([
    [first, `checkout: moving from ${second} to work/one`],
    [second, `checkout: moving from work/one to ${second}`],
  ])
  expect(read[4]).toEqual([second, second, first])
  // Only git itself can read such a table, and of each place it doesn't tell what was before.
  mkdirSync(repo.path('.git/reftable'))
  expect(read).toMatchObject(await ask())
})
