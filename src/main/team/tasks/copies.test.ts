import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { cutOffAt, folderAt, hostileRepository, initRepo, startWork, type TestFolder } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { ignoredWork } from '#main/project/copies'
import type { TaskRecord } from '#shared/team/tasks'
import {
  acceptMergeCandidate,
  discardMergeCandidate,
  howToCatchUp,
  MendableError,
  MergeCandidateOutdatedError,
  prepareMergeCandidate,
} from './candidates.ts'
import { cleanupOrphanCandidate, inspectOrphanCandidates, removeTaskCopy } from './orphans.ts'
import { type TaskProject, taskProject } from './testing.ts'
import { beginningOf, continueTaskWorkspace, createTaskWorkspace, followTarget } from './worktrees.ts'

async function taskCopy() {
  const project = taskProject()
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  copy.commit({ 'work.txt': 'работа\n' })
  return { project, workspace, copy }
}

test('without a commit, on no branch or at another commit than the reviewed one there is no copy', async () => {
  const project = taskProject()
  const reviewed = project.head()
  project.commit({ 'a.txt': '' })
  await expect(createTaskWorkspace(project.root, randomUUID(), reviewed)).rejects.toThrow('HEAD изменился')
  project.git('checkout', '-q', '--detach')
  await expect(createTaskWorkspace(project.root, randomUUID())).rejects.toThrow('Нужен Git-проект с первым коммитом')
  expect(project.git('branch', '--list', 'yelto/*')).toBe('')
})

test.each(['hooks', 'signing', 'drivers', 'filter', 'submodule', 'journal'] as const)(
  'a task in an unpacked project runs nothing of it: %s',
  async (trap) => {
    const { home } = taskProject()
    const project = hostileRepository(join(home, 'evil'), join(home, 'marks'), [trap])
    const refused = ['filter', 'submodule', 'journal'].includes(trap)
    const made = createTaskWorkspace(project.root, randomUUID())
    if (refused) await expect(made).rejects.toThrow('сначала подтвердите доверие к папке')
    else {
      const workspace = await made
      const quiet = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false']
      folderAt(workspace.worktree).git(...quiet, 'commit', '-q', '--allow-empty', '-m', 'работа')
      project.git(...quiet, 'commit', '-qam', 'своё')
      await prepareMergeCandidate(workspace).catch(() => {}) // without the signature there is no merge
    }
    expect(project.marks()).toEqual([])
  },
)

test('a failed copy takes away nothing that was there before', async () => {
  const { project, workspace } = await taskCopy()
  const id = workspace.branch.slice('yelto/task-'.length)
  const head = project.git('rev-parse', workspace.branch)
  // The copy is unknown to git, as after a prune, but its folder and branch are still there.
  const moved = `${workspace.worktree}-moved`
  renameSync(workspace.worktree, moved)
  project.git('worktree', 'prune')
  renameSync(moved, workspace.worktree)
  await expect(createTaskWorkspace(project.root, id)).rejects.toThrow('already exists')
  expect(project.git('rev-parse', workspace.branch)).toBe(head)
  expect(folderAt(workspace.worktree).has('work.txt')).toBe(true)
})

test('a task waits while another process writes to the repository', async () => {
  const project = taskProject()
  project.write({ '.git/yelto-write.lock': JSON.stringify({ pid: process.ppid }) })
  setTimeout(() => rmSync(project.path('.git/yelto-write.lock')), 300)
  expect(await createTaskWorkspace(project.root, randomUUID())).toMatchObject({ checkpoint: project.head() })
})

type Copy = Awaited<ReturnType<typeof taskCopy>> & { candidate: ReturnType<typeof folderAt> }

test('the work of a task can be taken to the branch that has replaced its own', async () => {
  const { project, workspace, copy } = await taskCopy()
  project.commit({ 'b.txt': '' })
  // As agents are told to do after a conflict.
  copy.git('merge', '-q', '--no-edit', project.head())
  copy.commit({ 'work.txt': 'готово\n' })
  const candidate = await prepareMergeCandidate(workspace)
  project.git('checkout', '-q', '-b', 'x', 'HEAD~1')
  const refusal = await acceptMergeCandidate(workspace, candidate).catch(String)
  project.git(...(/git (cherry-pick .+)$/.exec(String(refusal))?.[1]?.split(' ') ?? []))
  expect([project.read('work.txt'), project.has('b.txt')]).toEqual(['готово\n', false])
})

test.each<[string, (copy: Copy) => void, string, boolean]>([
  ['the target branch moved', ({ project }) => project.commit({ 'b.txt': '' }), 'Целевая ветка изменилась', true],
  ['the result moved', ({ copy }) => copy.commit({ 'b.txt': '' }), 'Результат задачи изменился', true],
  [
    'another branch is chosen',
    ({ project }) => project.git('checkout', '-qb', 'x'),
    'Выбрана другая целевая ветка',
    false,
  ],
  [
    'the candidate moved',
    ({ candidate }) => candidate.commit({ 'b.txt': '' }),
    'Проверенный кандидат изменился',
    false,
  ],
  ['it has a file of the user', ({ project }) => project.write({ 'work.txt': 'моё' }), 'нет в Git: work.txt', false],
  [
    'it has a folder of the user',
    ({ project }) => project.write({ 'work.txt/a': 'моё' }),
    'нет в Git: work.txt',
    false,
  ],
  [
    'the copy is on another branch',
    ({ copy }) => copy.git('checkout', '-qb', 'x'),
    'ветка была изменена: в ней выбрана ветка x',
    false,
  ],
  ['the copy has an edit', ({ copy }) => copy.write({ 'b.txt': '' }), 'Копия задачи изменилась', false],
  ['the candidate has an edit', ({ candidate }) => candidate.write({ 'work.txt': '' }), 'изменила файлы', false],
])('a candidate is not merged when %s', async (_name, disturb, message, outdated) => {
  const made = await taskCopy()
  const candidate = await prepareMergeCandidate(made.workspace)
  disturb({ ...made, candidate: folderAt(candidate.worktree) })
  const before = made.project.head()
  const failure: unknown = await acceptMergeCandidate(made.workspace, candidate).catch((error) => error)
  expect(String(failure)).toContain(message)
  expect(failure instanceof MergeCandidateOutdatedError).toBe(outdated)
  expect(made.project.head()).toBe(before)
})

