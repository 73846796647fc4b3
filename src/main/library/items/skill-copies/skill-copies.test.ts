import { execFileSync } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { configuration, yeltoPath } from '#main/base/platform'
import { createSkills } from '#main/programs/skills'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createInstallLog } from '../install/install-log.ts'
import { openLibrary, startService, testItem } from '../testing.ts'
import { createSkillCopies } from './skill-copies.ts'
import { createSkillSwap, swapOps } from './swap.ts'
import { type ArchiveEntry, archiveOf } from './test-archive.ts'

const SHA = 'ab'.repeat(20)
const TOP = `skills-${SHA}/skills/demo`
const SKILL_MD = { path: `${TOP}/SKILL.md`, text: '---\nname: demo\n---\nНовый' }

const skill = (slug = 'demo', sha = SHA, path = 'skills/demo') =>
  testItem({
    id: `skill:${slug}`,
    slug,
    install: {
      via: 'skill-copy',
      source: { type: 'git-subdir', url: 'https://github.com/acme/skills.git', path, sha },
    },
  })

/** A home with a skill to install into a project, whose two copies are answered. */
async function openSkill(entries: readonly ArchiveEntry[], item = skill()) {
  const asked: string[] = []
  const url = await startService((request, response) => {
    asked.push(request.url ?? '')
    response.end(archiveOf(entries))
  })
  vi.spyOn(configuration, 'sourceArchives', 'get').mockReturnValue(url)
  const library = openLibrary([item])
  const { home, project } = library.agents
  const downloads = join(home, 'downloads')
  mkdirSync(downloads)
  vi.stubEnv('TMPDIR', downloads)
  const request = { itemId: item.id, scope: 'project', cwd: project }
  const copies = [join(project, '.claude/skills/demo'), join(project, '.agents/skills/demo')] as const
  return {
    ...library,
    asked,
    copies,
    downloads,
    add: () => library.install(request),
    remove: () => library.uninstall(request),
    ids: async () => (await library.requests['library:installed'](project, true)).ids,
  }
}

test('what agents find in a folder above is not told as removed from the one below', async () => {
  const { agents, copies, add, uninstall } = await openSkill([SKILL_MD])
  execFileSync('git', ['init', '-q', agents.project])
  await add()
  const cwd = join(agents.project, 'packages/app')
  mkdirSync(cwd, { recursive: true })
  const request = { itemId: 'skill:demo', scope: 'project', cwd }
  const error = `Здесь этого скилла нет, агенты берут его из ${copies[0]}`
  expect(await uninstall(request)).toMatchObject({ code: 'failed', error })
  rmSync(copies[0], { recursive: true })
  rmSync(copies[1], { recursive: true })
  expect(await uninstall(request)).toMatchObject({ ok: true })
})

const textOf = (folder: string) => readFileSync(join(folder, 'SKILL.md'), 'utf8')
function writeOwn(folder: string, text = 'Мой текст') {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'SKILL.md'), text)
}

test('both agent programs get the same folder, and lose it again', async () => {
  const link: ArchiveEntry = { path: `${TOP}/docs/b.txt`, type: 'SymbolicLink', linkpath: '../a.txt' }
  const entries = [{ path: `skills-${SHA}/README.md`, text: 'x' }, SKILL_MD, { path: `${TOP}/a.txt`, text: 'a' }, link]
  const { asked, copies, add, remove, ids } = await openSkill(entries)
  expect(await add()).toMatchObject({ ok: true })
  expect(asked).toEqual([`/acme/skills/tar.gz/${SHA}`])
  for (const copy of copies) {
    expect(readdirSync(copy).sort()).toEqual(['.yelto-install.json', 'SKILL.md', 'a.txt', 'docs'])
    expect(readlinkSync(join(copy, 'docs/b.txt'))).toBe('../a.txt')
  }
  expect(await ids()).toEqual(['skill:demo'])
  expect(await remove()).toMatchObject({ ok: true })
  expect([copies.map(existsSync), await ids()]).toEqual([[false, false], []])
})

test('a repository may be one skill, and have another name by now', async () => {
  const entries = ['', 'SKILL.md', 'docs/', 'docs/a.txt'].map((path) => ({
    path: `demo-${SHA}/${path}`,
    type: /\/$|^$/.test(path) ? ('Directory' as const) : ('File' as const),
  }))
  const { copies, add } = await openSkill(entries, skill('demo', SHA, ''))
  expect(await add()).toMatchObject({ ok: true })
  expect(readdirSync(copies[0]).sort()).toEqual(['.yelto-install.json', 'SKILL.md', 'docs'])
})

