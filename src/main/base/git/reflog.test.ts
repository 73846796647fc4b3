import { mkdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { isMade, placesOf, reflogOf } from './reflog.ts'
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

test.each<[string, boolean, ...string[]]>([
  ['merged with others', true, 'merge', '--no-ff', '--no-edit'],
  ['picked', true, 'cherry-pick', '--allow-empty'],
  ['fast-forwarded to', false, 'merge'],
  ['fast-forwarded to with a message', false, 'merge', '-m', 'работа'],
  ['picked as it is', false, 'cherry-pick', '--ff'],
  ['reset to', false, 'reset', '--hard'],
  ['rebased onto', false, 'rebase'],
])('git’s journal tells of a commit that was %s whether it was made there', async (_, made, ...step) => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('branch', 'other', repo.git('commit-tree', '-p', 'HEAD', '-m', 'чужое', 'HEAD^{tree}'))
  // Within the same second a picked commit would be the same one.
  repo.git('-c', 'user.name=Другой', ...step, 'other')
  const places = (await reflogOf(repo.root, 'HEAD')).filter(({ commit }) => commit === repo.head())
  expect(places.some(isMade)).toBe(made)
})
