import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { devNull, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished, vi } from 'vitest'

/** Git reads the first two from the home folder also without settings; its upkeep would outlive a test. */
const SETTINGS = [`core.excludesFile=${devNull}`, `core.attributesFile=${devNull}`, 'maintenance.auto=false']

/** Laid over the environment, it takes away all that this machine and its user tell git. */
const noSettings = (): Record<string, string | undefined> => ({
  ...Object.fromEntries(Object.keys(process.env).flatMap((name) => (/^GIT_(?!EXEC_PATH)/.test(name) ? [[name]] : []))),
  GIT_CONFIG_GLOBAL: devNull,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_PARAMETERS: SETTINGS.map((setting) => `'${setting}'`).join(' '),
})
const IDENTITY = ['-c', 'user.name=Тест', '-c', 'user.email=test@example.invalid']

/** Names that break what takes git's output apart by lines or blanks, or hands them on as options or patterns. */
export const ODD_NAMES = ['два слова.txt', 'строка\nвторая.txt', '-rf', '*.txt', 'в конце ']

/** For the rest of the test. */
export function isolateGit(more: Record<string, string | undefined> = {}): void {
  for (const [variable, value] of Object.entries({ ...noSettings(), ...more })) vi.stubEnv(variable, value)
  onTestFinished(() => void vi.unstubAllEnvs())
}

/** A working tree, as its user handles it. */
export function folderAt(root: string) {
  const path = (name: string) => join(root, name)
  const git = (...args: string[]) => {
    const env = { ...process.env, ...noSettings() }
    return execFileSync('git', [...IDENTITY, ...args], { cwd: root, env, encoding: 'utf8', stdio: 'pipe' }).trimEnd()
  }
  const write = (files: Record<string, string | Buffer>, mode?: number) => {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(path(name)), { recursive: true })
      writeFileSync(path(name), content, { mode })
    }
  }
  return {
    root,
    path,
    git,
    write,
    has: (name: string) => existsSync(path(name)),
    read: (name: string) => readFileSync(path(name), 'utf8'),
    head: () => git('rev-parse', 'HEAD'),
    /** The files of the last commit. */
    committed: () => git('ls-tree', '-r', '-z', '--name-only', 'HEAD').split('\0').filter(Boolean),
    hook: (name: string, script: string) => write({ [`.git/hooks/${name}`]: `#!/bin/sh\n${script}\n` }, 0o755),
    commit(files: Record<string, string | Buffer>, message = 'правка') {
      write(files)
      git('add', '-A')
      git('commit', '-q', '-m', message)
    },
  }
}

export type TestFolder = ReturnType<typeof folderAt>

/** On the branch main; with files, they are its first commit. */
export function initRepo(root: string, files?: Record<string, string | Buffer>): TestFolder {
  mkdirSync(root, { recursive: true })
  const repo = folderAt(root)
  repo.git('init', '-q', '-b', 'main')
  if (files) repo.commit(files, 'начало')
  return repo
}

/** A repository for one test, in a home folder where git knows no identity and none of this machine's settings. */
export function testRepo(files?: Record<string, string | Buffer>, name = 'app') {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
  isolateGit({
    HOME: home,
    CLAUDE_CONFIG_DIR: undefined,
    YELTO_DATA_DIR: join(home, 'data'),
    GIT_CEILING_DIRECTORIES: dirname(home),
  })
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  return { ...initRepo(join(home, name), files), home }
}