test("a skill of the user's own is neither replaced nor removed", async () => {
  const { asked, copies, add, remove } = await openSkill([SKILL_MD])
  writeOwn(copies[1])
  const error = `Папка ${copies[1]} уже есть и поставлена не из Библиотеки. Не заменяю её: переименуйте или удалите её сами.`
  expect(await add()).toMatchObject({ code: 'failed', error })
  expect(await remove()).toMatchObject({ code: 'failed', error: expect.stringContaining('создана не Библиотекой') })
  expect([asked, textOf(copies[1]), existsSync(copies[0])]).toEqual([[], 'Мой текст', false])
})

test.each(['add', 'remove'] as const)(
  'what the user has changed in a skill of the library is kept: %s',
  async (action) => {
    const opened = await openSkill([SKILL_MD])
    const [copy] = opened.copies
    await opened.add()
    writeFileSync(join(copy, 'SKILL.md'), 'Дополнено')
    expect(await opened[action]()).toMatchObject({ ok: true })
    const backups = join(opened.agents.home, '.agents/.yelto-skill-backup')
    expect(readdirSync(backups).map((name) => textOf(join(backups, name)))).toEqual(['Дополнено'])
    expect(opened.progress.at(-1)?.line).toContain(backups)
  },
)

test.each(['add', 'remove'] as const)(
  'text that the user wrote where only the log remembers an install is kept: %s',
  async (action) => {
    const opened = await openSkill([SKILL_MD])
    await opened.add()
    for (const copy of opened.copies) {
      removeFolder(copy)
      writeOwn(copy)
    }
    expect(await opened[action]()).toMatchObject({ ok: true })
    const backups = join(opened.agents.home, '.agents/.yelto-skill-backup')
    expect(readdirSync(backups).map((name) => textOf(join(backups, name)))).toEqual(['Мой текст', 'Мой текст'])
  },
)

test('a text of his own that the user has brought to Codex is kept too', async () => {
  const { agents, copies, add, remove, removedLibrarySkill } = await openSkill([SKILL_MD])
  await add()
  writeFileSync(join(copies[0], 'SKILL.md'), 'Мой текст')
  const opener = { openPath: async () => '', showInFolder: () => {} }
  const { requests } = createSkills({ opener, changeProject: (_root, _paths, change) => change(), removedLibrarySkill })
  await requests['skills:sync']({ slug: 'demo', scope: 'workspace', root: agents.project })
  removeFolder(copies[0])
  await remove()
  const backups = join(agents.home, '.agents/.yelto-skill-backup')
  expect(readdirSync(backups).map((name) => textOf(join(backups, name)))).toContain('Мой текст')
})

test.each([
  ['user', 'user:demo'],
  ['project', 'ws:w1:demo'],
])('a limit goes with its skill, and leaves the next one of that name alone: %s', async (scope, key) => {
  const { agents, install, uninstall } = await openSkill([SKILL_MD])
  const request = { itemId: 'skill:demo', scope, cwd: agents.project, workspaceId: 'w1' }
  await install(request)
  const limit = { mode: 'selected', workspaceIds: ['w2'], paneIds: [] }
  const file = yeltoPath('skill-reach.json')
  writeFileSync(file, JSON.stringify({ rules: { [key]: limit, 'user:other': limit } }))
  expect(await uninstall(request)).toMatchObject({ ok: true })
  expect(JSON.parse(readFileSync(file, 'utf8')).rules).toEqual({ 'user:other': limit })
})

test('a changed skill goes also where both agent programs read one folder', async () => {
  const { agents, copies, add, remove } = await openSkill([SKILL_MD])
  mkdirSync(join(agents.project, '.claude/skills'), { recursive: true })
  mkdirSync(join(agents.project, '.agents'))
  symlinkSync('../.claude/skills', join(agents.project, '.agents/skills'))
  await add()
  rmSync(join(copies[0], '.yelto-install.json'))
  expect(await remove()).toMatchObject({ ok: true })
  expect(readdirSync(join(agents.home, '.agents/.yelto-skill-backup'))).toHaveLength(1)
})

