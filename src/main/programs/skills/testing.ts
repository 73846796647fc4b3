import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { folderAt } from '#main/base/git/testing'

/** A home folder of its own for the default profile, where the agent programs keep to their usual folders. */
export function testSkillsHome() {
  const home = folderAt(realpathSync(mkdtempSync(join(tmpdir(), 'skills-'))))
  onTestFinished(() => rmSync(home.root, { recursive: true, force: true, maxRetries: 5 }))
  vi.stubEnv('HOME', home.root)
  vi.stubEnv('YELTO_PROFILE', 'default')
  for (const name of ['YELTO_DATA_DIR', 'CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, undefined)
  return home
}
