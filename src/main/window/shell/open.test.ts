import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { createOpener } from './open.ts'

let folder: string
let calls: string[]
let clock: number

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'open-'))
  calls = []
  clock = Date.now()
})

function opener(autoOpen = true, isWindows = false) {
  return createOpener({
    system: {
      async openAddress(url) {
        calls.push(`address ${url}`)
        return url.includes('nowhere') ? 'xdg-open: ENOENT' : ''
      },
      openPath: async (path) => {
        calls.push(`open ${path}`)
        return ''
      },
      showInFolder: (path) => void calls.push(`show ${path}`),
      moveToTrash: async () => {},
    },
    executableExtensions: new Set(['sh', 'desktop', 'app']),
    isWindows,
    autoOpenAllowed: () => autoOpen,
    addressRefused: (url) => void calls.push(`refused ${url}`),
    now: () => clock,
  })
}

function file(name: string, text = 'x') {
  const path = join(folder, name)
  writeFileSync(path, text)
  return path
}

test('only web and mail addresses leave the application', () => {
  const { openExternalSafe } = opener()
  for (const address of [
    'file:///etc/passwd',
    'javascript:1',
    ' https://x',
    'smb://h',
    'https://example.com/a?b=1&c',
    'MAILTO:a@b',
  ]) {
    openExternalSafe(address)
  }
  expect(calls).toEqual(['address https://example.com/a?b=1&c', 'address MAILTO:a@b'])
})

test('an address that no program takes is told of', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  opener().openExternalSafe('https://nowhere.example')
  await vi.waitFor(() => expect(calls).toEqual(['address https://nowhere.example', 'refused https://nowhere.example']))
})

test.each([
  ['tool', 0o755, 'echo', 'show'],
  ['tool-1.2', 0o755, '\x7fELF', 'show'],
  ['notes.txt', 0o700, '#!/bin/sh', 'show'],
  ['Makefile', 0o644, 'all:', 'open'],
  ['on-a-fat-drive.txt', 0o777, 'text', 'open'],
])('the mode and the first bytes tell whether "%s" is a program', async (name, mode, text, action) => {
  const path = file(name, text)
  chmodSync(path, mode)
  await opener().openPath(path)
  expect(calls).toEqual([`${action} ${path}`])
})

test('a program is shown in its folder, also behind a harmless name', async () => {
  const program = file('x.sh')
  chmodSync(program, 0o755)
  const link = join(folder, 'notes.md')
  symlinkSync(program, link)
  const shown = 'исполняемый файл не открываем — показали его в папке'
  expect(await opener().openPath(program)).toBe(shown)
  expect(await opener().openPath(link)).toBe(shown)
  expect(calls).toEqual([`show ${program}`, `show ${link}`])
})

test.each([
  ['C:\\a\\run.SH. .', true, false],
  ['C:\\a\\run.sh::$DATA', true, false],
  ['C:\\a\\notes.md:hidden', true, false],
  ['C:notes.md', false, false],
  ['C:\\a.sh\\notes.md', false, false],
])('%s is a program on Windows: %s, elsewhere: %s', (path, onWindows, elsewhere) => {
  expect([true, false].map((isWindows) => opener(true, isWindows).isExecutablePath(path))).toEqual([
    onWindows,
    elsewhere,
  ])
})

test('paths that cannot be opened are refused with their reason', async () => {
  const { openPath } = opener()
  expect(await openPath('  ')).toBe('пустой путь')
  expect(await openPath('\\\\host\\share\\a.md')).toBe('сетевые пути (UNC) не открываем')
  expect(await openPath(join(folder, 'none'))).toBe('путь не найден')
  mkdirSync(join(folder, 'Tool.app'))
  expect(await openPath(join(folder, 'Tool.app'))).toMatch(/исполняемый/)
  expect(await openPath(` ${folder} `)).toBe('')
})

