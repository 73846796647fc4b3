// What the user was shown is named by digests, and an action is carried out only while they still hold.

import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { lstat, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, sep } from 'node:path'
import { fileDigest, isMissing, platform } from '#shared/platform'
import { plainListIn } from './index-file.ts'
import { Answers, stateOf } from './place.ts'
import { gitDirOf, headOf } from './repository.ts'
import { runGitBytes } from './runner.ts'

/** A file's revision is the digest of all its bytes. */
const FILE_MAX_BYTES = 32 * 1024 * 1024
export const MISSING = 'missing'

function checkedPath(path: string): string {
  const forbidden = (name: string) => ['', '.', '..', '.git'].includes(name.toLowerCase())
  if (path.includes('\0') || /^[a-z]:/i.test(path) || path.split('/').some(forbidden)) {
    throw new Error('Недопустимый путь')
  }
  return path
}

/** A path inside a repository and outside its git folder, with forward slashes; throws for anything else. */
export const repoPath = (value: unknown): string =>
  checkedPath(typeof value === 'string' ? value.replaceAll('\\', '/') : '')

/** The same for a file that may be there: except on Windows a backslash may be part of its name. */
export function pathIn(repo: string, value: unknown): string {
  const mayBeName = !platform.isWindows && typeof value === 'string' && value.includes('\\')
  const isName = mayBeName && lstatSync(join(repo, checkedPath(value)), { throwIfNoEntry: false })
  return isName ? value : repoPath(value)
}

async function nearestRealFolder(folder: string): Promise<string> {
  try {
    return await realpath(folder)
  } catch (error) {
    if (!isMissing(error) || dirname(folder) === folder) throw error
    return nearestRealFolder(dirname(folder))
  }
}

/** The file's absolute path; throws when a link among its folders leads out of the repository. */
export async function safeFile(repo: string, path: string): Promise<string> {
  const file = join(repo, pathIn(repo, path))
  const way = relative(await realpath(repo), await nearestRealFolder(dirname(file)))
  if (way.split(sep)[0] === '..' || isAbsolute(way)) throw new Error('Путь выходит за пределы репозитория')
  return file
}

export async function gitFileRevision(repo: string, path: string): Promise<string> {
  const file = await safeFile(repo, path)
  // A file in the place of one of its folders is no mere absence: git would delete that file to restore this one.
  const entry = await lstat(file).catch((error: unknown) => {
    if (!isMissing(error)) throw error
  })
  if (!entry) return MISSING
  if (!entry.isFile() || entry.size > FILE_MAX_BYTES) throw new Error('Действие доступно для обычных файлов до 32 МБ')
  return fileDigest(file)
}

const revisions = new Answers<string>()

/** Changes with HEAD and with the index, never with a working file. */
export async function gitRevision(repo: string): Promise<string> {
  const head = await headOf(repo)
  const gitDir = await gitDirOf(repo)
  const files = [join(gitDir, 'index')]
  const find = async () => {
    const state = await stateOf(files)
    const revision = createHash('sha256').update(head ? `${head}\n\0` : 'unborn\0')
    const known = await plainListIn(gitDir)
    if (known) revision.update(known)
    // In a large repository the index alone is longer than what git may answer.
    else await runGitBytes(repo, ['ls-files', '--stage', '-z'], { onOutput: (chunk) => void revision.update(chunk) })
    return { value: revision.digest('hex'), files, state }
  }
  return (await revisions.get(`${repo}\n${head}`, find))!
}
