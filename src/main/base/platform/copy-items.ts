import type { Stats } from 'node:fs'
import { lstat, mkdir, mkdtemp, readdir, readFile, realpath, rm, rmdir, stat, symlink } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { copyFileAtomic, fileDigest, isInside, orMissing, renameWithRetry, writeJsonAtomic } from '#shared/platform'
import { type Joining, joinFiles } from './copy-join.ts'
import { inFileTurn, writeRevision } from './foreign-file.ts'
import { parseJsonText } from './json-object.ts'

/** An item of one profile on its way into another. */
export interface Copy {
  /** By name, what the target has too, and differently. The empty name: the whole item. */
  collisions: string[]
  /** Brings what the target lacks, and with `replace` also what it has differently. */
  carryOut(replace: boolean): Promise<void>
}

export interface FolderRules {
  /**
   * The agent programs' sign-ins stay behind. The target has its own, so its folders are joined and never replaced. Links
   * that lead out of the folder are the setup that an account shares with its profile: each profile makes its own.
   */
  skipTokens?: true
  /** The files of which the target keeps its own, whatever the user chooses. */
  kept?: RegExp
  /** Files of the folder that list what is in it, and may name it by its full path. */
  lists?: Readonly<Record<string, Joining>>
  /** Finds the part of a path that is taken whole or not at all. Otherwise that is what lies directly in the folder. */
  whole?: RegExp
}

/** Refresh tokens are single-use: a copied sign-in would sign one of the two profiles out. */
const LOGIN_FILES = new Set(['auth.json', '.credentials.json'])
/** By the full paths in it, Codex would go on with the conversations of the other profile. It makes a new one. */
const CODEX_STATE = /^state_\d+\.sqlite/
const staysBehind = (path: string): boolean =>
  LOGIN_FILES.has(basename(path).toLowerCase()) || CODEX_STATE.test(basename(path))

/** Folders of plugins have thousands of small files, and a digest costs more than reading them. */
const READ_WHOLE = 1 << 20

/** Nothing when there is no file to copy; so with the other kinds of items. */
export async function copyOfFile(src: string, dst: string): Promise<Copy | undefined> {
  if (!(await orMissing(stat(src)))?.isFile()) return undefined
  const differs = (await orMissing(stat(dst))) !== undefined && !(await sameContent(src, dst))
  return {
    collisions: differs ? [''] : [],
    async carryOut(replace) {
      if (!differs || replace) await replaceFile(src, dst)
    },
  }
}

/** The old file stays whole until the new one is; a link keeps leading to the file it names. */
async function replaceFile(src: string, dst: string): Promise<void> {
  await mkdir(dirname(dst), { recursive: true })
  await copyFileAtomic(src, (await orMissing(realpath(dst))) ?? dst)
}

async function sameContent(one: string, other: string): Promise<boolean> {
  const [a, b] = await Promise.all([stat(one), stat(other)])
  if (!a.isFile() || !b.isFile() || a.size !== b.size) return false
  if (a.size <= READ_WHOLE) {
    const [content, otherContent] = await Promise.all([readFile(one), readFile(other)])
    return content.equals(otherContent)
  }
  const [digest, otherDigest] = await Promise.all([fileDigest(one), fileDigest(other)])
  return digest === otherDigest
}

/** `prepare` gets both files before they are joined. */
export async function copyOfList(
  src: string,
  dst: string,
  rules: Joining,
  prepare: (value: unknown, other: unknown) => unknown = (value) => value,
): Promise<Copy | undefined> {
  const source = await readStored(src, 'исходном профиле', rules.isWhole)
  if (source === undefined) return undefined
  const joined = async (replace: boolean) => {
    const target = await readStored(dst, 'профиле-приёмнике', rules.isWhole)
    return joinFiles(prepare(target, source), prepare(source, target), rules, replace)
  }
  if (rules.listsOnly && JSON.stringify(joinFiles(undefined, source, rules, false).value) === '{}') return undefined
  const { collisions } = await joined(false)
  return {
    collisions,
    carryOut: (replace) =>
      inFileTurn(dst, async () => {
        const write = ({ value }: { value: unknown }, check: () => Promise<void>) =>
          writeJsonAtomic(dst, value, { backup: false, check })
        await writeRevision(dst, () => joined(replace), write)
      }),
  }
}