test.each<[string, (project: TaskProject) => void]>([
  ['there is no identity', (project) => project.git('config', '--remove-section', 'user')],
  [
    'nobody unlocks the key',
    (project) => {
      project.git('config', 'commit.gpgSign', 'true')
      project.git('config', 'gpg.program', 'false')
    },
  ],
  [
    'a hook refuses commits',
    (project) => ['commit-msg', 'pre-merge-commit'].map((name) => project.hook(name, 'exit 1')),
  ],
  ['a hook lacks its packages', (project) => project.hook('post-checkout', 'exit 1')],
  ['merges are squashed', (project) => project.git('config', 'branch.main.mergeOptions', '--squash')],
])('a result is merged where %s', async (_name, prepare) => {
  vi.stubEnv('YELTO_GIT_TRUST_LOCAL', '1')
  const project = taskProject()
  prepare(project)
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const hooks = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false']
  folderAt(workspace.worktree).write({ 'work.txt': 'работа\n' })
  folderAt(workspace.worktree).git(...hooks, 'add', 'work.txt')
  folderAt(workspace.worktree).git(...hooks, 'commit', '-q', '-m', 'работа')
  project.git(...hooks, 'commit', '-q', '--allow-empty', '-m', 'своё')
  const candidate = await prepareMergeCandidate(workspace)
  folderAt(candidate.worktree).write({ 'coverage.txt': 'оставила проверка' })
  await acceptMergeCandidate(workspace, candidate)
  expect([project.read('work.txt'), project.has('coverage.txt')]).toEqual(['работа\n', false])
})

test.each(['its own work', 'all that git shows as changed'])(
  'files that every checkout shows as changed are in the way of no merge: the agent commits %s',
  async (what) => {
    const project = taskProject({ 'win.txt': 'раз\r\nдва\r\n' })
    project.write({ '.gitattributes': '*.txt text\n' })
    project.git('add', '.gitattributes')
    project.git('commit', '-q', '-m', 'правила')
    const workspace = await createTaskWorkspace(project.root, randomUUID())
    const copy = folderAt(workspace.worktree)
    copy.write({ 'work.md': '' })
    for (const folder of [project, copy]) utimesSync(folder.path('win.txt'), 1, 1) // git looks again
    copy.git('add', what === 'its own work' ? 'work.md' : '.')
    copy.git('commit', '-q', '-m', 'работа')
    expect(project.git('status', '--porcelain')).toBe(' M win.txt')
    await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
    expect([project.has('work.md'), project.read('win.txt').startsWith('раз')]).toEqual([true, true])
    await removeTaskCopy(project.root, workspace)
    expect(existsSync(workspace.worktree)).toBe(false)
  },
)

test.each(['skip-worktree', 'assume-unchanged'])('a merge names edits that the user hides by --%s', async (mark) => {
  const { project, workspace, copy } = await taskCopy()
  copy.commit({ 'README.md': 'новое\n' })
  project.git('update-index', `--${mark}`, 'README.md')
  project.write({ 'README.md': 'пароль\n' })
  const merge = async () => acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  await expect(merge()).rejects.toThrow('ваши правки, которые скрывает Git: README.md. Они не изменены')
  expect(project.read('README.md')).toBe('пароль\n')
  project.git('update-index', `--no-${mark}`, 'README.md')
  project.git('stash')
  await merge()
  expect(project.read('README.md')).toBe('новое\n')
})

test('a merge never replaces a file that only the user has', async () => {
  const { project, workspace, copy } = await taskCopy()
  project.commit({ '.gitignore': '*.local\n' })
  project.write({ 'мой ключ.local': 'моё' })
  copy.write({ 'мой ключ.local': 'чужое' })
  copy.commit({})
  const before = project.head()
  const merged = acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  await expect(merged).rejects.toThrow('ваши файлы, которых нет в Git: мой ключ.local. Они не изменены')
  expect([project.read('мой ключ.local'), project.head()]).toEqual(['моё', before])
})

