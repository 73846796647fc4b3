import { expect, test } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { gitAction } from './actions.ts'
import { gitRevision } from './revisions.ts'
import { testRepo } from './testing.ts'
import { commitUnasked } from './unasked.ts'

/** As lint-staged before 15.3 does when a check fails. `takes`: what it does with the stash. */
const refusal = (takes: string, earlier = '') => `
  ${earlier}
  own=$(git stash create)
  echo '[STARTED] Reverting to original state because of errors...'
  git reset -q --hard HEAD
  ${takes}
  exit 1`

/** Two files with edits, one of which is staged and written on since, and one that is new. */
async function editedRepo() {
  const repo = testRepo({ 'a.txt': '1\n', 'b.txt': '1\n', 'c.txt': '1\n' })
  await trustFolder(repo.root)
  repo.git('config', 'user.name', 'Аня')
  repo.git('config', 'user.email', 'anya@example.invalid')
  repo.write({ 'a.txt': 'чужое\n', 'c.txt': 'чужое\n', 'their.txt': 'чужое\n' })
  repo.git('add', 'a.txt', 'their.txt')
  const others = repo.git('stash', 'create')
  repo.git('reset', '-q', '--hard')
  repo.write({ 'a.txt': 'в индексе\n', 'new.txt': 'новое\n' })
  repo.git('add', 'a.txt', 'new.txt')
  repo.write({ 'a.txt': 'правлю дальше\n', 'b.txt': 'правлю\n' })
  const state = () => [repo.git('status', '--porcelain'), repo.git('diff', 'HEAD'), repo.git('diff', '--cached')]
  const commit = async () =>
    gitAction({ root: repo.root, revision: await gitRevision(repo.root), action: { kind: 'commit', message: 'x' } })
  return { ...repo, others, state, commit }
}

test.each([
  ['gives back another worktree’s edits', (others: string) => `git stash apply -q --index ${others}`],
  ['finds none to give back', () => 'echo "lint-staged automatic backup is missing!"'],
])('the user’s edits are there again when a hook that refuses his commit %s', async (_, takes) => {
  const repo = await editedRepo()
  const before = repo.state()
  repo.hook('pre-commit', refusal(takes(repo.others)))
  expect(await repo.commit()).toMatchObject({ ok: false, error: expect.stringContaining('Reverting') })
  expect(repo.state()).toEqual(before)
})

test.each([
  ['writes once the right edits are back', 'git stash apply -q --index $own; echo агент > b.txt; echo агент > c.txt'],
  ['has committed meanwhile', 'echo агент > b.txt; echo агент > c.txt; git commit -q --no-verify -am x'],
  [
    'has written to all edited files before lint-staged began',
    'git stash apply -q --index $own',
    'for file in a.txt b.txt c.txt new.txt; do echo агент > $file; done',
  ],
])('what somebody else %s stays', async (_, takes, earlier = '') => {
  const repo = await editedRepo()
  repo.hook('pre-commit', refusal(takes, earlier))
  expect((await repo.commit()).ok).toBe(false)
  expect(['b.txt', 'c.txt'].map(repo.read)).toEqual(['агент\n', 'агент\n'])
})

test('work that the application commits for an agent is there again too', async () => {
  const repo = await editedRepo()
  repo.hook('pre-commit', refusal(`git stash apply -q --index ${repo.others}`))
  await expect(commitUnasked(repo.root, 'x')).rejects.toThrow('Reverting')
  expect(['a.txt', 'b.txt', 'c.txt', 'new.txt'].map(repo.read)).toEqual([
    'правлю дальше\n',
    'правлю\n',
    '1\n',
    'новое\n',
  ])
  expect(repo.has('their.txt')).toBe(false)
})
