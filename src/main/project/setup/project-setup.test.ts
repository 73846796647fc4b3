import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProjectSetupInput } from '#shared/team/tasks'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { initializeProject } from './initialize.ts'
import { inspectProjectSetup } from './inspect.ts'

const FILES = {
  'site/wp-config.php': "define( 'DB_PASSWORD', 'Zima2024' );",
  '.env': 'A=1',
  '.env.example': 'A=',
  '.env.mysample': 'A=1',
  'run.sh': '#!/bin/sh\n',
  'key.pem': 'x',
  'node_modules/x.js': '',
  'src/build/x.js': '',
  'api/Api.csproj': '',
  'api/obj/project.assets.json': '',
  'a.txt': '-----BEGIN RSA PRIVATE KEY-----',
  'mail.js': "createTransport({ host: 'smtp.yandex.ru', auth: { user: 'shop', pass: 'Qw7kLm92' } })",
  'web/.claude/settings.local.json': '{"permissions":{"allow":["Bash(PGPASSWORD=x1 psql:*)"]}}',
}

let home: string
let root: string

const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' }).trim()
const write = (path: string, content: string) => {
  mkdirSync(dirname(join(root, path)), { recursive: true })
  writeFileSync(join(root, path), content)
}
const request = async (more: Partial<ProjectSetupInput> = {}): Promise<ProjectSetupInput> => ({
  root,
  digest: (await inspectProjectSetup(root)).digest,
  paths: ['.env.example', 'run.sh'],
  author: { name: ' Анна ', email: 'a@b.c' },
  confirmed: true,
  ...more,
})

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'setup-')))
  root = join(home, 'проект')
  for (const [path, content] of Object.entries(FILES)) write(path, content)
  chmodSync(join(root, 'run.sh'), 0o755)
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(home)
})

test('only harmless files are offered, and the first commit holds what was chosen', async () => {
  // The user's own templates and hooks take no part.
  const template = join(home, 'template')
  mkdirSync(join(template, 'hooks'), { recursive: true })
  writeFileSync(join(home, 'gitconfig'), `[init]\ntemplateDir = ${template}\ndefaultBranch = other\n`)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'gitconfig'))
  // The developer's own rules may leave out agents' settings.
  vi.stubEnv('XDG_CONFIG_HOME', home)
  git('init', '-q', 'orders')

  const { state, files } = await inspectProjectSetup(root)
  expect(state).toBe('folder')
  const reasons = Object.fromEntries(files.map(({ path, excluded }) => [path, excluded?.split(' ')[0]]))
  expect(reasons).toEqual({
    '.env': 'Возможные',
    '.env.example': undefined,
    '.env.mysample': 'Возможные',
    'run.sh': undefined,
    'key.pem': 'Возможные',
    'node_modules/x.js': 'Зависимости,',
    'src/build/x.js': 'Зависимости,',
    'api/Api.csproj': undefined,
    'api/obj/project.assets.json': 'Зависимости,',
    'a.txt': 'Обнаружен',
    'mail.js': undefined,
    'site/wp-config.php': 'Возможные',
    'web/.claude/settings.local.json': 'Личные',
    'orders/': 'Отдельный',
  })

  const { commit } = await initializeProject(await request())
  expect(git('log', '--format=%H %an %s', 'main')).toBe(
    `${commit} Анна Initial project snapshot (reviewed in YeltoCode)`,
  )
  expect(git('ls-tree', '-r', '--format=%(objectmode) %(path)', 'HEAD').split('\n')).toEqual([
    '100644 .env.example',
    '100755 run.sh',
  ])
  expect(git('status', '--porcelain', '--', 'run.sh', '.env.example')).toBe('')
  expect(existsSync(join(root, '.git/hooks'))).toBe(false)
  // Git has not been told who the user is, and tasks commit here too.
  expect([git('config', 'user.name'), git('config', 'user.email')]).toEqual(['Анна', 'a@b.c'])
  expect(readFileSync(join(root, '.env'), 'utf8')).toBe(FILES['.env'])
  expect(await inspectProjectSetup(root)).toMatchObject({ state: 'repository', checkpoint: commit })
  expect(await inspectProjectSetup(join(root, 'src'))).toMatchObject({ state: 'nested', files: [] })
})

