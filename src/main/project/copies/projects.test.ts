import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { gitStatus } from '#main/base/git'
import { folderAt, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import {
  addBigFile,
  addDatabase,
  addFilters,
  addHooks,
  addManyFiles,
  leakedSecrets,
  NAMES,
  SECRETS,
  SOURCES,
  signCommits,
} from '../../../../tests/projects/additions.ts'
import * as kinds from '../../../../tests/projects/kinds.ts'
import { PARTS, type Part, type Project, priced, seen } from '../../../../tests/projects/project.ts'
import { startCopies } from './testing.ts'

/** Opens a workspace on the project, as its people do. */
async function openProject(build: (root: string) => Project, add?: (project: Project) => object) {
  const project = build(join(testRepo().home, 'shop'))
  const env = { ...project.env, ...add?.(project) }
  for (const [variable, value] of Object.entries(env)) vi.stubEnv(variable, value)
  await trustFolder(project.main.root)
  const opened = folderAt(project.main.path(project.sub))
  return { project, main: project.main, opened, app: await startCopies(opened.root) }
}

/** The answer names the file, or a folder that it lies in. */
function names(text: string, path: string): boolean {
  const words = new Set(text.split(/[\s,;()«»"`]+/).map((word) => word.replace(/[/.:]+$/, '')))
  return path.split('/').some((_name, at, all) => words.has(all.slice(0, at + 1).join('/')))
}

/** The one with submodules is the plain one otherwise. */
const { plain, ...others } = kinds

test.each(Object.entries(others))(
  'a copy is tested with its own parts, and a release brings them: %s',
  async (_, build) => {
    const { project, main, opened, app } = await openProject(build)
    const copy = await app.launch('pane-a')
    expect(project.test(copy.root)).toEqual(seen('1'))
    for (const part of PARTS) project.change(copy.root, part)
    expect(project.test(copy.root)).toEqual(seen('2'))
    expect(project.test(opened.root)).toEqual(seen('1'))

    const before = main.head()
    const { code, text } = await app.ask('pane-a', 'start', { note: 'цена' })
    expect([code, text]).toEqual([0, expect.stringMatching(/^ГОТОВО/)])
    expect(main.git('diff', '--name-only', before).split('\n')).toEqual(project.history)
    expect(main.git('status', '--porcelain')).toBe('')
    const after = project.test(opened.root)
    expect(after.code).toBe('2')
    const isTold = (part: Part) => after[part] === '2' || names(text, join(project.sub, project.files[part]))
    expect({
      dependency: isTold('dependency') || /\bleft\b/.test(text),
      config: isTold('config'),
      data: isTold('data'),
      generated: isTold('generated') || text.includes('node_modules/.prisma'),
    }).toEqual({ dependency: true, config: true, data: true, generated: true })
  },
)

test('no secret gets into a commit, be it the user’s or the agent’s, and nothing else is held back in silence', async () => {
  const { main, app } = await openProject(plain)
  const half = 'exports.price = 1\nexports.sum = '
  main.write({ ...SECRETS, ...SOURCES, 'src/price.js': half })
  const copy = await app.launch('pane-a')
  expect(leakedSecrets(main)).toEqual([])

  const own = (files: Record<string, string>) =>
    Object.fromEntries(Object.entries(files).map(([name, content]) => [`new/${name}`, content]))
  copy.write({ ...own(SECRETS), ...own(SOURCES) })
  const { code, text } = await app.ask('pane-a', 'start', { note: 'загрузка' })
  expect(code).toBe(0)
  expect(leakedSecrets(main)).toEqual([])
  const committed = new Set(main.committed())
  const left = Object.keys({ ...own(SECRETS), ...own(SOURCES) }).filter((name) => !committed.has(name))
  const unnamed = left.filter((name) => !names(text, name)).length
  expect(unnamed).toBeLessThanOrEqual(Number(/и ещё (\d+)/.exec(text)?.[1] ?? 0))
  const contradictions = left.filter((name) => text.split('\n').filter((line) => names(line, name)).length > 1)
  expect(contradictions).toEqual([])

  // What the user began himself waits for him as he left it.
  expect(main.read('src/price.js')).toBe(half)
  expect(main.git('show', 'main:src/price.js')).toBe('exports.price = 1')
  const shown = main.git('-c', 'core.quotePath=false', 'status', '--porcelain', '--untracked-files=all')
  const mine = Object.keys({ ...SECRETS, ...SOURCES }).filter((name) => !committed.has(name))
  const told = app.notes.join('\n')
  expect(mine.filter((name) => !shown.includes(`?? ${name}`) && !names(told, name))).toEqual([])
})

test('hooks, signatures, filters, a huge file and odd names hold up no release', async () => {
  const { project, main, opened, app } = await openProject(plain, ({ main }) => {
    addBigFile(main, 2)
    addFilters(main)
    addHooks(main)
    return signCommits(main)
  })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  expect([project.test(first.root), first.read('logo.png')]).toEqual([seen('1'), 'logo'])
  // Some file systems copy it without taking room.
  expect(readFileSync(first.extras.promptFiles?.plain ?? '', 'utf8').includes('model.pt')).toBe(!first.has('model.pt'))
  main.write({ 'package.json': `${main.read('package.json')}\n` })
  const before = main.head()
  const release = async (paneId: string) => {
    const answer = await app.ask(paneId, 'start', { note: 'новые имена' })
    await app.ask(paneId, 'done')
    return answer
  }
  first.write(Object.fromEntries([...NAMES, 'logo.png'].map((name) => [name, 'новое'])))
  second.write({ 'src/price.js': priced('.js', 2) })
  expect(await release('pane-a')).toMatchObject({ code: 0 })
  expect(await release('pane-b')).toMatchObject({ code: 0 })

  const brought = [...NAMES, 'logo.png', 'src/price.js']
  expect(main.git('diff', '-z', '--name-only', before, 'HEAD').split('\0').filter(Boolean).sort()).toEqual(
    brought.sort(),
  )
  expect([...NAMES, 'logo.png'].map((name) => opened.read(name))).toEqual([...NAMES, 'logo.png'].map(() => 'новое'))
  expect(main.git('show', 'HEAD:logo.png')).toMatch(/^version stand-in/)
  expect(main.git('log', '--format=%G?', `${before}..`)).toMatch(/^[G\n]+$/)
})

test('a folder that only a container may read keeps nothing else out of a copy', async () => {
  const { project, main, app } = await openProject(plain)
  addDatabase(main)
  const copy = await app.launch('pane-a')
  expect(project.test(copy.root)).toEqual(seen('1'))
  expect(names(readFileSync(copy.extras.promptFiles?.plain ?? '', 'utf8'), 'data/postgres')).toBe(true)
})

/** `FILES=100000 npx vitest run --project unit copies/projects` takes minutes. */
const FILES = Number(process.env.FILES ?? 0)

test.runIf(FILES)('a project of very many files shows its changes and takes releases', async () => {
  const { main, app } = await openProject(plain, ({ main }) => {
    addManyFiles(main, FILES)
    return {}
  })
  const copy = await app.launch('pane-a')
  copy.write({ 'src/new.js': '' })
  expect(await app.ask('pane-a', 'start', { note: 'новое' })).toMatchObject({ code: 0 })
  main.write({ 'loose.txt': '' })
  expect((await gitStatus(main.root)).files.map(({ path }) => path)).toEqual(['loose.txt'])
})
