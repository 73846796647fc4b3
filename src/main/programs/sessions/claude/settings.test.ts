import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { claudeSettingsFor } from './settings.ts'

test('of the settings that hold in a part or a copy of a project those of its main folder count first', async () => {
  const main = testRepo({ 'part/a.txt': '' })
  const copy = join(main.home, 'copy')
  main.git('worktree', 'add', '-q', copy)
  const files = ['.claude', 'part/.claude', '../copy/.claude'].flatMap((folder) =>
    ['settings.json', 'settings.local.json'].map((name) => `${folder}/${name}`),
  )
  main.write({
    ...Object.fromEntries(files.map((file) => [file, JSON.stringify({ file })])),
    '../user/settings.json': JSON.stringify({ file: 'user' }),
  })
  const inForce = async (folder?: string) =>
    (await claudeSettingsFor(join(main.home, 'user'), folder)).map(({ file }) => file)
  const ofMain = '.claude/settings.local.json'
  expect(await inForce()).toEqual(['user'])
  for (const [folder, own] of [
    [main.path('part'), 'part/.claude'],
    [copy, '../copy/.claude'],
  ] as const)
    expect(await inForce(folder)).toEqual([ofMain, `${own}/settings.local.json`, `${own}/settings.json`, 'user'])
})
