// A project and its copies have one memory: each has its notes as files, and what is written in one place comes to all others.
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { safeFile, trackedIn } from '#main/base/git'
import { projectFile } from '#main/base/path-guards'
import { notesForAgents } from '#main/project/notes'
import { objectOrEmpty, onlyTexts, serialQueues } from '#shared/base'
import { atomicJsonFile, copyFileAtomic, fileDigest, hasLostName, pathKey, writeIfMissing } from '#shared/platform'
import { aboutNotes, MEMORY_FOLDER } from '#shared/project/notes'
import type { PaneCopy } from './pane-copy.ts'
import { ownFolderOf } from './reattachment.ts'
import { entryAt } from './working-tree.ts'

/** By the files' paths in the notes' folder: what each had in both places when they were last the same. */
type Digests = Record<string, string>

const NOTE = /\.md$/i
const FILES = /\.md$|^\.gitignore$/i
const turns = serialQueues()

const withSlashes = (path: string) => path.replaceAll(sep, '/')

function normalize(stored: unknown): Digests {
  const entries = Object.entries(objectOrEmpty(stored)).filter(([, digest]) => onlyTexts([digest]).length > 0)
  return Object.fromEntries(entries) as Digests
}

/** Links are left alone: they may lead anywhere. */
async function digestsIn(folder: string): Promise<Digests> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => [])
  const files = entries.filter((entry) => entry.isFile() && FILES.test(entry.name))
  const paths = files.map(({ parentPath, name }) => join(parentPath, name)).filter((path) => !hasLostName(path))
  const digests = await Promise.all(
    paths.map(async (path) => [withSlashes(relative(folder, path)), await fileDigest(path)] as const),
  )
  return Object.fromEntries(digests)
}

const digestAt = async (path: string) => ((await entryAt(path))?.isFile() ? fileDigest(path) : undefined)

async function bring(from: string, to: string, name: string) {
  await mkdir(dirname(join(to, name)), { recursive: true })
  await copyFileAtomic(join(from, name), join(to, name))
}

/** Two have written the same note at once: both texts stay. */
async function keepBoth(main: string, own: string, name: string, taken: Digests) {
  const stem = name.replace(NOTE, '')
  for (let count = 1; ; count++) {
    const other = `${stem} (правка агента${count > 1 ? ` ${count}` : ''}).md`
    if (taken[other]) continue
    if (!(await writeIfMissing(join(main, other), await readFile(join(own, name))))) continue
    await bring(main, own, other)
    return bring(main, own, name)
  }
}

/** What git tracks comes and goes with the commits. Written otherwise, it would count as the agent's work. */
async function trackedNotes(repo: string, folder: string): Promise<Set<string>> {
  const place = withSlashes(relative(repo, folder))
  const listed = await trackedIn(repo, [place])
  // A Mac may have letters of the place in another form than git.
  return new Set(listed.map((path) => path.split('/').slice(place.split('/').length).join('/')))
}

const foldersOf = ({ repo, copy, cwd }: PaneCopy) => ({
  main: join(repo, relative(copy, cwd), MEMORY_FOLDER),
  own: join(cwd, MEMORY_FOLDER),
})

/**
 * Whoever cleans his main folder of all that git ignores loses the notes' whole folder, and wants none of them forgotten. The
 * next note makes it anew.
 */
async function isGoneSince(folder: string, record: string): Promise<boolean> {
  const [present, joined] = await Promise.all([entryAt(folder), entryAt(record)])
  return !present || (joined !== undefined && present.birthtimeMs > joined.mtimeMs)
}

async function joinOne(paneCopy: PaneCopy): Promise<void> {
  const { repo, copy } = paneCopy
  const { main, own } = foldersOf(paneCopy)
  const [inMain, inCopy] = await Promise.all([digestsIn(main), digestsIn(own)])
  if (Object.keys({ ...inMain, ...inCopy }).length === 0) return
  const record = join(await ownFolderOf(copy), 'yelto-memory.json')
  const file = atomicJsonFile<Digests>(record, {
    fallback: () => ({}),
    normalize,
    backup: false,
  })
  let before = await file.load()
  const tracked = new Set([...(await trackedNotes(repo, main)), ...(await trackedNotes(copy, own))])
  const isLoose = (name: string) => !tracked.has(name)
  const loose = Object.keys({ ...inMain, ...inCopy, ...before }).filter(isLoose)
  const changed = loose.filter((name) => inMain[name] !== inCopy[name])
  const later: Digests = {}
  const isGone = await isGoneSince(main, record)
  if (changed.length > 0) {
    // A stranger's repository may have a link in the place of the folder, or of one in it.
    for (const folder of new Set(changed.map(dirname))) {
      await projectFile(repo, join(main, folder))
      await safeFile(copy, relative(copy, join(own, folder, 'note')))
    }
    // Whoever empties the copy of all that git ignores wants no note forgotten, also when he has written a new one since. Notes
    // that were only moved are still there.
    const present = new Set(Object.values(inCopy))
    const hasOthers = loose.some(
      (name) => NOTE.test(name) && before[name] && (inCopy[name] || present.has(before[name])),
    )
    if (!hasOthers || isGone) {
      // Cut off halfway, the notes that are back already would make the others look forgotten.
      before = Object.fromEntries(Object.entries(before).filter(([name]) => !NOTE.test(name)))
      await file.write(before)
    }
    for (const name of changed) {
      const [there, here, last] = [inMain[name], inCopy[name], before[name]]
      // Saved since: it is joined the next time.
      if ((await digestAt(join(main, name))) !== there || (await digestAt(join(own, name))) !== here) {
        if (last) later[name] = last
        continue
      }
      if (hasOthers && NOTE.test(name) && !here && there === last) await rm(join(main, name))
      else if (here === last || !here) await (there ? bring(main, own, name) : rm(join(own, name), { force: true }))
      else if (there === last || !there) await bring(own, main, name)
      else await keepBoth(main, own, name, { ...inMain, ...inCopy })
    }
  }
  // Without those that git tracks: a commit may take them out of the copy, and nobody wants them forgotten then.
  const [mainNow, ownNow] = changed.length > 0 ? await Promise.all([digestsIn(main), digestsIn(own)]) : [inMain, inCopy]
  // What was written in one place meanwhile is joined the next time.
  const same = Object.entries(mainNow).filter(([name, digest]) => isLoose(name) && ownNow[name] === digest)
  const after = { ...later, ...Object.fromEntries(same) }
  // Another copy may have brought the notes back to a folder that was gone. A record older than that would undo the next deletion.
  if (isGone || JSON.stringify(after) !== JSON.stringify(before)) await file.write(after)
}

/** Never rejects: the notes that can't be joined now are joined the next time. */
export async function joinMemory(copies: Iterable<PaneCopy>): Promise<void> {
  for (const copy of copies) {
    await turns
      .run(pathKey(copy.repo), () => joinOne(copy))
      .catch((error: unknown) => console.warn(`[parallel] память копии ${copy.copy} не объединена:`, error))
  }
}

/** For the agent of a copy or in another folder; empty where there are no notes. */
export async function aboutMemory(place: PaneCopy | string): Promise<string> {
  const isCopy = typeof place === 'object'
  const notes = await notesForAgents(isCopy ? dirname(foldersOf(place).main) : place)
  if (!notes) return ''
  // Those that git tracks don't come to the copy by themselves.
  const isElsewhere = isCopy && (await trackedNotes(place.repo, notes).catch(() => new Set())).size > 0
  return aboutNotes(isElsewhere ? notes : MEMORY_FOLDER)
}
