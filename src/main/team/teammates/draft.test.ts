import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { draftAgent } from './draft.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'draft-'))
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  vi.stubEnv('HOME', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(folder)
})

/** A Claude Code that answers with `text` when it is asked about the tester, and else with nothing. */
function answers(text: string) {
  const line = JSON.stringify({ type: 'result', result: text })
  const lines = ['#!/bin/bash', 'grep -q "^Тестировщица$" || exit 1', "cat <<'END'", line, 'END']
  writeFileSync(join(folder, 'claude'), lines.join('\n'), { mode: 0o755 })
}
const draft = () => draftAgent('Тестировщица', { engine: 'claude', cwd: folder })

test('a card is drafted from what the program says about the description', async () => {
  answers('```json\n{"name": "Аня \\n  Т", "brief": " Пиши тесты ", "face": {"eyes": "happy"}}\n```\nГотово!')
  expect(await draft()).toEqual({
    name: 'Аня Т',
    brief: 'Пиши тесты',
    face: { shape: 'round', color: '#5c8fff', eyes: 'happy' },
  })
})
