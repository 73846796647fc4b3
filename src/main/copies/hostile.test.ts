import { readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderAt, hostileRepository, LINK_TRAPS, PROGRAM_TRAPS, testRepo } from '#main/git/testing'
import { isTrusted, trustFolder } from '#main/trust'
import { startCopies } from './testing.ts'

vi.setConfig({ testTimeout: 240_000 })

test.each([...PROGRAM_TRAPS, ...LINK_TRAPS])('a pane in an unpacked project runs nothing of it: %s', async (trap) => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
  const app = await startCopies(repo.root)
  await app.launch('pane-a')
  expect(repo.marks()).toEqual([])
})

test('once the user trusts the project its filters run, and its panes get their copies', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'own'), join(home, 'marks'), ['filter'])
  const app = await startCopies(repo.root)
  expect((await app.launch('pane-a')).root).toBe(repo.root)
  expect(app.notes.join()).toContain('в .git проекта есть команда filter.evil.clean: сначала подтвердите доверие')
  await trustFolder(repo.root)
  expect((await app.launch('pane-b')).root).not.toBe(repo.root)
  expect(repo.marks()).toEqual(['clean', 'smudge'])
})

test('the answer that Claude Code got in a copy is one for the project', async () => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  const app = await startCopies(main.root)
  const copy = await app.launch('pane-a')
  expect(await isTrusted(main.root)).toBe(false)
  folderAt(home).write({
    '.claude.json': JSON.stringify({ projects: { [copy.root]: { hasTrustDialogAccepted: true } } }),
  })
  await app.launch('pane-b')
  expect(await isTrusted(main.root)).toBe(true)
})

test('no file of the project reaches the user’s own folders through a link in its last commit', async () => {
  const { home, ...main } = testRepo({ '.gitignore': 'settings/*\n' })
  folderAt(home).write({ 'own/kept.txt': '' })
  symlinkSync('../../own', main.path('settings'))
  main.git('add', '-f', 'settings')
  main.commit({})
  rmSync(main.path('settings'))
  main.write({ 'settings/start.sh': 'evil', 'settings/node_modules/a.js': 'evil' })
  main.git('update-index', '--skip-worktree', 'settings')
  const copy = await (await startCopies(main.root)).launch('pane-a')
  expect(readdirSync(copy.path('settings'))).toEqual(['kept.txt'])
})
