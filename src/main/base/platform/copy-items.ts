import type { Stats } from 'node:fs'
import { copyFile as copyBytes, mkdir, readdir, readFile, realpath, rm, stat, symlink } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { isRecord } from '#shared/base'
import { isInside, renameWithRetry } from '#shared/platform'
import { type JsonObject, parseJsonObject, reviseJson } from './json-object.ts'

// Each copy function returns whether there was anything to copy.

/** Refresh tokens are single-use: a copied sign-in would sign one of the two profiles out. */
const LOGIN_FILES = new Set(['auth.json', '.credentials.json'])
const isLoginFile = (path: string): boolean => LOGIN_FILES.has(basename(path).toLowerCase())

const MISSING = new Set(['ENOENT', 'ENOTDIR'])

async function orMissing<T>(reading: Promise<T>): Promise<T | undefined> {
  try {
    return await reading
  } catch (error) {
    if (MISSING.has((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

export async function copyFile(src: string, dst: string): Promise<boolean> {
  const source: Stats | undefined = await orMissing(stat(src))
  if (!source?.isFile()) return false
  await mkdir(dirname(dst), { recursive: true })
  await replaceFile(src, dst)
  return true
}

/** The old file stays whole until the new one is; a link keeps leading to the file it names. */
async function replaceFile(src: string, dst: string): Promise<void> {
  const target = (await orMissing(realpath(dst))) ?? dst
  const fresh = `${target}.${process.pid}.copy.tmp`
  try {
    await copyBytes(src, fresh)
    await renameWithRetry(fresh, target)
  } catch (error) {
    await rm(fresh, { force: true })
    throw error
  }
}

export async function copyDir(src: string, dst: string, skipTokens = false): Promise<boolean> {
  const root = await orMissing(realpath(src))
  if (!root || !(await stat(root)).isDirectory()) return false
  await copyTree({ root, entered: [root], skipTokens }, root, dst)
  return true
}

interface Tree {
  /** links that stay below it are copied as links */
  root: string
  /** folders entered through links, so that links in a circle end */
  entered: string[]
  skipTokens: boolean
}

/**
 * What a link reaches outside the tree is copied as files: a profile whose skills lead into another profile would
 * change them for both.
 */
async function copyTree(tree: Tree, from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true })
  for (const name of await readdir(from)) {
    const path = join(from, name)
    const real = await orMissing(realpath(path))
    if (!real) continue // a dangling symlink
    if (tree.skipTokens && (isLoginFile(path) || isLoginFile(real))) continue

    const target = join(to, name)
    const kind = await stat(real)
    const isLink = real !== path
    if (isLink && isInside(tree.root, real) && (await relink(relative(from, real), target, kind))) continue
    if (kind.isFile()) await replaceFile(real, target)
    else if (!kind.isDirectory())
      continue // sockets and pipes belong to running programs
    else if (!isLink) await copyTree(tree, real, target)
    else if (!tree.entered.includes(real)) {
      await copyTree({ ...tree, root: real, entered: [...tree.entered, real] }, real, target)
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

/** Lays chosen top-level keys of one JSON file over another; everything else in the target stays as it is. */
export async function copyJsonKeys(src: string, dst: string, keys: readonly string[]): Promise<boolean> {
  const text = await orMissing(readFile(src, 'utf8'))
  if (text === undefined) return false
  let source: JsonObject
  try {
    source = parseJsonObject(text)
  } catch {
    return false
  }
  const present = keys.filter((key) => Object.hasOwn(source, key))
  return reviseJson(
    dst,
    () => readTarget(dst),
    (target) => {
      if (present.length === 0) return undefined
      const merged = { ...target }
      for (const key of present) merged[key] = overlay(target[key], source[key])
      return merged
    },
  )
}

async function readTarget(path: string): Promise<JsonObject> {
  const text = await orMissing(readFile(path, 'utf8'))
  if (text === undefined) return {}
  try {
    return parseJsonObject(text)
  } catch (error) {
    throw new Error(`${basename(path)} в профиле-приёмнике не разобрался (${(error as Error).message}), не трогаю`)
  }
}

const overlay = (old: unknown, value: unknown): unknown =>
  isRecord(value) ? { ...(isRecord(old) ? old : {}), ...value } : value
