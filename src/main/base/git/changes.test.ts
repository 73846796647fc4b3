import { execFileSync, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { parseUnifiedDiff } from '#shared/project/diff'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { gitAction } from './actions.ts'
import { gitDiff } from './diff.ts'
import { runHere, startGitBy } from './process.ts'
import { topLevelOf } from './repository.ts'
import { gitRevision } from './revisions.ts'
import { runGit } from './runner.ts'
import { gitLog, gitStatus } from './status.ts'
import { folderAt, initRepo, ODD_NAMES, type TestFolder, testRepo } from './testing.ts'
import { changedEntries } from './working-tree.ts'
import { getGitInfo } from './worktrees.ts'
import { withGitWrite } from './write-lock.ts'

const canMount = (() => {
  const probe =
    'truncate -s 1M "$0/i" && mkfs.ext4 -q -F "$0/i" && mkdir "$0/m" && mount -o loop "$0/i" "$0/m" && umount "$0/m"'
  const place = mkdtempSync(join(tmpdir(), 'mount-probe-'))
  const { status } = spawnSync('sh', ['-c', probe, place])
  removeFolder(place)
  return status === 0
})()

const A = { 'a.txt': 'one\ntwo\nthree\n' }
const diffOf = ({ root }: TestFolder, path: string, staged = false) => gitDiff(root, path, { staged })
const act = async ({ root }: TestFolder, action: object) =>
  gitAction({ root, revision: await gitRevision(await topLevelOf(root)), action })
const discard = async (repo: TestFolder, path: string) =>
  act(repo, { kind: 'discard', path, fileRevision: (await diffOf(repo, path)).fileRevision })

function withIdentity<Repo extends TestFolder>(repo: Repo): Repo {
  appendFileSync(repo.path('.git/config'), '[user]\n\tname = Аня\n\temail = anya@example.invalid\n')
  return repo
}

/** Where the repository's branch is published. */
function publish(repo: TestFolder & { home: string }): TestFolder {
  const remote = folderAt(join(repo.home, 'remote.git'))
  mkdirSync(remote.root)
  remote.git('init', '--bare')
  repo.git('remote', 'add', 'origin', remote.root)
  repo.git('push', '-u', 'origin', 'main')
  return remote
}

/** Does what each refusal says, as its user would. */
async function pushAsAdvised(repo: TestFolder) {
  for (let steps = 0; steps < 3; steps++) {
    const { error } = await act(repo, { kind: 'push' })
    if (!error) return
    repo.git(...(/ их \(git (.+?)\) и повторите/.exec(error)?.[1]?.split(' ') ?? expect.fail(error)))
  }
  expect.fail('не отправлено')
}

test('no large file is written out to see whether it has changed, such as a model or a picture from before git-lfs', async () => {
  const repo = testRepo({ 'a.pt': 'x'.repeat(200_000), 'b.pt': 'x'.repeat(200_000) })
  await trustFolder(repo.root)
  repo.git('config', 'filter.big.clean', 'wc -c')
  repo.git('config', 'filter.big.smudge', `tee -a ${repo.path('../written')}`)
  repo.write({ '.gitattributes': '*.pt filter=big\n', 'a.pt': 'y'.repeat(200_000) })
  utimesSync(repo.path('b.pt'), 1, 1) // git looks again
  expect(repo.git('status', '--porcelain')).toContain(' M b.pt')
  expect((await changedEntries(repo.root)).map(({ path }) => path)).toEqual(['a.pt', '.gitattributes'])
  expect(repo.has('../written')).toBe(false)
})

/** As Prisma 6 writes it. */
const prismaClient = (root: string, model = 'Post') => `exports.Prisma.ModelName = { ${model}: '${model}' };
const config = {
  "generator": {
    "provider": {
      "fromEnvVar": null,
      "value": "prisma-client-js"
    },
    "output": {
      "value": "${root}/generated/prisma",
      "fromEnvVar": null
    },
    "sourceFilePath": "${root}/prisma/schema.prisma",
    "isCustomOutput": true
  }
}
`
const nextTypes = (folder: string) => `/// <reference types="next" />\nimport "./${folder}/types/routes.d.ts";\n`

test.each([
  ['generated/prisma/index.js', prismaClient('/home/anna/shop'), prismaClient('/home/anna/copy')],
  ['generated/prisma/edge.js', prismaClient('/home/anna/shop'), prismaClient('C:\\\\code\\\\shop')],
  ['web/next-env.d.ts', nextTypes('.next'), nextTypes('.next/dev')],
])('a %s that its tool has written anew counts as changed only when it says something else', async (path, was, is) => {
  const repo = testRepo({ [path]: was })
  repo.write({ [path]: is })
  expect(repo.git('status', '--porcelain')).toBe(` M ${path}`)
  expect(await changedEntries(repo.root)).toEqual([])
  repo.write({ [path]: is.replace('Post:', 'User:').replace('routes', 'root-params') })
  expect(await changedEntries(repo.root)).toEqual([{ letters: ' M', path }])
})

describe('status', () => {
  test('names every kind of change, seen from a subfolder', async () => {
    const repo = testRepo({ ...A, 'web/old name.txt': 'a\nb\n', 'gone.txt': 'x\n', 'loose.txt': 'y\n' })
    repo.git('mv', 'web/old name.txt', 'web/new name.txt')
    repo.git('rm', '--cached', 'loose.txt')
    rmSync(repo.path('gone.txt'))
    repo.write({ 'b.bin': Buffer.from([0, 1]), 'c.txt': '1\n' })
    repo.git('add', 'b.bin', 'c.txt')
    repo.write({ 'c.txt': '1\n2\n3\n', '.env': 'KEY=1', 'web/node_modules/a/index.js': '' })
    repo.write({ 'api/Api.csproj': '', 'api/obj/Debug/Api.dll': '' })

    const status = await gitStatus(repo.path('web'))
    expect(status).toMatchObject({ repo: true, prefix: 'web', branch: 'main', hasCommits: true })
    expect(status.files).toEqual([
      { path: '.env', status: 'untracked', staged: false, unstaged: true, isPrivate: true },
      { path: 'api/Api.csproj', status: 'untracked', staged: false, unstaged: true },
      expect.objectContaining({ path: 'api/obj/Debug/Api.dll', isPrivate: true }),
      { path: 'b.bin', status: 'added', staged: true, unstaged: false, binary: true },
      { path: 'c.txt', status: 'modified', staged: true, unstaged: true, add: 2, del: 0 },
      { path: 'gone.txt', status: 'deleted', staged: false, unstaged: true, add: 0, del: 1 },
      { path: 'loose.txt', status: 'untracked', staged: true, unstaged: true },
      expect.objectContaining({ path: 'web/new name.txt', status: 'renamed', renamedFrom: 'web/old name.txt', add: 0 }),
      expect.objectContaining({ path: 'web/node_modules/a/index.js', isPrivate: true }),
    ])
    expect(await gitStatus(repo.home)).toEqual({
      root: repo.home,
      repo: false,
      hasCommits: false,
      files: [],
      ts: expect.any(Number),
    })
  })

  test('runs no filter that the repository names, unless the user trusts it', async () => {
    const repo = testRepo({ ...A, '.gitattributes': '*.txt filter=x' })
    repo.git('config', 'filter.lfs.clean', 'git-lfs clean -- %f')
    expect((await gitStatus(repo.root)).error).toBeUndefined()
    repo.git('config', 'filter.x.clean', `touch ${join(repo.home, 'ran')}; cat`)
    repo.write({ 'a.txt': 'ONE\ntwo\nthree\n' })
    expect(await gitStatus(repo.root)).toMatchObject({
      error: expect.stringContaining('В .git/config проекта есть команды (filter.x.clean)'),
      needsTrust: true,
    })
    expect(repo.has('../ran')).toBe(false)
    vi.stubEnv('YELTO_GIT_TRUST_LOCAL', '1')
    expect((await gitStatus(repo.root)).files).toHaveLength(1)
  })

  test('a branch without commits, a merge in progress, a detached HEAD and a submodule', async () => {
    const repo = withIdentity(testRepo())
    repo.write(A)
    expect(await act(repo, { kind: 'stage', paths: ['a.txt'] })).toEqual({ ok: true })
    expect(await gitStatus(repo.root)).toMatchObject({ hasCommits: false, files: [{ status: 'added', add: 3 }] })
    expect((await diffOf(repo, 'a.txt', true)).diff).toContain('+three')
    expect(await gitLog(repo.root, 5)).toEqual([])
    await act(repo, { kind: 'unstage', paths: ['a.txt'] })
    expect(repo.git('status', '--porcelain')).toBe('?? a.txt')

    repo.commit({})
    repo.git('checkout', '-b', 'other')
    repo.commit({ 'a.txt': 'там\n' })
    repo.git('checkout', '--detach', 'main')
    const lib = initRepo(repo.path('lib'), A)
    repo.commit({ 'a.txt': 'тут\n' })
    expect(() => repo.git('merge', 'other')).toThrow()
    lib.commit({ 'b.txt': '' })
    expect(await gitStatus(repo.root)).toMatchObject({
      branch: '(detached)',
      files: [{ status: 'conflict' }, { path: 'lib', status: 'modified' }],
    })
    expect(await diffOf(repo, 'lib')).toMatchObject({
      ok: true,
      hunkIds: [],
      diff: expect.stringContaining('+Subproject'),
    })
    const [conflict] = parseUnifiedDiff((await diffOf(repo, 'a.txt')).diff)
    expect(conflict?.hunks[0]?.lines).toContainEqual(expect.objectContaining({ type: 'add', text: '=======' }))
    expect((await act(repo, { kind: 'commit', message: 'x' })).error).toMatch(/^Сначала разрешите конфликты/)
    expect((await discard(repo, 'lib')).error).toBe('Действие доступно для обычных файлов до 32 МБ')
  })
})

test('a folder of another user is no missing repository: every view tells how to open it', async () => {
  const repo = testRepo(A)
  repo.write({ 'a.txt': '' })
  const command = `git config --global --add safe.directory ${repo.root}`
  const error = `Папка принадлежит другому пользователю, и git её не открывает. Если доверяете ей, выполните в терминале: ${command}`
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  expect(await gitStatus(repo.root)).toMatchObject({ repo: false, error })
  expect(await diffOf(repo, 'a.txt')).toMatchObject({ ok: false, error })
  expect(await getGitInfo(repo.root)).toEqual({ repo: false, message: error })
  await expect(runGit(repo.root, ['log'])).rejects.toThrow(error)

  const settings = join(repo.home, 'gitconfig')
  folderAt(repo.home).write({ gitconfig: `[safe]\n\tdirectory = ${repo.root}\n` })
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  expect(await gitStatus(repo.root)).toMatchObject({ repo: true, files: [{ path: 'a.txt' }] })
})

test.each([...ODD_NAMES, 'dev-disk\\x2dby.swap'])(
  'the file %j is listed, shown, staged, committed and taken back, and no other with it',
  async (path) => {
    const repo = withIdentity(testRepo(A))
    repo.write({ [path]: 'раз\n', 'other.txt': '' })
    expect((await gitStatus(repo.root)).files.map((file) => file.path)).toContain(path)
    expect(parseUnifiedDiff((await diffOf(repo, path)).diff)).toMatchObject([{ hunks: [{ lines: [{ text: 'раз' }] }] }])
    await act(repo, { kind: 'stage', paths: [path] })
    expect(await act(repo, { kind: 'commit', message: ' -m сообщение ' })).toEqual({ ok: true, committed: repo.head() })
    expect(repo.committed().sort()).toEqual(['a.txt', path].sort())
    expect(await gitLog(repo.root, 1)).toMatchObject([{ hash: repo.head(), author: 'Аня', subject: '-m сообщение' }])

    repo.write({ [path]: 'два\n' })
    const { fileRevision, hunkIds } = await diffOf(repo, path)
    expect(await act(repo, { kind: 'stage-hunk', path, fileRevision, hunkId: hunkIds?.[0] })).toEqual({ ok: true })
    await act(repo, { kind: 'unstage', paths: [path] })
    const { backup = '' } = await discard(repo, path)
    expect([repo.read(path), readFileSync(backup, 'utf8')]).toEqual(['раз\n', 'два\n'])
  },
)

test.each([
  ['a branch', ['switch', '-q', 'main']],
  ['no branch', ['switch', '-q', '--detach']],
])('what is meant for %s is not done on another one that stands at the same commit', async (_, back) => {
  const repo = testRepo(A)
  repo.git('branch', '-M', 'main')
  repo.write({ 'a.txt': 'two\n' })
  repo.git(...back)
  const { revision = '', branch } = await gitStatus(repo.root)
  const stage = () => gitAction({ root: repo.root, revision, branch, action: { kind: 'stage', paths: ['a.txt'] } })
  repo.git('switch', '-q', '-c', 'other')
  expect((await stage()).error).toMatch('Текущая ветка сменилась.')
  repo.git(...back)
  expect(await stage()).toEqual({ ok: true })
})

describe('hunks', () => {
  test('a staged hunk changes the index alone, and the same request is refused the second time', async () => {
    const repo = testRepo(A)
    repo.write({ 'a.txt': 'one\nTWO\nthree\n' })
    const { revision, fileRevision, hunkIds, diffRevision } = await diffOf(repo, 'a.txt')
    expect(hunkIds).toEqual(['41959bc955832335ff8fcf4f1ecd427858ea5c2143f3e8f1b4420b0cdbf01721'])
    expect(diffRevision).toBe('8ad87e73794c71562a881f0dcea523455a495bf37b480f5b97f126bbaa0e56f4')
    const action = { kind: 'stage-hunk', path: 'a.txt', fileRevision, hunkId: hunkIds?.[0] }
    expect(await gitAction({ root: repo.root, revision, action })).toEqual({ ok: true })
    expect([repo.read('a.txt'), repo.git('show', ':a.txt')]).toEqual(['one\nTWO\nthree\n', 'one\nTWO\nthree'])
    expect((await gitAction({ root: repo.root, revision, action })).error).toMatch('HEAD или индекс изменился.')
  })

  test('one of two goes in and out again, with its line ends as they are', async () => {
    const text = (first: string, last: string) => `${first}\r\n${'x\r@@ y\r\n'.repeat(9)}${last}\r\n`
    const repo = testRepo({ 'a.txt': text('a', 'z') })
    repo.write({ 'a.txt': text('A', 'Z') })
    const { fileRevision, hunkIds } = await diffOf(repo, 'a.txt')
    await act(repo, { kind: 'stage-hunk', path: 'a.txt', fileRevision, hunkId: hunkIds?.[1] })
    expect(repo.git('show', ':a.txt')).toBe(text('a', 'Z').trimEnd())
    const [hunkId] = (await diffOf(repo, 'a.txt', true)).hunkIds ?? []
    await act(repo, { kind: 'unstage-hunk', path: 'a.txt', fileRevision, hunkId })
    expect(repo.git('status', '--porcelain')).toBe(' M a.txt')
  })

  test('one goes into its own block and out of it again, among blocks alike that other changes have moved', async () => {
    const field = (type: string) => `<Field>\n${'  same\n'.repeat(4)}  ${type}\n${'  same\n'.repeat(4)}</Field>\n`
    const form = (phone: string) => ['text', phone, 'text'].map(field).join('')
    const moved = 'import\n'.repeat(6) + form('tel')
    const repo = testRepo({ 'a.txt': form('text') })
    const move = async (kind: string, staged: boolean) => {
      const { fileRevision, hunkIds } = await diffOf(repo, 'a.txt', staged)
      await act(repo, { kind, path: 'a.txt', fileRevision, hunkId: hunkIds?.[1] })
      return `${repo.git('show', ':a.txt')}\n`
    }
    repo.write({ 'a.txt': moved })
    expect(await move('stage-hunk', false)).toBe(form('tel'))
    repo.commit({ 'a.txt': moved })
    repo.write({ 'a.txt': form('text') })
    repo.git('add', 'a.txt')
    expect(await move('unstage-hunk', true)).toBe(form('tel'))
  })

  test.each<[string, string, string | Buffer, object]>([
    ['Windows-1251 text', 'a.txt', Buffer.from([0xef, 0xf0, 0xe8, 10]), { diffRevision: expect.any(String) }],
    ['binary content', 'a.txt', Buffer.from([0, 1]), { binary: true }],
    ['a diff of 3 MB', 'a.txt', 'line\n'.repeat(600_000), { truncated: true }],
    ['a new text that speaks of a GIT binary patch', 'new', 'GIT binary patch', { truncated: false }],
    ['a new binary file', 'new', Buffer.from([0]), { binary: true, diff: '' }],
    ['a new file of 3 MB', 'new', 'x'.repeat(3_000_000), { truncated: true, error: 'файл больше 2 МБ' }],
  ])('%s offers none', async (_name, path, content, expected) => {
    const repo = testRepo(A)
    repo.write({ [path]: content })
    expect(await diffOf(repo, path)).toMatchObject({ ok: true, hunkIds: [], ...expected })
  })
})

describe('actions', () => {
  test('what is refused changes nothing', async () => {
    const repo = testRepo({ ...A, 'dir/b.txt': '' })
    symlinkSync(repo.home, repo.path('out'))
    removeFolder(repo.path('dir'))
    repo.write({ 'a.txt': 'правка', dir: 'файл на месте папки' })
    const before = repo.git('status', '--porcelain')
    const refusals: [object, string][] = [
      ...['../x', 'a/.GIT/x', '/etc/passwd', 'C:x', 'a//b', ''].map((path): [object, string] => [
        { kind: 'stage', paths: [path] },
        'Недопустимый путь',
      ]),
      [{ kind: 'stage', paths: ['out/x'] }, 'Путь выходит за пределы репозитория'],
      [{ kind: 'stage', paths: Array(1001).fill('a.txt') }, 'Выберите файлы'],
      [{ kind: 'discard', path: 'a.txt', fileRevision: 'missing' }, 'Файл изменился.'],
      [{ kind: 'discard', path: 'dir/b.txt', fileRevision: 'missing' }, 'это не папка'],
      [{ kind: 'commit', message: '  ' }, 'Введите сообщение коммита'],
      [{ kind: 'commit', message: 'x' }, 'В индексе нет изменений'],
      [{ kind: 'revert', commit: repo.head() }, 'Сначала сохраните изменения рабочей копии'],
      [{ kind: 'push' }, 'Ветка ещё не связана с remote.'],
      [{ kind: 'constructor' }, 'Неизвестное действие Git'],
    ]
    for (const [action, error] of refusals) expect((await act(repo, action)).error).toMatch(error)
    expect((await gitAction({ root: repo.root, action: { kind: 'push' } })).error).toBe('Обновите список изменений')
    expect(repo.git('status', '--porcelain')).toBe(before)
  })

  test('a renamed and then edited file is staged; a new one is discarded into a copy, a deleted one restored', async () => {
    const repo = testRepo({ ...A, 'keep.txt': 'k' })
    repo.git('mv', 'a.txt', 'b.txt')
    repo.write({ 'b.txt': `${A['a.txt']}four\n`, 'new.bin': Buffer.from([0, 255]) })
    rmSync(repo.path('keep.txt'))
    expect(await act(repo, { kind: 'stage', paths: ['b.txt', 'a.txt'] })).toEqual({ ok: true })
    expect([...readFileSync((await discard(repo, 'new.bin')).backup ?? '')]).toEqual([0, 255])
    expect(await discard(repo, 'keep.txt')).toEqual({ ok: true })
    expect(repo.git('status', '--porcelain')).toBe('R  a.txt -> b.txt')
  })

  test.skipIf(!process.getuid)(
    'each account that works in the repository keeps what it discards in a folder of its own',
    async () => {
      const repo = testRepo(A)
      const account = process.getuid!()
      const discardNew = async () => {
        repo.write({ 'new.txt': 'новое' })
        return (await discard(repo, 'new.txt')).backup ?? ''
      }
      const first = await discardNew()
      const getuid = vi.spyOn(process, 'getuid').mockReturnValue(account + 1)
      onTestFinished(() => getuid.mockRestore())
      const others = await discardNew()
      getuid.mockRestore()
      const folders = [first, others, await discardNew()].map((backup) =>
        relative(repo.path('.git'), dirname(dirname(backup))),
      )
      expect(folders).toEqual(['yelto-discard', `yelto-discard-${account + 1}`, 'yelto-discard'])
    },
  )

  test.runIf(process.getuid?.())('what git can’t save after a git with sudo stays out of the index', async () => {
    const repo = withIdentity(testRepo(A))
    const names = ['a.txt', ...Array.from({ length: 20 }, (_, at) => `new-${at}.txt`)]
    for (const name of names) repo.write({ [name]: `новое в ${name}` })
    // Git would look again at a file that is as young as its index.
    for (const name of names) utimesSync(repo.path(name), 1000, 1000)
    const folders = Array.from({ length: 256 }, (_, at) =>
      repo.path(`.git/objects/${Buffer.from([at]).toString('hex')}`),
    )
    for (const folder of folders) mkdirSync(folder, { recursive: true })
    const setMode = (mode: number) => {
      for (const folder of folders) chmodSync(folder, mode)
    }
    onTestFinished(() => setMode(0o700))
    setMode(0o500)
    const stage = () => act(repo, { kind: 'stage', paths: names })
    expect(await stage()).toMatchObject({ ok: false, error: expect.stringContaining('sudo chown') })
    expect(repo.git('diff', '--cached', '--name-only')).toBe('')
    setMode(0o700)
    expect(await stage()).toEqual({ ok: true })
    expect(await act(repo, { kind: 'commit', message: 'новое' })).toMatchObject({ ok: true })
  })

  test.skipIf(!canMount)('on an almost full disk no index or commit names what git could not save', async () => {
    const place = mkdtempSync(join(tmpdir(), 'small-disk-'))
    const [image, disk] = [join(place, 'image'), join(place, 'disk')]
    mkdirSync(disk)
    writeFileSync(image, Buffer.alloc(12 * 2 ** 20))
    execFileSync('mkfs.ext4', ['-q', '-F', '-m', '0', '-b', '1024', '-O', '^has_journal', image])
    execFileSync('mount', ['-o', 'loop', image, disk])
    onTestFinished(() => {
      execFileSync('umount', [disk])
      removeFolder(place)
    })
    const repo = withIdentity(initRepo(join(disk, 'app'), A))
    const first = repo.git('rev-parse', 'HEAD').trim()
    const names = Array.from({ length: 40 }, (_, at) => `${at % 20}/new-${at}.txt`)
    for (const name of names) repo.write({ [name]: randomBytes(300).toString('hex') })
    const rest = join(disk, 'rest')
    for (let room = 60; room <= 200; room += 10) {
      repo.git('reset', '-q', first)
      repo.git('reflog', 'expire', '--expire=now', '--all')
      repo.git('prune', '--expire=now')
      // Fills the disk.
      spawnSync('dd', ['if=/dev/zero', `of=${rest}`, 'bs=1k'])
      truncateSync(rest, statSync(rest).size - room * 1024)
      await act(repo, { kind: 'stage', paths: names })
      await act(repo, { kind: 'commit', message: 'новое' })
      rmSync(rest)
      expect(() => repo.git('write-tree'), `with ${room} KB`).not.toThrow()
      expect(() => repo.git('rev-list', '--objects', 'HEAD'), `with ${room} KB`).not.toThrow()
    }
  })

  test('a new file that was only announced to git is discarded as a whole', async () => {
    const repo = testRepo({ ...A, 'new.txt': '' })
    repo.git('rm', '-q', '--cached', 'new.txt')
    repo.git('commit', '-q', '-m', 'x')
    repo.write({ 'new.txt': 'новое' })
    repo.git('add', '-N', 'new.txt')
    expect(readFileSync((await discard(repo, 'new.txt')).backup ?? '', 'utf8')).toBe('новое')
    expect([repo.has('new.txt'), repo.git('status', '--porcelain')]).toEqual([false, ''])
  })

  test('a commit says what git lacks to know the user, and gets past a hook that would ask him in a terminal', async () => {
    const repo = testRepo(A)
    await trustFolder(repo.root)
    repo.write({ 'a.txt': 'новое' })
    repo.git('add', '-A')
    expect(await act(repo, { kind: 'commit', message: 'x' })).toMatchObject({
      lacksAuthor: true,
      error: expect.stringContaining('Git не знает, от чьего имени коммит.'),
    })
    expect((await act(repo, { kind: 'set-author', name: '--global', email: 'a@b' })).error).toMatch('Укажите имя')
    await act(repo, { kind: 'set-author', name: ' Аня ', email: 'anya@example.invalid' })
    repo.hook('prepare-commit-msg', 'exec < /dev/tty && echo спросил > "$1"')
    repo.hook('commit-msg', `grep -q '^feat' "$1" || { echo 'без типа' >&2; exit 1; }`)
    expect((await act(repo, { kind: 'commit', message: 'x' })).error).toBe('без типа')
    expect(await act(repo, { kind: 'commit', message: 'feat: x' })).toMatchObject({ ok: true })
    expect(repo.git('log', '-1', '--format=%an: %s')).toBe('Аня: feat: x')
  })

  test('in a repository that several accounts share, each gives only its own commits a name', async () => {
    const repo = testRepo(A)
    repo.git('config', 'core.sharedRepository', 'group')
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.home, 'settings'))
    await act(repo, { kind: 'set-author', name: 'Аня', email: 'anya@example.invalid' })
    const author = () => runGit(repo.root, ['var', 'GIT_AUTHOR_IDENT'])
    expect(await author()).toMatch('Аня <anya@example.invalid>')
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.home, 'settings of another'))
    await expect(author()).rejects.toThrow('Git не знает')
  })

  test('a merge that kept our side is concluded, one with conflicts refused; a revert that conflicts leaves no trace', async () => {
    const repo = withIdentity(testRepo({ 'a.txt': '1\n' }))
    const commit = (text: string) => {
      repo.write({ 'a.txt': text })
      repo.git('commit', '-qam', text)
      return repo.head()
    }
    repo.git('switch', '-qc', 'other')
    commit('other\n')
    repo.git('switch', '-q', 'main')
    const first = commit('2\n')
    const last = commit('3\n')
    expect((await act(repo, { kind: 'revert', commit: first })).error).toMatch(
      /те же строки изменили и позже \(a\.txt\)/,
    )
    expect([repo.head(), repo.read('a.txt'), await gitStatus(repo.root)]).toEqual([
      last,
      '3\n',
      expect.not.objectContaining({ operation: expect.anything() }),
    ])

    expect(() => repo.git('merge', '-q', 'other')).toThrow()
    expect(await gitStatus(repo.root)).toMatchObject({ operation: 'merge', files: [{ status: 'conflict' }] })
    repo.write({ 'b.txt': '' })
    await act(repo, { kind: 'stage', paths: ['b.txt'] })
    expect((await act(repo, { kind: 'commit', message: 'x' })).error).toMatch('Сначала разрешите конфликты')
    await act(repo, { kind: 'unstage', paths: ['b.txt'] })
    repo.write({ 'a.txt': '3\n' })
    await act(repo, { kind: 'stage', paths: ['a.txt'] })
    expect(await act(repo, { kind: 'commit', message: 'merge' })).toMatchObject({ ok: true })
    expect((await gitStatus(repo.root)).operation).toBeUndefined()
  })

  test.each([
    ['cherry-pick', 'cherry-picks'],
    ['revert', 'reverts'],
  ])(
    'once the user has committed the first of several commits of a %s, the others are still to come',
    async (command, told) => {
      const repo = withIdentity(testRepo({ 'a.txt': '0\n', 'b.txt': '0\n' }))
      repo.git('switch', '-qc', 'fixes')
      repo.commit({ 'b.txt': '1\n' })
      repo.commit({ 'a.txt': '1\n' })
      if (command === 'cherry-pick') repo.git('switch', '-q', 'main')
      repo.commit({ 'a.txt': '2\n' })
      const commits = command === 'cherry-pick' ? ['fixes', 'fixes~1'] : ['HEAD~1', 'HEAD~2']
      expect(() => repo.git(command, ...commits)).toThrow()
      repo.write({ 'a.txt': '3\n' })
      await act(repo, { kind: 'stage', paths: ['a.txt'] })
      expect(await act(repo, { kind: 'commit', message: 'x' })).toMatchObject({ ok: true })
      expect((await gitStatus(repo.root)).operation).toBe(told)
      repo.git('-c', 'core.editor=true', command, '--continue')
      expect((await gitStatus(repo.root)).operation).toBeUndefined()
    },
  )

  test('a conflict in a submodule that was never filled stays, and so does the submodule', async () => {
    const repo = testRepo(A)
    mkdirSync(repo.path('lib'))
    const sides = [1, 2, 3].map((side) => `160000 ${String(side).repeat(40)} ${side}\tlib\n`)
    await runGit(repo.root, ['update-index', '--index-info'], { input: sides.join('') })
    expect((await act(repo, { kind: 'stage', paths: ['lib'] })).error).toContain('lib')
    expect(repo.git('status', '--porcelain')).toBe('UU lib')
  })

  test('a revert never writes an earlier file over one that the user keeps out of git', async () => {
    const repo = withIdentity(testRepo({ '.env': 'старое' }))
    repo.git('rm', '-q', '--cached', '.env')
    repo.commit({ '.gitignore': '.env\n' })
    repo.write({ '.env': 'новое' })
    const revert = () => act(repo, { kind: 'revert', commit: repo.head() })
    expect((await revert()).error).toMatch(/ваши файлы, которых нет в Git: \.env\./)
    expect(repo.read('.env')).toBe('новое')
    rmSync(repo.path('.env'))
    expect(await revert()).toMatchObject({ ok: true })
    expect(repo.read('.env')).toBe('старое')
  })

  test.each([
    ['stages', true],
    ['writes', false],
  ])('a revert that is refused leaves alone what an agent %s right before it', async (_, isStaged) => {
    const repo = withIdentity(testRepo(A))
    repo.commit({ 'a.txt': 'новое' })
    startGitBy((root, args, ...rest) => {
      if (args.includes('revert')) {
        repo.write({ 'a.txt': 'от агента' })
        if (isStaged) repo.git('add', 'a.txt')
      }
      return runHere(root, args, ...rest)
    })
    onTestFinished(() => startGitBy(runHere))
    const { error } = await act(repo, { kind: 'revert', commit: repo.head() })
    expect(repo.git('status', '--porcelain')).toBe(isStaged ? 'M  a.txt' : ' M a.txt')
    expect([repo.read('a.txt'), error]).toEqual(['от агента', 'Сначала сохраните изменения рабочей копии'])
  })

  test('of a long refusal the end is told too, where a hook says what is wrong', async () => {
    const repo = withIdentity(testRepo(A))
    await trustFolder(repo.root)
    repo.write({ 'a.txt': 'новое' })
    repo.git('add', '-A')
    repo.hook('pre-commit', 'seq 1000; echo "3 ошибки"; exit 1')
    const { error = '' } = await act(repo, { kind: 'commit', message: 'x' })
    expect([error.length, error.slice(0, 4), error.slice(-8)]).toEqual([1500, '1\n2\n', '3 ошибки'])
  })

  test('a push sends one commit and no tag; a refused one keeps the commit, which can be reverted', async () => {
    const repo = withIdentity(testRepo(A))
    const remote = publish(repo)
    await trustFolder(repo.root)
    repo.git('config', 'push.followTags', 'true')
    repo.git('tag', '-a', '-m', 'v1', 'v1')
    remote.write({ 'hooks/pre-receive': '#!/bin/sh\necho закрыто; exit 1\n' }, 0o755)
    repo.write({ 'a.txt': 'новое' })
    repo.git('add', '-A')

    const result = await act(repo, { kind: 'commit-push', message: 'новое' })
    expect(result).toEqual({ ok: false, committed: repo.head(), error: expect.stringContaining('закрыто') })
    expect(await act(repo, { kind: 'revert', commit: repo.head() })).toEqual({ ok: true, committed: repo.head() })
    expect(repo.read('a.txt')).toBe(A['a.txt'])
    expect(await gitStatus(repo.root)).toMatchObject({ upstream: 'origin/main', ahead: 2 })

    // As GitHub says it, GitLab over SSH, and Azure.
    for (const [said, inWords] of [
      ['- Changes must be made through a pull request.', 'только pull request'],
      ['main -> main (TF402455: Pushes to this branch are not permitted)', 'только pull request'],
      ['Permission to school/course.git denied to anna.', 'fork'],
      ['ERROR: You are not allowed to push code to this project.', 'fork'],
    ]) {
      remote.write({ 'hooks/pre-receive': `#!/bin/sh\necho "${said}"; exit 1\n` })
      expect((await act(repo, { kind: 'push' })).error).toContain(inWords)
    }
    rmSync(remote.path('hooks/pre-receive'))
    expect(await act(repo, { kind: 'push' })).toEqual({ ok: true })
    expect(remote.git('show-ref')).toBe(`${repo.head()} refs/heads/main`)
    repo.git('config', 'remote.origin.mirror', 'true')
    expect((await act(repo, { kind: 'push' })).error).toMatch('mirror-remote')
  })

  test('who has rewritten a published branch is not told to pull its former commits back', async () => {
    const repo = withIdentity(testRepo(A))
    publish(repo)
    await trustFolder(repo.root)
    repo.commit({ 'b.txt': '' })
    repo.git('push')
    repo.git('commit', '-q', '--amend', '-m', 'иначе')
    expect((await act(repo, { kind: 'push' })).error).toMatch(/--force-with-lease$/)
    // A colleague's commit is another thing.
    repo.git('push', '--force')
    repo.git('switch', '-q', '-c', 'colleague')
    repo.commit({ 'c.txt': '' })
    repo.git('push', 'origin', 'colleague:main')
    repo.git('switch', '-q', 'main')
    repo.commit({ 'd.txt': '' })
    // The advice works where git has been told nothing about pulls.
    await pushAsAdvised(repo)
  })

  test.each([
    ['heard of it with this push', false],
    ['fetched before', true],
  ])('what a colleague has taken out of the branch on the server stays out: %s', async (_when, isFetched) => {
    const repo = withIdentity(testRepo(A))
    const remote = publish(repo)
    await trustFolder(repo.root)
    repo.commit({ 'debug.txt': '' }, 'отладка')
    repo.commit({ 'b.txt': '' }, 'корзина')
    repo.git('push')
    const colleague = folderAt(join(repo.home, 'colleague'))
    repo.git('clone', '-q', '-b', 'main', remote.root, colleague.root)
    colleague.git('rebase', '-q', '--onto', 'HEAD~2', 'HEAD~1')
    colleague.git('push', '-q', '--force')
    // His own work, with a merge whose commits keep their names, and an edit that he is just writing.
    repo.git('switch', '-q', '-c', 'other', 'HEAD~2')
    repo.commit({ 'other.txt': '' }, 'другая ветка')
    repo.git('switch', '-q', 'main')
    repo.git('merge', '-q', '--no-edit', 'other')
    repo.commit({ 'own.txt': '' }, 'своё')
    repo.write({ 'a.txt': 'не дописано' })
    if (isFetched) repo.git('fetch', '-q')

    await pushAsAdvised(repo)
    const sent = remote.git('log', '--format=%s', '--no-merges', 'main').split('\n')
    expect(sent.sort()).toEqual(['другая ветка', 'корзина', 'начало', 'своё'])
    expect(repo.git('branch', '--merged')).toContain('other')
    expect(repo.read('a.txt')).toBe('не дописано')
  })

  test('what was decided in a merge outlives the pull before a push', async () => {
    const repo = withIdentity(testRepo(A))
    const remote = publish(repo)
    await trustFolder(repo.root)
    const colleague = folderAt(join(repo.home, 'colleague'))
    repo.git('clone', '-q', '-b', 'main', remote.root, colleague.root)
    colleague.commit({ 'c.txt': '' }, 'от коллеги')
    colleague.git('push', '-q')
    repo.git('switch', '-q', '-c', 'other')
    repo.commit({ 'other.txt': '' }, 'другая ветка')
    repo.git('switch', '-q', 'main')
    repo.commit({ 'own.txt': '' }, 'своё')
    repo.git('merge', '-q', '--no-commit', 'other')
    repo.commit({ 'own.txt': 'подходит к другой ветке' }, 'слияние')
    repo.git('config', 'merge.ff', 'only')
    repo.write({ 'a.txt': 'не дописано' })
    await pushAsAdvised(repo)
    expect(remote.git('show', 'main:own.txt')).toBe('подходит к другой ветке')
    expect([repo.has('c.txt'), repo.read('a.txt')]).toEqual([true, 'не дописано'])
  })

  test('the work in a fork is not published in the common repository, which the branch follows', async () => {
    const repo = withIdentity(testRepo(A))
    const common = publish(repo)
    await trustFolder(repo.root)
    repo.git('remote', 'add', 'fork', join(repo.home, 'fork.git'))
    repo.git('config', 'remote.pushDefault', 'fork')
    const before = common.git('show-ref')
    repo.commit({ 'b.txt': '' })
    expect((await act(repo, { kind: 'push' })).error).toMatch(/в fork.* git push$/)
    expect(common.git('show-ref')).toBe(before)
    repo.git('switch', '-q', '-c', 'feature')
    expect((await act(repo, { kind: 'push' })).error).toMatch(/ git push -u fork feature$/)
  })

  test.each([
    ['may be changed', 'refs/heads/feature', / git push$/],
    ['may be changed, and is `main` there', 'refs/heads/main', / git .*push$/],
    ['only its author may change', 'refs/pull/341/head', /автор не разрешил/],
  ])(
    'nobody is sent to the common repository with the branch of a stranger’s pull request that %s',
    async (_who, ref, advice) => {
      const repo = withIdentity(testRepo(A))
      const common = publish(repo)
      await trustFolder(repo.root)
      const fork = folderAt(join(repo.home, 'fork.git'))
      repo.git('clone', '-q', '--bare', common.root, fork.root)
      repo.git('switch', '-q', '-c', 'feature')
      const address = ref.startsWith('refs/heads/') ? fork.root : 'origin'
      for (const [name, value] of Object.entries({ remote: address, pushRemote: address, merge: ref })) {
        repo.git('config', `branch.feature.${name}`, value)
      }
      repo.commit({ 'b.txt': '' })
      const { error = '' } = await act(repo, { kind: 'push' })
      expect(error).toMatch(advice)
      expect(error).not.toContain('origin')
      const [, command] = /: git (.*push)$/.exec(error) ?? []
      if (!command) return
      repo.git(...command.split(' '), '-q')
      expect([fork.git('rev-parse', ref), common.git('branch', '--list', 'feature')]).toEqual([repo.head(), ''])
    },
  )

  test('who publishes a branch that was renamed on the server is not sent to make it there anew', async () => {
    const repo = withIdentity(testRepo(A))
    const remote = publish(repo)
    await trustFolder(repo.root)
    remote.git('branch', '-m', 'main', 'trunk')
    repo.git('fetch', '-q', '--prune')
    repo.commit({ 'b.txt': '' })
    expect((await act(repo, { kind: 'push' })).error).toMatch(/ Ветки origin\/main на .* git branch -u origin\/ИМЯ\./)
    repo.git('branch', '-q', '-u', 'origin/trunk')
    expect(await act(repo, { kind: 'push' })).toEqual({ ok: true })
    expect(remote.git('for-each-ref', '--format=%(refname) %(objectname)')).toBe(`refs/heads/trunk ${repo.head()}`)
    // In the clone of an empty repository nothing was renamed.
    repo.git('update-ref', '-d', 'refs/remotes/origin/trunk')
    expect((await act(repo, { kind: 'push' })).error).not.toContain('больше нет')
  })

  test('a branch that follows another one of the repository is not published there', async () => {
    const repo = testRepo(A)
    await trustFolder(repo.root)
    for (const name of ['heroku', 'origin']) repo.git('remote', 'add', name, repo.home)
    const main = repo.head()
    repo.git('switch', '-q', '-c', 'feature', '--track', 'main')
    repo.commit({ 'b.txt': '' })
    expect((await act(repo, { kind: 'push' })).error).toMatch(/не связана с remote.* git push -u origin feature$/)
    expect(repo.git('rev-parse', 'main')).toBe(main)
  })

  test('others write to the repository while a push takes its time', async () => {
    const repo = testRepo(A)
    publish(repo)
    await trustFolder(repo.root)
    repo.hook('pre-push', 'touch .git/busy; while [ -f .git/busy ]; do sleep 0.1; done')
    const pushed = act(repo, { kind: 'push' })
    await vi.waitUntil(() => repo.has('.git/busy'), 30_000)
    await withGitWrite(repo.root, async () => rmSync(repo.path('.git/busy')))
    expect(await pushed).toEqual({ ok: true })
  })
})
