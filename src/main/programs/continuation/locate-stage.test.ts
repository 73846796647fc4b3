import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { createLocateStage } from './locate-stage.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

test.each<[string, { wasThere?: boolean; isThere?: boolean; resume?: boolean }, boolean]>([
  ['that Claude Code has deleted since is named', { wasThere: true }, true],
  ['that is there is not', { wasThere: true, isThere: true }, false],
  ['that never had a prompt is not', {}, false],
  ['that begins anew is not', { wasThere: true, resume: false }, false],
])('a conversation %s', async (_, { wasThere = false, isThere = false, resume = true }, isTold) => {
  const home = mkdtempSync(join(tmpdir(), 'claude-'))
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }))
  const folder = join(home, 'projects', '-work')
  const file = join(folder, `${SESSION}.jsonl`)
  mkdirSync(folder, { recursive: true })
  if (isThere) writeFileSync(file, '{}\n')

  const notes: string[] = []
  const { stage, isLost } = createLocateStage({
    notePane: (_paneId, note) => notes.push(note),
    fileOf: async ({ sessionId }) => (wasThere && sessionId === SESSION ? file : undefined),
  })
  const options = {
    paneId: 'p',
    workspaceId: 'w',
    cwd: home,
    agent: 'claude',
    agentSessionId: SESSION,
    resume,
  } as const
  const launch: Launch = {
    options,
    extras: { env: { CLAUDE_CONFIG_DIR: home }, settingsEnv: {}, configOverrides: [] },
    background: false,
  }
  await stage.run(launch)
  expect(notes).toEqual(isTold ? [expect.stringMatching(/^⚠ Беседы 7f0c2c6e больше нет на диске.*30 дней/)] : [])
  expect(isLost(launch)).toBe(isTold)
})
