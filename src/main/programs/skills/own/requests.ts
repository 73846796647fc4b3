import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { textOnly, trimmed } from '#shared/base'
import { type SkillCode, validateSlug } from '#shared/library/items'
import { SKILL_FILE } from '../visibility/switches.ts'
import { foldersOf, type SkillFolders, type SkillName } from './places.ts'

/** What a page sends, unchecked. */
export type Request = Record<string, unknown>

export const failure = (error: string, code?: SkillCode) => ({ ok: false, error, ...(code && { code }) }) as const

/** Runs a change of a skill after all earlier ones; what it has checked still holds when it writes. */
export type ChangeSkill = <T>(folders: SkillFolders, work: () => Promise<T>) => Promise<T>

export function nameIn({ slug, scope, root }: Request): SkillName {
  return { slug: trimmed(slug), scope: scope === 'workspace' ? 'workspace' : 'user', root: textOnly(root) }
}

/** The folders of the skill that the page names, or what is wrong with the name. */
export function foldersIn(request: Request, withoutFolder: string): SkillFolders | ReturnType<typeof failure> {
  const name = nameIn(request)
  const fault = validateSlug(name.slug)
  return fault ? failure(fault, 'bad-slug') : (foldersOf(name) ?? failure(withoutFolder))
}

export const hasText = (dir: string): boolean => existsSync(join(dir, SKILL_FILE))
