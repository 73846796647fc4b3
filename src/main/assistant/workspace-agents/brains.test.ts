import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#main/base/timing'
import { WorkspaceBrains } from './brains.ts'
import { AgentRecords } from './records.ts'

test.each([
  [['claude', 'codex'], 'claude'],
  [['codex'], 'codex'],
])('with %j installed, a new terminal gets %s unless the user says otherwise', async (installed, usual) => {
  const dir = mkdtempSync(join(tmpdir(), 'ws-brains-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }))
  const bin = join(dir, 'codex')
  writeFileSync(bin, `#!/bin/bash\ncat > ${dir}/heard\n`, { mode: 0o755 })
  const brains = new WorkspaceBrains({
    dir,
    records: new AgentRecords(dir, systemClock),
    clock: systemClock,
    settings: () => ({ enabled: true, engine: 'codex', model: '', effort: 'medium' }),
    envForProvider: async () => ({}),
    findEngine: async (name) => (installed.includes(name) ? bin : null),
  })
  await brains.ask('w', 'почини вход', true, new AbortController().signal)
  expect(readFileSync(join(dir, 'heard'), 'utf8')).toContain(`Агент по умолчанию "${usual}"`)
})
