import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { startProgram } from './program.ts'

const SAY_NODE = `console.error(require('node:child_process').execSync('node --version', { encoding: 'utf8' }))`

test.runIf(process.platform !== 'win32').each([
  ['from npm', `#!/usr/bin/env node\n${SAY_NODE}`, 'v0.10'],
  ['that looks for Node.js itself', `#!/bin/sh\nexec node -e "${SAY_NODE}"`, process.version],
])('a program %s starts in a project whose Node.js is too old for it', async (_, text, ofCommands) => {
  const cwd = mkdtempSync(join(tmpdir(), 'program-'))
  onTestFinished(() => removeFolder(cwd))
  mkdirSync(join(cwd, 'old'))
  for (const [name, script] of [
    ['agent', text],
    ['old/node', '#!/bin/sh\n[ "$1" = --version ] && echo v0.10\n'],
  ] as const) {
    writeFileSync(join(cwd, name), script)
    chmodSync(join(cwd, name), 0o755)
  }
  const env = process.env as Record<string, string>
  const commandPath = [join(cwd, 'old'), env.PATH].join(delimiter)
  const program = startProgram(join(cwd, 'agent'), [], { cwd, env, commandPath })
  expect(await program.exited).toMatchObject({ code: 0, stderr: ofCommands })
  const removed = startProgram(join(cwd, 'removed'), [], { cwd, env, commandPath })
  expect(await removed.exited).toMatchObject({ started: false })
})
