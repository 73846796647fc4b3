import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { goWorkspaceFor } from './go-workspace.ts'
import { runGitWithHooks } from './runner.ts'
import { folderAt, testRepo } from './testing.ts'

test('in a worktree Go gets the list of modules above the project with the worktree’s own in it, also from a hook', async () => {
  const main = testRepo({ 'go.mod': '', 'tools/go.mod': '', 'a.go': '' }, 'orders')
  const { home } = main
  await trustFolder(main.root)
  const list = join(home, 'go.work')
  main.git('worktree', 'add', '-q', `${main.root}-worktrees/p-1`)
  const copy = folderAt(`${main.root}-worktrees/p-1`)
  expect(await goWorkspaceFor(copy.root)).toBe('')
  writeFileSync(list, 'go 1.22.0\n\nuse ./proto\n')
  expect(await goWorkspaceFor(copy.root)).toBe('')

  writeFileSync(
    list,
    'go 1.22.0\n\nuse (\n\t./orders // the shop\n\t"./orders/tools"\n\t./orders/new\n\t./proto\n)\n\nreplace a.b/c v1.0.0 => ../c\n',
  )
  writeFileSync(`${list}.sum`, 'a.b/c v1.0.0 h1:x\n')
  main.hook('pre-commit', `cat "$GOWORK" "$GOWORK.sum" > '${join(home, 'seen')}'`)
  copy.write({ 'a.go': 'package a\n' })
  await runGitWithHooks(copy.root, ['-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qam', 'a'])
  expect(folderAt(home).read('seen')).toBe(
    `go 1.22.0\n\nuse (\n\t"${copy.root}" // the shop\n\t"${copy.path('tools')}"\n\t"${main.path('new')}"\n\t"${join(home, 'proto')}"\n)\n\n` +
      `replace a.b/c v1.0.0 => "${join(home, '../c')}"\na.b/c v1.0.0 h1:x\n`,
  )
  expect(copy.git('status', '--porcelain')).toBe('')
  expect(await goWorkspaceFor(main.root)).toBe('')
  vi.stubEnv('GOWORK', 'off')
  expect(await goWorkspaceFor(copy.root)).toBe('')
  vi.unstubAllEnvs()
  expect(await goWorkspaceFor(copy.root)).not.toBe('')
  copy.write({ 'go.work': 'go 1.22.0\n' })
  expect(await goWorkspaceFor(copy.path('tools'))).toBe('')
})
