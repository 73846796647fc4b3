import { execFileSync } from 'node:child_process'
import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { hostileRepository, initRepo, isolateGit, testRepo } from '#main/base/git/testing'
import { folderWith } from '#main/base/path-guards/testing'
import { silenceDisk } from '../../../../tests/silent-disk.ts'
import { fuzzyScore } from './fuzzy.ts'
import { fsFindFiles } from './quick-open.ts'
import { fsSearch } from './search.ts'

vi.mock('node:fs/promises', { spy: true })

test('a search in a project whose disk keeps silent ends, so that the others can be searched', async () => {
  await silenceDisk('/nas')
  const found = fsSearch('/nas/shop', 'hit', { limit: 9 })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await found).toMatchObject({ ok: false, error: expect.stringContaining('/nas/shop не отвечает') })
})

describe.each(['a repository', 'a plain folder'])('searching %s', (kind) => {
  function project(files: Record<string, string>) {
    isolateGit()
    const at = folderWith({ ...files, '.gitignore': 'node_modules\n' })
    if (kind === 'a repository') {
      const git = (...args: string[]) => execFileSync('git', args, { cwd: at(), stdio: 'ignore' })
      git('init')
      for (const setting of ['grep.column', 'grep.fullName', 'submodule.recurse']) git('config', setting, 'true')
    }
    return at
  }

  test('finds the very text in either case, and only in the text files of the root', async () => {
    const line = '-e пустой путь.*'
    const at = project({
      'app/имя\nс переносом.txt': `первая\n${line}\n-e пустой путь`,
      'app/node_modules/a.js': line,
      'app/binary': `\0${line}`,
      'beside/a.txt': line,
    })
    symlinkSync('../beside', at('app/folder-link'))
    symlinkSync('../beside/a.txt', at('app/file-link'))
    execFileSync('mkfifo', [at('app/pipe')])
    expect(await fsSearch(at('app'), '-E ПУСТОЙ ПУТЬ.*', { limit: 200 })).toEqual({
      ok: true,
      truncated: false,
      hits: [{ path: at('app/имя\nс переносом.txt'), line: 2, text: line }],
    })
  })

  test.each([
    ['one\n', ['one']],
    ['one\ntwo', []],
    ['\n', []],
  ])('an agent that asks for %j gets no other lines', async (query, lines) => {
    const { hits } = await fsSearch(project({ a: 'one\ntwo\nthree' })(), query, { limit: 9 })
    expect(hits.map(({ text }) => text)).toEqual(lines)
  })

  test('cuts long lines, and says when there are more hits than asked for', async () => {
    const at = project({ a: `hit${'x'.repeat(300_000)}\nhit\nhit\n` })
    const found = async (limit: number) => {
      const { hits, truncated } = await fsSearch(at(), 'hit', { limit })
      return [hits.map(({ text }) => text.length), truncated]
    }
    expect([await found(3), await found(2)]).toEqual([
      [[400, 3, 3], false],
      [[400, 3], true],
    ])
  })

  test('only git reads a very large text, and without it the answer says that it is not whole', async () => {
    const large = { text: 'hit\n'.padEnd(512 * 1024 + 1), picture: '\0'.repeat(512 * 1024 + 1) }
    const found = async (files: Record<string, string>) => {
      const { hits, truncated } = await fsSearch(project(files)(), 'hit', { limit: 1 })
      return [hits.length, truncated]
    }
    expect(await found(large)).toEqual(kind === 'a repository' ? [1, false] : [0, true])
    expect(await found({ picture: large.picture })).toEqual([0, false])
  })
})

test('a project in a folder that the repository around it ignores is searched all the same', async () => {
  isolateGit()
  const at = folderWith({ '.gitignore': '*', 'plain/src/a.txt': 'hit', 'build.log': 'hit' })
  execFileSync('git', ['init'], { cwd: at(), stdio: 'ignore' })
  const found = async (folder: string) => (await fsSearch(folder, 'hit', { limit: 9 })).hits.map(({ path }) => path)
  expect(await found(at('plain'))).toEqual([at('plain/src/a.txt')])
  expect(await found(at())).toEqual([])
})

test('a search looks into submodules below its folder, and follows none out of the project', async () => {
  const project = testRepo({ 'app/a.txt': 'hit' })
  const lib = initRepo(project.path('../lib'), { 'b.txt': 'hit' })
  project.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root, 'vendor/lib')
  const found = async (folder: string) =>
    (await fsSearch(project.path(folder), 'hit', { limit: 9 })).hits.map(({ path }) => path)
  const [own, ofLib] = [project.path('app/a.txt'), project.path('vendor/lib/b.txt')]
  expect([await found(''), await found('vendor'), await found('app')]).toEqual([[own, ofLib], [ofLib], [own]])

  rmSync(project.path('vendor/lib'), { recursive: true })
  symlinkSync(lib.root, project.path('vendor/lib'))
  expect(await found('')).toEqual([own])
})

