import type { Keychain } from '#desktop'
import { isRecord } from '#shared/base'
import { fileFailure } from '#shared/platform'
import type { CollisionChoice, ProfileCopy, ProfileEntry } from '#shared/window/profiles'
import { type CopyCategory, type CopyItem, copyCategory, isServerFile } from './copy-categories.ts'
import { type Copy, copyOfFile, copyOfFolder, copyOfList } from './copy-items.ts'
import { ensureProfileDirs, type ProfilePaths, pathsFor } from './data-roots.ts'
import { addProfile, readRegistry } from './profile-registry.ts'
import { NO_KEYCHAIN, openText, sealText } from './sealing.ts'

export interface NewProfile {
  name: string
  emoji: string
  copyFrom?: string
  categories?: string[]
}

const nothing = (): ProfileCopy => ({ copied: [], empty: [], errors: [], collisions: [] })

/** The profile exists even when parts of the copy fail: the report tells which. */
export async function createProfile(
  { name, emoji, copyFrom, categories = [] }: NewProfile,
  keychain: Keychain,
): Promise<{ entry: ProfileEntry; copy: ProfileCopy }> {
  const entry = addProfile(name, emoji)
  const copy = copyFrom ? await copyBetween(copyFrom, entry.id, categories, { keychain }) : nothing()
  return { entry, copy }
}

export interface CopyOptions {
  keychain: Keychain
  /** What to do with what both profiles have and what differs. Without it, nothing is copied when there is such a thing. */
  collisions?: CollisionChoice
}

/** Profiles that are being filled. */
const filling = new Set<string>()

/** Their names. Asked whenever any work begins or ends: the disk is read only while there are some. */
export const filledProfiles = (): string[] =>
  [...filling].flatMap((id) => readRegistry().profiles.find((profile) => profile.id === id)?.name ?? [])

/** Why nothing else may be done with a profile now: opened, it would write its own files over those that arrive. */
export const fillingNotice = (id: string): string | undefined =>
  filling.has(id) ? 'В этот профиль ещё переносятся данные. Повторите, когда перенос закончится.' : undefined

/** Categories are told by their ids. Never rejects: what could not be copied is told in the report, and the rest is copied. */
export async function copyBetween(
  fromId: string,
  toId: string,
  categoryIds: readonly string[],
  options: CopyOptions,
): Promise<ProfileCopy> {
  const refusal = fillingNotice(toId)
  if (refusal) return { ...nothing(), errors: [refusal] }
  filling.add(toId)
  try {
    return await fill(fromId, toId, categoryIds, options)
  } finally {
    filling.delete(toId)
  }
}

async function fill(
  fromId: string,
  toId: string,
  categoryIds: readonly string[],
  { keychain, collisions: choice }: CopyOptions,
): Promise<ProfileCopy> {
  const report = nothing()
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
  const attempt = async <T>({ label }: CopyCategory, step: () => Promise<T>): Promise<T | undefined> => {
    try {
      return await step()
    } catch (error) {
      report.errors.push(`${label}: ${fileFailure(error)}`)
      return undefined
    }
  }

  const categories = categoryIds.flatMap((id) => copyCategory(id) ?? [])
  const copies = new Map<CopyCategory, Copy[]>()
  for (const category of categories) {
    const found: Copy[] = []
    for (const item of category.items) {
      const [src, dst] = [item.from(source, fromId), item.from(target, toId)]
      const copy = await attempt(category, () => copyOf(item, src, dst, keychain))
      if (copy) found.push(copy)
    }
    copies.set(category, found)
    const names = [...new Set(found.flatMap(({ collisions }) => collisions))]
    if (names.length > 0) report.collisions.push({ category: category.label, names: names.filter(Boolean) })
  }
  if (report.collisions.length > 0 && !choice) return { ...report, errors: [] }

  for (const [category, found] of copies) {
    let copied = false
    for (const copy of found) {
      await attempt(category, async () => {
        await copy.carryOut(choice === 'replace')
        copied = true
      })
    }
    report[copied ? 'copied' : 'empty'].push(category.id)
  }
  return { ...report, collisions: [] }
}

async function copyOf(item: CopyItem, src: string, dst: string, keychain: Keychain): Promise<Copy | undefined> {
  switch (item.kind) {
    case 'dir':
      return copyOfFolder(src, dst, item.rules)
    case 'list': {
      const rules = { ...item.rules, open: (sealed: string) => openText(keychain, sealed) }
      if (!item.sealed) return copyOfList(src, dst, rules)
      return copyOfList(src, dst, rules, (file, other) => sealedLike(other, file, keychain))
    }
    case 'file':
      return isServerFile(item, src) ? undefined : copyOfFile(src, dst)
  }
}

/** Older versions kept secrets unsealed, and one file holds them all in one form. */
function sealedLike(other: unknown, file: unknown, keychain: Keychain): unknown {
  if (!isRecord(file) || !isRecord(other) || file.encrypted === true || other.encrypted !== true) return file
  if (!keychain.available()) throw new Error(NO_KEYCHAIN)
  const seal = (secret: unknown) => secret && sealText(keychain, Buffer.from(String(secret), 'base64').toString())
  const { values, items } = file
  return {
    ...file,
    encrypted: true,
    ...(isRecord(values) && {
      values: Object.fromEntries(Object.entries(values).map(([name, value]) => [name, seal(value)])),
    }),
    ...(Array.isArray(items) && {
      items: items.map((item) => (isRecord(item) ? { ...item, secret: seal(item.secret) } : item)),
    }),
  }
}
