// Cargo's builds take gigabytes, so many a developer has one folder for all of them. There it knows a project's packages by their
// place in the project alone: in one worktree it takes for its own what was built last in another.
import { readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, posix } from 'node:path'
import { foldersAbove } from './go-workspace.ts'
import { ask, placeAround } from './place.ts'

const NAMES_TARGET = /^[^#\n]*\btarget-dir\b["']?\s*=/m

/** By a variable, or by a file of settings that holds for worktrees too. */
async function isShared(top: string): Promise<boolean> {
  const { CARGO_TARGET_DIR, CARGO_BUILD_TARGET_DIR, CARGO_HOME = join(homedir(), '.cargo') } = process.env
  if ([CARGO_TARGET_DIR, CARGO_BUILD_TARGET_DIR].some((folder) => folder && isAbsolute(folder))) return true
  const folders = [CARGO_HOME, ...foldersAbove(top).map((folder) => join(folder, '.cargo'))]
  const files = folders.flatMap((folder) => [join(folder, 'config.toml'), join(folder, 'config')])
  const texts = await Promise.all(files.map((file) => readFile(file, 'utf8').catch(() => '')))
  return texts.some((text) => NAMES_TARGET.test(text))
}

/** Where Cargo builds by itself. Empty where git would take that for new files. */
async function ownTarget(folder: string): Promise<string> {
  const { top = '', gitDir = '', common = '' } = (await placeAround(await realpath(folder))) ?? {}
  if (gitDir === common || !(await isShared(top))) return ''
  const found = await ask(top, ['--no-literal-pathspecs', 'ls-files', '-z', '--', ':(glob)**/Cargo.toml'])
  const packages = found.toString().split('\0').filter(Boolean).map(posix.dirname)
  const depth = (path: string) => (path === '.' ? 0 : path.split('/').length)
  const [first] = packages.sort((a, b) => depth(a) - depth(b))
  if (first === undefined) return ''
  const target = posix.join(first, 'target')
  await ask(top, ['--no-literal-pathspecs', 'check-ignore', '-q', '--', `${target}/debug`])
  return join(top, target)
}

/** For commands in a worktree. Empty where Cargo needs nothing. */
export async function cargoEnvironment(folder: string): Promise<Record<string, string>> {
  const target = await ownTarget(folder).catch(() => '')
  return target ? { CARGO_TARGET_DIR: target } : {}
}
