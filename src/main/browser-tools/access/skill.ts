import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { ownsClaudeHooks } from '#main/harness'
import { agentsHome, claudeHome, codexHome, installScript, isDefaultProfile } from '#main/platform'
import skill from './browser-skill.txt?raw'

const skillFolder = (home: string): string => join(home, 'skills', 'yelto-browser')

export const installSkill = (home: string): void => installScript(join(skillFolder(home), 'SKILL.md'), skill)

/** Tells the agent programs when to use the browser, or no longer. Never fails. */
export function syncBrowserSkill(enabled: boolean): void {
  if (!ownsClaudeHooks(process.env.YELTO_DATA_DIR, claudeHome())) return
  // Codex reads the shared folder of the default profile by itself.
  for (const home of [claudeHome(), agentsHome(), ...(isDefaultProfile() ? [] : [codexHome()])]) {
    try {
      if (enabled) installSkill(home)
      else rmSync(skillFolder(home), { recursive: true, force: true })
    } catch (error) {
      console.error('[mcp-browser] навык не обновлён:', error)
    }
  }
}
