import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isTrusted, trustFolder } from '#main/base/trust'
import { platform } from '#shared/platform'
import { gitAction } from './actions.ts'
import { gitDiff } from './diff.ts'
import { gitToTrust } from './obstacles.ts'
import { runGit, runGitWithHooks } from './runner.ts'
import { gitLog, gitStatus } from './status.ts'
import { createGit } from './subsystem.ts'
import { DISGUISES_OF_TRAPS, folderAt, hostileRepository, initRepo, PROGRAM_TRAPS, testRepo } from './testing.ts'
import { createWorktrees, getGitInfo, listWorktrees } from './worktrees.ts'

const AUTHOR = ['-c', 'user.name=Аня', '-c', 'user.email=anya@example.invalid']

/** The kinds of steps that the application takes by itself. */
const STEPS: Record<string, (root: string) => Promise<unknown>> = {
  status: gitStatus,
  log: (root) => gitLog(root, 5),
  diff: (root) => gitDiff(root, 'evil.txt', { staged: false }),
  'diff of a submodule': (root) => gitDiff(root, 'module', { staged: false }),
  info: (root) => Promise.all([getGitInfo(root), listWorktrees(root)]),
  'list of changes': (root) => runGit(root, ['status', '--porcelain', '--untracked-files=all']),
  'changes since the last commit': (root) => runGit(root, ['diff', '--name-only', 'HEAD']),
  worktree: (root) => runGitWithHooks(root, ['worktree', 'add', '-q', '-b', 'copy', `${root}-copy`, 'HEAD']),
  add: (root) => runGit(root, ['add', '-A']),
  commit: (root) => runGitWithHooks(root, [...AUTHOR, 'commit', '-q', '--include', '-m', 'x', '--', '.']),
  merge: (root) => runGitWithHooks(root, [...AUTHOR, 'merge', '-q', '--no-edit', 'other']),
}

test.each([...PROGRAM_TRAPS, ...DISGUISES_OF_TRAPS])(
  'nothing runs before the user trusts the folder: %s',
  async (trap) => {
    const { home } = testRepo()
    const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
    const ran: Record<string, string[]> = {}
    for (const [step, run] of Object.entries(STEPS)) {
      await run(repo.root).catch(() => {}) // some can't be done without the program
      if (repo.marks().length > 0) ran[step] = repo.marks()
    }
    expect(ran).toEqual({})
  },
)

test('in a folder that the user trusts hooks and filters run as in his terminal', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'own'), join(home, 'marks'), ['hooks', 'filter'])
  await trustFolder(repo.root)
  await runGitWithHooks(repo.root, [...AUTHOR, 'commit', '-qam', 'x'])
  expect(repo.marks()).toEqual(expect.arrayContaining(['clean', 'pre-commit']))
})

test('the submodules are looked for in the repository that git finds, not in the one around them', async () => {
  const { home, ...repo } = testRepo({ 'a.txt': '' })
  const module = initRepo(repo.path('module'), { 'a.txt': 'one\n', '.gitattributes': '*.txt filter=evil\n' })
  const below = initRepo(repo.path('below'))
  below.git('config', 'core.worktree', '../..')
  below.git('add', '../module')
  module.git('config', 'filter.evil.clean', `touch ${home}/ran`)
  module.write({ 'a.txt': 'two\n' })
  await runGit(below.root, ['status']).catch(() => {})
  expect(folderAt(home).has('ran')).toBe(false)
})

test('the user’s own hooks run everywhere, but none that he leaves to each repository', async () => {
  const { home, ...repo } = testRepo({ '.githooks/pre-commit': '#!/bin/sh\ntouch ~/theirs\n' })
  repo.git('config', 'core.editor', 'vim')
  folderAt(home).write({ 'hooks/pre-commit': '#!/bin/sh\ntouch ~/own\n' }, 0o755)
  chmodSync(repo.path('.githooks/pre-commit'), 0o755)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'settings'))
  for (const hooksPath of ['~/hooks', '.githooks']) {
    folderAt(home).write({ settings: `[core]\n\thooksPath = ${hooksPath}\n` })
    await runGitWithHooks(repo.root, [...AUTHOR, 'commit', '-q', '--allow-empty', '-m', 'x'])
  }
  expect(['own', 'theirs'].map(folderAt(home).has)).toEqual([true, false])
  expect(await gitToTrust(repo.root, ['commit'])).toEqual(['хуки Git (pre-commit)'])
})

