import { lstat, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { runGit, safeFile } from '#main/base/git'
import { fileFailure, PRIVATE_FILE, sha256 } from '#shared/platform'
import type { TaskRecord, TaskWorkspace, WorkspaceProfile } from '#shared/team/tasks'

const MOST_BYTES = 32 * 1024 * 1024

async function requireUntracked(root: string, path: string) {
  if (await runGit(root, ['ls-files', '--', path])) {
    throw new Error(`copyFiles не перезаписывает отслеживаемый файл: ${path}`)
  }
}

/** Git refuses literal paths here; the dot keeps a path that begins with a colon from meaning something else. */
const isIgnored = (root: string, path: string) =>
  runGit(root, ['--no-literal-pathspecs', 'check-ignore', '-q', '--', `./${path}`]).then(
    () => true,
    () => false,
  )

/** Git ignores no file that it tracks. */
async function requireIgnored(root: string, path: string, otherwise: string) {
  if (await isIgnored(root, path)) return
  await requireUntracked(root, path)
  throw new Error(otherwise)
}

/**
 * The content of a file that git ignores, and so no copy of the project has by itself. An analysis gets none either: what
 * its copy lacks is taken from the `project`.
 */
export async function privateFile(root: string, path: string, project?: string): Promise<Buffer> {
  const file = await safeFile(root, path)
  const entry = await lstat(file).catch((error: unknown) => {
    if (!project) throw new Error(`copyFiles: ${fileFailure(error)}: ${path}`, { cause: error })
  })
  if (!entry) return privateFile(project!, path)
  if (!entry.isFile() || entry.size > MOST_BYTES) throw new Error(`copyFiles: только обычные файлы до 32 МБ: ${path}`)
  await requireIgnored(root, path, `Добавьте приватный файл в .gitignore: ${path}`)
  const content = await readFile(file)
  if (content.length > MOST_BYTES) throw new Error(`Слишком большой файл: ${path}`)
  return content
}

/** Those in a task's copy that are neither as its agent got them nor as the project has them. */
export async function changedPrivate(
  { root, workspaceProfile }: Pick<TaskRecord, 'root' | 'workspaceProfile'>,
  { worktree, privateAfterSetup = [] }: TaskWorkspace,
): Promise<string[]> {
  const { copies = [] } = workspaceProfile ?? {}
  const given = [...copies, ...privateAfterSetup].map((file) => file.sha256)
  const digestIn = (folder: string, path: string) => privateFile(folder, path).then(sha256, () => '')
  const changed: string[] = []
  for (const { path } of copies) {
    const now = await digestIn(worktree, path)
    if (now && ![...given, await digestIn(root, path)].includes(now)) changed.push(path)
  }
  return changed
}

/** In a task's copy its agent, tests and set-up commands may write to the file: then one of the `others` has it. */
async function approvedFile(path: string, digest: string, source: string, others: readonly string[]): Promise<Buffer> {
  const content = await privateFile(source, path, others[0])
  if (sha256(content) === digest) return content
  for (const folder of others) {
    const other = await privateFile(folder, path).catch(() => undefined)
    if (other && sha256(other) === digest) return other
  }
  throw new Error(`Приватный файл изменился после подтверждения: ${path}`)
}

/** Copies exactly the bytes that the user approved. Of the `others` the first is the project itself. */
export async function copyWorkspaceFiles(
  source: string,
  destination: string,
  { copies }: WorkspaceProfile,
  ...others: readonly string[]
): Promise<void> {
  for (const { path, sha256: digest } of copies) {
    const content = await approvedFile(path, digest, source, others)
    const target = await safeFile(destination, path)
    await requireIgnored(destination, path, `Файл не игнорируется в новой копии: ${path}`)
    await mkdir(dirname(target), { recursive: true })
    await safeFile(destination, path) // one of the folders may have become a link meanwhile
    // Left by a copy that a restart cut off. Any other file is somebody's, and stays.
    const left = await readFile(target).catch(() => undefined)
    if (left && content.subarray(0, left.length).equals(left)) await rm(target)
    await writeFile(target, content, { flag: 'wx', mode: PRIVATE_FILE })
  }
}
