import { spawnSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { moveTo, wholly } from './moves.ts'
import { GitError } from './process.ts'
import { cutOffAt, testRepo } from './testing.ts'

const LONG = { 'a.txt': 'A\n'.repeat(50_000) }
/** Git writes its index after the files, and such names make it long. */
const LONG_NAMES = Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`${n}`.padStart(250, '0'), `${n}`]))

/** Stands at the first of two commits. The second one also has a folder in the place of a file. */
function project(more: Record<string, string> = LONG) {
  const repo = testRepo({ 'a.txt': 'a\n', 'b.txt': 'b\n', 'gone.txt': '', notes: 'заметки\n' })
  const start = repo.head()
  for (const name of ['gone.txt', 'notes']) rmSync(repo.path(name))
  repo.commit({ 'a.txt': 'A\n', 'b.txt': 'B\n', 'c.txt': 'C\n', 'notes/a.md': 'новое\n', ...more })
  const coming = repo.head()
  repo.git('reset', '-q', '--hard', start)
  return { repo, coming }
}

test.each([
  ['a file', LONG],
  ['its index', LONG_NAMES],
])(
  'what git wrote before the disk was full for %s is taken back, not what somebody has saved since',
  async (_, more) => {
    const { repo, coming } = project(more)
    const step = async () => {
      // No file gets more than some kilobytes.
      const limited = `trap '' XFSZ; ulimit -f 20; exec git merge -q --ff-only ${coming}`
      const { stderr } = spawnSync('sh', ['-c', limited], { cwd: repo.root, encoding: 'utf8' })
      repo.write({ 'b.txt': 'моё\n' })
      throw new GitError('', stderr)
    }
    await expect(wholly(repo.root, coming, step)).rejects.toThrow(GitError)
    expect(repo.git('status', '--porcelain')).toBe(' M b.txt')
    expect(['a.txt', 'b.txt', 'notes'].map(repo.read)).toEqual(['a\n', 'моё\n', 'заметки\n'])
  },
)

test('a checkout on whose way to another commit git was cut off is as before, and gets there later', async () => {
  const { repo, coming } = project()
  await trustFolder(repo.root)
  const goOn = cutOffAt(repo, 'c.txt')
  await expect(moveTo(repo.root, coming)).rejects.toThrow('smudge filter')
  expect([repo.git('status', '--porcelain'), repo.read('a.txt')]).toEqual(['', 'a\n'])
  goOn()
  await moveTo(repo.root, coming)
  expect([repo.head(), repo.git('status', '--porcelain')]).toEqual([coming, ''])
})
