import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'

/** A home folder of its own for the default profile, where the agent programs keep to their usual folders. */
export function testSkillsHome() {
  const home = folderAt(realpathSync(mkdtempSync(join(tmpdir(), 'skills-'))))
  onTestFinished(() => removeFolder(home.root))
  vi.stubEnv('HOME', home.root)
  vi.stubEnv('YELTO_PROFILE', 'default')
  for (const name of ['YELTO_DATA_DIR', 'CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, undefined)
  return home
}