test('the user goes on working while a task is merged: only his edits of the same files stop it', async () => {
  vi.stubEnv('YELTO_GIT_TRUST_LOCAL', '1')
  const project = taskProject({ 'a.txt': 'один\n', 'b.txt': 'один\n', 'c.txt': 'один\n', 'data.db': 'записи' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  copy.git('rm', '-q', '--cached', 'data.db')
  copy.commit({ '.gitignore': 'data.db\n', 'a.txt': 'два\n', 'new.txt': '' })
  const candidate = await prepareMergeCandidate(workspace)
  project.write({ 'a.txt': 'моё', 'b.txt': 'моё', 'c.txt': 'моё', 'draft.txt': 'моё' })
  project.git('add', 'c.txt')
  await expect(acceptMergeCandidate(workspace, candidate)).rejects.toThrow(/незакоммиченные изменения.*: a\.txt\.$/)
  expect([project.read('a.txt'), project.has('new.txt')]).toEqual(['моё', false])

  project.git('checkout', '-q', 'a.txt')
  // So does any other git for a moment.
  project.write({ '.git/index.lock': '' })
  setTimeout(() => rmSync(project.path('.git/index.lock')), 300)
  project.hook('post-merge', 'git commit -q --allow-empty --only -m своё')
  expect((await acceptMergeCandidate(workspace, candidate)).commit).toBe(project.git('rev-parse', 'HEAD^'))
  expect(project.git('status', '--porcelain').split('\n')).toEqual([' M b.txt', 'M  c.txt', '?? draft.txt'])
  expect(['a.txt', 'b.txt', 'data.db'].map(project.read)).toEqual(['два\n', 'моё', 'записи'])
})

test.each(['HEAD.lock', 'refs/heads/main.lock'])(
  'while another git holds %s, a merge changes nothing',
  async (lock) => {
    const project = taskProject({ 'a.txt': 'один\n' })
    const workspace = await createTaskWorkspace(project.root, randomUUID())
    folderAt(workspace.worktree).commit({ 'a.txt': 'два\n', 'new.txt': '' })
    const candidate = await prepareMergeCandidate(workspace)
    project.write({ [`.git/${lock}`]: '' })
    const merged = acceptMergeCandidate(workspace, candidate)
    // The first try.
    for (const isThere of [true, false]) {
      await vi.waitUntil(() => project.has('.git/yelto-write.lock') === isThere, { timeout: 60_000, interval: 1 })
    }
    expect(project.git('status', '--porcelain')).toBe('')
    rmSync(project.path(`.git/${lock}`))
    await merged
    expect(project.read('a.txt')).toBe('два\n')
  },
)

test('a folder in the place of which the user has put a link stops the merge of its files by name', async () => {
  const project = taskProject({ 'lib/a.ts': 'a\n', 'shared/a.ts': 'own\n' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ 'lib/a.ts': 'work\n' })
  const candidate = await prepareMergeCandidate(workspace)
  rmSync(project.path('lib'), { recursive: true })
  symlinkSync('shared', project.path('lib'))
  await expect(acceptMergeCandidate(workspace, candidate)).rejects.toThrow(/незакоммиченные изменения.*: lib\/a\.ts\.$/)
  expect(project.read('lib/a.ts')).toBe('own\n')
})

test.each(['changed', 'new'])('a %s file that a tool has written alike on both sides stops no merge', async (kind) => {
  const project = taskProject({ 'README.md': '', ...(kind === 'changed' && { 'AGENTS.md': 'Правила\n' }) })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const written = { 'AGENTS.md': 'Правила\n<!-- tool -->\n' }
  folderAt(workspace.worktree).commit({ ...written, 'README.md': 'работа\n' })
  project.write({ ...written, 'README.md': 'моё\n' })
  const candidate = await prepareMergeCandidate(workspace)
  const before = project.git('status', '--porcelain')
  await expect(acceptMergeCandidate(workspace, candidate)).rejects.toThrow(/незакоммиченные изменения.*: README\.md\.$/)
  expect(project.git('status', '--porcelain')).toBe(before)

  project.git('checkout', '-q', 'README.md')
  await acceptMergeCandidate(workspace, candidate)
  expect([project.git('status', '--porcelain'), project.read('README.md')]).toEqual(['', 'работа\n'])
})

test('lists of used components that both dev servers have gone on with stop no merge, and are joined', async () => {
  const list = (...names: string[]) =>
    ['// Generated by unplugin-vue-components', '{', ...names.map((name) => `  ${name}: ${name}`), '}\n'].join('\n')
  const project = taskProject({ 'components.d.ts': list('ElTable'), 'README.md': '' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const work = { 'components.d.ts': list('ElButton', 'ElForm', 'ElSelect', 'ElTable'), 'README.md': 'работа\n' }
  folderAt(workspace.worktree).commit(work)
  const own = { 'components.d.ts': list('ElForm', 'ElOption', 'ElSelect', 'ElTable'), 'README.md': 'моё\n' }
  project.write(own)
  const candidate = await prepareMergeCandidate(workspace)
  await expect(acceptMergeCandidate(workspace, candidate)).rejects.toThrow(/незакоммиченные изменения.*: README\.md\.$/)
  expect(Object.keys(own).map(project.read)).toEqual(Object.values(own))

  project.git('checkout', '-q', 'README.md')
  await acceptMergeCandidate(workspace, candidate)
  expect(project.git('show', 'HEAD:components.d.ts')).toBe(work['components.d.ts'].trim())
  expect(project.git('status', '--porcelain')).toBe(' M components.d.ts')
  const lines = project.read('components.d.ts').split('\n').toSorted()
  expect(lines).toEqual(list('ElButton', 'ElForm', 'ElOption', 'ElSelect', 'ElTable').split('\n').toSorted())
})

test('the pages that the user’s dev server has listed stay his own when a task with another page is merged', async () => {
  const routes = (page: string) =>
    `/* eslint-disable */\n// This file was automatically generated by TanStack Router.\n${page}\n`
  const project = taskProject({ 'src/routeTree.gen.ts': routes('') })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ 'src/routeTree.gen.ts': routes('orders') })
  project.write({ 'src/routeTree.gen.ts': routes('about') })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.read('src/routeTree.gen.ts')).toBe(routes('about'))
  expect(project.git('show', 'HEAD:src/routeTree.gen.ts')).toBe(routes('orders').trim())
})

test('a thesis that the user has built since stops no merge, and he keeps his own', async () => {
  const project = taskProject({ '.gitignore': '*.log\n', 'main.pdf': '\0было' })
  project.write({ 'main.log': 'This is pdfTeX, Version 3.14' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ 'main.pdf': '\0агент', '5.tex': '' })
  project.write({ 'main.pdf': '\0автор' })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect([project.has('5.tex'), project.read('main.pdf')]).toEqual([true, '\0автор'])

  const next = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(next.worktree)
  copy.git('rm', '-q', 'main.pdf')
  copy.git('commit', '-q', '-m', 'не для git')
  const merged = acceptMergeCandidate(next, await prepareMergeCandidate(next))
  await expect(merged).rejects.toThrow(/незакоммиченные изменения.*: main\.pdf\.$/)
  expect(project.read('main.pdf')).toBe('\0автор')
})

test('of the files in the way of a merge the user hears only of his own', async () => {
  const types = (folder: string) => `/// <reference types="next" />\nimport "./${folder}/types/routes.d.ts";\n`
  const project = taskProject({ 'next-env.d.ts': types('.next') })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ 'next-env.d.ts': `${types('.next')}//\n`, 'new.md': 'агент' })
  const own = { 'next-env.d.ts': types('.next/dev'), 'new.md': 'моё' }
  project.write(own)
  const merged = acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  await expect(merged).rejects.toThrow('ваши файлы, которых нет в Git: new.md.')
  expect(Object.keys(own).map(project.read)).toEqual(Object.values(own))
})

