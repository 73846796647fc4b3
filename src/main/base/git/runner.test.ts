import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { readdirSync, utimesSync } from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { gitFailure, gitLineOrEmpty, runGit, runGitWithHooks } from './runner.ts'
import { testRepo } from './testing.ts'
import { withGitWrite } from './write-lock.ts'

vi.mock('node:child_process', { spy: true })
vi.mock('node:os', { spy: true })
const LOCK = '.git/yelto-write.lock'

test('a command that hangs ends with the programs that it started', async () => {
  const repo = testRepo()
  const failure = await runGit(repo.root, ['-c', 'alias.hang=!sleep 600', 'hang'], { timeoutMs: 300 }).catch(gitFailure)
  expect(failure).toBe('Git не уложился во время; процесс и его хуки остановлены.')
})

test('a machine that cannot start git for a moment says nothing of the repository', async () => {
  const repo = testRepo({ 'a.txt': '' })
  for (const code of ['EMFILE', 'EAGAIN']) {
    vi.mocked(spawn).mockImplementationOnce(() => {
      const child = new EventEmitter() as ChildProcess
      setImmediate(() => child.emit('error', Object.assign(new Error(code), { code })))
      return child
    })
  }
  expect(await gitLineOrEmpty(repo.root, ['rev-parse', '--verify', '-q', 'HEAD'])).toBe(repo.head())
})

test.each([
  ['a file', ['add', 'b.txt']],
  ['a commit', ['commit-tree', 'HEAD^{tree}', '-m', '-']],
  ['a reference', ['update-ref', 'refs/yelto/edits/x', 'HEAD']],
])('%s that the application writes into a repository outlasts a power cut', async (_, args) => {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ 'b.txt': 'new' })
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@example.invalid']
  const env = { GIT_TEST_FSYNC: '1', GIT_TRACE2_EVENT: repo.path('trace') }
  await runGit(repo.root, [...identity, ...args], { env })
  expect(repo.read('trace')).toContain('hardware-flush"')
})

test('a git that does not know an option yet is told as old', async () => {
  const failure = await runGit(testRepo().root, ['config', '--list', '--no-such-option']).catch(gitFailure)
  expect(failure).toContain('слишком старый')
})

test.each([
  ['a server whose key ssh was never told to trust', 'Host key verification failed.', 'в терминале git fetch'],
  [
    'a key whose password ssh would have to ask for',
    'git@github.com: Permission denied (publickey).',
    'в терминале git push',
  ],
  ['a full disk', 'error: unable to create temporary file: No space left on device', 'На диске нет места'],
  ['a key that is one of too many', 'Received disconnect: Too many authentication failures', 'IdentitiesOnly yes'],
  [
    'a folder that a container has made',
    "error: unable to unlink old 'app/Models/Order.php': Permission denied",
    'Нет прав на запись: app/Models/Order.php. Так бывает в папках, которые создал Docker',
  ],
  ...[
    ['error: insufficient permission for adding an object to repository database .git/objects', '.git'],
    ['error: unable to write file /srv/my shop/.git/objects/aa/df7a: Permission denied', '/srv/my shop/.git'],
    ["fatal: Unable to create '/srv/shop/.git/index.lock': Permission denied", '/srv/shop/.git'],
    ["fatal: cannot update the ref 'HEAD': unable to append to '.git/logs/HEAD': Permission denied", '.git'],
  ].map(([said = '', folder]) => ['files that git with sudo has left', said, `sudo chown -R "$(id -un)" '${folder}'`]),
])('the user reads what to do about %s', async (_, said, advice) => {
  const env = { GIT_SSH_COMMAND: `echo "${said}" >&2; exit 255 #` }
  const failure = await runGit(testRepo().root, ['ls-remote', 'ssh://git@example.invalid/x'], { env }).catch(gitFailure)
  expect(failure).toContain(advice)
})

test.each([
  ['error: no DAV locking support on https://anna:s3cret@git.test/x/', 'on https://git.test/x/'],
  ["fatal: 'https://s3cret@git.test:8443/x' failed", "'https://git.test:8443/x'"],
  ["fatal: unable to access 'https://anna:s3/cr@et@git.test/x/': URL rejected", "'https://git.test/x/'"],
  ['see http://git.test:3000/@anna@home/x', 'http://git.test:3000/@anna@home/x'],
])('the login in an address is not told with git’s words: %s', async (said, shown) => {
  const env = { GIT_SSH_COMMAND: `echo "${said}" >&2; exit 255 #` }
  const failure: unknown = await runGit(testRepo().root, ['ls-remote', 'git@git.test:x'], { env }).catch(
    (error) => error,
  )
  expect([gitFailure(failure), (failure as Error).message]).toEqual(Array(2).fill(expect.stringContaining(shown)))
  expect(gitFailure(failure)).not.toMatch(/s3|et@/)
})

test('a git that is stopped leaves no lock to the user', async () => {
  const repo = testRepo({ '.gitattributes': '*.txt filter=slow\n' })
  await trustFolder(repo.root)
  repo.git('config', 'filter.slow.clean', 'sleep 600')
  repo.write({ 'b.txt': '1' })
  await expect(runGit(repo.root, ['add', 'b.txt'], { timeoutMs: 1000 })).rejects.toThrow('Git не уложился во время')
  expect(repo.has('.git/index.lock')).toBe(false)
})

test('a hook counts Russian letters as the user’s terminal does', async () => {
  const repo = testRepo({ 'a.txt': '' })
  await trustFolder(repo.root)
  repo.hook('commit-msg', 'head -n 1 "$1" | grep -qxE ".{1,12}"')
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@example.invalid']
  const commit = (message: string) =>
    runGitWithHooks(repo.root, [...identity, 'commit', '-q', '--allow-empty', '-m', message])
  await expect(commit('Правка меню и окна')).rejects.toThrow()
  await expect(commit('Правка меню')).resolves.toBe('')
})

