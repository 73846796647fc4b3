import { basename } from 'node:path'
import { platform } from '#shared/platform'
import type { ProfileCopy, ProfileEntry } from '#shared/window/profiles'
import { type CopyItem, copyCategory, isServerFile, sealedForOtherProfile } from './copy-categories.ts'
import { copyDir, copyFile, copyJsonKeys } from './copy-items.ts'
import { ensureProfileDirs, type ProfilePaths, pathsFor } from './data-roots.ts'
import { addProfile, readRegistry } from './profile-registry.ts'

const SEALED = 'не перенесён — секреты зашифрованы ключом исходного профиля и в этом не откроются. Введите их заново.'

export interface NewProfile {
  name: string
  emoji: string
  copyFrom?: string
  categories?: string[]
}

/** The profile exists even when parts of the copy fail: the report tells which. */
export async function createProfile({
  name,
  emoji,
  copyFrom,
  categories = [],
}: NewProfile): Promise<{ entry: ProfileEntry; copy: ProfileCopy }> {
  const entry = addProfile(name, emoji)
  const copy =
    copyFrom && categories.length > 0
      ? await copyBetween(copyFrom, entry.id, categories)
      : { copied: [], empty: [], errors: [] }
  return { entry, copy }
}

/** Categories are told by their ids. Never rejects: what could not be copied is told in the report, and the rest is copied. */
export async function copyBetween(
  fromId: string,
  toId: string,
  categoryIds: readonly string[],
  isWindows = platform.isWindows,
): Promise<ProfileCopy> {
  const report: ProfileCopy = { copied: [], empty: [], errors: [] }
  if (fromId === toId) return report
  const listed = new Set(readRegistry().profiles.map(({ id }) => id))
  const missing = [fromId, toId].find((id) => !listed.has(id))
  if (missing !== undefined) return { ...report, errors: [`Профиль не найден: ${missing}`] }

  let target: ProfilePaths
  try {
    target = ensureProfileDirs(toId)
  } catch (error) {
    return { ...report, errors: [(error as Error).message] }
  }
  const source = pathsFor(fromId)
  for (const id of categoryIds) {
    const category = copyCategory(id)
    if (!category) continue
    let copied = false
    for (const item of category.items) {
      try {
        if (await copyItem(item, item.from(source, fromId), item.from(target, toId), isWindows)) copied = true
      } catch (error) {
        report.errors.push(`${category.label}: ${(error as Error).message}`)
      }
    }
    report[copied ? 'copied' : 'empty'].push(id)
  }
  return report
}

async function copyItem(item: CopyItem, src: string, dst: string, isWindows: boolean): Promise<boolean> {
  switch (item.kind) {
    case 'dir':
      return copyDir(src, dst, item.skipTokens)
    case 'json-keys':
      return copyJsonKeys(src, dst, item.keys)
    case 'file':
      if (isServerFile(item, src)) return false
      if (item.sealed && sealedForOtherProfile(src, isWindows)) throw new Error(`${basename(src)} ${SEALED}`)
      return copyFile(src, dst)
  }
}