test('what a filter keeps out of git stays in the user’s files when a task is merged', async () => {
  vi.stubEnv('YELTO_GIT_TRUST_LOCAL', '1')
  const project = taskProject()
  project.write({ '.git/info/attributes': '*.conf filter=own\n' })
  project.git('config', 'filter.own.clean', "sed '/# моё$/d'")
  project.commit({ 'app.conf': 'host = a\n\n\npassword = 1 # моё\n' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ 'app.conf': 'host = b\n\n\n' })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.read('app.conf')).toBe('host = b\n\n\npassword = 1 # моё\n')
  expect(project.git('status', '--porcelain')).toBe('')
})

test('the number that dbt has noted on both sides stops no merge', async () => {
  const project = taskProject({ 'profiles.yml': '' })
  project.write({ '.user.yml': 'id: 1\n' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ '.user.yml': 'id: 2\n', 'model.sql': 'select 1' })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect([project.read('model.sql'), project.read('.user.yml')]).toEqual(['select 1', 'id: 1\n'])
  // Nor does it count as work that goes with the copy.
  expect(await ignoredWork({ repo: project.root, copy: workspace.worktree })).toEqual([])
})

test('a merge in whose midst git was cut off leaves nothing in the project, and can be repeated', async () => {
  const { project, workspace, copy } = await taskCopy()
  copy.commit({ 'README.md': 'новое\n' })
  const candidate = await prepareMergeCandidate(workspace)
  await trustFolder(project.root)
  const goOn = cutOffAt(project, 'work.txt')
  await expect(acceptMergeCandidate(workspace, candidate)).rejects.toThrow('smudge filter')
  expect([project.git('status', '--porcelain'), project.read('README.md')]).toEqual(['', 'проект\n'])
  goOn()
  expect((await acceptMergeCandidate(workspace, candidate)).commit).toBe(project.head())
})

test('a task goes on with what the user has amended where his tool has moved its branch', async () => {
  const project = taskProject({ 'a.txt': 'начато\n' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  project.write({ 'a.txt': 'исправлено\n' })
  project.git('commit', '-q', '-a', '--amend', '-m', 'иначе')
  project.git('update-ref', `refs/heads/${workspace.branch}`, project.head())
  expect(await followTarget(workspace)).toMatchObject({ checkpoint: project.head() })
  const copy = folderAt(workspace.worktree)
  expect([copy.read('a.txt'), copy.git('status', '--porcelain')]).toEqual(['исправлено\n', ''])
})

test('a task’s result is whole without a submodule whose new commit this machine lacks', async () => {
  const project = taskProject()
  const lib = initRepo(join(project.home, 'lib'), { 'a.h': '' })
  project.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root, 'lib')
  project.commit({})
  const begun = await createTaskWorkspace(project.root, randomUUID())
  lib.commit({ 'a.c': '' })
  project.git('update-index', '--cacheinfo', `160000,${lib.head()},lib`)
  project.git('commit', '-q', '-m', 'новая lib')
  const workspace = await followTarget(begun)
  const copy = folderAt(workspace.worktree)
  copy.git('commit', '-q', '--allow-empty', '-m', 'работа')
  expect(copy.git('status', '--porcelain')).toBe(' M lib')
  await prepareMergeCandidate(workspace)
})

async function taskWithSubmodule() {
  const project = taskProject()
  const source = initRepo(join(project.home, 'lib'), { 'a.h': '' })
  project.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', source.root, 'lib')
  project.commit({})
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  folderAt(copy.path('lib')).commit({ 'agent.h': '' })
  copy.commit({}, 'работа')
  return { project, lib: folderAt(project.path('lib')), workspace, copy }
}

const mergeIn = (text: string) => /git (-C lib merge [0-9a-f]{40})/.exec(text)?.[1]?.split(' ') ?? expect.fail(text)

test('what a task and the user have committed in a submodule can be joined, and both arrive', async () => {
  const { project, lib, workspace, copy } = await taskWithSubmodule()
  lib.commit({ 'user.h': '' })
  project.commit({}, 'мой подмодуль')
  const conflict = await prepareMergeCandidate(workspace).catch((error: unknown) => error)
  const order = conflict instanceof MendableError ? conflict.order.instruction : expect.fail(String(conflict))
  expect(() => copy.git('merge', 'main')).toThrow()
  copy.git(...mergeIn(order))
  copy.commit({})
  expect((await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))).merges).toEqual([])
  expect([lib.has('user.h'), lib.has('agent.h'), project.git('status', '--porcelain')]).toEqual([true, true, ''])
})

