import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writePaneClaudeSettings } from './pane-claude-settings.ts'

test.each<Record<string, string>>([{}, { A: '1' }])('a pane id that is a path reaches no file, with %j', (env) => {
  const home = mkdtempSync(join(tmpdir(), 'pane-settings-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  vi.stubEnv('YELTO_DATA_DIR', join(home, 'data'))
  vi.stubEnv('YELTO_PROFILE', 'default')
  writeFileSync(join(home, 'canary.json'), 'alive')
  expect(writePaneClaudeSettings('../../canary', { skillOverrides: {}, env })).toBeUndefined()
  expect(readFileSync(join(home, 'canary.json'), 'utf8')).toBe('alive')
})
