import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import { commonDirOf, runGit, runGitOnPaths } from '#main/base/git'
import { excludeLocalFiles } from './excludes.ts'
import { entryAt, looseEntries, runAsAuthor } from './working-tree.ts'

const SNAPSHOT_FILE_MAX_BYTES = 2 * 1024 * 1024
const SNAPSHOT_MAX_NEW_FILES = 3000
const MESSAGE = 'YeltoCode: снимок основной папки (правки, сделанные прямо в ней)'
const MERGE_UNFINISHED = 'В основной папке проекта не закончено слияние (конфликт). Его нужно разобрать вручную.'

/** Edits inside a submodule are none of the project's. */
const POINTERS_ONLY = '--ignore-submodules=dirty'
const UNMERGED = /U|AA|DD/
/** Files in git's folder. While one of them is there, any commit would conclude what the user has begun. */
const UNFINISHED_MARKS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-apply']

const SECRET_NAMES = [
  /\.env(?:$|[._-])|^\.envrc$/i,
  /secret|credential/i,
  /\.(?:pem|key|p12|pfx|keystore|jks)$/i,
  /^id_(?:rsa|ed25519)/i,
  /token.*\.(?:json|txt)$/is,
  /^(?:CLAUDE(?:\.local)?|AGENTS(?:\.override)?)\.md$/i,
]
const AGENT_FOLDER = /^\.(?:claude|codex)\//i

export const looksSecret = (path: string): boolean => SECRET_NAMES.some((pattern) => pattern.test(posix.basename(path)))

async function staysLocal(repo: string, path: string): Promise<boolean> {
  // Git names a folder only when that is a repository of its own.
  if (path.endsWith('/') || AGENT_FOLDER.test(path) || looksSecret(path)) return true
  return ((await entryAt(join(repo, path)))?.size ?? 0) > SNAPSHOT_FILE_MAX_BYTES
}

/**
 * Only the files named are added, since a `!` line of the project wins over the exclude file. They are merely
 * announced and the commit itself stages all, so that one that a hook refuses leaves the user's index as it was.
 */
async function commitWith(repo: string, newFiles: readonly string[], submodules: readonly string[]) {
  const onNewFiles = async (...args: string[]) => newFiles.length > 0 && runGitOnPaths(repo, args, newFiles)
  await onNewFiles('add', '--intent-to-add')
  try {
    const paths = ['--', '.', ...submodules.map((path) => `:(exclude,literal)${path}`)]
    if (await runGit(repo, ['--no-literal-pathspecs', 'diff', '--name-only', POINTERS_ONLY, 'HEAD', ...paths])) {
      await runAsAuthor(repo, ['commit', '-q', '--include', '-m', MESSAGE, ...paths])
    }
  } catch (error) {
    await onNewFiles('rm', '-q', '--cached', '--ignore-unmatch').catch(() => {}) // the commit's failure is the one to tell
    throw error
  }
}

/** Commits what was edited in the main folder itself, so that copies get it. Call it under the write lock. */
export async function snapshotMain(repo: string): Promise<void> {
  const entries = await looseEntries(repo, POINTERS_ONLY)
  if (entries.length === 0) return
  const gitDir = await commonDirOf(repo)
  const begun = UNFINISHED_MARKS.some((mark) => existsSync(join(gitDir, mark)))
  if (begun || entries.some(({ letters }) => UNMERGED.test(letters))) throw new Error(MERGE_UNFINISHED)

  const local: string[] = []
  const newFiles: string[] = []
  // A release moves a submodule's entry and not its checkout: committing the checkout would take that release back.
  const submodules: string[] = []
  for (const { letters, path } of entries) {
    if (letters.endsWith('M') && (await entryAt(join(repo, path)))?.isDirectory()) submodules.push(path)
    if (letters !== '??') continue
    if (await staysLocal(repo, path)) local.push(path.replace(/\/$/, ''))
    else newFiles.push(path)
  }
  if (newFiles.length > SNAPSHOT_MAX_NEW_FILES) {
    throw new Error(
      `В основной папке ${newFiles.length} новых файлов вне git — похоже на сборку или выгрузку без .gitignore. ` +
        'Добавьте такие папки в .gitignore.',
    )
  }
  await excludeLocalFiles(repo, local)
  await commitWith(repo, newFiles, submodules)
}
