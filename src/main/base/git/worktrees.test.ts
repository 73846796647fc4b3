import { chmodSync, readdirSync, rmSync, type StatsFs, statSync, symlinkSync } from 'node:fs'
import { chmod, rename, statfs } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { platform } from '#shared/platform'
import { listConfigFiles } from './config-files.ts'
import { worktreesDirOf } from './repository.ts'
import { folderAt, initRepo, testRepo } from './testing.ts'
import {
  checkRemoval,
  createWorktrees,
  foldersOfCommits,
  getGitInfo,
  listWorktrees,
  removeIgnored,
  removeWorktree,
} from './worktrees.ts'

vi.mock('node:fs/promises', { spy: true })

test('worktrees take free names, and their panes the workspace’s own subfolder', async () => {
  const repo = testRepo({ 'web/a.txt': '' }, 'мой\nпроект')
  repo.git('branch', 'yelto/wt-2')
  const { created } = await createWorktrees(repo.path('web'), { count: 2 })
  expect(created.map(({ branch, terminalCwd }) => [branch, terminalCwd])).toEqual([
    ['yelto/wt-1', `${repo.root}-worktrees/yelto-wt-1/web`],
    ['yelto/wt-2-2', `${repo.root}-worktrees/yelto-wt-2-2/web`],
  ])
  const odd = await createWorktrees(repo.root, { count: 0, prefix: ' --my  feature// ' })
  folderAt(odd.created[0]?.path ?? '').git('checkout', '--detach')
  expect(odd.created).toMatchObject([{ branch: 'my-feature/1' }])
  expect((await listWorktrees(repo.root)).items).toMatchObject([
    { path: repo.root, branch: 'main', isMain: true },
    { branch: '', detached: true },
    ...created.map(({ path, branch }) => ({ path, branch, isMain: false })),
  ])
})

test.each([
  ['WordPress', 'site/wp-content/themes/acme'],
  ['1C-Bitrix', 'site/local/templates/acme'],
])(
  'worktrees of a theme for %s lie where no visitor of the site can open them, and so do their own',
  async (_, path) => {
    const theme = testRepo({ 'style.css': '' }, path)
    folderAt(theme.home).write({ 'site/bitrix/modules/main/start.php': '' })
    folderAt(theme.home).write({ 'site/CLAUDE.md': 'правила заказчика' })
    const away = `${theme.home}/.data/worktrees${theme.root}-worktrees/yelto-wt-1`
    expect((await createWorktrees(theme.root, { count: 1 })).created).toMatchObject([{ path: away }])
    expect(worktreesDirOf(away)).toBe(`${away}-worktrees`)
    expect(folderAt(away).read('../../../../CLAUDE.md'), 'what holds above the theme').toBe('правила заказчика')
    // As earlier versions made them.
    const former = join(`${theme.root}-worktrees`, 'p-0123456789ab')
    theme.git('worktree', 'add', former)
    symlinkSync(theme.home, join(dirname(former), 'lib'))
    expect(worktreesDirOf(theme.root)).toBe(dirname(former))
    await removeWorktree(theme.root, { path: former, deleteBranch: false, force: true })
    expect(worktreesDirOf(theme.root)).toBe(dirname(away))
  },
)

test.each([
  ['in a workspace of Cargo', 'away', { 'all/Cargo.toml': '[package]\nname = "all"\n\n[workspace.package]\n' }],
  ['in another package', 'beside', { 'all/Cargo.toml': '[package]\nname = "all"\n# [workspace]\n' }],
  ['among the sources of another one', 'away', { 'all/.git/index': '' }],
  ['whose bare folder lies above it', 'beside', { 'all/.git': 'gitdir: ./.bare' }],
  ['in a home folder with a repository', 'beside', { '.git/index': '' }],
  ['with a package of ROS', 'away', { 'all/src/one/package.xml': '' }],
  ['with several packages of ROS', 'away', { 'all/src/one/arm/package.xml': '' }],
])('worktrees of a repository %s lie %s', (_, place, files) => {
  const { home, root } = testRepo({ 'main.c': '' }, 'all/src/one')
  folderAt(home).write(files)
  symlinkSync(home, join(home, 'link'))
  vi.stubEnv('HOME', join(home, 'link'))
  expect(worktreesDirOf(root)).toBe(`${place === 'beside' ? '' : `${home}/.data/worktrees`}${root}-worktrees`)
})

