import { existsSync } from 'node:fs'
import { cp, readdir, readlink, rm, symlink, unlink } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import {
  branchOf,
  buildsIn,
  changedEntries,
  committable,
  discardDirOf,
  gitLineOrEmpty,
  idleSubmodules,
  ignoredBefore,
  lastCommitOf,
  overlookedIn,
  programsIn,
  referenceAt,
  removeOwnCopy,
  withGitWrite,
  worktreesWithin,
} from '#main/base/git'
import { excludeServiceFiles, type Trash } from '#main/project/files'
import { isOwnKey } from '#shared/secrets'
import type { Contents } from './contents/contents.ts'
import { ignoredWork } from './contents/listing.ts'
import { CopySettings, isStateOfTerraform } from './contents/settings.ts'
import { releaseKeys } from './contents/signing-keys.ts'
import { forgetWorktree } from './creation.ts'
import { forgetEdits, givenFiles, removeGiven } from './edits.ts'
import { excludeLocalFiles, hiddenIn } from './excludes.ts'
import { notebooksRunIn } from './filters.ts'
import { hiddenWork } from './installed.ts'
import { isOnlyFound, newWork } from './new-work.ts'
import type { PaneCopy } from './pane-copy.ts'
import { requireAttached } from './reattachment.ts'
import { isScheduled } from './schedules.ts'
import { workApart, workInside, workUnseen } from './work-inside.ts'
import { entryAt, moveEntry } from './working-tree.ts'

/** What the agent has built goes with the copy, and git removes no folder in which it sees new files. */
async function withoutBuilt(copy: string, changed: Awaited<ReturnType<typeof changedEntries>>) {
  const builtPlace = buildsIn(copy)
  const [folders, programs] = [new Set<string>(), new Set<string>()]
  const rest: typeof changed = []
  for (const entry of changed) {
    const place = entry.letters === '??' ? await builtPlace(entry.path) : undefined
    if (place) (place === entry.path ? programs : folders).add(place)
    else rest.push(entry)
  }
  await excludeLocalFiles(copy, [...folders], [...programs])
  return rest
}

/** How many of the copy's loose files are work. `hidden`: those that are none, since the rules of a former branch ignore them. */
async function looseIn(paneCopy: PaneCopy): Promise<{ files: number; hidden: ReadonlySet<string> }> {
  const { copy } = paneCopy
  const changed = await withoutBuilt(copy, await changedEntries(copy))
  const idle = new Set(changed.length > 0 ? await idleSubmodules(copy) : [])
  const loose = changed.filter(({ path }) => !idle.has(path))
  const given = await givenFiles(paneCopy, loose)
  const known = new Set(given.map(({ path }) => path))
  const added = loose.flatMap(({ letters, path }) => (letters === '??' && !known.has(path) ? path : []))
  const hidden = await ignoredBefore(copy, added)
  return { files: loose.length - given.length - hidden.size, hidden }
}

/**
 * The commits are those of the pane's branch, and of whatever else its agent has checked out. `serversCount`: without
 * those that a server has, such as a pull request.
 */
export async function unreleasedWork(
  paneCopy: PaneCopy,
  serversCount = false,
): Promise<{ files: number; commits: number }> {
  const { copy, branch } = paneCopy
  // Empty when the agent has renamed it. When git fails, so does this: it must not look like no work.
  const own = await referenceAt(copy, `refs/heads/${branch}`)
  const [current, head] = [await branchOf(copy), await lastCommitOf(copy)]
  const isOther = own !== '' && current !== '' && current !== branch
  // Nothing is his on a branch at which he has only looked, as of a stranger's pull request. It stays when the copy goes.
  const isOnlySeen = isOther && (await isOnlyFound(copy, head))
  // Each by itself: what the agent has picked for a pull request stands on both.
  const heads = new Set([isOnlySeen ? '' : head, own].filter(Boolean))
  const found = await Promise.all([...heads].map((head) => newWork(paneCopy, head, serversCount)))
  const commits = new Set(found.flatMap((work) => work.commits))
  const { files } = await looseIn(paneCopy)
  return { files, commits: commits.size }
}

