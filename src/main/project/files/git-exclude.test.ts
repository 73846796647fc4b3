import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostileRepository, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { excludeFromGit, excludeServiceFiles } from './git-exclude.ts'

test('each line is added once, for the repository and its worktrees', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('worktree', 'add', '-q', '../copy')
  repo.write({ '.git/info/exclude': 'own' })
  for (const folder of ['.', '../copy']) await excludeFromGit(repo.path(folder), ['/b', 'own'], '# head')
  expect(repo.read('.git/info/exclude')).toBe('own\n\n# head\n/b\n')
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
