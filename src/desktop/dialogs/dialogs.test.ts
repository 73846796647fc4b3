import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { listFolder } from './dialogs.ts'

let folder = ''
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'list-'))
  await mkdir(join(folder, 'яблоко'))
  await symlink(join(folder, 'яблоко'), join(folder, 'link'))
  for (const name of ['b10.mp3', 'b2.MP3', 'a.txt', '.hidden.mp3']) await writeFile(join(folder, name), '')
})
afterEach(() => rm(folder, { recursive: true, force: true }))

test.each([
  ['files of a kind, folders first', { folders: false, extensions: ['mp3'] }, ['link', 'яблоко', 'b2.MP3', 'b10.mp3']],
  ['folders alone', { folders: true, extensions: [] }, ['link', 'яблоко']],
])('a chooser shows %s', async (_, view, names) => {
  const listing = await listFolder(folder, view)
  expect(listing.entries.map(({ name }) => name).sort()).toEqual([...names].sort())
  expect(listing.entries.findLastIndex((entry) => entry.folder)).toBe(1)
  expect(listing.parent).toBe(dirname(folder))
})

test('a folder that cannot be read says so', async () => {
  expect(await listFolder(join(folder, 'nowhere'), { folders: true, extensions: [] })).toMatchObject({
    entries: [],
    error: 'Эту папку открыть нельзя',
  })
})
