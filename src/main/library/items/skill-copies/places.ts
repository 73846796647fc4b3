import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isSkillName, readMarkerItemId, skillRoots } from '#main/programs/skills'
import type { CatalogItem, InstallScope } from '#shared/library/items'
import type { InstalledSkills } from '../install/install-log.ts'

/** The skill's folder for Claude Code, then the one for Codex. */
export type SkillFolders = readonly [claude: string, codex: string]

/** Below a project's folder, where the agent programs look for its skills. */
export const projectSkillPaths = (slug: string): string[] => [
  join('.claude', 'skills', slug),
  join('.agents', 'skills', slug),
]

export function skillTargetDirs({ slug }: CatalogItem, scope: InstallScope, cwd?: string): SkillFolders | undefined {
  if (!isSkillName(slug) || (scope === 'project' && !cwd)) return
  const { claude, codex } = skillRoots(scope === 'project' ? cwd : undefined)
  return [join(claude, slug), join(codex, slug)]
}

/** Names the folders before a project is chosen. */
export function skillTargetHint(scope: InstallScope, { slug }: CatalogItem): string {
  const base = scope === 'user' ? '~' : '<папка проекта>'
  return projectSkillPaths(slug)
    .map((path) => join(base, path))
    .join(' + ')
}

/**
 * Whether the library put this folder there for the item. Copies from before there were markers are known from the log
 * alone.
 */
async function ownedByItem(
  folder: string,
  itemId: string,
  scope: InstallScope,
  installed: InstalledSkills,
): Promise<boolean> {
  const marked = await readMarkerItemId(folder)
  return marked === undefined ? installed.has(itemId, scope) : marked === itemId
}

/** Sorts the folders that exist into the library's for this item, and others. */
export async function sortFolders(
  folders: SkillFolders,
  itemId: string,
  scope: InstallScope,
  installed: InstalledSkills,
): Promise<{ owned: string[]; foreign: string[] }> {
  const owned: string[] = []
  const foreign: string[] = []
  for (const folder of folders) {
    if (!existsSync(folder)) continue
    const own = await ownedByItem(folder, itemId, scope, installed)
    ;(own ? owned : foreign).push(folder)
  }
  return { owned, foreign }
}