async function readStored(path: string, where: string, isWhole?: Joining['isWhole']): Promise<unknown> {
  const text = await orMissing(readFile(path, 'utf8'))
  if (text === undefined) return undefined
  try {
    const value = parseJsonText(text)
    if (typeof value !== 'object' || value === null) throw new Error('не JSON-объект')
    if (isWhole && !isWhole(value)) throw new Error('записан не так, как его пишет эта версия YeltoCode')
    return value
  } catch (error) {
    throw new Error(`${basename(path)} в ${where} не разобрался (${(error as Error).message}), не трогаю`)
  }
}

export async function copyOfFolder(src: string, dst: string, rules: FolderRules = {}): Promise<Copy | undefined> {
  const { lists = {}, skipTokens = false, kept, whole = /^[^/]+/ } = rules
  const root = await orMissing(realpath(src))
  if (!root || !(await stat(root)).isDirectory()) return undefined
  const partOf = (path: string) => whole.exec(path)?.[0] ?? path
  const isList = (path: string) => Object.hasOwn(lists, path.replace(/\.bak$/, ''))

  const copies: Copy[] = []
  for (const [name, joining] of Object.entries(lists)) {
    const copy = await copyOfList(join(src, name), join(dst, name), joining, (value) => moved(value, src, dst))
    if (copy) copies.push(copy)
  }
  const differing = new Set<string>()
  const there = new Set<string>()
  const target = (await orMissing(realpath(dst))) ?? dst
  const isLeft = async (path: string) => skipTokens && ((await leadsOut(root, path)) || (await leadsOut(target, path)))
  const isKept = (path: string) => kept?.test(path) === true
  await compare({ src: root, dst, entered: new Set(), isLeft, isKept }, '', (path, isSame) => {
    if (isSame) there.add(path)
    else if (!isList(path) && !(skipTokens && staysBehind(path))) differing.add(partOf(path))
  })

  return {
    collisions: [...new Set([...copies.flatMap(({ collisions }) => collisions), ...differing])],
    async carryOut(replace) {
      const aside = new Map<string, string>()
      const skips = (path: string) => {
        const part = partOf(path)
        return isList(path) || (there.has(path) && !aside.has(part)) || (!replace && differing.has(part))
      }
      try {
        if (replace && !skipTokens) for (const part of differing) await setAside(join(dst, part), part, aside)
        await copyTree({ root, entered: [root], skipTokens, skips }, root, dst)
      } catch (error) {
        for (const [part, old] of aside) {
          await putBack(old, join(dst, part)).catch((cause) => console.error(`[profiles] ${old} не вернулась:`, cause))
        }
        throw error
      }
      for (const old of aside.values()) await removeAside(old)
      // Last: what they list is there by then.
      for (const copy of copies) await copy.carryOut(replace)
    },
  }
}

/**
 * Of a folder that is replaced no file may stay among the new ones. It waits in a hidden folder beside its place, where no
 * program takes it for a second one of its kind. One behind a link is the user's own arrangement, and is only joined.
 */
async function setAside(place: string, part: string, aside: Map<string, string>): Promise<void> {
  if (!(await orMissing(lstat(place)))?.isDirectory()) return
  const old = join(await mkdtemp(join(dirname(place), '.replaced-')), basename(place))
  try {
    await renameWithRetry(place, old)
    aside.set(part, old)
  } catch (error) {
    await rmdir(dirname(old)).catch(() => {}) // why the folder could not be moved says more
    throw error
  }
}

async function putBack(old: string, place: string): Promise<void> {
  await rm(place, { recursive: true, force: true, maxRetries: 5 })
  await renameWithRetry(old, place)
  await removeAside(old)
}

