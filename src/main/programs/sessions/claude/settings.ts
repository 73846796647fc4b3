import { dirname, join } from 'node:path'
import { commonDirOf } from '#main/base/git'
import { claudeHome, readForeignObject } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'

const OWN = 'settings.local.json'

/**
 * What the user has set in Claude Code: what counts first comes first. `project`: a folder whose settings count too. What he
 * chooses there in the program itself lies in the repository's main folder, and holds in its subfolders and worktrees.
 */
export async function claudeSettingsFor(home = claudeHome(), project = ''): Promise<Record<string, unknown>[]> {
  const main = project && (await commonDirOf(project).then(dirname, () => project)) // it need not be in a repository
  const ofProject = [join(project, '.claude', OWN), join(main, '.claude', OWN), join(project, '.claude/settings.json')]
  const files = [...(project ? ofProject : []), join(home, 'settings.json')]
  return (await Promise.all(files.map(readForeignObject))).map(objectOrEmpty)
}
