import { closeSync, fsyncSync, mkdtempSync, openSync, readFileSync, rmSync, statSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createMemoryKeychain } from '#desktop'
import {
  activateProfile,
  createKeyStore,
  createSettingsFile,
  createStateStore,
  markInstanceAlive,
  readRegistry,
} from '#main/base/platform'
import { SETTLED } from '../journeys/support/terminal.ts'
import { benchmark, sideBySide } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

const WORKSPACES = 50
const PANES = 10
const ROUNDS = 50

const time = async (work: () => unknown) => {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

await benchmark(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bench-files-'))
  process.env.YELTO_DATA_DIR = folder
  try {
    const userData = activateProfile(folder)
    const keychain = createMemoryKeychain()
    const store = createStateStore(userData)
    const state = stateOfShells('/home/user/projects/shop', WORKSPACES, PANES)
    const save = () => {
      store.saveState(state)
      return store.flush()
    }
    await save()
    await createSettingsFile({ folder: userData, keychain }).saveSettings(SETTLED)

    const bytes = Buffer.alloc(statSync(store.statePath()).size, ' ')
    const writeBytes = () => {
      const file = openSync(join(folder, 'plain'), 'w')
      writeSync(file, bytes)
      fsyncSync(file)
      closeSync(file)
    }
    const readAll = async () => {
      markInstanceAlive('0.0.0')
      readRegistry()
      createKeyStore({ folder, keychain }).storedSecretEnv()
      await createSettingsFile({ folder: userData, keychain }).loadSettings()
      await createStateStore(userData).loadState()
    }
    const readState = () => JSON.parse(readFileSync(store.statePath(), 'utf8'))

    const saves = await sideBySide(
      ROUNDS,
      () => time(save),
      () => time(writeBytes),
    )
    const starts = await sideBySide(
      ROUNDS,
      () => time(readAll),
      () => time(readState),
    )
    const panes = WORKSPACES * PANES
    return [
      { what: `Save of a state of ${panes} panes`, unit: 'ms', peer: 'the same bytes, flushed', ...saves },
      { what: 'File work of a start', unit: 'ms', peer: 'state.json read and parsed', ...starts },
    ]
  } finally {
    delete process.env.YELTO_DATA_DIR
    rmSync(folder, { recursive: true, maxRetries: 5 })
  }
})
