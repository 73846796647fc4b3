import { symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { trees } from '../testing.ts'
import { taskPackages } from './task-packages.ts'

test("a new version of the project's own package is no reason to copy all packages again", async () => {
  const main = testRepo({ '.gitignore': 'node_modules\n', 'packages/a/package.json': '{"version":"1.0.0"}' })
  main.write({ 'node_modules/one/package.json': '{"version":"1.0.0"}' })
  symlinkSync('../packages/a', main.path('node_modules/a'))
  const places = { repo: main.root, copy: main.path('../copy') }
  main.git('worktree', 'add', '-q', places.copy)
  const packages = taskPackages(trees)
  await (await packages.newIn(places))?.()
  main.commit({ 'packages/a/package.json': '{"version":"2.0.0"}' })
  expect(await packages.newIn(places)).toBeUndefined()
  main.write({ 'node_modules/one/package.json': '{"version":"2.0.0"}' })
  expect(await packages.newIn(places)).toBeDefined()
})
