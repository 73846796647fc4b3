import { constants, existsSync } from 'node:fs'
import { copyFile, mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { safeFile } from '#main/base/git'
import { excludeLinks, excludeLocalFiles } from './excludes.ts'
import { isShared, shareFolder, shelvesOf } from './shared-folders.ts'
import { looksSecret } from './snapshot.ts'
import { entryAt } from './working-tree.ts'

const MOST_ENTRIES = 5000
const FILE_MAX_BYTES = 200 * 1024 * 1024
/** Build outputs, caches and folders of tools: every copy makes its own. */
export const SKIP_DIRS = new Set(
  (
    'dist out build release .next .nuxt .svelte-kit .cache coverage tmp temp .turbo .parcel-cache __pycache__ ' +
    '.pytest_cache .mypy_cache .ruff_cache .vite target .gradle .idea .vs logs log cache .dart_tool'
  ).split(' '),
)
/** Git's own, and Claude Code's worktrees and locks. */
const NEVER_SHARED = /(?:^|\/)(?:\.git(?:\/|$)|\.claude\/(?:worktrees|[^/]*\.lock)$)/i

/** `folders`: a path's folders, from the top. One that the copy has already holds tracked files, and is no output. */
const inOutputFolder = (copy: string, folders: readonly string[]) =>
  folders.some((name, at) => SKIP_DIRS.has(name.toLowerCase()) && !existsSync(join(copy, ...folders.slice(0, at + 1))))

/** Never a hard link: a database written in the copy would damage the original. */
async function cloneFile(source: string, target: string, temp: string) {
  try {
    await copyFile(source, temp, constants.COPYFILE_FICLONE)
    await mkdir(dirname(target), { recursive: true })
    await rename(temp, target)
  } catch {
    await rm(temp, { force: true }) // the copy does without this file
  }
}

/**
 * Brings what git ignores in the main folder into the copy: folders as links, files as copies. What is there already
 * stays, so a run that was cut off can be repeated. Answers the links.
 */
export async function bootstrapCopy(repo: string, copy: string, ignored: readonly string[]): Promise<string[]> {
  const folders: string[] = []
  const files: string[] = []
  for (const path of ignored.slice(0, MOST_ENTRIES)) {
    const source = NEVER_SHARED.test(path) ? undefined : await entryAt(join(repo, path))
    if (!source) continue
    const names = path.split('/')
    if (inOutputFolder(copy, source.isDirectory() ? names : names.slice(0, -1))) continue
    // A link of the same name in the last commit would lead out of the copy.
    if (!(await safeFile(copy, path).catch(() => undefined))) continue
    const present = await entryAt(join(copy, path))
    if (source.isDirectory() && (!present || present.isSymbolicLink())) folders.push(path)
    if (source.isFile() && !present && source.size <= FILE_MAX_BYTES) files.push(path)
  }

  // The rule that hides a secret may be missing on the copy's branch, or its agent may write .gitignore anew.
  await excludeLocalFiles(repo, files.filter(looksSecret))
  // Half a file waits outside the copy, where no commit can take it.
  for (const path of files) await cloneFile(join(repo, path), join(copy, path), `${copy}.part`)

  await excludeLinks(repo, folders)
  const shelves = await shelvesOf(copy)
  const links: string[] = []
  for (const path of folders) {
    const [source, link] = [join(repo, path), join(copy, path)]
    // A link that can't be made is there already, or the copy does without it.
    await shareFolder(source, link, join(shelves, path)).catch(() => {})
    if (await isShared(source, link)) links.push(link)
  }
  return links
}