test('only files count towards the size of a skill', async () => {
  const folders = Array.from({ length: 200 }, (_, at) => [
    { path: `${TOP}/${at}/`, type: 'Directory' as const },
    { path: `${TOP}/${at}/a.txt`, text: '' },
    linkTo('a.txt', `${at}/b.txt`),
  ])
  const opened = await openSkill([SKILL_MD, ...folders.flat()])
  expect(await opened.add()).toMatchObject({ ok: true })
})

const many = Array.from({ length: 400 }, (_, index) => ({ path: `${TOP}/${index}`, text: '' }))
const linkTo = (linkpath: string, path = 'x', type: ArchiveEntry['type'] = 'SymbolicLink') => ({
  path: `${TOP}/${path}`,
  type,
  linkpath,
})

test.each<[string, ArchiveEntry[], RegExp]>([
  ['a link to a file of the system', [linkTo('/etc/passwd')], /ведёт за его пределы/],
  ['a link out of the folder', [linkTo('../../x')], /ведёт за его пределы/],
  ['a link out by way of another one', [linkTo('.', 'd'), linkTo('d/../x', 'e')], /ведёт за его пределы/],
  [
    'a link out that lies behind another one',
    [linkTo('../..', 'a/b/up'), linkTo('../../../x', 'a/b/up/e')],
    /ведёт за его пределы/,
  ],
  ['a hard link', [linkTo(`${TOP}/SKILL.md`, 'x', 'Link')], /ведёт за его пределы/],
  ['a path upwards', [{ path: `${TOP}/../../../../out`, text: 'x' }], /недопустимый путь/],
  ['a file behind a link', [linkTo('docs', 'd'), { path: `${TOP}/d/x`, text: 'x' }], /./],
  ['too many files', many, /^скилл неожиданно большой — установка отменена$/],
  ['no SKILL.md', [], /^в источнике нет обязательного SKILL.md$/],
])('an archive with %s changes nothing', async (name, entries, error) => {
  const first = name === 'no SKILL.md' ? { path: `${TOP}/a.txt`, text: 'a' } : SKILL_MD
  const opened = await openSkill([first, ...entries])
  const old = opened.copies[0]
  writeOwn(old, 'Старый')
  writeFileSync(join(old, '.yelto-install.json'), '{"itemId":"skill:demo"}')
  expect(await opened.add()).toMatchObject({ code: 'failed', error: expect.stringMatching(error) })
  expect([textOf(old), existsSync(opened.copies[1]), existsSync(join(opened.agents.project, 'out'))]).toEqual([
    'Старый',
    false,
    false,
  ])
  expect(readdirSync(opened.downloads)).toEqual([])
})

test.each([
  ['a branch in place of a commit', skill('demo', 'main')],
  ['a way out of the address', skill('demo', 'x/../..')],
  ['a name by which it could not be removed', skill('My_Skill')],
])('%s is refused before anything is fetched', async (_name, item) => {
  const { asked, add } = await openSkill([SKILL_MD], item)
  expect(await add()).toMatchObject({ ok: false })
  expect(asked).toEqual([])
})

test('without a network the user reads why', async () => {
  const { add } = await openSkill([])
  vi.spyOn(configuration, 'sourceArchives', 'get').mockReturnValue('http://127.0.0.1:2')
  expect(await add()).toMatchObject({ error: 'источник не отвечает: соединение отклонено' })
})

test('a download holds up no other change of the project', async () => {
  const { agents, copies } = await openSkill([SKILL_MD])
  const lines: string[] = []
  const changeProject = vi.fn(async (_root, _paths, change) => {
    lines.push('change')
    return change()
  })
  const skills = createSkillCopies({
    log: createInstallLog(yeltoPath('log')),
    notes: yeltoPath('swaps'),
    changeProject,
    removeAccess: async () => {},
  })
  const request = { itemId: 'skill:demo', scope: 'project', cwd: agents.project } as const
  await skills.install(skill(), request, new AbortController().signal, (phase) => void lines.push(phase))
  expect([lines, existsSync(copies[0])]).toEqual([['download', 'download', 'change', 'done'], true])
})