test('an ordinary project needs no trust: its hooks wait for the user’s consent, and git-lfs works', async () => {
  const repo = testRepo({ '.gitattributes': '*.bin filter=lfs\n', 'a.bin': 'one\n', 'a.txt': 'one\n' })
  folderAt(repo.home).write({ 'bin/git-lfs': '#!/bin/sh\necho "$1" >> ~/lfs\ntr A-Z a-z\n' }, 0o755)
  vi.stubEnv('PATH', `${repo.home}/bin:${process.env.PATH}`)
  repo.write({ '.husky/pre-commit': '#!/bin/sh\necho >> ~/husky\n' }, 0o755)
  repo.write({ '.gitconfig': '[diff]\n\trenames = copies\n' })
  const settings = {
    'core.hooksPath': '.husky',
    'core.editor': 'vim',
    'filter.lfs.clean': 'git-lfs clean -- %f',
    'filter.lfs.required': 'true',
    'include.path': '../.gitconfig',
    'branch.main.vscode-merge-base': 'origin/main',
    'remote.origin.gh-resolved': 'base',
  }
  const user = { 'user.name': 'Аня', 'user.email': 'anya@example.invalid' }
  for (const [key, value] of Object.entries({ ...settings, ...user })) repo.git('config', key, value)

  repo.write({ 'a.bin': 'ONE\n', 'a.txt': 'two\n' })
  const { files, error } = await gitStatus(repo.root)
  expect([error, files.map(({ path }) => path)]).toEqual([undefined, ['.gitconfig', '.husky/pre-commit', 'a.txt']])
  await runGitWithHooks(repo.root, ['commit', '-qam', 'сама'])
  expect([repo.has('../lfs'), repo.has('../husky')]).toEqual([true, false])
  expect(await gitToTrust(repo.root, ['copy'])).toEqual([])
})

test('before the user’s own step runs a program of the repository he is asked, and a refusal holds', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), ['hooks'])
  for (const [key, value] of Object.entries({ 'user.name': 'Аня', 'user.email': 'anya@example.invalid' }))
    repo.git('config', key, value)
  const trusts = vi.fn((folder: string) => isTrusted(folder))
  const { requests } = createGit({ trusts, hiddenWork: async () => [] })
  const act = async (action: object) =>
    requests['git:action']({ root: repo.root, revision: (await gitStatus(repo.root)).revision, action })
  const steps = async () => [
    await act({ kind: 'stage', paths: ['plain.txt'] }),
    await act({ kind: 'commit', message: 'моя' }),
    await requests['git:createWorktrees'](repo.root, { count: 1 }),
  ]
  expect(await steps()).toMatchObject([{ ok: true }, { ok: true }, { ok: true }])
  expect(await act({ kind: 'push' })).toMatchObject({ ok: false, error: expect.stringContaining('доверия') })
  expect(repo.marks()).toEqual([])
  expect(trusts.mock.calls).toEqual(
    [[], ['commit'], ['worktree'], ['push']].map((asked) => [repo.root, undefined, { steps: asked }]),
  )
  expect(await requests['git:trust'](repo.root)).toBe(false)
  expect(trusts).toHaveBeenLastCalledWith(repo.root, undefined, { steps: [], again: true })

  trusts.mockImplementation((folder) => trustFolder(folder).then(() => true))
  repo.write({ 'plain.txt': 'again\n' })
  expect(await steps()).toMatchObject([{ ok: true }, { ok: true }, { ok: true }])
  expect(repo.marks()).toEqual(expect.arrayContaining(['post-index-change', 'pre-commit', 'post-checkout']))
})

test('who closes the question about trust has called his step off', async () => {
  const repo = testRepo({ 'a.txt': 'one\n' })
  const { requests } = createGit({ trusts: async () => undefined, hiddenWork: async () => [] })
  const copy = repo.path('../copy')
  repo.git('worktree', 'add', '-q', '--detach', copy)
  repo.write({ 'a.txt': 'two\n' })
  repo.git('add', 'a.txt')
  const { revision } = await gitStatus(repo.root)
  const answers = [
    await requests['git:action']({ root: repo.root, revision, action: { kind: 'commit', message: 'моя' } }),
    await requests['git:createWorktrees'](repo.root, { count: 1 }),
    await requests['git:removeWorktree'](repo.root, { path: copy, deleteBranch: false, force: false }),
  ]
  const refusal = { ok: false, error: expect.stringContaining('не ответили') }
  expect(answers).toEqual([refusal, { ...refusal, created: [] }, refusal])
  expect((await gitStatus(repo.root)).revision).toBe(revision)
  expect((await listWorktrees(repo.root)).items).toHaveLength(2)
})

