import { closeSync, fsyncSync, mkdtempSync, openSync, rmSync, statSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  activateProfile,
  createKeyStore,
  createSettingsFile,
  createStateStore,
  markInstanceAlive,
  readRegistry,
} from '#main/platform'

const PANES = 500
const PANES_IN_WORKSPACE = 10
const RUNS = 50

const pane = (id: string) => ({
  id,
  agent: 'claude',
  title: 'Исправить вход через почту',
  cwd: '/home/user/projects/shop/packages/web',
  agentSessionId: '0b8f1c52-6f0e-4a3e-9a39-0f6a4c1d7e21',
  layout: { x: 120, y: 80, w: 720, h: 480 },
})
const state = {
  version: 2,
  workspaces: Array.from({ length: PANES / PANES_IN_WORKSPACE }, (_, index) => ({
    id: `w${index}`,
    name: `Проект ${index}`,
    root: '/home/user/projects/shop',
    panes: Array.from({ length: PANES_IN_WORKSPACE }, (__, place) => pane(`w${index}-p${place}`)),
  })),
}

async function measure(name: string, action: () => unknown) {
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now()
    await action()
    times.push(performance.now() - start)
  }
  times.sort((a, b) => a - b)
  const ms = (part: number) => `${times[Math.floor(RUNS * part)]!.toFixed(1)} ms`
  console.log(`${name}: median ${ms(0.5)}, 95th percentile ${ms(0.95)}`)
}

const folder = mkdtempSync(join(tmpdir(), 'bench-files-'))
process.env.YELTO_DATA_DIR = folder
try {
  const userData = activateProfile(folder)
  const keychain = {
    available: () => false,
    encrypt: () => new Uint8Array(),
    decrypt: () => '',
  }
  const store = createStateStore(userData)
  await measure(`save of a state of ${PANES} panes`, () => {
    store.saveState(state)
    return store.flush()
  })

  const bytes = Buffer.alloc(statSync(store.statePath()).size, ' ')
  await measure('the same bytes written and flushed, and nothing else', () => {
    const file = openSync(join(folder, 'plain'), 'w')
    writeSync(file, bytes)
    fsyncSync(file)
    closeSync(file)
  })

  await createSettingsFile({ folder: userData, keychain }).saveSettings({ onboarded: true })
  await measure('file work of a start', async () => {
    markInstanceAlive('0.0.0')
    readRegistry()
    createKeyStore({ folder, keychain }).storedSecretEnv()
    await createSettingsFile({ folder: userData, keychain }).loadSettings()
    await createStateStore(userData).loadState()
  })
} finally {
  rmSync(folder, { recursive: true })
}
