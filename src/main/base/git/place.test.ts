import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { Answers, placeAround } from './place.ts'
import { runHere, startGitBy } from './process.ts'
import { commonDirOf, topLevelOf } from './repository.ts'
import { initRepo, testRepo } from './testing.ts'

test('the repository of a folder is looked up again when another one takes its place, or none', async () => {
  const repo = testRepo({ 'inner/a.txt': '' })
  const inner = repo.path('inner')
  const place = async () => [await topLevelOf(inner), await commonDirOf(inner)]
  const outer = [repo.root, repo.path('.git')]
  expect(await place()).toEqual(outer)

  initRepo(inner)
  expect(await place()).toEqual([inner, join(inner, '.git')])
  removeFolder(join(inner, '.git'))
  expect(await place()).toEqual(outer)

  repo.git('config', 'core.worktree', inner)
  expect(await topLevelOf(inner)).toBe(inner)
  renameSync(repo.path('.git'), join(repo.home, 'moved'))
  await expect(topLevelOf(inner)).rejects.toThrow('не является git-репозиторием')
})

test('outside of repositories git is asked once, until there may be one', async () => {
  const { home } = testRepo()
  const git = vi.fn(runHere)
  startGitBy(git)
  onTestFinished(() => startGitBy(runHere))
  const inner = join(home, 'plain/inner')
  mkdirSync(inner, { recursive: true })
  for (let times = 0; times < 3; times++) expect(await placeAround(inner)).toBeUndefined()
  expect(git).toHaveBeenCalledOnce()

  // Not yet a repository; what it lacks may come at any time.
  mkdirSync(join(home, 'plain/.git'))
  expect(await placeAround(inner)).toBeUndefined()
  initRepo(join(home, 'plain'))
  expect(await placeAround(inner)).toMatchObject({ top: join(home, 'plain') })
})

test('a line end in the name of a folder confuses nobody', async () => {
  const repo = testRepo({ 'a.txt': '' }, 'one\ntwo')
  expect([await topLevelOf(repo.root), await commonDirOf(repo.root)]).toEqual([repo.root, repo.path('.git')])
})

test('only the newest answers are kept', async () => {
  const answers = new Answers<string>()
  const find = vi.fn(async () => ({ value: '', files: [], state: '' }))
  const ask = async (...numbers: number[]) => {
    find.mockClear()
    for (const number of numbers) await answers.get(`${number}`, find)
    return find.mock.calls.length
  }
  expect(await ask(...Array(2001).keys())).toBe(2001)
  expect(await ask(1, 2000)).toBe(0)
  expect(await ask(0)).toBe(1)
})