test('a search looks into clones in the project, and finds nothing twice in its worktrees', async () => {
  const project = testRepo({ 'a.txt': 'hit' })
  for (const clone of ['clones/new', 'clones/added']) initRepo(project.path(clone), { 'b.txt': 'hit' })
  project.git('add', 'clones/added')
  project.git('worktree', 'add', '-q', 'worktree')
  const { hits } = await fsSearch(project.root, 'hit', { limit: 9 })
  const found = ['a.txt', 'clones/added/b.txt', 'clones/new/b.txt'].map((name) => project.path(name))
  expect(hits.map(({ path }) => path).sort()).toEqual(found)
})

test('what git-lfs keeps is no text', async () => {
  const repo = testRepo({
    '.gitattributes': '*.ckpt filter=lfs diff=lfs merge=lfs -text\n',
    'a.py': 'hit',
    'm.ckpt': 'hit',
  })
  const { hits } = await fsSearch(repo.root, 'hit', { limit: 9 })
  expect(hits.map(({ path }) => path)).toEqual([repo.path('a.py')])
})

test('a folder that is gone is a failure, not an empty result', async () => {
  expect(await fsSearch(folderWith()('gone'), 'a', { limit: 1 })).toMatchObject({ ok: false, hits: [] })
})

test.each([
  ['app', 'src/app', 1000],
  ['app', 'app/app.md', 794],
  ['pp', 'src/app.md', 599],
  ['ma', 'src/main/fs.md', 399.6],
  ['smf', 'src/main/fs.md', 189.3],
  ['zz', 'src/app.md', 0],
])('"%s" scores in %s', (query, path, score) => {
  expect(fuzzyScore(query, path)).toBeCloseTo(score)
})

test('quick open puts the best and then the shortest first, and sees a new file within ten seconds', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const ofMac = 'Мой файл.txt'.normalize('NFD')
  const at = folderWith({
    [ofMac]: '',
    'a/p/p': '',
    'longer/App.ts': '',
    'z/y/app.ts': '',
    'my-app': '',
    'dist/app': '',
    '.git/app': '',
  })
  expect(await fsFindFiles(at(), ' APP ', 50)).toEqual(['z/y/app.ts', 'longer/App.ts', 'my-app', 'a/p/p'].map(at))
  expect(await fsFindFiles(at(), 'мой', 50)).toEqual([at(ofMac)])
  writeFileSync(at('app'), '')
  expect(await fsFindFiles(at(), 'app', 1)).toEqual([at('z/y/app.ts')])
  vi.advanceTimersByTime(10_000)
  expect(await fsFindFiles(at(), 'app', 1)).toEqual([at('app')])
})

test('quick open finds nothing twice in the worktrees that agents have made in the project', async () => {
  const at = folderWith({
    'app.ts': '',
    '.claude/worktrees/fix/app.ts': '',
    'fix/app.ts': '',
    '.worktrees/fix/app.ts': '',
  })
  expect(await fsFindFiles(at(), 'app.ts', 50)).toEqual(['app.ts', 'fix/app.ts'].map(at))
  expect(await fsFindFiles(at('.claude/worktrees/fix'), 'app.ts', 50)).toEqual([at('.claude/worktrees/fix/app.ts')])
})

test('the name of a source is found in a package that is called as an output, and none that was built', async () => {
  const source = 'src/adapter/out/OrderAdapter.java'
  const repo = testRepo({ '.gitignore': '/out/\n', [source]: '' })
  const fresh = 'src/adapter/out/mail/NewOrderAdapter.java'
  repo.write({ 'out/adapter/OrderAdapter.class': '', 'web/build/OrderAdapter.js': '', [fresh]: '' })
  expect(await fsFindFiles(repo.root, 'orderadapter', 50)).toEqual([source, fresh].map(repo.path))
  expect(await fsFindFiles(repo.path('src'), 'orderadapter', 50)).toEqual([source, fresh].map(repo.path))
})

test('a search fetches nothing that a stranger’s repository lacks: it names the program for that', async () => {
  const { home } = testRepo()
  const repo = hostileRepository(join(home, 'evil'), join(home, 'marks'), ['partialClone'])
  repo.git('update-index', '--skip-worktree', 'plain.txt')
  rmSync(repo.path('plain.txt'))
  const { hits } = await fsSearch(repo.root, 'odd', { limit: 5 })
  expect([hits.length > 0, repo.marks()]).toEqual([true, []])
})
