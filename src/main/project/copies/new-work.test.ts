import { expect, test, vi } from 'vitest'
import { folderAt, type TestFolder, testRepo } from '#main/base/git/testing'
import { newWork } from './new-work.ts'
import { copyLocation } from './pane-copy.ts'

/** A project on `main`, and a pane's copy that has released one commit and made two since. */
function project() {
  const main = testRepo({ 'a.txt': 'one\ntwo\nthree\n' })
  const { copy, branch } = copyLocation(main.root, 'p')
  main.git('worktree', 'add', '-q', '-b', branch, copy)
  const place = { repo: main.root, copy, branch, cwd: copy, paneId: 'p', links: [], createdAt: 0, target: 'main' }
  const own = folderAt(copy)
  const release = () => main.git('merge', '-q', '--ff-only', branch)
  return { main, own, release, branch, place }
}

type Step = (main: TestFolder, branch: string, released: string) => void

const squash: Step = (main, branch) => {
  main.git('merge', '--squash', branch)
  main.git('commit', '-q', '-m', 'запрос на слияние')
}

test.each<[string, string[], Step]>([
  ['nothing happened', ['второе', 'третье'], () => {}],
  ['the release was taken back', ['второе', 'третье'], (main) => main.git('reset', '-q', '--hard', 'HEAD~1')],
  [
    'the user pulled with rebase, and a colleague went on with the same line',
    ['второе', 'третье'],
    (main) => {
      main.git('checkout', '-q', '-b', 'origin', 'HEAD~1')
      main.commit({ 'other.txt': '' })
      main.git('rebase', '-q', 'origin', 'main')
      main.commit({ 'a.txt': 'ONE by a colleague\ntwo\nthree\n' })
    },
  ],
  ['a pull request was squashed', [], squash],
  [
    'a pull request was squashed, and a colleague went on with the same lines',
    [],
    (...step) => {
      squash(...step)
      step[0].commit({ 'a.txt': 'совсем другое\n' })
    },
  ],
  [
    'a pull request was squashed, and the user has begun his next branch there',
    [],
    (...step) => {
      step[0].git('checkout', '-q', '-b', 'next')
      squash(...step)
    },
  ],
  ['the first of the commits was picked', ['третье'], (main, branch) => main.git('cherry-pick', `${branch}~1`)],
  [
    'all was merged and taken back, and another branch is checked out',
    [],
    (main, branch) => {
      main.git('merge', '-q', branch)
      main.git('reset', '-q', '--hard', 'HEAD~3')
      main.git('checkout', '-q', '-b', 'other')
    },
  ],
])('%s: new is %j', async (_name, expected, happens) => {
  const { main, own, release, branch, place } = project()
  own.commit({ 'a.txt': 'ONE\ntwo\nthree\n' }, 'первое')
  release()
  own.commit({ 'a.txt': 'ONE\ntwo\nTHREE\n' }, 'второе')
  own.commit({ 'b.txt': 'b\n' }, 'третье')
  happens(main, branch, own.head())
  const { commits } = await newWork(place)
  expect(commits.map((commit) => own.git('log', '-1', '--format=%s', commit))).toEqual(expected)
})

test('however often somebody asks, the repository gets no more objects', async () => {
  const { main, own, place } = project()
  own.commit({ 'b.txt': 'b\n' })
  own.commit({ 'c.txt': 'c\n' })
  main.commit({ 'a.txt': 'дальше\n' })
  const askAt = async (date: string) => {
    for (const name of ['GIT_AUTHOR_DATE', 'GIT_COMMITTER_DATE']) vi.stubEnv(name, date)
    expect((await newWork(place)).commits).toHaveLength(2)
    return main.git('count-objects')
  }
  expect(await askAt('2030-01-01T12:00:00Z')).toBe(await askAt('2030-01-01T12:00:20Z'))
})
