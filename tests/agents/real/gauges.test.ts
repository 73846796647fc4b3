import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { assessAvailability } from '../../../src/main/programs/limits/availability/judgement.ts'
import { claudeReport, codexReport } from '../../../src/main/programs/limits/availability/sign-in-reports.ts'
import { createCodexSource } from '../../../src/main/programs/limits/codex/source.ts'
import { removeFolder } from '../../remove-folder.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'
import { subscriptionFiles } from './subscriptions.ts'

/** Both programs, signed in to subscriptions at a service on this machine. */
async function signedIn() {
  const service = await startModelService()
  const home = mkdtempSync(join(tmpdir(), 'gauges-'))
  onTestFinished(async () => {
    await service.close()
    removeFolder(home)
  })
  for (const [file, content] of Object.entries(subscriptionFiles(new URL(service.url).origin, home))) {
    mkdirSync(dirname(join(home, file)), { recursive: true })
    writeFileSync(join(home, file), content)
  }
  return { PATH: `${PROGRAMS}:${process.env.PATH}`, HOME: home }
}

test('Codex tells the limits of its account', async () => {
  const env = await signedIn()
  const read = createCodexSource({ command: () => 'codex', version: '1', env: async () => env })
  const { ok, limits } = await read([])
  expect(ok).toBe(true)
  expect(limits.map(({ kind, label, percent }) => [kind, label, percent])).toEqual([
    ['codex_codex_primary', '5ч', 10],
    ['codex_codex_secondary', 'Неделя', 20],
  ])
})

test('both programs report a subscription as one', async () => {
  const env = await signedIn()
  const { report, usage } = await codexReport('codex', env)
  expect(assessAvailability('codex', report, usage)).toMatchObject({ status: 'available', plan: 'plus' })
  const usageOfClaude = { five_hour: { utilization: 1 } }
  const claude = await claudeReport('claude', env)
  expect(assessAvailability('claude', claude, usageOfClaude)).toMatchObject({ status: 'available', plan: 'max' })
  const other = await claudeReport('claude', { ...env, HOME: join(env.HOME, 'nobody') })
  expect(assessAvailability('claude', other, usageOfClaude)).toMatchObject({ status: 'login-required' })
})
