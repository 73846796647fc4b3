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

const hasSkill = (dir: string) => [SKILL_FILE, DISABLED_FILE].some((name) => existsSync(join(dir, name)))

function done(reply: VisibilityReply): void {
  if (!reply.ok) throw new Error(reply.error)
}

/**
 * Moves that copy into the project when it is switched off. One that is on may as well be the user's own, which Codex reads
 * everywhere. Fails with words for the user.
 */
export async function migrateLegacyWorkspaceCodex({ codexDir, target }: SkillFolders, text: string): Promise<void> {
  const user = foldersBelow(undefined, target.slug)
  if (hasSkill(codexDir) || hasSkill(user.dir)) return
  const old = await readSkillText(user.codexDir)
  if (!old?.disabled || old.text !== text) return
  const entries = await readdir(user.codexDir).catch(() => [''])
  if (entries.some((name) => name !== DISABLED_FILE)) return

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
}