test('a cancelled download leaves nothing', async () => {
  const { agents, install, cancelInstall, progress } = openLibrary([skill()])
  const url = await startService((_asked, response) => void response.write(archiveOf([SKILL_MD]).subarray(0, 20)))
  vi.spyOn(configuration, 'sourceArchives', 'get').mockReturnValue(url)
  const result = install({ itemId: 'skill:demo', scope: 'user' })
  await vi.waitFor(() => expect(progress.map(({ phase }) => phase)).toContain('download'))
  expect(cancelInstall('skill:demo')).toBe(true)
  expect(await result).toMatchObject({ code: 'cancelled', error: 'установка отменена' })
  expect(existsSync(join(agents.home, '.claude/skills/demo'))).toBe(false)
})

/** Two old copies and a new folder for them. */
function openSwap(ops: Partial<typeof swapOps> = {}) {
  const { agents } = openLibrary([])
  const targets = ['one', 'two'].map((name) => join(agents.home, name, 'demo'))
  for (const target of targets) writeOwn(target, 'Старый')
  const source = join(agents.home, 'source')
  writeOwn(source, 'Новый')
  const discard = swapOps.remove
  const swap = createSkillSwap({ notes: yeltoPath('swaps'), discard, ops: { ...swapOps, ...ops } })
  const left = () => targets.flatMap((target) => readdirSync(join(target, '..')))
  return { swap, targets, source, left, texts: () => targets.map(textOf) }
}

test('when the second copy cannot be put in place, the first is as it was', async () => {
  const rename = (from: string, to: string) =>
    from.includes('two') && from.includes('.new-') ? Promise.reject(new Error('диск')) : swapOps.rename(from, to)
  const { swap, targets, source, left, texts } = openSwap({ rename })
  await expect(swap.replace(targets, source)).rejects.toThrow('диск')
  expect([texts(), left()]).toEqual([
    ['Старый', 'Старый'],
    ['demo', 'demo'],
  ])
})

test.each([1, 2, 3, 4])('killed at step %i of the swap: the next start finds whole skills', async (last) => {
  let steps = 0
  const never = new Promise<void>(() => {})
  const { swap, targets, source, left, texts } = openSwap({
    rename: (from, to) => (++steps < last ? swapOps.rename(from, to) : never),
  })
  void swap.replace(targets, source)
  await vi.waitFor(() => expect(steps).toBe(last))
  const next = createSkillSwap({ notes: yeltoPath('swaps'), discard: swapOps.remove })
  await next.recover()
  expect([texts(), left(), readdirSync(yeltoPath('swaps'))]).toEqual([['Новый', 'Новый'], ['demo', 'demo'], []])
})

test('an old copy that cannot be cleared away now is cleared away at the next start', async () => {
  const { swap, targets, source, left, texts } = openSwap()
  const refuse = () => Promise.reject(new Error('занято'))
  await createSkillSwap({ notes: yeltoPath('swaps'), discard: refuse }).replace(targets, source)
  expect([texts(), left().length]).toEqual([['Новый', 'Новый'], 4])
  await swap.recover()
  expect([texts(), left(), readdirSync(yeltoPath('swaps'))]).toEqual([['Новый', 'Новый'], ['demo', 'demo'], []])
})

test('a new copy that was not wanted after all is cleared away at the next start too', async () => {
  const refuse = (ending: string) => (path: string) => path.includes(ending) && Promise.reject(new Error('занято'))
  const { swap, targets, source, left, texts } = openSwap({
    rename: async (from, to) => (await refuse('two/demo.new-')(from)) || swapOps.rename(from, to),
    remove: async (path) => (await refuse('.new-')(path)) || swapOps.remove(path),
  })
  await expect(swap.replace(targets, source)).rejects.toThrow('занято')
  expect(left().length).toBeGreaterThan(2)
  const next = createSkillSwap({ notes: yeltoPath('swaps'), discard: swapOps.remove })
  const disks = targets.map((target) => join(target, '..'))
  for (const disk of disks) renameSync(disk, `${disk}-away`)
  await next.recover()
  for (const disk of disks) renameSync(`${disk}-away`, disk)
  await next.recover()
  expect([texts(), left()]).toEqual([
    ['Старый', 'Старый'],
    ['demo', 'demo'],
  ])
})

test('a skill folder that is a link gives way to the new copy, and what it led to stays', async () => {
  const { swap, targets, source } = openSwap()
  const [first = '', second = ''] = targets
  removeFolder(first)
  symlinkSync(second, first)
  await swap.replace([first], source)
  expect([lstatSync(first).isSymbolicLink(), textOf(first), textOf(second)]).toEqual([false, 'Новый', 'Старый'])
})