test('documents open by themselves once, while fresh, and not in a flood', async () => {
  const { openDoc } = opener()
  const answers: string[] = []
  for (const name of ['a.md', 'b.md', 'c.md', 'd.md']) {
    answers.push(await openDoc(file(name)))
    clock += 1100
  }
  expect(answers).toEqual(['', '', '', 'слишком часто'])
  clock += 60_000
  expect(await openDoc(join(folder, 'a.md'))).toBe('уже открывали')
  const old = file('old.md')
  utimesSync(old, new Date(clock - 601_000), new Date(clock - 601_000))
  expect(await openDoc(old)).toBe('файл не новый')
  const script = file('run.sh')
  symlinkSync(script, join(folder, 'plan.md'))
  expect(await openDoc(join(folder, 'plan.md'))).toBe('исполняемый файл')
  expect(await opener(false).openDoc(file('e.md'))).toBe('автооткрытие выключено')
})

test('text of a terminal resolves against the folder of its pane, then home', async () => {
  mkdirSync(join(folder, 'src'))
  const path = file('src/main.ts')
  const { pathResolve } = opener()
  expect(await pathResolve('`src/main.ts`', folder)).toMatchObject({ exists: true, isDir: false, path })
  expect(await pathResolve(`file://${path}`, '/')).toMatchObject({ path })
  expect(await pathResolve('src/none.ts', folder)).toEqual({ exists: false, isDir: false, path: '' })
  const quoted = file('Проект "Сайт"')
  expect(await pathResolve(quoted, folder)).toMatchObject({ path: quoted })
  expect(await pathResolve(`${path}'`, folder)).toMatchObject({ path })
})

test.each([
  ['a pane', 'p-0123456789ab'],
  ['a task', 't-0123456789ab'],
  ['a role of a team', 't-0123456789ab-worktrees/t-ba9876543210'],
])('a file in the copy of %s that has gone is found in the project', async (_, name) => {
  const copy = join(folder, 'shop-worktrees', name)
  for (const path of [join(folder, 'shop/docs'), copy]) mkdirSync(path, { recursive: true })
  const path = file('shop/docs/chart.png')
  const { pathResolve } = opener()
  const find = () => pathResolve(join(copy, 'docs/chart.png'), folder)
  // Its agent has deleted it there.
  expect(await find()).toMatchObject({ exists: false })
  rmSync(copy, { recursive: true })
  expect(await find()).toMatchObject({ exists: true, path })
})

test('what an agent has made opens as the project has it by now, and from its copy until the project has it', async () => {
  const main = testRepo({ 'a.txt': '' })
  const copy = join(`${main.root}-worktrees`, 't-0123456789ab')
  main.git('worktree', 'add', '-q', '-b', 'yelto/task-1', copy)
  const inCopy = folderAt(copy)
  inCopy.commit({ 'смета.csv': '1' })
  inCopy.write({ 'черновик.csv': '1' })
  const own = main.path('смета.csv')
  const opens = async (name: string) => {
    calls = []
    const { openPath, pathResolve } = opener()
    await openPath(join(copy, name))
    return [calls, (await pathResolve(name, copy, true)).path, (await pathResolve(name, copy)).path]
  }
  const from = (path: string, name: string) => [[`open ${path}`], path, join(copy, name)]
  expect(await opens('смета.csv')).toEqual(from(join(copy, 'смета.csv'), 'смета.csv'))

  main.git('merge', '-q', '--no-ff', 'yelto/task-1')
  expect(await opens('смета.csv')).toEqual(from(own, 'смета.csv'))
  // The user has corrected it, and opens it once more.
  main.write({ 'смета.csv': '2' })
  expect(await opens('смета.csv')).toEqual(from(own, 'смета.csv'))
  inCopy.write({ 'смета.csv': '3' })
  expect(await opens('смета.csv')).toEqual(from(join(copy, 'смета.csv'), 'смета.csv'))

  // Git knows nothing of this one.
  expect(await opens('черновик.csv')).toEqual(from(join(copy, 'черновик.csv'), 'черновик.csv'))
  main.write({ 'черновик.csv': '1' })
  expect(await opens('черновик.csv')).toEqual(from(main.path('черновик.csv'), 'черновик.csv'))
})
