import { join } from 'node:path'
import type { MySkill, SkillRoot } from '#shared/library/items'
import type { SlashInput, SlashSkill } from '#shared/programs/chats'
import { skillRoots } from './own/places.ts'
import { SKILL_FILE } from './visibility/switches.ts'

function isOffered(skill: MySkill, { engine, workspaceId = '' }: SlashInput): boolean {
  // OpenCode reads Claude Code's skills.
  const seen = engine === 'codex' ? skill.codexInstalled && skill.codexEnabled : skill.claudeEnabled
  const inReach = skill.reach.mode === 'everywhere' || skill.reach.workspaceIds.includes(workspaceId)
  return seen && inReach && !skill.visibilityError
}

/** The skills that a chat with this program may use, each with the file that the program reads. */
export const slashSkills =
  (list: (workspaces: SkillRoot[]) => Promise<MySkill[]>) =>
  async (input: SlashInput): Promise<SlashSkill[]> => {
    const { engine, root, workspaceId = '' } = input
    const skills = await list(root ? [{ id: workspaceId, name: 'Текущий проект', root }] : [])
    return skills
      .filter((skill) => isOffered(skill, input))
      .map(({ origin, slug, name, description, dir }) => {
        const codexRoot = skillRoots(origin === 'workspace' ? root : undefined).codex
        const folder = engine === 'codex' ? join(codexRoot, slug) : dir
        return { id: `${origin}/${slug}`, slug, name, description, source: join(folder, SKILL_FILE) }
      })
  }