const removeAside = (old: string): Promise<void> =>
  rm(dirname(old), { recursive: true, force: true, maxRetries: 5 }).catch((error) =>
    console.error('[profiles] прежняя папка не удалилась:', error),
  )

/** The value with the paths that led into one folder leading into the other. */
function moved(value: unknown, from: string, to: string): unknown {
  if (typeof value === 'string') {
    return isAbsolute(value) && isInside(from, value) ? join(to, relative(from, value)) : value
  }
  if (Array.isArray(value)) return value.map((item) => moved(item, from, to))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, moved(inner, from, to)]))
}

/** `root` is without links itself. A link that leads nowhere may have led anywhere. */
async function leadsOut(root: string, path: string): Promise<boolean> {
  const place = join(root, path)
  if (!(await orMissing(lstat(place)))?.isSymbolicLink()) return false
  const real = await orMissing(realpath(place))
  return !real || !isInside(root, real)
}

interface Compared {
  src: string
  dst: string
  entered: Set<string>
  isLeft(path: string): Promise<boolean>
  /** For files only. They are not read: conversations are large. */
  isKept(path: string): boolean
}

/** Tells the files that both folders have, by their paths with "/". What is left or kept counts as the same. */
async function compare(folders: Compared, path: string, tell: (path: string, isSame: boolean) => void): Promise<void> {
  const real = await orMissing(realpath(join(folders.dst, path)))
  if (!real || folders.entered.has(real)) return
  folders.entered.add(real) // links may lead in a circle
  for (const name of await readdir(real)) {
    const inner = path ? `${path}/${name}` : name
    if (await folders.isLeft(inner)) {
      tell(inner, true)
      continue
    }
    const [source, target] = [join(folders.src, inner), join(folders.dst, inner)]
    const [theirs, own] = await Promise.all([orMissing(stat(source)), orMissing(stat(target))])
    if (!theirs || !own) continue
    if (theirs.isDirectory() && own.isDirectory()) await compare(folders, inner, tell)
    else tell(inner, folders.isKept(inner) || (await sameContent(source, target)))
  }
}

interface Tree {
  /** links that stay below it are copied as links */
  root: string
  /** folders entered through links, so that links in a circle end */
  entered: string[]
  skipTokens: boolean
  /** gets the path in the copied folder, with "/" */
  skips(path: string): boolean
}

/**
 * What a link reaches outside the tree is copied as files: a profile whose skills lead into another profile would
 * change them for both.
 */
async function copyTree(tree: Tree, from: string, to: string, path = ''): Promise<void> {
  await mkdir(to, { recursive: true })
  for (const name of await readdir(from)) {
    const inner = path ? `${path}/${name}` : name
    if (tree.skips(inner)) continue
    const place = join(from, name)
    const real = await orMissing(realpath(place))
    if (!real) continue // a dangling symlink
    if (tree.skipTokens && (staysBehind(place) || staysBehind(real))) continue

    const target = join(to, name)
    const kind = await stat(real)
    const isLink = real !== place
    if (isLink && tree.skipTokens && !isInside(tree.root, real)) continue
    if (isLink && isInside(tree.root, real) && (await relink(relative(from, real), target, kind))) continue
    if (kind.isFile()) await replaceFile(real, target)
    else if (!kind.isDirectory())
      continue // sockets and pipes belong to running programs
    else if (!isLink) await copyTree(tree, real, target, inner)
    else if (!tree.entered.includes(real)) {
      await copyTree({ ...tree, root: real, entered: [...tree.entered, real] }, real, target, inner)
    }
  }
}

async function relink(to: string, place: string, kind: Stats): Promise<boolean> {
  try {
    await rm(place, { force: true })
    await symlink(to, place, kind.isDirectory() ? 'dir' : 'file')
    return true
  } catch {
    return false // a folder stands there, or the system lets no ordinary user make links: the content is copied
  }
}