test('a task’s commits in a submodule reach the user’s where he has made others, and he hears how to join them', async () => {
  const { project, lib, workspace } = await taskWithSubmodule()
  lib.commit({ 'user.h': '' })
  const { merges } = await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  rmSync(workspace.worktree, { recursive: true })
  lib.git('gc', '-q', '--prune=now')
  project.git(...mergeIn(merges.join()))
  expect([lib.has('user.h'), lib.has('agent.h')]).toEqual([true, true])
})

test('a copy for another mode has what the task has committed in submodules', async () => {
  const { workspace, copy } = await taskWithSubmodule()
  const next = await continueTaskWorkspace(workspace, randomUUID(), copy.head())
  expect(existsSync(join(next.worktree, 'lib/agent.h'))).toBe(true)
})

test('what the user amends while a task runs stays where his tool has moved its branch before the agent’s commits', async () => {
  const project = taskProject({ 'a.txt': 'начато\n' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  project.write({ 'a.txt': 'исправлено\n' })
  project.git('commit', '-q', '-a', '--amend', '-m', 'иначе')
  project.git('update-ref', `refs/heads/${workspace.branch}`, project.head())
  const copy = folderAt(workspace.worktree)
  copy.commit({ 'one.txt': '' }, 'один')
  copy.commit({ 'two.txt': '' }, 'два')
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.read('a.txt')).toBe('исправлено\n')
  expect(project.git('ls-files')).toBe('a.txt\none.txt\ntwo.txt')
})

test('what the user has taken back while a task ran does not return with it', async () => {
  const project = taskProject({ 'a.txt': 'один\n' })
  project.commit({ 'a.txt': 'два\n', 'secret.txt': '' }, 'по ошибке')
  const [fits, conflicts] = [
    await createTaskWorkspace(project.root, randomUUID()),
    await createTaskWorkspace(project.root, randomUUID()),
  ]
  folderAt(fits.worktree).commit({ 'b.txt': '' }, 'работа')
  folderAt(fits.worktree).commit({ 'c.txt': '' }, 'ещё работа')
  project.git('rm', '-q', 'secret.txt')
  project.commit({ 'a.txt': 'три\n' }, 'своё')
  project.git('reset', '-q', '--soft', 'HEAD~2')
  project.git('commit', '-q', '-m', 'как надо')
  await acceptMergeCandidate(fits, await prepareMergeCandidate(fits))
  expect(project.git('log', '--topo-order', '--format=%s', '--no-merges')).toBe('работа\nкак надо\nначало')
  expect(project.git('log', '-1', '--format=%b', 'HEAD^2')).toBe('ещё работа')
  expect(project.committed()).toEqual(['a.txt', 'b.txt', 'c.txt'])

  const copy = folderAt(conflicts.worktree)
  copy.commit({ 'a.txt': 'четыре\n' }, 'другая работа')
  const conflict: unknown = await prepareMergeCandidate(conflicts).catch((error) => error)
  const { instruction: order, merges } =
    conflict instanceof MendableError ? conflict.order : expect.fail(String(conflict))
  expect(merges).toBeUndefined()
  expect(order).toContain('повтори свой последний ответ')
  const rebase = /git (rebase --onto main \w+)/.exec(order)?.[1]?.split(' ') ?? []
  copy.git(...rebase, '-X', 'theirs')
  await acceptMergeCandidate(conflicts, await prepareMergeCandidate(conflicts))
  expect([project.read('a.txt'), project.has('secret.txt')]).toEqual(['четыре\n', false])
})

test.each([
  ['merge', 'after a commit'],
  ['rebase', 'after a commit'],
  ['merge', 'before any commit'],
  ['rebase', 'before any commit'],
  ['merge', 'once it has followed an amended branch'],
])('what the user takes back does not return with a task that has got it by a %s %s', async (way, when) => {
  const project = taskProject({ 'a.txt': '' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  if (when !== 'before any commit') copy.commit({ 'b.txt': '' }, 'работа')
  if (when.startsWith('once')) {
    project.git('commit', '-q', '--amend', '-m', 'начало иначе')
    copy.git('rebase', '-q', '--onto', 'main', workspace.checkpoint)
  }
  project.commit({ 'c.txt': '', 'secret.txt': '' }, 'по ошибке')
  copy.git(way, '-q', 'main')
  copy.commit({ 'b.txt': 'готово', 'd.txt': '' }, 'ещё работа')
  project.git('rm', '-q', 'secret.txt')
  project.git('commit', '-q', '--amend', '-m', 'как надо')
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.committed()).toEqual(['a.txt', 'b.txt', 'c.txt', 'd.txt'])
  const log = project.git('log', '--topo-order', '--format=%s', '--no-merges')
  expect(log).toMatch(/^(?:ещё )?работа\nкак надо\nначало(?: иначе)?$/)
})

test.each(['--ff-only', '--no-ff'])(
  'what the user had merged and taken back before the task stays in it when its agent merges that with %s',
  async (way) => {
    const project = taskProject()
    project.git('switch', '-q', '-c', 'feature')
    project.commit({ 'a.txt': '' })
    project.git('switch', '-q', 'main')
    project.git('merge', '-q', '--ff-only', 'feature')
    project.git('reset', '-q', '--hard', 'HEAD^')
    const log = '.git/logs/refs/heads/main'
    project.write({ [log]: project.read(log).replaceAll(/> \d+/g, '> 1') })
    const workspace = await createTaskWorkspace(project.root, randomUUID())
    const copy = folderAt(workspace.worktree)
    copy.git('merge', '-q', way, '--no-edit', 'feature')
    copy.commit({ 'b.txt': '' })
    await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
    expect(project.committed()).toEqual(['README.md', 'a.txt', 'b.txt'])
  },
)

test('a task’s work stays whole in a second copy where the user has merged and taken back a part of the first', async () => {
  const project = taskProject()
  const first = await createTaskWorkspace(project.root, randomUUID())
  folderAt(first.worktree).commit({ 'a.txt': '' })
  project.git('merge', '-q', '--ff-only', first.branch)
  folderAt(first.worktree).commit({ 'b.txt': '' })
  const workspace = await continueTaskWorkspace(first, randomUUID(), folderAt(first.worktree).head())
  folderAt(workspace.worktree).commit({ 'c.txt': '' })
  project.git('reset', '-q', '--hard', 'HEAD^')
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace, [first]))
  expect(project.committed()).toEqual(['README.md', 'a.txt', 'b.txt', 'c.txt'])
})

