import { createHash, randomUUID } from 'node:crypto'
import { readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { taskInput, taskProject, taskService } from '../testing.ts'
import { createTaskWorkspace } from '../worktrees.ts'
import { parseWorkspaceConfig } from './config.ts'
import { copyWorkspaceFiles } from './private-files.ts'
import { approveWorkspace, inspectWorkspace } from './profile.ts'

const FILE = '.yelto/workspace.json'
const config = (fields: object) => JSON.stringify({ version: 1, ...fields })

function privateProject(copyFiles = ['.env.local', ':(top)x']) {
  const project = taskProject({
    [FILE]: config({ env: ['API_TOKEN'], copyFiles }),
    '.gitignore': '.env.local\n:*\nlink\nplain\n',
    'sub/a.txt': '',
  })
  project.write({ '.env.local': 'TOKEN=1\n', ':(top)x': '' })
  return project
}

test('the digest is over exactly what the user is shown, from any folder of the repository', async () => {
  const project = privateProject()
  const profile = await inspectWorkspace(project.path('sub'))
  const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
  const text =
    `{"checkpoint":"${project.head()}","config":{"version":1,"setup":[],"archive":[],` +
    `"copyFiles":[".env.local",":(top)x"],"env":["API_TOKEN"],"ports":[]},"copies":[` +
    `{"path":".env.local","size":8,"sha256":"${sha256('TOKEN=1\n')}"},{"path":":(top)x","size":0,"sha256":"${sha256('')}"}]}`
  expect(profile.digest).toBe(sha256(text))

  const { digest } = profile
  expect(() => approveWorkspace(profile, undefined)).toThrow('Сначала просмотрите')
  expect(() => approveWorkspace(profile, { digest, privateData: false })).toThrow('Отдельно подтвердите')
  expect(() => approveWorkspace(profile, { digest, privateData: true })).not.toThrow()
})

test('a task gets the private files that were approved, and none that changed since', async () => {
  const project = privateProject()
  const { service } = taskService(project, () => undefined)
  const { digest } = await inspectWorkspace(project.root)
  const workspaceConsent = { digest, privateData: true }
  // A task for a folder of the repository has the repository's copy.
  const { workspace } = await service.create(taskInput(project.path('sub'), { workspaceConsent }))
  const copied = join(workspace?.worktree ?? '', '.env.local')
  expect(statSync(copied).mode & 0o777).toBe(0o600)
  project.write({ '.env.local': 'TOKEN=2\n' })
  await expect(service.create(taskInput(project.root, { workspaceConsent }))).rejects.toThrow('Сначала просмотрите')
})

test.each([
  ['a tracked file', 'sub/a.txt', 'copyFiles не перезаписывает отслеживаемый файл: sub/a.txt'],
  ['a file that git would take', 'new.txt', 'Добавьте приватный файл в .gitignore: new.txt'],
  ['a link', 'link', 'copyFiles: только обычные файлы до 32 МБ: link'],
  ['a path that leads out', '../x', 'Недопустимый путь'],
])('%s is not copied', async (_name, path, message) => {
  const project = privateProject([path])
  project.write({ 'new.txt': '' })
  symlinkSync('/etc/hostname', project.path('link'))
  await expect(inspectWorkspace(project.root)).rejects.toThrow(message)
})

test('private files that a restart cut off are written anew, and no other file is', async () => {
  const project = privateProject(['.env.local'])
  const { worktree } = await createTaskWorkspace(project.root, randomUUID())
  const profile = await inspectWorkspace(project.root)
  const copied = join(worktree, '.env.local')
  for (const left of ['', 'TOK', 'TOKEN=1\n']) {
    writeFileSync(copied, left)
    await copyWorkspaceFiles(project.root, worktree, profile)
    expect(readFileSync(copied, 'utf8')).toBe('TOKEN=1\n')
  }
  writeFileSync(copied, 'TOKEN=2\n')
  await expect(copyWorkspaceFiles(project.root, worktree, profile)).rejects.toThrow()
  expect(readFileSync(copied, 'utf8')).toBe('TOKEN=2\n')
})

test('a folder without a repository or a first commit is told apart from one that is missing', async () => {
  const project = testRepo()
  const message = 'Нужен Git-проект с первым коммитом'
  await expect(inspectWorkspace(project.root)).rejects.toThrow(message)
  await expect(inspectWorkspace(project.home)).rejects.toThrow(message)
  await expect(inspectWorkspace(project.path('gone'))).rejects.toThrow('Папка не найдена')
})

test('no task is begun in a repository of the home folder that has nothing of the project', async () => {
  const home = taskProject({ 'notes/a.txt': '' })
  home.write({ 'course/a.py': '' })
  vi.stubEnv('HOME', home.root)
  await expect(inspectWorkspace(home.path('course'))).rejects.toThrow('Нужен Git-проект с первым коммитом')
  expect((await inspectWorkspace(home.path('notes'))).checkpoint).toBe(home.head())
})

test('only the committed file counts, and it has to be a file of at most 64,000 bytes', async () => {
  const project = taskProject()
  project.write({ [FILE]: '{' })
  expect(await inspectWorkspace(project.root)).toMatchObject({ present: false, copies: [] })
  project.commit({ [FILE]: config({}).padEnd(64_000) })
  expect(await inspectWorkspace(project.root)).toMatchObject({ present: true })
  project.commit({ [FILE]: config({}).padEnd(64_001) })
  await expect(inspectWorkspace(project.root, true)).rejects.toThrow('workspace.json превышает 64 КБ')
  project.git('rm', '-q', FILE)
  project.commit({ [`${FILE}/x`]: '' })
  await expect(inspectWorkspace(project.root)).rejects.toThrow('workspace.json должен быть обычным файлом')
})

const port = (name: string, port = 3000, health?: object) => ({ name, port, health, note: 'лишнее' })

test('a port keeps what is known of it, and its health check expects 200 unless it says otherwise', () => {
  const { ports, run } = parseWorkspaceConfig({
    version: 1,
    run: ' npm start ',
    ports: [port('web', 3000, { path: '/' })],
  })
  expect([run, ports]).toEqual(['npm start', [{ name: 'web', port: 3000, health: { path: '/', status: 200 } }]])
})

test.each([
  [[], 'workspace.json должен содержать объект'],
  [{ version: 2 }, 'Неизвестная версия или поле'],
  [{ version: 1, other: 1 }, 'Неизвестная версия или поле'],
  [{ version: 1, setup: [' '] }, 'Некорректное поле workspace.json: setup'],
  [{ version: 1, run: 5 }, 'Некорректное поле workspace.json: run'],
  [{ version: 1, copyFiles: ['a', 'A'] }, 'Повторяющиеся пути copyFiles'],
  [{ version: 1, env: ['PATH', 'path'] }, 'Некорректный список env'],
  [{ version: 1, ports: [port('Web'), port('web', 3001)] }, 'Повторяющиеся ports'],
  [{ version: 1, ports: [port('a-b'), port('a_b', 3001)] }, 'Имена ports совпадают'],
  [{ version: 1, ports: [port('web', 80)] }, 'Порты: имя и число'],
  [{ version: 1, ports: [port('web', 3000, { path: '//evil' })] }, 'health: локальный путь'],
  [{ version: 1, ports: [port('web', 3000, { path: '/', status: 301 })] }, 'health: локальный путь'],
  [{ version: 1, ports: [port('web', 3000, { path: '/', contains: '' })] }, 'health: локальный путь'],
])('%j is refused', (raw, message) => {
  expect(() => parseWorkspaceConfig(raw)).toThrow(message)
})
