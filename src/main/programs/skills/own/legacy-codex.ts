// The copy for Codex of a workspace's skill once lay among the user's own skills, where every project saw it.
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { VisibilityReply } from '#shared/library/items'
import { replaceText, userMessage } from '#shared/platform'
import { moveToSkillBackup } from '../backup.ts'
import { DISABLED_FILE, removeSkillVisibility, SKILL_FILE, setSkillVisibility } from '../visibility/switches.ts'
import { readSkillText } from './codex-copy.ts'
import { foldersBelow, type SkillFolders } from './places.ts'
import { isFormText } from './skill-file.ts'

const hasSkill = (dir: string) => [SKILL_FILE, DISABLED_FILE].some((name) => existsSync(join(dir, name)))

function done(reply: VisibilityReply): void {
  if (!reply.ok) throw new Error(reply.error)
}

/**
 * Moves that copy into the project when it is certainly this skill's. A text that didn't come from the user's form may as well
 * be a skill that he gave to Codex for all projects; and another of the known projects may have the same skill, whose agents
 * need the copy too. Fails with words for the user.
 */
export async function migrateLegacyWorkspaceCodex(
  { codexDir, target }: SkillFolders,
  text: string,
  projects: readonly string[],
): Promise<void> {
  const user = foldersBelow(undefined, target.slug)
  if (hasSkill(codexDir) || hasSkill(user.dir)) return
  const old = await readSkillText(user.codexDir)
  if (old?.text !== text || !(old.disabled || isFormText(target.slug, text))) return
  const entries = await readdir(user.codexDir).catch(() => [''])
  if (entries.some((name) => name !== SKILL_FILE && name !== DISABLED_FILE)) return
  const skills = await Promise.all(projects.map((root) => readSkillText(foldersBelow(root, target.slug).dir)))
  if (skills.filter((skill) => skill?.text === text).length > 1) return

  // Off until it is whole, so that no session sees both.
  done(await setSkillVisibility(target, 'codex', false))
  try {
    await mkdir(codexDir, { recursive: true })
    await replaceText(join(codexDir, SKILL_FILE), text, { foreign: true })
  } catch (error) {
    throw new Error(`Не удалось перенести старую Codex-копию: ${userMessage(error)}`, { cause: error })
  }
  const cleared = await removeSkillVisibility(user.target, ['codex'])
  if (!cleared.ok) {
    await rm(codexDir, { recursive: true, force: true }).catch(() => {}) // the next listing tries again
    done(cleared)
  }
  try {
    await moveToSkillBackup(user.codexDir)
  } catch (error) {
    const failure = `Копия перенесена в проект, но старую глобальную не удалось убрать: ${userMessage(error)}`
    throw new Error(failure, { cause: error })
  }
  if (!old.disabled) done(await setSkillVisibility(target, 'codex', true))
}