/** What a release would bring: without the files that nobody commits unasked. `loose`: how many there are with these, if any. */
export async function releasableWork(
  paneCopy: PaneCopy,
  serversCount = false,
): Promise<{ files: number; commits: number; loose?: number }> {
  const work = await unreleasedWork(paneCopy, serversCount)
  if (work.files === 0) return work
  const { paths } = await committable(paneCopy.copy, paneCopy.repo)
  const given = new Set((await givenFiles(paneCopy)).map(({ path }) => path))
  return { ...work, loose: work.files, files: paths.filter((path) => !given.has(path)).length }
}

/**
 * What would be gone with the copy. What a server has would not: else each pull request would keep its copy, and that its branch,
 * which nobody else could check out.
 */
export async function workOnlyIn(paneCopy: PaneCopy): Promise<{ files: number; commits: number }> {
  const all = [
    await unreleasedWork(paneCopy, true),
    ...(await workInside(paneCopy)),
    ...(await workApart(paneCopy, true)),
    { files: (await workUnseen(paneCopy)).length, commits: 0 },
  ]
  const sum = (amounts: number[]) => amounts.reduce((one, other) => one + other)
  return { files: sum(all.map(({ files }) => files)), commits: sum(all.map(({ commits }) => commits)) }
}

/** Without a branch in the main folder nothing counts as released: its HEAD may be gone in a moment. */
async function isReleased(paneCopy: PaneCopy): Promise<boolean> {
  if (!(await branchOf(paneCopy.repo))) return false
  const { files, commits } = await workOnlyIn(paneCopy)
  return files === 0 && commits === 0
}

/** By this the user knows in his trash what it was. */
function keptAs({ repo, title = '', createdAt }: PaneCopy): string {
  const since = new Date(createdAt).toLocaleString('sv').replaceAll(':', '-')
  return `${basename(repo)}, окно ${title.replace(/[\p{Cc}\\/:*?"<>|]+/gu, ' ').slice(0, 60)}, ${since}`
}

/** Files that a user has discarded himself are kept there too, each in a folder with an id for its name. */
const OF_USER = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/** What removed copies had for themselves, also in earlier versions: there the user can look at it and delete it. */
async function handToTrash(repo: string, trash: Trash) {
  const folder = await discardDirOf(repo)
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((name) => !OF_USER.test(name))) {
    const kept = join(folder, name)
    await trash(kept).catch((error) => console.warn(`[parallel] файлы закрытого окна остались в ${kept}:`, error))
  }
}

/** Git would remove them with the folder, whatever was written in them. */
async function overlookedFiles(copy: string): Promise<string[]> {
  const there: string[] = []
  for (const path of await overlookedIn(copy)) if (await entryAt(join(copy, path))) there.push(path)
  return there
}

/**
 * Keys for signing reach the project, with their passwords, and so does what Terraform has built: nobody would look for them in
 * the trash before he needs them.
 */
async function lostWith(paneCopy: PaneCopy, onlyHere: Contents['onlyHere']): Promise<string[]> {
  const files = await onlyHere(paneCopy)
  const keys = await releaseKeys(paneCopy, files)
  // The key itself may have gone there with a release before.
  const arePasswords = (path: string) => path.endsWith('.properties') && (keys.length > 0 || isOwnKey(path))
  const settings = files.filter((path) => arePasswords(path) || isStateOfTerraform(path))
  if (keys.length + settings.length === 0) return files
  await new CopySettings(paneCopy).release([...(await hiddenIn(paneCopy.repo, settings))])
  return onlyHere(paneCopy)
}

