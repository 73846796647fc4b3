import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { isTrusted } from '#main/base/trust'
import { createDataFolder } from '#main/programs/chats/testing'
import { createProjectFolder, makeProjectFolder, workspacesRoot } from './project-folder.ts'

beforeEach(() => void createDataFolder())

const newBase = () => join(mkdtempSync(join(tmpdir(), 'projects-')), 'deep', 'base')

test.each([
  ['Бот напоминаний: v2!', 'бот-напоминаний-v2'],
  ['../../etc', 'etc'],
  [' / ', 'workspace'],
  [`${'x'.repeat(47)} y`, `${'x'.repeat(47)}-`],
])('a workspace "%s" gets the folder %s', async (name, folder) => {
  const base = newBase()
  expect(await createProjectFolder(name, base)).toBe(join(base, folder))
  expect(await isTrusted(join(base, folder))).toBe(true)
})

test.each([
  ['~/Проекты', join(homedir(), 'Проекты')],
  ['~', homedir()],
  [' /srv/~ ', '/srv/~'],
  ['', join(homedir(), 'YeltoCode')],
])('the setting "%s" means %s', (chosen, folder) => {
  expect(workspacesRoot(chosen)).toBe(folder)
})

test.each([
  ['that is new', false, true, true],
  ['that somebody else has named', false, false, false],
  ['that was there already', true, true, false],
])('a named folder %s', async (_, isThere, isUsers, trusted) => {
  const path = join(newBase(), 'бот')
  if (isThere) mkdirSync(path, { recursive: true })
  await makeProjectFolder(path, isUsers)
  expect(await isTrusted(path)).toBe(trusted)
})

test('nothing is made where no whole path is chosen', async () => {
  await expect(createProjectFolder('Сайт', workspacesRoot('Проекты'))).rejects.toThrow('полный путь')
})

test('workspaces of one name get a folder each, a hundred at most', async () => {
  const base = newBase()
  const made = await Promise.all(Array.from({ length: 100 }, () => createProjectFolder('Сайт', base)))
  expect(made.map((path) => basename(path)).toSorted()).toEqual(readdirSync(base).toSorted())
  expect(readdirSync(base)).toHaveLength(100)
  await expect(createProjectFolder('сайт', base)).rejects.toThrow(`не удалось завести папку для воркспейса в ${base}`)
})
