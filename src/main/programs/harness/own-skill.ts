import { rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { agentsHome, claudeHome, codexHome, installScript, isDefaultProfile } from '#main/base/platform'
import { ownsClaudeHooks } from './claude-hooks.ts'

/** Tells the models of agent programs when to use something that the application offers them. */
export interface OwnSkill {
  name: string
  /** The whole `SKILL.md`. */
  text: string
}

const folderIn = (home: string, { name }: OwnSkill): string => join(home, 'skills', name)

export const installOwnSkill = (home: string, skill: OwnSkill): void =>
  installScript(join(folderIn(home, skill), 'SKILL.md'), skill.text)

/** What else the user keeps in the folder stays. */
function removeOwnSkill(home: string, skill: OwnSkill): void {
  const folder = folderIn(home, skill)
  rmSync(join(folder, 'SKILL.md'), { force: true })
  try {
    rmdirSync(folder)
  } catch {
    // The folder holds other files, or has never been there.
  }
}

/** Puts the skill where the profile's agent programs look for skills, or takes it away. Never fails. */
export function syncOwnSkill(skill: OwnSkill, enabled: boolean): void {
  if (!ownsClaudeHooks(process.env.YELTO_DATA_DIR, claudeHome())) return
  // Codex reads the shared folder of the default profile by itself.
  for (const home of new Set([claudeHome(), agentsHome(), ...(isDefaultProfile() ? [] : [codexHome()])])) {
    try {
      if (enabled) installOwnSkill(home, skill)
      else removeOwnSkill(home, skill)
    } catch (error) {
      console.error(`[skills] не удалось записать скилл ${skill.name}:`, error)
    }
  }
}