test('what the user amends after an analysis does not return with the work that follows it', async () => {
  const project = taskProject()
  const analysis = await createTaskWorkspace(project.root, randomUUID())
  const next = await continueTaskWorkspace(analysis, randomUUID(), project.head())
  project.commit({ 'a.txt': '', 'dump.sql': '' }, 'по ошибке')
  const workspace = await followTarget(next, await beginningOf([analysis, next]))
  folderAt(workspace.worktree).commit({ 'b.txt': '' })
  project.git('rm', '-q', 'dump.sql')
  project.git('commit', '-q', '--amend', '-m', 'как надо')
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace, [analysis]))
  expect(project.committed()).toEqual(['README.md', 'a.txt', 'b.txt'])
  expect(project.git('log', '--format=%s')).not.toContain('по ошибке')
})

test.each(['--no-ff', '--ff-only'])(
  'a task’s work stays whole where the user has merged the first part with %s and taken that back',
  async (way) => {
    const project = taskProject({ 'a.txt': '' })
    const workspace = await createTaskWorkspace(project.root, randomUUID())
    const copy = folderAt(workspace.worktree)
    copy.commit({ 'b.txt': '' })
    project.git('merge', '-q', way, '--no-edit', workspace.branch)
    copy.commit({ 'c.txt': '' })
    copy.git('merge', '-q', '--no-edit', 'main')
    project.git('reset', '-q', '--hard', 'HEAD^')
    project.commit({ 'd.txt': '' })
    await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
    expect(project.committed()).toEqual(['a.txt', 'b.txt', 'c.txt', 'd.txt'])
  },
)

test.each([
  { taken: 'merged', begunWithIt: false },
  { taken: 'begun with', begunWithIt: true },
])('a commit that a task has $taken stays out once the user resets it away', async ({ begunWithIt }) => {
  const project = taskProject()
  const early = begunWithIt ? undefined : await createTaskWorkspace(project.root, randomUUID())
  project.commit({ 'dump.sql': 'пароль' }, 'по ошибке')
  const workspace = early ?? (await createTaskWorkspace(project.root, randomUUID()))
  const copy = folderAt(workspace.worktree)
  copy.commit({ 'b.txt': '' })
  if (early) copy.git('merge', '-q', '--no-edit', 'main')
  copy.commit({ 'c.txt': '' })
  project.git('reset', '-q', '--hard', 'HEAD^')
  const candidate = await prepareMergeCandidate(workspace)
  const { instruction: howTo, merges } = await howToCatchUp(workspace, candidate)
  expect(merges).toBeUndefined()
  const [, range = ''] = /Из неё убрали коммиты.+\(git log (\S+)\).+git rebase --onto main/.exec(howTo) ?? []
  expect(copy.git('log', '--format=%s', range)).toBe('по ошибке')
  await acceptMergeCandidate(workspace, candidate)
  expect(project.committed()).toEqual(['README.md', 'b.txt', 'c.txt'])
  expect(project.git('log', '--format=%s')).not.toContain('по ошибке')
})

test('no result in which Russian letters were lost is merged, since no check notices it', async () => {
  const price = Buffer.from([0xd6, 0xe5, 0xed, 0xe0, 10])
  const project = taskProject({ 'cart.php': price })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  copy.commit({ 'cart.php': `${price}Ещё\n` })
  const refused: unknown = await prepareMergeCandidate(workspace).catch((error) => error)
  const order = refused instanceof MendableError ? refused.order.instruction : expect.fail(String(refused))
  copy.git(...(/git (checkout \w+ --) /.exec(order)?.[1]?.split(' ') ?? []), 'cart.php')
  copy.commit({ 'b.txt': '' })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect([project.read('cart.php'), project.has('b.txt')]).toEqual([price.toString(), true])
})