test('the first commit is made also where git names commits by the newer hash', async () => {
  const program = execFileSync('/bin/sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim()
  mkdirSync(join(home, 'bin'))
  const script = `#!/bin/sh\nGIT_DEFAULT_HASH=sha256 exec '${program}' "$@"\n`
  writeFileSync(join(home, 'bin/git'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${home}/bin:${process.env.PATH}`)
  vi.resetModules() // a process keeps the git that it has found
  const { initializeProject: initialize } = await import('./initialize.ts')
  const { commit } = await initialize(await request())
  expect([commit.length, git('rev-parse', 'main')]).toEqual([64, commit])
})

test('installed packages are no reason to refuse a project that has no .gitignore yet', async () => {
  for (let file = 0; file < 10_000; file++) writeFileSync(join(root, 'node_modules', `${file}.js`), '')
  const { files } = await inspectProjectSetup(root)
  expect(files).toContainEqual(expect.objectContaining({ path: 'run.sh', size: 10 }))
})

test('a project with too many files to list says how to leave some out', async () => {
  const folder = join(root, 'upload', ...Array<string>(4).fill('x'.repeat(210)))
  mkdirSync(folder, { recursive: true })
  for (let file = 0; file <= 10_000; file++) writeFileSync(join(folder, `${file}.jpg`), '')
  await expect(inspectProjectSetup(root)).rejects.toThrow('.gitignore')
})

test.each([
  ['what changed since', () => write('new.txt', ''), {}, 'Папка изменилась'],
  ['an excluded file', () => {}, { paths: ['.env'] }, 'исключённый файл'],
  ['a path that leads out', () => {}, { paths: ['../x'] }, 'Недопустимый путь'],
  ['no author', () => {}, { author: { name: 'a<b', email: 'a@b.c' } }, 'Укажите имя'],
  ['no consent', () => {}, { confirmed: false }, 'Подтвердите'],
])('%s is refused, and the folder stays as it was', async (_what, change, more, error) => {
  const input = await request(more)
  change()
  await expect(initializeProject(input)).rejects.toThrow(error)
  expect(existsSync(join(root, '.git'))).toBe(false)
})

test('a set-up that was cut off, and a .git of unknown kind, are left to the user', async () => {
  write('.git/yelto-initialization.json', '{"state":"copying"}')
  await expect(inspectProjectSetup(root)).rejects.toThrow('прервано')
  removeFolder(join(root, '.git'))
  write('.git', 'gitdir: /nowhere')
  await expect(inspectProjectSetup(root)).rejects.toThrow('неизвестным состоянием')
})

test('a repository of another user is seen once git may open it', async () => {
  git('init', '-q')
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'gitconfig'))
  await expect(inspectProjectSetup(join(root, 'src'))).rejects.toThrow('--add safe.directory')
  writeFileSync(join(home, 'gitconfig'), '[safe]\ndirectory = *\n')
  expect(await inspectProjectSetup(root)).toMatchObject({ state: 'unborn', repository: root })
  expect(await inspectProjectSetup(join(root, 'src'))).toMatchObject({ state: 'nested', files: [] })
})

test('a repository that was once begun in the home folder is not that of a project below', async () => {
  vi.stubEnv('HOME', home)
  execFileSync('git', ['init', '-q', home])
  expect(await inspectProjectSetup(root)).toMatchObject({ state: 'folder' })
  git('add', 'run.sh')
  expect(await inspectProjectSetup(root)).toMatchObject({ state: 'nested', repository: home })
})
