import { execFileSync } from 'node:child_process'
import { rmSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { agentGitEnvironment, hooksEnvironment, leavesOutHooks } from './guard.ts'
import { commitAsAuthor } from './hook-commits.ts'
import { folderAt, initRepo, testRepo } from './testing.ts'

test('where the settings name .git/hooks, they check commits in a worktree too, and none in other repositories', async () => {
  const repo = testRepo({ 'a.txt': '' }, 'my [app]')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.hook('pre-commit', 'echo "не проверено" >&2; exit 1')
  const copy = folderAt(`${repo.root}-copy`)
  repo.git('worktree', 'add', '-q', '-b', 'copy', copy.root)
  expect(await leavesOutHooks(copy.root)).toBe(true)
  const commitOfAgent = async (folder: string) => {
    const env = { ...process.env, ...(await agentGitEnvironment(copy.root)) }
    const author = ['-c', 'user.name=Агент', '-c', 'user.email=agent@example.invalid']
    execFileSync('git', [...author, 'commit', '-q', '--allow-empty', '-m', 'x'], { cwd: folder, env, stdio: 'pipe' })
  }
  await expect(commitOfAgent(copy.root)).rejects.toThrow('не проверено')
  await trustFolder(repo.root)
  await expect(commitOfAgent(copy.root)).rejects.toThrow('не проверено')
  await expect(commitAsAuthor(copy.root, ['commit', '-q', '--allow-empty', '-m', 'x'])).rejects.toThrow('не проверено')
  await commitOfAgent(initRepo(`${repo.home}/made by a test`, { 'b.txt': '' }).root)
})

test('the hooks of pre-commit stay out of a worktree that has no settings for them, or those that Nix renews there', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.hook('pre-commit', 'exec pre-commit hook-impl --config=.pre-commit-config.yaml')
  const copy = folderAt(`${repo.root}-copy`)
  repo.git('worktree', 'add', '-q', copy.root)
  expect(await hooksEnvironment(copy.root)).toEqual({})
  symlinkSync(repo.path('a.txt'), copy.path('.pre-commit-config.yaml'))
  expect(await hooksEnvironment(copy.root)).toEqual({})
  rmSync(copy.path('.pre-commit-config.yaml'))
  copy.write({ '.pre-commit-config.yaml': '' })
  expect(await hooksEnvironment(copy.root)).not.toEqual({})
})
