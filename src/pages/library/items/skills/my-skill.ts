import { useStore } from '#pages/model/workspaces'
import { folderKey } from '#shared/base'
import type { MySkill, SkillPlace } from '#shared/library/items'

/** Names the skill to the main process. Its workspace may have gone: then the skill has no folder there. */
export function placeOf({ slug, origin, workspaceId }: MySkill): SkillPlace {
  const { workspaces } = useStore.getState()
  const root = origin === 'workspace' ? workspaces.find(({ id }) => id === workspaceId)?.root : undefined
  return { slug, scope: origin, root }
}

export const keyOf = ({ origin, workspaceId = '', slug }: MySkill): string => `${origin}:${workspaceId}:${slug}`

/** Where the edits are that were begun in it, or in a new one. */
export const editsOf = (skill?: MySkill): string => `skill:${skill ? keyOf(skill) : ''}`

export const nameOf = ({ name, slug }: MySkill): string => name || slug

/** Two workspaces may share a folder: its skills are shown once. */
export function withoutRepeats(skills: readonly MySkill[]): MySkill[] {
  const seen = new Map(skills.toReversed().map((skill) => [folderKey(skill.dir), skill]))
  return skills.filter((skill) => seen.get(folderKey(skill.dir)) === skill)
}
