import { existsSync, readdirSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { gitDirOf } from '#main/base/git'
import { folderAt, initRepo, startWork } from '#main/base/git/testing'
import { writeJsonAtomic } from '#shared/platform'
import { taskInput, taskProject, taskService } from './testing.ts'
import { inspectWorkspace } from './workspace/profile.ts'

test.each(['all in commits', 'files in no commit', 'no project any more', 'a copy that git can not read'])(
  'a task that has %s can be removed for good, and its branch stays',
  async (has) => {
    const config = JSON.stringify({ version: 1, copyFiles: ['.env'] })
    const ignored = '.env\nreports/\nout/\nnext-env.d.ts\n*.local.md\ndata\ndump.bin\n'
    const files = { 'README.md': 'проект\n', 'docs/report.pdf': 'старый', '.gitignore': ignored }
    const project = taskProject({ ...files, '.yelto/workspace.json': config })
    const skill = '.claude/skills/demo/SKILL.md'
    initRepo(project.path('client'), { 'a.txt': '' })
    project.commit({})
    project.write({ [skill]: 'Раз', '.env': 'A=1', 'next-env.d.ts': 'types' })
    const chats: string[] = []
    const gone = vi.fn()
    const copiesAtEnd: boolean[] = []
    const { service, reaches } = taskService(project, (copy) => copy.commit({ 'hello.txt': 'Привет\n' }), {
      removeChat: async (id) => chats.push(id),
      endWork: async () => copiesAtEnd.push(existsSync(worktree)),
      gone,
    })
    const workspaceConsent = { digest: (await inspectWorkspace(project.root)).digest, privateData: true }
    const { id } = await service.create(taskInput(project.root, { autoMerge: false, workspaceConsent }))
    await service.start(id)
    const { workspace, chatId } = await reaches(id, 'ready')
    const { worktree } = workspace!
    const away = `${project.root}-away`
    if (has === 'files in no commit') {
      folderAt(worktree).write({ 'README.md': 'иначе\n', 'notes.txt': '', 'film.mp4': Buffer.alloc(9_000_000) })
      folderAt(worktree).write({ [skill]: 'Лучше', '.env': 'A=2', 'reports/sales.csv': '1' })
      folderAt(worktree).write({ 'out/run 1/last.ckpt': '', 'out/README.md': '', 'out/app.js': '' })
      folderAt(worktree).write({ 'out/report.pdf': 'свежий', 'api/AGENTS.local.md': '', 'client/new.txt': '' })
      // What a build has made in the user's folder too, or of the sources.
      folderAt(worktree).write({ 'next-env.d.ts': 'types', 'out/media/report.1a2b.pdf': 'старый' })
      folderAt(worktree).write({ '.husky/_/.gitignore': '*', '.husky/_/pre-commit': '' }) // as its packages do
      // What a link leads to stays, and to compare large data would take long.
      project.write({ 'reports/old.csv': '0' })
      symlinkSync(join(project.root, 'reports'), join(worktree, 'data'), 'junction')
      for (const folder of [project.root, worktree]) {
        folderAt(folder).write({ 'dump.bin': '' })
        truncateSync(join(folder, 'dump.bin'), 300 * 1024 * 1024)
      }
      await expect(service.remove(id, false)).rejects.toThrow(
        'README.md, notes.txt, film.mp4, api/AGENTS.local.md, .claude/skills/demo, client/new.txt, .env, out/report.pdf, out/run 1/last.ckpt, reports, dump.bin.',
      )
    }
    if (has === 'no project any more') {
      renameSync(project.root, away)
      await expect(service.remove(id, false)).rejects.toThrow(worktree)
    }

    if (has === 'a copy that git can not read') {
      writeFileSync(join(await gitDirOf(worktree), 'index'), 'half')
      await expect(service.remove(id, false)).rejects.toThrow(`${worktree} (Git не читает эту копию)`)
    }

    // The application has ended while packages were copied.
    const part = `${worktree}.part`
    folderAt(part).write({ 'tree/index.js': '' })
    await service.remove(id, has !== 'all in commits')
    await vi.waitFor(() => expect(gone).toHaveBeenCalledWith(id), 20_000)
    expect([service.list(), chats, existsSync(worktree), existsSync(part)]).toEqual([[], [chatId], false, false])
    expect(copiesAtEnd).toEqual([true])
    expect(readdirSync(join(project.home, '.tasks'))).toEqual([])
    if (existsSync(away)) renameSync(away, project.root)
    expect(project.git('show', `yelto/task-${id}:hello.txt`)).toBe('Привет')
  },
)

test('a task can be removed as soon as its result is accepted', async () => {
  const project = taskProject()
  const gone = vi.fn()
  const { service, reaches } = taskService(project, (copy) => copy.commit({ 'hello.txt': 'Привет\n' }), { gone })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  await reaches(id, 'done')
  await service.remove(id, true)
  await service.removalsSettled()
  expect(gone).toHaveBeenCalledWith(id)
})

test('a task whose copy a program works in can be removed once that has ended, and loses nothing before', async () => {
  const project = taskProject()
  const gone = vi.fn()
  const { service, reaches } = taskService(project, (copy) => copy.commit({ 'hello.txt': '' }), { gone })
  const { id } = await service.create(taskInput(project.root, { autoMerge: false }))
  await service.start(id)
  const { workspace } = await reaches(id, 'ready')
  const copy = folderAt(workspace!.worktree)
  copy.write({ 'hello.txt': 'начато' })
  const end = await startWork(copy.root)
  await service.remove(id, true)
  await service.removalsSettled()
  expect(service.list()[0]?.error).toContain(`работают в ${copy.root} (`)
  expect([copy.read('hello.txt'), gone.mock.calls]).toEqual(['начато', []])
  await end()
  await service.remove(id, true)
  await service.removalsSettled()
  expect([copy.has('.'), gone.mock.calls]).toEqual([false, [[id]]])
})

test.each(['removed', 'cleaned up'])('copies in which agents still rest after an analysis can be %s', async (way) => {
  const project = taskProject()
  const ends = new Map<string, () => Promise<unknown>>()
  const endWork = vi.fn(async (chatId: string) => ends.get(chatId)?.())
  const { service, reaches } = taskService(project, () => undefined, { endWork })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  const copies: string[] = []
  const analyse = async () => {
    await service.start(id)
    const { chatId, workspace, events } = await reaches(id, 'done')
    copies.push(workspace!.worktree)
    ends.set(chatId!, await startWork(workspace!.worktree))
    return events.length
  }
  const expectedSequence = await analyse()
  const { digest } = await service.modeProfile(id, 'review')
  const workspaceConsent = { digest, privateData: true }
  const change = { id, mode: 'review' as const, instruction: 'Проверь', confirmed: true }
  await service.changeMode({ ...change, expectedSequence, workspaceConsent })
  await analyse()
  if (way === 'removed') {
    await service.remove(id, true)
    await service.removalsSettled()
    expect(service.list()).toEqual([])
  } else {
    for (const { path, digest } of await service.orphanCandidates(project.root)) {
      const cleanup = { root: project.root, path, confirmed: true }
      endWork.mockClear()
      await expect(service.cleanupCandidate({ ...cleanup, digest: 'другое' })).rejects.toThrow('Кандидат изменился')
      expect(endWork).not.toHaveBeenCalled()
      await service.cleanupCandidate({ ...cleanup, digest })
    }
  }
  expect(copies.map((copy) => existsSync(copy))).toEqual([false, false])
})

test('a removal that the user stops deletes no further conversation', async () => {
  const project = taskProject()
  const whole = await taskService(project, () => undefined).service.create(taskInput(project.root))
  const { id } = whole
  await writeJsonAtomic(join(project.home, '.tasks', `${id}.json`), { ...whole, previousChats: ['first'] })
  const removed: string[] = []
  const { service, reaches } = taskService(project, () => undefined, {
    async removeChat(chatId) {
      removed.push(chatId)
      await service.stop(id)
    },
  })
  await service.remove(id, false)
  const { events } = await reaches(id, 'paused')
  await service.removalsSettled()
  expect([removed, events.at(-1)?.message]).toEqual([['first'], 'Остановлено пользователем'])
})