test('no result with migrations beside new ones of the project is merged until its agent has joined them', async () => {
  const project = taskProject({ 'shop/migrations/0001_a.py': '' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  const copy = folderAt(workspace.worktree)
  const next = 'class Migration(migrations.Migration):\n'
  const inOrder = 'class Forward:\n'
  copy.commit({
    'shop/migrations/0002_price.py': next,
    'blog/migrations/0001_a.py': next,
    'db/migrations/2.py': inOrder,
  })
  project.commit({ 'db/migrations/1.py': inOrder, 'news/migrations/0001_a.py': next })
  await prepareMergeCandidate(workspace)
  project.commit({ 'shop/migrations/0002_stock.py': next })
  const refused: unknown = await prepareMergeCandidate(workspace).catch((error) => error)
  const order = refused instanceof MendableError ? refused.order.instruction : expect.fail(String(refused))
  expect(order).toMatch(/тоже добавили миграции: shop\/migrations\.[\s\S]*повтори свой последний ответ/)
  copy.git(...(/git (merge \w+)/.exec(order)?.[1]?.split(' ') ?? []))
  copy.commit({ 'shop/migrations/0003_merge.py': next })
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.has('shop/migrations/0003_merge.py')).toBe(true)
})

test('an agent whose Drizzle migration meets another one is told to make it anew: a database leaves out the older one', async () => {
  const journal = 'db/meta/_journal.json'
  const project = taskProject({ [journal]: '[]' })
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  folderAt(workspace.worktree).commit({ [journal]: '["price"]' })
  project.commit({ [journal]: '["stock"]' })
  const conflict = await prepareMergeCandidate(workspace).catch((error) => error)
  expect(conflict.order.instruction).toContain('создай заново (drizzle-kit generate)')
})

test.each([
  ['folders', ['--cone', 'web']],
  ['patterns', ['--no-cone', '/web/']],
])('a conflict beyond a sparse checkout by %s stands in its file, for the agent and for the user', async (_by, set) => {
  const project = taskProject({ 'web/a.txt': '', 'api/a[1].txt': 'один\n', 'api/deep/b.txt': '' })
  project.git('sparse-checkout', 'set', ...set)
  const workspace = await createTaskWorkspace(project.root, randomUUID())
  for (const [folder, text] of [
    [folderAt(workspace.worktree), 'от агента\n'],
    [project, 'от человека\n'],
  ] as const) {
    folder.write({ 'api/a[1].txt': text })
    folder.git('add', '--sparse', '-A')
    folder.git('commit', '-q', '-m', 'правка')
  }
  const agent = folderAt(workspace.worktree)
  const lock = `${agent.git('rev-parse', '--path-format=absolute', '--git-path', 'info/sparse-checkout')}.lock`
  writeFileSync(lock, '')
  // The agent still hears of the conflict when another git of its own has the list of folders.
  await expect(prepareMergeCandidate(workspace)).rejects.toThrow(MendableError)
  rmSync(lock)
  const conflict: unknown = await prepareMergeCandidate(workspace).catch((error) => error)
  const candidate = conflict instanceof MendableError ? conflict.candidate : expect.fail(String(conflict))
  expect(() => agent.git('merge', '-q', 'main')).toThrow()
  for (const folder of [agent, folderAt(candidate!.worktree)]) {
    expect(folder.read('api/a[1].txt')).toMatch(/^<<<<<<< .*\nот \S+\n=======\nот \S+\n>>>>>>> /)
  }
  agent.write({ 'api/a[1].txt': 'вместе\n' })
  agent.commit({})
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.git('show', 'HEAD:api/a[1].txt')).toBe('вместе')
  expect(project.has('api/deep')).toBe(false)
})

test('a task is not checked without new sources that git ignores for the name of their folder', async () => {
  const { project, workspace, copy } = await taskCopy()
  copy.commit({ '.gitignore': 'logs/\n', 'src/app.ts': '' })
  copy.write({ 'src/logs/logs.ts': 'работа' })
  await expect(prepareMergeCandidate(workspace)).rejects.toThrow('Файлы: src/logs.')
  copy.git('add', '-f', 'src/logs')
  copy.commit({})
  await acceptMergeCandidate(workspace, await prepareMergeCandidate(workspace))
  expect(project.read('src/logs/logs.ts')).toBe('работа')
})

test('a copy for another mode needs all work committed, and starts there', async () => {
  const { workspace, copy } = await taskCopy()
  copy.write({ 'open.txt': '' })
  await expect(continueTaskWorkspace(workspace, randomUUID(), copy.head())).rejects.toThrow(
    'Сначала сохраните изменения',
  )
  copy.commit({})
  const next = await continueTaskWorkspace(workspace, randomUUID(), copy.head())
  expect(next).toMatchObject({ root: workspace.root, targetBranch: 'main', checkpoint: copy.head() })
})

test('candidates that no task knows can be removed one by one, and their commits stay', async () => {
  const { project, workspace, copy } = await taskCopy()
  const [clean, dirty, used, moved] = [
    await prepareMergeCandidate(workspace),
    await prepareMergeCandidate(workspace),
    await prepareMergeCandidate(workspace),
    await prepareMergeCandidate(workspace),
  ]
  folderAt(dirty.worktree).write({ 'result.log': '' })
  renameSync(moved.worktree, join(project.home, 'elsewhere'))
  symlinkSync(join(project.home, 'elsewhere'), moved.worktree)
  project.commit({ 'work.txt': 'иначе\n' })
  const conflict = await prepareMergeCandidate(workspace).catch(String)
  expect(conflict).toMatch(/Не удалось собрать кандидат слияния. Конфликт сохранён в .+\. work.txt$/)

  const kept = [used.worktree]
  const orphans = await inspectOrphanCandidates(copy.root, kept)
  expect(orphans).toEqual([]) // the copies of a task's own copy lie beside that
  const listed = await inspectOrphanCandidates(project.root, kept)
  const reasons = new Map(listed.map(({ path, removable, reason }) => [path, [removable, reason.split(' ')[0]]]))
  expect(reasons.get(clean.worktree)).toEqual([true, 'Чистая'])
  expect(reasons.get(dirty.worktree)).toEqual([true, 'Временная'])
  expect(reasons.get(moved.worktree)).toEqual([false, 'Путь'])
  expect(reasons.size).toBe(4)

  const removalOf = ({ path, digest }: { path: string; digest: string }) =>
    cleanupOrphanCandidate(project.root, path, digest, kept)
  const conflicted = listed.find(({ reason }) => reason.startsWith('Неразобранный конфликт слияния: work.txt'))
  await removalOf(conflicted!)
  const remove = () => removalOf(listed.find(({ path }) => path === clean.worktree)!)
  const retainedRef = `refs/yelto/retained-candidates/${basename(clean.worktree)}`
  expect(await remove()).toEqual({ retainedRef, commit: clean.commit })
  expect(project.git('rev-parse', retainedRef)).toBe(clean.commit)
  await expect(remove()).rejects.toThrow('Кандидат изменился')
})

