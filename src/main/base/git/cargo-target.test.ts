import { expect, test, vi } from 'vitest'
import { trustFolder } from '#main/base/trust'
import { cargoEnvironment } from './cargo-target.ts'
import { runGitWithHooks } from './runner.ts'
import { folderAt, testRepo } from './testing.ts'

test('where the user’s builds with Cargo share a folder, those in a worktree have one of their own, also from a hook', async () => {
  const main = testRepo({ 'app/Cargo.toml': '', 'app/core/Cargo.toml': '', '.gitignore': 'target/\n' })
  const copy = folderAt(`${main.root}-worktrees/p-1`)
  main.git('worktree', 'add', '-q', copy.root)
  vi.stubEnv('CARGO_HOME', main.path('../cargo'))
  main.write({ '../cargo/config.toml': '[build]\n# target-dir = "/builds"\n' })
  expect(await cargoEnvironment(copy.root)).toEqual({})

  const own = { CARGO_TARGET_DIR: copy.path('app/target') }
  vi.stubEnv('CARGO_TARGET_DIR', '/builds')
  expect(await cargoEnvironment(copy.root)).toEqual(own)
  vi.stubEnv('CARGO_TARGET_DIR', undefined)
  main.write({ '../.cargo/config.toml': 'build = { jobs = 4, target-dir = "/builds" }\n' })
  expect(await cargoEnvironment(copy.root)).toEqual(own)
  main.write({ '../.cargo/config.toml': '', '../cargo/config.toml': '[build]\ntarget-dir = "builds"\n' })
  expect([await cargoEnvironment(copy.path('app/core')), await cargoEnvironment(main.root)]).toEqual([own, {}])

  // The project's own settings count for more than the user's.
  copy.write({ '.cargo/config.toml': '[build]\ntarget-dir = "out"\n' })
  expect(await cargoEnvironment(copy.root)).toEqual({})
  copy.write({ '.cargo/config.toml': '[build]\ntarget-dir = "../out"\n' })
  expect(await cargoEnvironment(copy.root)).toEqual(own)

  await trustFolder(main.root)
  main.hook('pre-commit', `echo "$CARGO_TARGET_DIR" > '${main.path('../seen')}'`)
  // Its builds would be committed.
  copy.write({ '.gitignore': '' })
  expect(await cargoEnvironment(copy.root)).toEqual({})
  copy.write({ '.gitignore': '/app/target\n' })
  await runGitWithHooks(copy.root, ['-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qam', 'a'])
  expect(main.read('../seen')).toBe(`${own.CARGO_TARGET_DIR}\n`)
})
