import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { whyShared } from './creation.ts'

test('a pane gets no copy of the whole home folder, in which a repository was once begun', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const project = join(home, 'course')
  mkdirSync(project)
  writeFileSync(join(project, 'a.py'), '')
  vi.stubEnv('HOME', home)
  const git = (...args: string[]) => execFileSync('git', ['-C', home, ...args])
  git('init', '-q')
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qm', 'first', '--allow-empty')
  expect(await whyShared(project)).toBe('папка не под git')
  git('add', 'course')
  expect(await whyShared(project)).toBe('')
})