/** What git ignores in the worktrees that the agent has made in its copy, by the paths there. */
async function ignoredApart({ repo, copy }: PaneCopy): Promise<string[]> {
  const found: string[] = []
  for (const place of await worktreesWithin(repo, copy)) {
    if (!existsSync(join(place, '.git'))) continue
    const ignored = [...(await hiddenWork(place)), ...(await ignoredWork({ repo, copy: place }))]
    found.push(...ignored.map((path) => join(relative(copy, place), path)))
  }
  return found
}

/** When git refuses, the copy is left as it was. */
async function removeFolder(paneCopy: PaneCopy, onlyHere: Contents['onlyHere']) {
  const { repo, copy, links } = paneCopy
  const keptIn = join(await discardDirOf(repo), keptAs(paneCopy))
  const taken = new Map<string, () => Promise<void>>()
  const copied: string[] = []
  const { hidden } = await looseIn(paneCopy)
  try {
    for (const path of await notebooksRunIn(paneCopy)) {
      const kept = join(keptIn, path)
      copied.push(kept)
      // Git would miss it in the copy.
      await cp(join(copy, path), kept)
    }
    const ignored = [...(await lostWith(paneCopy, onlyHere)), ...(await ignoredApart(paneCopy))]
    for (const path of [...ignored, ...(await overlookedFiles(copy)), ...hidden]) {
      const [own, kept] = [join(copy, path), join(keptIn, path)]
      await moveEntry(own, kept)
      taken.set(own, () => moveEntry(kept, own))
    }
    // Before the folder, so that nothing can reach the main folder's files through them.
    for (const link of links) {
      if (!(await entryAt(link))?.isSymbolicLink()) continue
      const target = await readlink(link)
      await unlink(link)
      taken.set(link, () => symlink(target, link, 'junction'))
    }
    await removeGiven(paneCopy, await givenFiles(paneCopy))
    // Never by force: that would take a file written just now, and a repository inside, whose commits lie only here.
    await removeOwnCopy(repo, copy)
    await forgetWorktree(repo, copy)
  } catch (error) {
    if (existsSync(copy)) {
      for (const [path, putBack] of taken) if (!existsSync(path)) await putBack()
      for (const kept of copied) await rm(kept, { force: true })
      // Empty folders would come into the trash with what the next copy leaves.
      const left = await readdir(keptIn, { recursive: true, withFileTypes: true }).catch(() => undefined)
      if (left?.every((entry) => entry.isDirectory())) await rm(keptIn, { recursive: true, force: true })
    }
    throw error
  }
}

/**
 * A copy of which it is not certain that all its work is released stays. `hasWork`: until that is released, and no program is at
 * work there or to be started; `inUse`: another pane goes on there (`goesOn`); `kept`: it couldn't be looked through or removed now.
 */
export async function removePaneCopy(
  paneCopy: PaneCopy,
  onlyHere: Contents['onlyHere'],
  trash: Trash,
  goesOn: () => Promise<boolean>,
): Promise<'gone' | 'hasWork' | 'inUse' | 'kept'> {
  const { repo, copy, branch } = paneCopy
  if (!existsSync(copy)) {
    // Both may lie on a disk that is not there now.
    if (!existsSync(repo)) return 'kept'
    await forgetWorktree(repo, copy)
    return 'gone'
  }
  try {
    await requireAttached(paneCopy)
    await excludeServiceFiles(repo)
    if (!(await isReleased(paneCopy)) || (await programsIn(copy)).length > 0 || (await isScheduled(copy)))
      return 'hasWork'
    if (await goesOn()) return 'inUse'
    await withGitWrite(repo, async () => {
      // The wait for the lock may have been long.
      if (!(await isReleased(paneCopy))) return
      await removeFolder(paneCopy, onlyHere)
      // Git itself would keep what stands in the project under another name, as after a squash.
      await gitLineOrEmpty(repo, ['branch', '-D', '--', branch])
      await forgetEdits(paneCopy)
    })
    await handToTrash(repo, trash)
  } catch (error) {
    console.warn(`[parallel] копия ${copy} оставлена:`, error)
  }
  return existsSync(copy) ? 'kept' : 'gone'
}