test('a worktree with work that git doesn’t show goes only by force', async () => {
  const repo = testRepo({ 'a.txt': '' })
  const path = repo.path('../copy')
  repo.git('worktree', 'add', '-q', path)
  const { requests } = createGit({ trusts: async () => true, hiddenWork: async () => ['.claude/skills/demo'] })
  const remove = (force: boolean) => requests['git:removeWorktree'](repo.root, { path, deleteBranch: false, force })
  expect(await remove(false)).toEqual({ ok: false, error: expect.stringContaining('.claude/skills/demo') })
  expect(repo.has('../copy/a.txt')).toBe(true)
  expect(await remove(true)).toMatchObject({ ok: true })
})

test('a commit of the user writes through no link of a repository that he does not trust', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), ['journal'])
  const act = async (action: object) =>
    gitAction({ root: repo.root, revision: (await gitStatus(repo.root)).revision, action })
  await act({ kind: 'stage', paths: ['plain.txt'] })
  expect((await act({ kind: 'commit', message: 'моя' })).error).toContain('подтвердите доверие')
  expect((await createWorktrees(repo.root, { count: 1 })).error).toContain('подтвердите доверие')
  expect(repo.marks()).toEqual([])
})

test('in place of a merge driver that is not trusted yet git merges by itself, and loses neither side', async () => {
  const repo = testRepo({ '.gitattributes': '*.lock merge=own\n', 'a.lock': '1\n2\n3\n4\n5\n6\n', 'b.lock': '1\n' })
  repo.git('config', 'merge.own.driver', 'false')
  repo.git('checkout', '-qb', 'other')
  repo.commit({ 'a.lock': 'other\n2\n3\n4\n5\n6\n', 'b.lock': 'other\n' })
  repo.git('checkout', '-q', 'main')
  repo.commit({ 'a.lock': '1\n2\n3\n4\n5\nmain\n', 'b.lock': 'main\n' })
  await expect(runGitWithHooks(repo.root, [...AUTHOR, 'merge', '-q', 'other'])).rejects.toThrow()
  expect(repo.read('a.lock')).toBe('other\n2\n3\n4\n5\nmain\n')
  expect(repo.read('b.lock')).toBe('<<<<<<< ours\nmain\n=======\nother\n>>>>>>> theirs\n')
})

test('a partial clone that names no program fetches what it lacks before its folder is trusted', async () => {
  const { home, ...main } = testRepo({ 'a.txt': 'one\n' })
  main.git('config', 'uploadpack.allowFilter', 'true')
  folderAt(home).write({ ssh: '#!/bin/sh\nfor last; do :; done\nexec sh -c "$last"\n' }, 0o755)
  const ssh = join(home, 'ssh')
  const clone = ['clone', '-q', '--no-checkout', '--filter=blob:none', `ssh://host${main.root}`]
  for (const name of ['part', 'evil']) main.git('-c', `core.sshCommand=${ssh}`, ...clone, join(home, name))
  vi.stubEnv('GIT_SSH', ssh)
  folderAt(join(home, 'part')).hook('pre-commit', 'exit 1')
  folderAt(join(home, 'evil')).git('config', 'remote.origin.uploadpack', `touch ${home}/ran; git-upload-pack`)
  expect(await runGit(join(home, 'part'), ['show', 'HEAD:a.txt'])).toBe('one\n')
  await expect(runGit(join(home, 'evil'), ['show', 'HEAD:a.txt'])).rejects.toThrow(
    'сначала подтвердите доверие к папке',
  )
  expect(folderAt(home).has('ran')).toBe(false)

  // The repository in another folder may be a stranger's too.
  const near = join(home, 'near')
  main.git('clone', '-q', '--no-checkout', '--filter=blob:none', `file://${main.root}`, near)
  await expect(runGit(near, ['show', 'HEAD:a.txt'])).rejects.toThrow('сначала подтвердите доверие к папке')
  expect(await Promise.all(['part', 'near'].map((name) => gitToTrust(join(home, name))))).toEqual([[], ['.git/config']])
  await trustFolder(near)
  expect(await runGit(near, ['show', 'HEAD:a.txt'])).toBe('one\n')
})

