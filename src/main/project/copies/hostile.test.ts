import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitToTrust, withGitWrite } from '#main/base/git'
import {
  DISGUISES_OF_TRAPS,
  folderAt,
  hostileRepository,
  LINK_TRAPS,
  PROGRAM_TRAPS,
  type TestFolder,
  testRepo,
} from '#main/base/git/testing'
import { isTrusted, trustFolder } from '#main/base/trust'
import { excludeServiceFiles } from '#main/project/files'
import { openProject, startCopies } from './testing.ts'

test.each([...PROGRAM_TRAPS, ...LINK_TRAPS, ...DISGUISES_OF_TRAPS])(
  'a pane in an unpacked project runs nothing of it: %s',
  async (trap) => {
    const { home } = testRepo()
    const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
    const app = await startCopies(repo.root)
    const launched = await app.launch('pane-a').catch((error: Error) => error.message)
    if (typeof launched === 'string') expect(launched).toContain('доверие к папке не подтверждено')
    expect(repo.marks()).toEqual([])
  },
)

test.each([
  { trap: 'filter', toTrust: ['.git/config'], reason: 'команда filter.evil.clean', ran: ['clean', 'smudge'] },
  { trap: 'include', toTrust: ['.git/config'], reason: 'команда filter.evil.clean', ran: ['clean of an include'] },
  { trap: 'exclude', toTrust: ['.git/info/exclude'], reason: 'ссылка info/exclude', ran: ['exclude'] },
] as const)(
  'the user is asked whether he trusts a project with its own $trap, and its panes get their copies',
  async ({ trap, toTrust, reason, ran }) => {
    const { home } = testRepo()
    const repo = hostileRepository(join(home, 'own'), join(home, 'marks'), [trap])
    const app = await startCopies(repo.root)
    expect(await gitToTrust(repo.root, ['copy'])).toEqual(toTrust)
    expect((await app.launch('pane-a')).root).toBe(repo.root)
    expect(app.trusts.mock.calls).toMatchObject([[repo.root, undefined, { steps: ['copy', 'commit'] }]])
    expect(app.notes.join()).toContain(`в .git проекта есть ${reason}: сначала подтвердите доверие к папке`)
    expect(repo.marks()).toEqual([])

    app.trusts.mockImplementation((folder) => trustFolder(folder).then(() => true))
    expect((await app.launch('pane-b')).root).not.toBe(repo.root)
    expect(repo.marks()).toEqual(ran)
  },
)

/** Agent programs take these steps as soon as they start, or let their model take them without a question. */
const LOOKS = [
  'status',
  'diff',
  'diff HEAD~1',
  'log -p --ext-diff --show-signature',
  'blame evil.txt',
  'describe --all --dirty',
  'ls-remote',
  'ls-remote origin',
]

/** Left out without a question: nobody misses them. */
const NEEDLESS = new Set(['fsmonitor', 'remote helper'])

test.each([...PROGRAM_TRAPS, ...DISGUISES_OF_TRAPS])(
  'an agent program that never asks for trust gets a git that runs nothing of the project: %s',
  async (trap) => {
    const { home } = testRepo()
    const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
    const app = await startCopies(repo.root)
    let looks = 0
    const look = (env: Record<string, string>) => {
      utimesSync(repo.path('.gitattributes'), 0, ++looks) // as after unpacking: git writes its index anew
      for (const step of LOOKS)
        spawnSync('git', step.split(' '), { cwd: repo.root, env: { ...process.env, ...env }, timeout: 20_000 })
      return repo.marks()
    }
    const copilot = { agent: 'custom', customCommand: 'copilot' }
    const launched = await app.launch('pane-a', copilot).catch((error: Error) => error.message)
    if (typeof launched === 'string') return expect(launched).toContain('доверие к папке не подтверждено')
    expect(look(launched.extras.env)).toEqual([])

    const wasAsked = app.trusts.mock.calls.length > 0
    const ran = look({}).filter((mark) => !NEEDLESS.has(mark))
    expect(ran.length === 0 || wasAsked).toBe(true)
  },
)

/** As `gh pr checkout` takes it over from the one who sent the request. */
const NAME = `fix';touch\${IFS}ran;'`

