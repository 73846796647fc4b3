// Cargo's builds take gigabytes, so many a developer has one folder for all of them. There it knows a project's packages by their
// place in the project alone: in one worktree it takes for its own what was built last in another.
import { readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, posix, resolve } from 'node:path'
import { isInside } from '#shared/platform'
import { foldersAbove } from './go-workspace.ts'
import { ask, placeAround } from './place.ts'

const NAMES_TARGET = /^[^#\n]*\btarget-dir\b["']?\s*=\s*["']([^"'\n]+)/m

/** The folder that is set for builds in the worktree, by a variable or by the nearest file of settings. */
async function chosenTarget(top: string): Promise<string> {
  const { CARGO_TARGET_DIR, CARGO_BUILD_TARGET_DIR, CARGO_HOME = join(homedir(), '.cargo') } = process.env
  const byVariable = CARGO_TARGET_DIR || CARGO_BUILD_TARGET_DIR
  if (byVariable) return resolve(top, byVariable)
  const folders = [...[top, ...foldersAbove(top)].map((folder) => join(folder, '.cargo')), CARGO_HOME]
  for (const file of folders.flatMap((folder) => [join(folder, 'config'), join(folder, 'config.toml')])) {
    const [, target] = NAMES_TARGET.exec(await readFile(file, 'utf8').catch(() => '')) ?? []
    if (target) return resolve(dirname(dirname(file)), target)
  }
  return ''
}

/** Where Cargo builds by itself. Empty where git would take that for new files. */
async function ownTarget(folder: string): Promise<string> {
  const { top = '', gitDir = '', common = '' } = (await placeAround(await realpath(folder))) ?? {}
  if (gitDir === common) return ''
  const chosen = await chosenTarget(top)
  if (!chosen || isInside(top, chosen)) return ''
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
