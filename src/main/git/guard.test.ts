import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { trustFolder } from '#main/trust'
import { gitAction } from './actions.ts'
import { gitDiff } from './diff.ts'
import { runGit, runGitWithHooks } from './runner.ts'
import { gitLog, gitStatus } from './status.ts'
import { folderAt, hostileRepository, PROGRAM_TRAPS, testRepo } from './testing.ts'
import { getGitInfo, listWorktrees } from './worktrees.ts'

vi.setConfig({ testTimeout: 240_000 })

const AUTHOR = ['-c', 'user.name=Аня', '-c', 'user.email=anya@example.invalid']

/** The kinds of steps that the application takes by itself. */
const STEPS: Record<string, (root: string) => Promise<unknown>> = {
  status: gitStatus,
  log: (root) => gitLog(root, 5),
  diff: (root) => gitDiff(root, 'evil.txt', { staged: false }),
  info: (root) => Promise.all([getGitInfo(root), listWorktrees(root)]),
  'list of changes': (root) => runGit(root, ['status', '--porcelain', '--untracked-files=all']),
  'changes since the last commit': (root) => runGit(root, ['diff', '--name-only', 'HEAD']),
  worktree: (root) => runGitWithHooks(root, ['worktree', 'add', '-q', '-b', 'copy', `${root}-copy`, 'HEAD']),
  add: (root) => runGit(root, ['add', '-A']),
  commit: (root) => runGitWithHooks(root, [...AUTHOR, 'commit', '-q', '--include', '-m', 'x', '--', '.']),
  merge: (root) => runGitWithHooks(root, [...AUTHOR, 'merge', '-q', '--no-edit', 'other']),
}

test.each(PROGRAM_TRAPS)('nothing runs before the user trusts the folder: %s', async (trap) => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
  const ran: Record<string, string[]> = {}
  for (const [step, run] of Object.entries(STEPS)) {
    await run(repo.root).catch(() => {}) // some can't be done without the program
    if (repo.marks().length > 0) ran[step] = repo.marks()
  }
  expect(ran).toEqual({})
})

test('in a folder that the user trusts hooks and filters run as in his terminal', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'own'), join(home, 'marks'), ['hooks', 'filter'])
  await trustFolder(repo.root)
  await runGitWithHooks(repo.root, [...AUTHOR, 'commit', '-qam', 'x'])
  expect(repo.marks()).toEqual(expect.arrayContaining(['clean', 'pre-commit']))
})

test('an ordinary project needs no trust: its hooks wait for the user’s own commit, and git-lfs works', async () => {
  const repo = testRepo({ '.gitattributes': '*.bin filter=lfs\n', 'a.bin': 'one\n', 'a.txt': 'one\n' })
  folderAt(repo.home).write({ 'bin/git-lfs': '#!/bin/sh\necho "$1" >> ~/lfs\ntr A-Z a-z\n' }, 0o755)
  vi.stubEnv('PATH', `${repo.home}/bin:${process.env.PATH}`)
  repo.write({ '.husky/pre-commit': '#!/bin/sh\necho >> ~/husky\n' }, 0o755)
  const settings = {
    'core.hooksPath': '.husky',
    'filter.lfs.clean': 'git-lfs clean -- %f',
    'filter.lfs.required': 'true',
  }
  const user = { 'user.name': 'Аня', 'user.email': 'anya@example.invalid' }
  for (const [key, value] of Object.entries({ ...settings, ...user })) repo.git('config', key, value)

  repo.write({ 'a.bin': 'ONE\n', 'a.txt': 'two\n' })
  const { files, error } = await gitStatus(repo.root)
  expect([error, files.map(({ path }) => path)]).toEqual([undefined, ['.husky/pre-commit', 'a.txt']])
  await runGitWithHooks(repo.root, ['commit', '-qam', 'сама'])
  expect([repo.has('../lfs'), repo.has('../husky')]).toEqual([true, false])

  const act = async (action: object) =>
    gitAction({ root: repo.root, revision: (await gitStatus(repo.root)).revision, action })
  await act({ kind: 'stage', paths: ['.husky/pre-commit'] })
  expect(await act({ kind: 'commit', message: 'моя' })).toMatchObject({ ok: true })
  expect(repo.has('../husky')).toBe(true)
})
