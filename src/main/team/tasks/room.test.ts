import { utimesSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, type TestFolder } from '#main/base/git/testing'
import type { CopyPackages } from './packages.ts'
import type { TaskRecords } from './records.ts'
import { CopyRoom } from './room.ts'
import { taskInput, taskProject, taskService } from './testing.ts'

const COMPILED = [
  'api/target/debug/deps/lib.rlib',
  'api/target/debug/.fingerprint/lib',
  'app/build/intermediates/a.dex',
  'core/build/debug/_deps/fmt/a.cpp',
  'core/build/debug/vcpkg_installed/a.lib',
  'core/build/debug/src/CMakeFiles/app.dir/main.o',
  'web/obj/Debug/net8.0/Web.dll',
]
/** A program among its packages, which may still be tried in the copy of a check. */
const PROGRAM = 'web/bin/Debug/net8.0/Web.dll'
/** In this one CMake lists the folders with objects. */
const TARGETS = 'core/build/debug/CMakeFiles/TargetDirectories.txt'
const MADE = [
  'api/target/debug/server',
  'api/target/debug/build.txt',
  'app/build/outputs/app.apk',
  'app/build/report.html',
  'core/build/debug/CMakeCache.txt',
  'core/build/debug/src/app',
  'web/obj/project.assets.json',
  'web/bin/Debug/net8.0/web.db',
]

const leftIn = (copy: TestFolder) => [...COMPILED, ...MADE, PROGRAM].filter(copy.has)

test('of what was built for a task, only programs and reports stay: in the check at once, in its own copy for a day', async () => {
  const packages = { 'api/Cargo.toml': '', 'app/build.gradle.kts': '', 'core/CMakeLists.txt': '', 'web/Web.csproj': '' }
  const project = taskProject({ '.gitignore': 'target/\nbuild/\nlatest\nbin/\nobj/\n', ...packages })
  const objects = 'core/build/debug/src/CMakeFiles/app.dir'
  const { service, reaches } = taskService(project, (copy, prompt) => {
    copy.write({
      ...Object.fromEntries([...COMPILED, ...MADE, PROGRAM].map((file) => [file, ''])),
      [TARGETS]: copy.path(objects),
    })
    copy.commit({ [`${/файл (\d)/.exec(prompt)?.[1]}.txt`]: '' })
  })
  const make = [...COMPILED, ...MADE, PROGRAM, TARGETS].map((file) => `mkdir -p $(dirname ${file}) && touch ${file}`)
  // A link to a build may lead out of the copy, and nothing behind it is its own.
  const link = 'ln -sfn core/build/debug latest'
  const build = [...make, `echo "$PWD/${objects}" > ${TARGETS}`, link].join(' && ')
  const checked = async (instruction: string) => {
    const quality = { commands: [build], timeoutMs: 60_000, maxFixAttempts: 0 }
    const { id } = await service.create(taskInput(project.root, { instruction, quality, autoMerge: false }))
    await service.start(id)
    const { workspace, candidate } = await reaches(id, 'ready')
    const [copy, check] = [folderAt(workspace!.worktree), folderAt(candidate!.worktree)]
    await vi.waitFor(() => expect(leftIn(check)).toEqual([...MADE, PROGRAM]), 10_000)
    return { id, copy }
  }

  const first = await checked('файл 1')
  await service.merge(first.id)
  const inUse = await checked('файл 2')
  await service.merge(inUse.id)
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 86_400_000 })
  expect(leftIn(first.copy)).toEqual([...COMPILED, ...MADE, PROGRAM])
  // The user goes on there himself.
  inUse.copy.write({ '2.txt': 'правка' })
  utimesSync(inUse.copy.path('2.txt'), new Date(), new Date())
  const last = await checked('файл 3')
  await vi.waitFor(() => expect(leftIn(first.copy)).toEqual(MADE), 10_000)
  for (const { copy } of [inUse, last]) expect(leftIn(copy)).toEqual([...COMPILED, ...MADE, PROGRAM])
})

test('a preview that starts while an earlier copy of its task loses its packages keeps its own', async () => {
  const { root } = taskProject()
  const workspace = { root, worktree: root }
  const task = { id: 'a', status: 'done', updatedAt: 0, workspace, previousWorkspaces: [workspace] }
  let isOccupied = false
  const records = { list: () => [task], find: () => task, isOccupied: () => isOccupied, checks: new Set() }
  const saveRoom = vi.fn(async () => {
    isOccupied = true
  })
  await new CopyRoom(records as unknown as TaskRecords, { saveRoom } as unknown as CopyPackages).save('b')
  expect(saveRoom).toHaveBeenCalledOnce()
})