test('the copy of a check goes below a server that its commands have left, and one with a conflict below no program', async () => {
  const { project, workspace } = await taskCopy()
  const merged = await prepareMergeCandidate(workspace)
  await startWork(merged.worktree)
  await discardMergeCandidate(workspace, merged)
  expect(existsSync(merged.worktree)).toBe(false)

  project.commit({ 'work.txt': 'иначе\n' })
  const conflict: unknown = await prepareMergeCandidate(workspace).catch((error) => error)
  const candidate = (conflict instanceof MendableError && conflict.candidate) || expect.fail(String(conflict))
  const end = await startWork(candidate.worktree)
  const busy = `Копия занята. Закройте программы, которые работают в ${candidate.worktree} (`
  await expect(discardMergeCandidate(workspace, candidate)).rejects.toThrow(busy)
  const [listed] = await inspectOrphanCandidates(project.root, [])
  const cleanUp = () => cleanupOrphanCandidate(project.root, listed!.path, listed!.digest, [])
  await expect(cleanUp()).rejects.toThrow(busy)
  expect(existsSync(join(candidate.worktree, 'work.txt'))).toBe(true)
  await end()
  await cleanUp()
  expect(existsSync(candidate.worktree)).toBe(false)
})

test('what an agent wrote for agents, and git ignores, is named before the copy of its task goes', async () => {
  const { project, workspace, copy } = await taskCopy()
  copy.commit({ '.gitignore': '.claude/\ndist/\n' })
  copy.write({ 'dist/app.js': '', '.claude/settings.local.json': '{}' })
  const task = { id: randomUUID(), title: 'Команда' } as TaskRecord
  const listed = async () => (await inspectOrphanCandidates(project.root, [], [{ task, workspace }]))[0]
  expect((await listed())?.reason).not.toContain('удалятся:')
  copy.write({ '.claude/commands/deploy/site.md': 'Опубликуй сайт' })
  expect((await listed())?.reason).toContain('удалятся: .claude/commands/deploy/site.md.')
})

test('copies that cannot be removed keep no other from being offered', async () => {
  const { project, workspace } = await taskCopy()
  for (let number = 0; number < 50; number++) {
    const copy = join(dirname(workspace.worktree), `check-${`${number}`.padStart(12, '0')}`)
    project.git('worktree', 'add', '-q', '--detach', '--no-checkout', copy)
    rmSync(copy, { recursive: true })
  }
  const { worktree } = await prepareMergeCandidate(workspace)
  const listed = await inspectOrphanCandidates(project.root, [])
  expect(listed.filter(({ removable }) => removable).map(({ path }) => path)).toEqual([worktree])
})

test('the copy in which another profile checks its task is offered for removal only when that profile is gone', async () => {
  const { project, workspace } = await taskCopy()
  const other = join(project.home, 'profile')
  mkdirSync(other)
  vi.stubEnv('YELTO_DATA_DIR', other)
  const { worktree } = await prepareMergeCandidate(workspace)
  const offered = async () => (await inspectOrphanCandidates(project.root, [])).map(({ path }) => path)
  expect(await offered()).toEqual([worktree])
  vi.stubEnv('YELTO_DATA_DIR', join(project.home, '.data'))
  expect(await offered()).toEqual([])
  rmSync(other, { recursive: true })
  expect(await offered()).toEqual([worktree])
})

test.each([
  ['nothing', false, () => {}],
  ['an edit', true, (conflict: TestFolder) => conflict.write({ 'work.txt': 'вместе\n' })],
  [
    'an edit (git before 2.34)',
    true,
    (conflict: TestFolder) => {
      conflict.write({ 'work.txt': 'вместе\n' })
      rmSync(conflict.git('rev-parse', '--path-format=absolute', '--git-path', 'AUTO_MERGE'))
    },
  ],
  ['a concluded merge', true, (conflict: TestFolder) => conflict.commit({ 'work.txt': 'вместе\n' })],
])('the copy with a conflict, with %s of the user, stays: %s', async (_, stays, work) => {
  const { project, workspace } = await taskCopy()
  project.commit({ 'work.txt': 'иначе\n' })
  const conflict: unknown = await prepareMergeCandidate(workspace).catch((error) => error)
  const candidate = (conflict instanceof MendableError && conflict.candidate) || expect.fail(String(conflict))
  work(folderAt(candidate.worktree))
  await discardMergeCandidate(workspace, candidate)
  expect(existsSync(candidate.worktree)).toBe(stays)
})

test('a record that points anywhere else makes nothing go away', async () => {
  const { project, workspace } = await taskCopy()
  const candidate = await prepareMergeCandidate(workspace)
  for (const worktree of [project.root, workspace.worktree, join(project.home, basename(candidate.worktree))]) {
    await discardMergeCandidate(workspace, { ...candidate, worktree })
  }
  expect(project.git('worktree', 'list').split('\n')).toHaveLength(3)
})
