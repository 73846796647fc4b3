import { vi } from 'vitest'
import type { Settings } from '#main/platform'
import { createTestTerminals } from '#main/terminals/testing'
import { launchServices } from './launch-services.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'
import { createHarness, type HarnessDeps } from './subsystem.ts'

const unused = () => {
  throw new Error('Nothing is stored in this test')
}

/** Harness and terminals with real programs, without windows and stored files. */
export function createTestHarness(settings: Settings) {
  const shell = { broadcast: vi.fn(), inPage: vi.fn<HarnessDeps['shell']['inPage']>(async () => ({ ok: true })) }
  const buildSpawnSpec = createBuildSpawnSpec(launchServices({ storedSecretEnv: () => ({}) }))
  const terminals = createTestTerminals([], { settings, buildSpawnSpec })
  const stored: HarnessDeps['stored'] = {
    on: () => () => {},
    keychain: { available: () => false, encrypt: unused, decrypt: unused },
    state: { loadState: unused },
  }
  return { shell, terminals, harness: createHarness({ settings, shell, stored, terminals }) }
}
