import { statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { runGit } from './runner.ts'
import { keepTakenOut } from './taken-out.ts'
import { folderAt, testRepo } from './testing.ts'

test('what was only taken out of git stays where others get that, and what was deleted goes', async () => {
  const main = testRepo({ 'base.db': 'записи', 'uploads/a.png': '', 'old.ts': '', 'src/a.ts': '' })
  const other = folderAt(`${main.root}-other`)
  main.git('worktree', 'add', '-q', '-b', 'other', other.root)
  other.git('rm', '-rq', '--cached', 'base.db', 'uploads')
  other.git('rm', '-q', 'old.ts')
  other.commit({ '.gitignore': 'base.db\nuploads/\n' })
  const commit = other.head()
  const { ino } = statSync(main.path('base.db'))

  const merge = (...how: string[]) =>
    keepTakenOut(main.root, { commit, origin: other.root }, () => runGit(main.root, ['merge', ...how]))
  await expect(merge('--ff-only', 'nowhere')).rejects.toThrow()
  await merge('--ff-only', 'other')
  expect([main.has('old.ts'), main.has('uploads/a.png'), main.git('status', '--porcelain')]).toEqual([false, true, ''])
  // The very same file: a server may have it open.
  expect(statSync(main.path('base.db')).ino).toBe(ino)
})
