import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { hostileRepository, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { excludeFromGit, excludeServiceFiles, includeInGit } from './git-exclude.ts'

test('each line is added once, for the repository and its worktrees', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('worktree', 'add', '-q', '../copy')
  repo.write({ '.git/info/exclude': 'own' })
  for (const folder of ['.', '../copy']) await excludeFromGit(repo.path(folder), ['/b', 'own'], '# head')
  expect(repo.read('.git/info/exclude')).toBe('own\n\n# head\n/b\n\n')
})

test('lines that come while stale ones are looked for are kept, like those of the user', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ '.git/info/exclude': 'свой\n\n# head\n/old\n/b\n\nown\n' })
  let added: Promise<void> | undefined
  await includeInGit(repo.root, '# head', async (line) => {
    added ??= excludeFromGit(repo.root, ['/.env'])
    await pause(200)
    return line === '/old'
  })
  await added
  expect(repo.read('.git/info/exclude')).toBe('свой\n\n# head\n/b\n\nown\n/.env\n')
})

test.each([
  ['', '# head\n/a\n\n'],
  ['# head\n/a\n', '# head\n/a\n\n'],
])('what the user adds at the end of the file is his own: %j', async (text, ours) => {
  const repo = testRepo({ 'a.txt': '' })
  const file = '.git/info/exclude'
  repo.write({ [file]: text })
  await excludeFromGit(repo.root, ['/a'], '# head')
  expect(repo.read(file)).toBe(ours)
  repo.write({ [file]: `${ours}/mine\n` })
  await excludeFromGit(repo.root, ['/a', '/b'], '# head')
  await includeInGit(repo.root, '# head', async () => true)
  expect(repo.read(file)).toBe('/mine\n\n')
})

test('lines go by their own heading, also when another one was written since', async () => {
  const repo = testRepo({ 'a.txt': '' })
  await excludeFromGit(repo.root, ['/a'], '# one')
  await excludeFromGit(repo.root, ['/b'], '# two')
  await excludeFromGit(repo.root, ['/c', '/d'], '# one')
  const lines = () =>
    repo
      .read('.git/info/exclude')
      .split('\n')
      .filter((line) => /^\/|^# (?:one|two)/.test(line))
  await includeInGit(repo.root, '# two', async () => true)
  expect(lines()).toEqual(['# one', '/a', '# one', '/c', '/d'])
  await includeInGit(repo.root, '# one', async (line) => line !== '/d')
  expect(lines()).toEqual(['# one', '/d'])
})

test.each(['exclude', 'infoFolder'] as const)(
  'a link leads out only when the user trusts the folder: %s',
  async (trap) => {
    const { home } = testRepo()
    const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
    await excludeServiceFiles(repo.root)
    await expect(excludeFromGit(repo.root, ['/;touch ran;'])).rejects.toThrow('выходит за пределы папки')
    expect(repo.marks()).toEqual([])
    await trustFolder(repo.root)
    await excludeFromGit(repo.root, ['/a'])
    expect(repo.marks()).toEqual(['exclude'])
  },
)

test('all traps of a hostile repository can be set at once', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'))
  await excludeServiceFiles(repo.root)
  expect(repo.marks()).toEqual([])
})