test('the user reads a hook’s refusal without the signs that colour it in a terminal', async () => {
  const repo = testRepo({ 'a.txt': '' })
  await trustFolder(repo.root)
  repo.hook('pre-commit', String.raw`printf '\033[1;31mНет номера задачи\033[0m\n'; exit 1`)
  const commit = ['-c', 'user.name=a', '-c', 'user.email=a@example.invalid', 'commit', '--allow-empty', '-m', '-']
  expect(await runGitWithHooks(repo.root, commit).catch(gitFailure)).toBe('Нет номера задачи')
})

test('what a hook leaves running does not hold up the command', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.hook('post-checkout', `(while [ -d '${repo.root}' ]; do sleep 0.1; done) & touch '${repo.path('hooked')}'`)
  await trustFolder(repo.root)
  await expect(runGitWithHooks(repo.root, ['checkout', '-q', '--detach'])).resolves.toBe('')
  expect(repo.has('hooked')).toBe(true)
})

test('a repository cannot name a program for git to run, and a missing folder is not a missing git', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('config', 'core.fsmonitor', `touch ${repo.path('ran')} #`)
  await runGit(repo.root, ['status'])
  expect(repo.has('ran')).toBe(false)
  await expect(runGit(repo.path('gone'), ['status'])).rejects.toThrow('Папка не найдена')
  await expect(runGit('', ['status'])).rejects.toThrow('Папка не найдена')
})

test('a folder of a cloned project that looks like a repository has no say in what git runs', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('init', '-q', '--bare', 'inner')
  repo.git('--git-dir=inner', 'config', 'core.bare', 'false')
  repo.git('--git-dir=inner', 'config', 'core.worktree', '.')
  repo.git('--git-dir=inner', 'config', 'filter.x.clean', `touch ${repo.path('ran')}; cat`)
  repo.write({ 'inner/.gitattributes': '*.txt filter=x', 'inner/a.txt': 'a' })
  const failure = await runGit(repo.path('inner'), ['add', 'a.txt']).catch(gitFailure)
  expect(repo.has('ran')).toBe(false)
  expect(failure).toContain('cannot use bare repository')
})

test('the lock of a git that was killed is named, with what to do about it', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ '.git/index.lock': '', 'a.txt': 'правка' })
  expect(await runGit(repo.root, ['add', 'a.txt']).catch(gitFailure)).toMatch(
    `Если он сейчас нигде не работает, удалите файл ${repo.path('.git/index.lock')} и повторите.`,
  )
})

test('a reference that a cloud has doubled is named, with what to do about it', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ '.git/refs/heads/main 2': `${repo.head()}\n` })
  expect(await runGit(repo.root, ['rev-list', '--branches']).catch(gitFailure)).toMatch(
    'лишний файл «main 2». Удалите его и повторите.',
  )
})

test('writes to a repository and its worktrees never overlap, and a failed one holds up no other', async () => {
  const repo = testRepo({ 'sub/a.txt': '' })
  const linked = join(repo.home, 'linked')
  repo.git('worktree', 'add', linked)
  let inside = 0
  const write = async (top: string) => {
    expect([++inside, repo.has(LOCK)]).toEqual([1, true])
    await runGit(top, ['status'])
    inside--
    return top
  }
  const failure = new Error('своя')
  const results = await Promise.all([
    withGitWrite(repo.root, () => Promise.reject(failure)).catch((error) => error),
    ...[repo.path('sub'), linked, repo.root, linked].map((root) => withGitWrite(root, write)),
  ])
  expect(results).toEqual([failure, repo.root, linked, repo.root, linked])
  expect(readdirSync(repo.path('.git')).filter((name) => name.startsWith('yelto'))).toEqual([])
})

test.each([
  ['another living process', { pid: process.ppid }, 9999, false],
  ['nobody, just now', {}, 0, false],
  ['nobody, long ago', {}, 600, true],
  ['this process', { pid: process.pid }, 0, true],
  ['a process that is gone', { pid: 2 ** 22 + 1 }, 0, true],
])('a lock left by %s', async (_name, record, age, taken) => {
  const repo = testRepo()
  repo.write({ [LOCK]: JSON.stringify(record) })
  utimesSync(repo.path(LOCK), 0, Date.now() / 1000 - age)
  const result = await withGitWrite(repo.root, async () => 'записано').catch(gitFailure)
  expect(result).toMatch(taken ? 'записано' : 'Git занят другой операцией YeltoCode.')
  expect(repo.has(LOCK)).toBe(!taken)
})

test('a lock that the machine’s crash has left holds up nobody, though another program has got the same process id', async () => {
  const repo = testRepo()
  const up = vi.mocked(uptime).mockReturnValue(3 * 3600)
  onTestFinished(() => void up.mockReset())
  const record = await withGitWrite(repo.root, async () => JSON.parse(repo.read(LOCK)))
  repo.write({ [LOCK]: JSON.stringify({ ...record, pid: process.ppid }) })
  const write = () => withGitWrite(repo.root, async () => 'записано').catch(gitFailure)
  expect(await write()).toMatch('Git занят')
  up.mockReturnValue(60)
  expect(await write()).toBe('записано')
})

test('a lock that another writer has put in the place of ours stays', async () => {
  const repo = testRepo()
  await withGitWrite(repo.root, async () => repo.write({ [LOCK]: 'чужой' }))
  expect(repo.read(LOCK)).toBe('чужой')
})
