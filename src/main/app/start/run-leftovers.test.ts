import { mkdirSync, mkdtempSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { removeRunLeftovers } from './run-leftovers.ts'

test('what runs of a killed application have left goes, and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'leftovers-'))
  onTestFinished(() => removeFolder(folder))
  const put = (name: string, isOld = true) => {
    writeFileSync(join(folder, name), '')
    if (isOld) utimesSync(join(folder, name), 1000, 1000)
  }
  mkdirSync(join(folder, 'turn-aB3xY9'))
  put('turn-aB3xY9/briefing.txt')
  utimesSync(join(folder, 'turn-aB3xY9'), 1000, 1000)
  for (const name of ['yelt-mcp-0a1b2c3d.json', 'yelt-system-0a1b2c3d.txt', 'yelt-answer-0a1b2c3d.txt']) put(name)
  put('yelt-brief-0a1b2c3d.txt', false)
  for (const name of ['yelt-mcp-bridge.cjs', 'yelt-grammar.json', 'turn-resume.json']) put(name)

  await removeRunLeftovers([join(folder, 'missing'), folder])
  expect(readdirSync(folder).sort()).toEqual([
    'turn-resume.json',
    'yelt-brief-0a1b2c3d.txt',
    'yelt-grammar.json',
    'yelt-mcp-bridge.cjs',
  ])
})
