import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createBridgeThread } from './thread.ts'

/** Ends at the first word about a new view. */
const FRAGILE = `
const { parentPort } = require('node:worker_threads')
parentPort.on('message', ({ id, call }) => {
  if (call === 'show') process.exit(1)
  parentPort.postMessage({ id, answer: null })
})`

test('a bridge that ended comes back on its port, until it is closed', async () => {
  const dist = mkdtempSync(join(tmpdir(), 'bridge-'))
  onTestFinished(() => removeFolder(dist))
  writeFileSync(join(dist, 'router-bridge.js'), FRAGILE)
  const nothing = async () => ''
  const host = { way: async () => null, key: nothing, refreshKey: nothing, onTurn() {} }
  const view = () => ({ baseUrl: '', model: '', token: '', status: { balanceKop: 0, models: [], topupUrl: '', at: 0 } })
  const bridge = createBridgeThread(dist, host, view)
  await bridge.listen(53_100)

  await bridge.show?.()
  expect(bridge.port()).toBe(0)
  await vi.waitFor(() => expect(bridge.port()).toBe(53_100))
  await bridge.close()
  expect(bridge.port()).toBe(0)
})
