import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { pretendWindows } from '../../../tests/as-windows.ts'
import { createFolder, type FileFilter, findPlaces, listFolder, openPath } from './folders.ts'

vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  /** A computer of Windows has these drives. */
  const stat = (path: string) => fs.stat(/^[CE]:\\$/.test(path) ? tmpdir() : path)
  return { ...fs, stat }
})

const FOLDERS: FileFilter = { folders: true }
const SOUNDS: FileFilter = { folders: false, extensions: ['mp3'] }

let folder = ''
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'list-'))
  await mkdir(join(folder, 'яблоко'))
  await symlink(join(folder, 'яблоко'), join(folder, 'link'))
  for (const name of ['b10.mp3', 'b2.MP3', 'a.txt']) await writeFile(join(folder, name), '')
})
afterEach(() => rm(folder, { recursive: true, force: true }))

test.each([
  ['files of a kind, folders first', SOUNDS, ['яблоко', 'link', 'b2.MP3', 'b10.mp3']],
  ['folders alone', FOLDERS, ['яблоко', 'link']],
])('a chooser shows %s', async (_, filter, names) => {
  const listing = await listFolder(folder, filter)
  expect(listing.entries.map(({ name }) => name)).toEqual(names)
  expect(listing.parent).toBe(dirname(folder))
})

test.each([
  ['nowhere', FOLDERS, { entries: [], error: 'такого файла или папки нет' }],
  ['b2.MP3', FOLDERS, { error: 'это не папка' }],
  ['b2.MP3', SOUNDS, { file: expect.stringMatching(/list-.*b2\.MP3$/) }],
])('the typed path %s', async (typed, filter, found) => {
  expect(await openPath(folder, typed, filter)).toMatchObject(found)
})

test.each([
  ['яблоко', 'это имя уже занято'],
  ['../beside', 'в имени не может быть косой черты'],
])('the folder %s is not created', async (name, error) => {
  expect(await createFolder(folder, name)).toEqual({ error })
})

test('places are the folders that the desktop names and that exist', async () => {
  const lines = ['XDG_DESKTOP_DIR="$HOME/"', 'XDG_DOCUMENTS_DIR="$HOME/яблоко"', 'XDG_DOWNLOAD_DIR="$HOME/gone"']
  await writeFile(join(folder, 'user-dirs.dirs'), lines.join('\n'))
  expect((await findPlaces(folder, folder)).map(({ name, path }) => [name, path])).toEqual([
    ['Домашняя папка', folder],
    ['Документы', join(folder, 'яблоко')],
    ['Компьютер', '/'],
  ])
})

test('places are where Windows has moved them, if they are there now', async () => {
  platform.userFolder = async (name) => join(folder, name === 'Desktop' ? 'яблоко' : 'gone')
  onTestFinished(() => void delete platform.userFolder)
  await mkdir(join(folder, 'Documents'))
  expect((await findPlaces(folder, folder)).map(({ name, path }) => [name, path])).toEqual([
    ['Домашняя папка', folder],
    ['Рабочий стол', join(folder, 'яблоко')],
    ['Документы', join(folder, 'Documents')],
    ['Компьютер', '/'],
  ])
})

test('on Windows each drive is a place', async () => {
  pretendWindows()
  expect((await findPlaces(folder, folder)).filter(({ kind }) => kind === 'disk')).toEqual([
    { kind: 'disk', name: 'Диск C:', path: 'C:\\' },
    { kind: 'disk', name: 'Диск E:', path: 'E:\\' },
  ])
})
