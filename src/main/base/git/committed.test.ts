import { expect, test } from 'vitest'
import { committedChanges, committedDiff } from './committed.ts'
import { ODD_NAMES, testRepo } from './testing.ts'

test('a commit can be looked into, the first one too, and so can several at once', async () => {
  const odd = Object.fromEntries(ODD_NAMES.map((name) => [name, 'x\n']))
  const repo = testRepo({ 'a.txt': 'один\nдва\nтри\n', 'gone.txt': '1\n', ...odd })
  const first = repo.head()
  repo.git('mv', 'a.txt', 'b.txt')
  repo.git('rm', '-q', 'gone.txt')
  repo.commit({ 'b.txt': 'один\nдва\nтри\nчетыре\n', 'c.bin': Buffer.from([0, 1]) })
  const second = repo.head()
  repo.commit({ 'd.txt': 'd\n' })

  const filesOf = async (range: { from?: string; to: string }) => (await committedChanges(repo.root, range)).files
  const inSecond = [
    { path: 'b.txt', status: 'renamed', renamedFrom: 'a.txt', add: 1, del: 0 },
    { path: 'c.bin', status: 'added', binary: true },
    { path: 'gone.txt', status: 'deleted', add: 0, del: 1 },
  ]
  const matching = (files: object[]) => files.map((file) => expect.objectContaining(file))
  expect(await filesOf({ to: second })).toEqual(matching(inSecond))
  expect(await filesOf({ from: first, to: repo.head() })).toEqual(
    matching([...inSecond.slice(0, 2), { path: 'd.txt', status: 'added' }, inSecond[2]!]),
  )
  expect((await filesOf({ to: first })).map(({ path }) => path).toSorted()).toEqual(
    ['a.txt', 'gone.txt', ...ODD_NAMES].toSorted(),
  )
  const { diff } = await committedDiff(repo.root, { to: second }, ['b.txt', 'a.txt'])
  expect(diff.split('\n').filter((line) => /^[+-]/.test(line))).toEqual(['--- a/a.txt', '+++ b/b.txt', '+четыре'])
  expect(await committedDiff(repo.root, { to: first }, ['*.txt'])).toMatchObject({ ok: true, path: '*.txt' })
})

test.each(['HEAD', '--output=x', ''])('%j is no commit', async (to) => {
  expect(await committedChanges(testRepo({ a: '1' }).root, { to })).toEqual({ files: [], error: 'Некорректный коммит' })
})