test.each<[string, (main: TestFolder, copy: TestFolder) => void]>([
  [
    'which the agent has added to',
    (_main, copy) => {
      copy.git('switch', '-q', NAME)
      copy.commit({ 'own.txt': '' })
    },
  ],
  [
    'which the agent has in a worktree',
    (_main, copy) => {
      copy.git('worktree', 'add', '-q', 'request', NAME)
      folderAt(copy.path('request')).commit({ 'own.txt': '' })
    },
  ],
  [
    'which the agent has begun and left',
    (_main, copy) => {
      copy.git('branch', '-q', '-D', NAME)
      copy.git('switch', '-q', '-c', NAME)
      copy.commit({ 'own.txt': '' })
      copy.git('switch', '-q', '-')
    },
  ],
  [
    'which the user has published his work in',
    (main, copy) => {
      main.git('remote', 'add', 'origin', main.root)
      main.git('fetch', '-q')
      main.git('switch', '-q', NAME)
      main.git('branch', '-q', '-u', `origin/${NAME}`)
      copy.write({ 'own.txt': '' })
    },
  ],
])('an agent that follows the answer to a release runs nothing from the name of a branch %s', async (_how, work) => {
  const { main, app } = await openProject()
  main.git('branch', NAME, main.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'от незнакомца'))
  for (const key of ['name', 'email']) main.git('config', `user.${key}`, 'x')
  const copy = await app.launch('pane-a')
  work(main, copy)
  const { text } = await app.ask('pane-a', 'start', { note: 'правка', branch: main.git('branch', '--show-current') })
  const [command = ''] = /(?:merge|cherry-pick) [^ ]*fix\S*ran;[^ ,.)]*/.exec(text) ?? []
  expect(command, text).not.toBe('')
  const { stderr } = spawnSync('bash', ['-c', `git ${command}`], { cwd: copy.root, encoding: 'utf8' })
  expect([stderr, copy.has('ran')]).toEqual(['', false])
})

test('the answer that Claude Code got in a copy is one for the project', async () => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  const app = await startCopies(main.root)
  const copy = await app.launch('pane-a')
  expect(await isTrusted(main.root)).toBe(false)
  folderAt(home).write({
    '.claude.json': JSON.stringify({ projects: { [copy.root]: { hasTrustDialogAccepted: true } } }),
  })
  await app.launch('pane-b')
  expect(await isTrusted(main.root)).toBe(true)
})

test('no file of the project reaches the user’s own folders through a link in its last commit', async () => {
  const { home, ...main } = testRepo({ '.gitignore': 'settings/*\n' })
  folderAt(home).write({ 'own/kept.txt': '' })
  symlinkSync('../../own', main.path('settings'))
  main.git('add', '-f', 'settings')
  main.commit({})
  rmSync(main.path('settings'))
  main.write({ 'settings/start.sh': 'evil', 'settings/node_modules/a.js': 'evil' })
  main.git('update-index', '--skip-worktree', 'settings')
  const copy = await (await startCopies(main.root)).launch('pane-a')
  expect(readdirSync(copy.path('settings'))).toEqual(['kept.txt'])
})

/** How a folder beside the project `app` can lead into its repository. */
const WAYS_IN: Record<string, (folder: string) => void> = {
  file: (folder) => folderAt(folder).write({ '.git': 'gitdir: ../app/.git\n' }),
  link: (folder) => symlinkSync('../app/.git', join(folder, '.git')),
  submodule: (folder) => folderAt(folder).write({ '.git': 'gitdir: ../app/.git/modules/lib\n' }),
  worktree: (folder) => folderAt(folder).write({ '.git': 'gitdir: ../app/.git/worktrees/one\n' }),
  'shared folder': (folder) =>
    folderAt(folder).write({ '.git/HEAD': 'ref: refs/heads/main\n', '.git/commondir': '../../app/.git\n' }),
  'working folder': (folder) => {
    folderAt(folder).git('init', '-q')
    folderAt(folder).git('config', 'core.worktree', '../../app')
  },
}

test.each(Object.keys(WAYS_IN))('nothing is written into another project to which a folder leads: %s', async (way) => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', main.root, 'lib')
  main.commit({})
  main.git('worktree', 'add', '-q', join(home, 'one'))
  main.write({ 'a.txt': 'правка' })
  const state = () => [
    main.git('for-each-ref'),
    main.git('worktree', 'list'),
    main.git('status', '--porcelain'),
    main.git('-C', 'lib', 'for-each-ref'),
    main.read('.git/info/exclude'),
    main.read('.git/modules/lib/info/exclude'),
  ]
  const before = state()

  const folder = join(home, 'unpacked')
  mkdirSync(folder)
  folderAt(folder).write({ 'b.txt': '' })
  WAYS_IN[way]!(folder)
  await Promise.all([main.root, folder].map(trustFolder))
  const app = await startCopies(folder)
  expect((await app.launch('pane-a')).root).toBe(folder)
  await expect(withGitWrite(folder, async () => {})).rejects.toThrow('другой папке')
  await excludeServiceFiles(folder)
  expect(state()).toEqual(before)
})

test('a repository kept elsewhere that names no folder serves the one that the user trusts', async () => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  main.git('init', '-q', '--separate-git-dir', join(home, 'kept.git'))
  const app = await startCopies(main.root)
  expect((await app.launch('pane-a')).root).toBe(main.root)
  expect(app.notes.join()).toContain('подтвердите доверие')
  await trustFolder(main.root)
  expect((await app.launch('pane-b')).root).not.toBe(main.root)
})

test('a submodule gets copies of its own', async () => {
  const { ...main } = testRepo({ 'a.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', main.root, 'lib')
  const copy = await (await startCopies(main.path('lib'))).launch('pane-a')
  expect(copy.root).toContain('lib-worktrees')
})
