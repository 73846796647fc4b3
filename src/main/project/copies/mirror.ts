// Files and folders of a project beside their counterparts in a copy.
import { cp, lstat, mkdir, readdir, readlink, rm } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { isDependencyFolder, safeFile } from '#main/base/git'
import { copyFileAtomic, fileDigest } from '#shared/platform'

/**
 * What Python leaves beside scripts that others load, and a repository's own folder: what is committed to that in a copy would
 * be lost with it.
 */
const isPart = (name: string) => name !== '__pycache__' && name !== '.git'

/**
 * A file or folder with all that is in it, as one text to compare; empty when there is none. Of a skill's packages it has only
 * the names: to read them would take long, and what lists them changes with them.
 */
export async function contentOf(path: string): Promise<string> {
  const entry = await lstat(path).catch(() => undefined)
  if (!entry) return ''
  if (entry.isSymbolicLink()) return `link ${await readlink(path)}`
  if (entry.isFile()) return fileDigest(path)
  if (!entry.isDirectory()) return `other ${path}`
  const names = (await readdir(path)).filter(isPart).sort()
  if (isDependencyFolder(basename(path))) return `folder ${JSON.stringify(names)}`
  const contents: [name: string, content: string][] = []
  for (const name of names) contents.push([name, await contentOf(join(path, name))])
  return `folder ${JSON.stringify(contents)}`
}

/** Of such a text only what somebody has written: an agent may install a skill's packages to use it. */
export function writtenIn(content: string): string {
  if (!content.startsWith('folder [[')) return content
  const entries: [name: string, content: string][] = JSON.parse(content.slice('folder '.length))
  const written = entries.filter(([name]) => !isDependencyFolder(name))
  return `folder ${JSON.stringify(written.map(([name, inner]) => [name, writtenIn(inner)]))}`
}

/** The copy has the file for itself, and not through a link to the main folder or elsewhere. */
export const isItsOwn = (copy: string, twin: string): Promise<boolean> =>
  safeFile(copy, relative(copy, twin)).then(
    () => true,
    () => false,
  )

export async function mirror(path: string, copy: string, twin: string): Promise<void> {
  const entry = await lstat(path).catch(() => undefined)
  await mkdir(dirname(twin), { recursive: true })
  // Only now can it turn out that a link above leads to the file just written.
  if (!(await isItsOwn(copy, twin))) return
  if (entry?.isFile()) return copyFileAtomic(path, twin)
  await rm(twin, { recursive: true, force: true })
  // Relative links would otherwise lead back into the main folder.
  const filter = (each: string) => isPart(basename(each))
  if (entry) await cp(path, twin, { recursive: true, verbatimSymlinks: true, filter })
}
