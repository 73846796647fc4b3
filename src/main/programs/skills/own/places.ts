import { join } from 'node:path'
import { agentsHome, claudeHome } from '#main/base/platform'
import type { MySkill } from '#shared/library/items'
import type { SkillVisibilityTarget } from '../visibility/switches.ts'

export interface SkillName {
  slug: string
  scope: MySkill['origin']
  /** The folder of the workspace's project. */
  root?: string
}

/** One skill's folder, and its copy for Codex, which looks for skills elsewhere. */
export interface SkillFolders {
  dir: string
  codexDir: string
  target: SkillVisibilityTarget
}

/** The folders of skills of a project, or of the user. */
export const skillRoots = (project?: string) => ({
  claude: join(project ? join(project, '.claude') : claudeHome(), 'skills'),
  codex: join(project ? join(project, '.agents') : agentsHome(), 'skills'),
})

export function foldersBelow(project: string | undefined, slug: string): SkillFolders {
  const { claude, codex } = skillRoots(project)
  const target = { slug, scope: project ? 'project' : 'user', root: project } as const
  return { dir: join(claude, slug), codexDir: join(codex, slug), target }
}

/** Nothing for a workspace's skill without a project's folder. */
export function foldersOf({ slug, scope, root }: SkillName): SkillFolders | undefined {
  if (scope === 'workspace' && !root) return undefined
  return foldersBelow(scope === 'workspace' ? root : undefined, slug)
}