test('an application in a folder that was once made a repository keeps its worktrees beside it, where Express can serve them', () => {
  const { home, root } = testRepo({ 'package.json': '{}', 'src/server.js': '' }, 'projects/shop')
  folderAt(home).write({ 'projects/.git/index': '' })
  expect(worktreesDirOf(root)).toBe(`${root}-worktrees`)
})

test('a worktree away from its repository still finds the packages and rules that lie above that', async () => {
  const repo = testRepo({ 'src/a.c': '' }, 'all/one')
  folderAt(repo.home).write({ 'all/.git/index': '', 'all/node_modules/lib/index.js': '', 'all/.clang-format': 'их' })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  expect(createRequire(join(path, 'a.js')).resolve('lib')).toBe(`${repo.home}/all/node_modules/lib/index.js`)
  expect(folderAt(path).read('../../.clang-format')).toBe('их')
})

test('a worktree finds the folders beside the project that its files name, and no others', async () => {
  const repo = testRepo({
    'apps/web/package.json': '{ "dependencies": { "lib": "file:../../../lib" } }',
    'go.mod': 'replace x => ../api.v2',
    'src/App/App.csproj': '<ProjectReference Include="..\\..\\..\\Common\\Common.csproj" />',
  })
  folderAt(repo.home).write({
    'lib/a.js': 'lib',
    'api.v2/go.mod': '',
    'library/a.js': '',
    'api/a.js': '',
    'Common/Common.csproj': '',
  })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  expect(folderAt(path).read('apps/web/../../../lib/a.js')).toBe('lib')
  const linked = readdirSync(dirname(path)).filter((name) => name !== basename(path))
  expect(linked.sort()).toEqual(['Common', 'api.v2', 'lib'])
})

test('a worktree has the files that git-crypt keeps encrypted, or there is none', async () => {
  const repo = testRepo({ '.gitattributes': 'secret.txt filter=git-crypt\n' })
  await trustFolder(repo.root)
  // As git-crypt does it, with letters in place of a cipher.
  const filter = (from: string, to: string) =>
    `test "$(cat "$(git rev-parse --git-dir)/git-crypt/keys/default")" = key && tr ${from} ${to}`
  const settings = { clean: filter('a-z', 'b-za'), smudge: filter('b-za', 'a-z'), required: 'true' }
  for (const [name, value] of Object.entries(settings)) repo.git('config', `filter.git-crypt.${name}`, value)
  const key = '.git/git-crypt/keys/default'
  repo.write({ [key]: 'key' })
  repo.commit({ 'secret.txt': 'password' })
  repo.hook('post-checkout', 'cat secret.txt > seen.txt')

  const { created, error } = await createWorktrees(repo.root, { count: 1 })
  const copy = folderAt(created[0]?.path ?? error ?? '')
  expect([copy.git('show', 'HEAD:secret.txt'), copy.read('seen.txt')]).toEqual(['qbttxpse', 'password'])
  expect(copy.git('status', '--porcelain')).toBe('?? seen.txt')
  expect(await removeWorktree(repo.root, { path: copy.root, deleteBranch: true, force: true })).toMatchObject({
    ok: true,
  })
  expect(repo.read(key)).toBe('key')

  repo.write({ [key]: 'another' })
  expect(await createWorktrees(repo.root, { count: 1 })).toMatchObject({ ok: false, created: [] })
  expect((await listWorktrees(repo.root)).items).toHaveLength(1)
})

test('a folder that can take none says why', async () => {
  const repo = testRepo()
  expect(await getGitInfo(repo.home)).toEqual({ repo: false, message: expect.stringContaining('git init') })
  expect((await createWorktrees(repo.root, { count: 1 })).error).toMatch('ещё нет ни одного коммита')
  expect(await listWorktrees(' ')).toMatchObject({ ok: false, error: 'У воркспейса не задана папка.' })
})

test('a commit in a task’s copy finds its table where git keeps all references in one', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const copy = `${repo.root}-worktrees/t-1`
  repo.git('worktree', 'add', '-q', '-b', 'yelto/task-1', copy)
  rmSync(repo.path('.git/refs/heads'), { recursive: true, force: true })
  repo.write({ '.git/refs/heads': 'this repository uses the reftable format\n', '.git/reftable/tables.list': '' })
  const folders = ['worktrees/t-1', 'objects', 'reftable']
  expect(await foldersOfCommits(copy)).toEqual(folders.map((folder) => repo.path(`.git/${folder}`)))
})