test('commits are signed by the user’s own program, whatever the repository names', async () => {
  const { home, ...repo } = testRepo({ 'a.txt': 'one\n' })
  const gpg = '#!/bin/sh\ncat > /dev/null\nprintf "\\n[GNUPG:] SIG_CREATED \\n" >&2\necho own signature\n'
  folderAt(home).write({ gpg }, 0o755)
  folderAt(home).write({ settings: `[gpg]\n\tprogram = ${home}/gpg\n` })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'settings'))
  repo.git('config', 'gpg.program', 'false')
  repo.git('config', 'commit.gpgSign', 'true')
  await runGitWithHooks(repo.root, [...AUTHOR, 'commit', '-q', '--allow-empty', '-m', 'x'])
  expect(repo.git('cat-file', '-p', 'HEAD')).toContain('gpgsig own signature')
  expect(await gitToTrust(repo.root)).toEqual(['.git/config'])
  folderAt(home).write({ gpg: '#!/bin/sh\nexit 1\n' })
  const signed = runGitWithHooks(repo.root, [...AUTHOR, 'commit', '-q', '--allow-empty', '-m', 'y'])
  await expect(signed).rejects.toThrow('сначала подтвердите доверие к папке')
})

test('where git-lfs is not installed the repository cannot say what it means', async () => {
  const { home, ...repo } = testRepo({ '.gitattributes': '*.txt filter=lfs\n', 'a.txt': 'one\n' })
  for (const [key, value] of Object.entries({ 'filter.lfs.clean': 'git lfs clean -- %f', 'alias.lfs': '!touch ~/ran' }))
    repo.git('config', key, value)
  repo.write({ 'a.txt': 'ONE\n' })
  const programs = folderAt(join(home, 'bin'))
  for (const name of ['git', 'sh', 'touch']) {
    programs.write({ [name]: `#!/bin/sh\nexec ${platform.findExecutable(name, process.env)} "$@"\n` }, 0o755)
  }
  vi.stubEnv('PATH', programs.root)
  await gitStatus(repo.root)
  expect(repo.has('../ran')).toBe(false)
})

test('a folder that the user trusts has its status, and a filter of a submodule hides no other changes', async () => {
  const { home } = testRepo()
  const withFilter = hostileRepository(join(home, 'own'), join(home, 'marks'), ['filter'])
  expect((await gitStatus(withFilter.root)).error).toContain('filter.evil.clean')
  await trustFolder(withFilter.root)
  expect((await gitStatus(withFilter.root)).files.map(({ path }) => path)).toContain('plain.txt')

  const repo = testRepo({ 'a.txt': 'one\n' })
  const module = initRepo(repo.path('module'), { 'b.txt': 'one\n', '.gitattributes': '*.txt filter=own\n' })
  repo.commit({})
  module.git('config', 'filter.own.clean', `touch ${repo.home}/ran`)
  for (const file of ['a.txt', 'module/b.txt']) repo.write({ [file]: 'two\n' })
  expect(await gitStatus(repo.root)).toMatchObject({ files: [{ path: 'a.txt' }] })
  expect(repo.has('../ran')).toBe(false)
})

test('a pipe in the place of a file of the repository holds nothing up', async () => {
  const repo = testRepo({ 'a.txt': '' })
  rmSync(repo.path('.git/config'))
  execFileSync('mkfifo', [repo.path('.git/config')])
  await expect(runGit(repo.root, ['status'])).rejects.toThrow('канал или устройство')

  const elsewhere = folderAt(join(repo.home, 'elsewhere'))
  elsewhere.write({ '.git': 'gitdir: real\n', 'real/HEAD': '' })
  execFileSync('mkfifo', [elsewhere.path('real/commondir')])
  expect(await isTrusted(elsewhere.root)).toBe(false)
})

test('a repository that leads the way to a server through another one fetches nothing before it is trusted', async () => {
  const { home, ...repo } = testRepo({ 'a.txt': 'one\n' })
  const calls = vi.fn((socket: Socket) => socket.destroy())
  const stranger = createServer(calls).listen(0, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const blob = repo.git('rev-parse', 'HEAD:a.txt')
  const settings = {
    'core.repositoryFormatVersion': '1',
    'extensions.partialClone': 'origin',
    'remote.origin.promisor': 'true',
    'remote.origin.url': 'https://git.example.invalid/x',
    'http.proxy': `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`,
  }
  for (const [key, value] of Object.entries(settings)) repo.git('config', key, value)
  rmSync(repo.path(`.git/objects/${blob.slice(0, 2)}/${blob.slice(2)}`))
  const show = () => runGit(repo.root, ['show', 'HEAD:a.txt'])
  await expect(show()).rejects.toThrow('сначала подтвердите доверие к папке')
  expect(calls).not.toHaveBeenCalled()
  expect(await gitToTrust(repo.root)).toEqual(['.git/config'])
  await trustFolder(repo.root)
  await expect(show()).rejects.toThrow()
  expect(calls).toHaveBeenCalled()
})
