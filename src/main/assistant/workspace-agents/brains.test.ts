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
    records: new AgentRecords(dir, systemClock, () => false),
    clock: systemClock,
    settings: () => ({ enabled: true, engine: 'codex', model: '', effort: 'medium' }),
    envForProvider: async () => ({}),
    findEngine: async (name) => (installed.includes(name) ? bin : null),
  })
  await brains.ask('w', 'почини вход', true, new AbortController().signal)
  expect(readFileSync(join(dir, 'heard'), 'utf8')).toContain(`Агент по умолчанию "${usual}"`)
})

test('what was said while Codex thought, Claude Code hears when it thinks again', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'ws-brains-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }))
  const bin = join(dir, 'codex')
  const said = JSON.stringify({ type: 'item.completed', item: { type: 'agent_message', text: 'Отдал' } })
  writeFileSync(bin, `#!/bin/bash\ncat > /dev/null\necho '${said}'\n`, { mode: 0o755 })
  const heard: string[] = []
  let engine: 'claude' | 'codex' = 'claude'
  const records = new AgentRecords(dir, systemClock, () => false)
  onTestFinished(() => records.flush())
  const brains = new WorkspaceBrains({
    dir,
    records,
    clock: systemClock,
    settings: () => ({ enabled: true, engine, model: '', effort: 'medium' }),
    envForProvider: async () => ({}),
    findEngine: async () => bin,
    makeBrain: ({ session }) => ({
      key: session?.id ?? '',
      alive: false,
      busy: false,
      start: () => true,
      async ask(message) {
        heard.push(message)
        return { ok: true, text: 'Отдал' }
      },
      close() {},
      kill() {},
    }),
  })
  onTestFinished(() => brains.closeAll())
  for (engine of ['claude', 'codex', 'claude', 'claude'] as const) {
    await brains.ask('w', `ход ${engine}`, false, new AbortController().signal)
  }
  expect(heard.map((message) => message.includes('ход codex'))).toEqual([false, true, false])
})
