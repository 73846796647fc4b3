import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { gitStatus, listWorktrees } from '#main/base/git'
import { testRepo } from '#main/base/git/testing'
import { sharesFolder, whyShared } from './creation.ts'

test('a repository that was once begun in the home folder gives a project below it neither copies nor changes', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const project = join(home, 'course')
  mkdirSync(project)
  writeFileSync(join(project, 'a.py'), '')
  vi.stubEnv('HOME', home)
  const git = (...args: string[]) => execFileSync('git', ['-C', home, ...args])
  git('init', '-q')
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qm', 'first', '--allow-empty')
  const seen = async () => [
    await whyShared(project),
    (await gitStatus(project)).repo,
    (await listWorktrees(project)).ok,
  ]
  expect(await seen()).toEqual(['папка не под git', false, false])
  git('add', 'course')
  expect(await seen()).toEqual(['', true, true])
})

test('agents share the folder where there can be no copies, and where the user has switched them off', async () => {
  const root = mkdtempSync(join(tmpdir(), 'shop-'))
  expect(await sharesFolder({ root })).toBe(true)
  execFileSync('git', ['-C', root, 'init', '-q'])
  execFileSync('git', [
    '-C',
    root,
    '-c',
    'user.name=a',
    '-c',
    'user.email=a@b.c',
    'commit',
    '-qm',
    'a',
    '--allow-empty',
  ])
  expect(await sharesFolder({ root })).toBe(false)
  expect(await sharesFolder({ root, parallel: false })).toBe(true)
})

test('who has copied the folder of a worktree, such as an agent’s, reads that both share one git', async () => {
  const { root, git } = testRepo({ 'a.txt': '' })
  git('worktree', 'add', '-q', `${root}-worktrees/p-1`)
  cpSync(`${root}-worktrees/p-1`, `${root}-final`, { recursive: true })
  expect(await whyShared(`${root}-final`)).toContain('клонируйте проект')
  expect(await whyShared(`${root}-worktrees/p-1`)).toContain('git worktree')
})