test('a task’s copy can be committed in on a disk that refuses modes', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const copy = `${repo.root}-worktrees/t-1`
  repo.git('worktree', 'add', '-q', '-b', 'yelto/task-1', copy)
  repo.git('pack-refs', '--all')
  rmSync(repo.path('.git/refs/heads/yelto'), { recursive: true, force: true })
  vi.mocked(chmod).mockRejectedValueOnce(new Error('EPERM'))
  expect(await foldersOfCommits(copy)).toContain(repo.path('.git/refs/heads/yelto'))
  expect(chmod).toHaveBeenCalled()
})

test.skipIf(platform.isWindows)(
  'other accounts that share the repository may make branches beside that of a task',
  async () => {
    const repo = testRepo({ 'a.txt': '' })
    const copy = `${repo.root}-worktrees/t-1`
    repo.git('worktree', 'add', '-q', '-b', 'yelto/task-1', copy)
    repo.git('pack-refs', '--all')
    for (const folder of ['refs/heads', 'logs/refs/heads']) {
      rmSync(repo.path(`.git/${folder}/yelto`), { recursive: true, force: true })
      chmodSync(repo.path(`.git/${folder}`), 0o2775)
    }
    const made = (await foldersOfCommits(copy)).slice(2)
    expect(made.map((folder) => statSync(folder).mode & 0o7777)).toEqual([0o2775, 0o2775])
  },
)

test('a project that would fill the disk, together with its submodules, gets no worktree', async () => {
  const repo = testRepo({ 'scene.unity': 'x'.repeat(50) })
  initRepo(repo.path('art'), { 'tree.png': 'x'.repeat(50) })
  repo.commit({})
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 100, bsize: 1 } as StatsFs)
  expect(await createWorktrees(repo.root, { count: 1 })).toMatchObject({
    created: [],
    error: 'Для копии проекта нужно 1 КБ, а на диске свободно 1 КБ.',
  })
})

test('a removal drops loose files only by force, unmerged commits never, and spares what is not its own', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('config', 'status.showUntrackedFiles', 'no')
  const { path = '', branch } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  const remove = (order: object) =>
    removeWorktree(repo.root, { path, branch, deleteBranch: true, force: false, ...order })
  folderAt(path).commit({ 'b.txt': 'работа' })
  folderAt(path).write({ 'loose.txt': '' })

  expect(await remove({})).toEqual({ ok: false, error: expect.stringContaining('loose.txt') })
  expect(await remove({ path: repo.root })).toMatchObject({
    error: 'Нельзя удалить главную рабочую копию репозитория.',
  })
  for (const task of [{ path: '/x/check-0123456789AB/' }, { branch: 'yelto/task-1' }]) {
    expect(await remove({ ...task, force: true })).toMatchObject({ error: expect.stringContaining('Это копия задачи') })
  }
  folderAt(path).git('checkout', '--detach')
  const check = (force: boolean) => checkRemoval(repo.root, { path, deleteBranch: false, force })
  expect(await check(true)).toEqual({ ok: true, commits: [] })
  folderAt(path).commit({})
  const loose = { ok: false, error: expect.stringContaining('коммиты вне веток') }
  expect([await remove({}), await check(false)]).toEqual([loose, loose])
  expect(await check(true)).toEqual({ ok: true, commits: [folderAt(path).git('log', '-1', '--format=%h %s')] })
  expect(await remove({ force: true })).toEqual({ ok: true, branchDeleted: false })
  expect([folderAt(path).has('.'), repo.git('show', `${branch}:b.txt`)]).toEqual([false, 'работа'])
})

test('a worktree goes as a whole or stays whole, and what is left of earlier ones goes with the next', async () => {
  const repo = testRepo({ 'a.txt': '', 'src/b.txt': '' })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  const remove = () => removeWorktree(repo.root, { path, deleteBranch: false, force: true })
  const [left, ofUser] = [`${path}.gone-1767225600000`, `${path}.gone`]
  for (const folder of [left, ofUser]) folderAt(folder).write({ 'deps/x.js': '', '.git': 'gitdir: /nowhere\n' })

  // As on Windows, where a program has a file open there. It is tried twice.
  const held = new Error()
  vi.mocked(rename).mockRejectedValueOnce(held).mockRejectedValueOnce(held)
  expect(await remove()).toEqual({ ok: false, error: expect.stringContaining('Закройте программы') })
  expect([folderAt(path).git('status', '--porcelain'), folderAt(path).has('src/b.txt')]).toEqual(['', true])

  expect(await remove()).toMatchObject({ ok: true })
  expect([path, left, ofUser].map((folder) => folderAt(folder).has('.'))).toEqual([false, false, true])
  expect([(await listWorktrees(repo.root)).items.length, repo.git('status', '--porcelain')]).toEqual([1, ''])
})

