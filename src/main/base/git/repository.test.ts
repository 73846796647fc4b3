import { mkdirSync, rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { commitAt } from './commits.ts'
import { prefixOf, recordedAt, tipOf, topLevelOrNone } from './repository.ts'
import { operationIn } from './status.ts'
import { testRepo } from './testing.ts'
import { conflictsIn } from './working-tree.ts'

test('a branch is found wherever git keeps it, and no longer once it is gone', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const first = repo.head()
  repo.git('branch', 'work/one')
  repo.git('branch', 'work/one-more')
  repo.git('pack-refs', '--all')
  expect(await Promise.all(['main', 'work/one', 'work'].map((name) => tipOf(repo.root, name)))).toEqual([
    first,
    first,
    '',
  ])
  repo.commit({ 'a.txt': 'new' })
  expect(await tipOf(repo.root, 'main')).toBe(repo.head())
  repo.git('branch', '-D', 'work/one')
  expect(await recordedAt(repo.root, 'refs/heads/work/one')).toBe('')
  // Only git itself can read such a table.
  mkdirSync(repo.path('.git/reftable'))
  expect(await recordedAt(repo.root, 'refs/heads/work/one')).toBeUndefined()
})

test('a cherry-pick under way is seen also where git notes it in its table of references', async () => {
  const repo = testRepo({ 'a.txt': '' })
  mkdirSync(repo.path('.git/reftable'))
  expect(await operationIn(repo.root)).toBeUndefined()
  // An older git reads no such table, but this file in the same way.
  repo.write({ '.git/packed-refs': `${repo.head()} CHERRY_PICK_HEAD\n` })
  expect(await operationIn(repo.root)).toBe('cherry-pick')
})

test('a repository that git cannot open is none that is missing', async () => {
  const repo = testRepo({ 'a.txt': '' })
  expect(await topLevelOrNone(repo.root)).toBe(repo.root)
  const settings = repo.read('.git/config')
  repo.write({ '.git/config': `${settings}[core` })
  await expect(topLevelOrNone(repo.root)).rejects.toThrow('bad config line')
  repo.write({ '.git/config': settings })
  rmSync(repo.path('.git/HEAD'))
  repo.git('init', '-q', '--bare', `${repo.home}/bare`)
  const folders = [repo.root, repo.home, `${repo.home}/bare`]
  expect(await Promise.all(folders.map(topLevelOrNone))).toEqual(['', '', ''])
})

test('a commit tells its tree, its parents and its subject, and a merge its conflicts until they are resolved', async () => {
  const repo = testRepo({ 'a.txt': 'one\n', 'inner/b.txt': '' })
  const first = repo.head()
  expect(await commitAt(repo.root)).toMatchObject({ parents: [], subject: 'начало' })
  repo.git('switch', '-q', '-c', 'other')
  repo.commit({ 'a.txt': 'two\n' }, 'другое')
  const other = { tree: repo.git('rev-parse', 'HEAD^{tree}'), parents: [first], subject: 'другое' }
  expect(await commitAt(repo.root)).toEqual(other)
  repo.git('switch', '-q', 'main')
  repo.commit({ 'a.txt': 'three\n' })
  expect(await conflictsIn(repo.root)).toEqual([])
  expect(() => repo.git('merge', '-q', 'other')).toThrow()
  expect(await conflictsIn(repo.path('inner'))).toEqual(['a.txt'])
  repo.git('add', 'a.txt')
  expect(await conflictsIn(repo.root)).toEqual([])
  expect([await prefixOf(repo.root), await prefixOf(repo.path('inner'))]).toEqual(['', 'inner'])
})