test.each([
  ['a worktree', 'of the project', '.venv/bin/pre-commit', (root: string) => `${root}/.venv/bin/python3`],
  ['the packages of one', 'of the project', '.venv/bin/pre-commit', (root: string) => `${root}/.venv/bin/python3`],
  ['a worktree', 'that the user has, as the project’s lacks pre-commit', 'README.md', () => 'user’s'],
])('a hook whose Python has gone with %s runs the one %s', async (gone, _, file, python) => {
  const repo = testRepo({ 'a.txt': '' })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  repo.write({ '.venv/bin/python3': '#!/bin/sh\necho "$0" > checked\n', [file]: '' }, 0o755)
  repo.hook(
    'pre-commit',
    `INSTALL_PYTHON=${path}/.venv/bin/python3\n[ ! -x $INSTALL_PYTHON ] || exec $INSTALL_PYTHON\necho user’s > checked`,
  )
  folderAt(path).write({ '.venv/bin/python3': '#!/bin/sh\n' }, 0o755)
  if (gone === 'a worktree') await removeWorktree(repo.root, { path, deleteBranch: false, force: true })
  else await removeIgnored(repo.root, path, ['.venv'])
  repo.commit({ 'b.txt': '' })
  expect(repo.read('checked')).toBe(`${python(repo.root)}\n`)
})

test('a filter that an agent has set up in its worktree works in the project once that has gone', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  for (const folder of [repo, folderAt(path)])
    folder.write({ '.venv/bin/python': '#!/bin/sh\ngrep -v output\n' }, 0o755)
  // As `nbstripout --install` does it.
  repo.git('config', 'filter.nbstripout.clean', `"${path}/.venv/bin/python" -m nbstripout`)
  repo.write({ '.git/info/attributes': '*.ipynb filter=nbstripout\n' })
  expect(await removeWorktree(repo.root, { path, deleteBranch: false, force: true })).toMatchObject({ ok: true })
  repo.commit({ 'a.ipynb': 'cell\noutput\n' })
  expect(repo.git('show', 'HEAD:a.ipynb')).toBe('cell')
})

test('a lock keeps a worktree, and so does a repository inside whose commits lie only there', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const { path = '' } = (await createWorktrees(repo.root, { count: 1 })).created[0] ?? {}
  const remove = (force: boolean) => removeWorktree(repo.root, { path, deleteBranch: false, force })
  initRepo(join(path, 'inner'), { 'x.txt': '' })
  folderAt(path).commit({})
  expect(await remove(false)).toEqual({ ok: false, error: expect.stringContaining('inner') })
  repo.git('worktree', 'lock', path)
  const locked = { ok: false, error: expect.stringContaining('git worktree unlock') }
  expect(await checkRemoval(repo.root, { path, deleteBranch: false, force: true })).toEqual(locked)
  expect(await remove(true)).toEqual(locked)
  expect(folderAt(path).has('inner/x.txt')).toBe(true)
})

test('worktrees of a repository in an Obsidian vault lie outside of it, those of the vault itself beside it', () => {
  const site = testRepo({ 'index.md': '' }, 'vault/site')
  folderAt(site.home).write({ 'vault/.obsidian/app.json': '{}' })
  expect(worktreesDirOf(site.root)).toBe(`${site.home}/.data/worktrees${site.root}-worktrees`)
  expect(worktreesDirOf(dirname(site.root))).toBe(`${dirname(site.root)}-worktrees`)
})

test('the list of configuration files tells which are there', async () => {
  const repo = testRepo({ '.claude/settings.json': '{}' })
  expect((await listConfigFiles(repo.root)).filter(({ exists }) => exists)).toMatchObject([
    { key: 'project-settings', label: '.claude/settings.json проекта', scope: 'project', kind: 'json' },
  ])
  expect(await listConfigFiles(' ')).toHaveLength(4)
})
