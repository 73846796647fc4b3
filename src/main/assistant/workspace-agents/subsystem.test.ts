import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { yeltoPath } from '#main/base/platform'
import { noWorkspaces } from '#main/base/platform/testing'
import { testSettings } from '#main/programs/terminals/testing'
import { silentSpeaker } from '#main/voice/testing'
import { createWorkspaceAgents } from './subsystem.ts'

test('a task whose pane tells its end before the window has opened is reported all the same', () => {
  const write = (name: string, value: object) => {
    const path = yeltoPath('yelt-agent', name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, JSON.stringify(value))
  }
  const task = { workspaceId: 'w', requestId: 'r', task: 'раз', title: 'Агент', sentAt: Date.now(), delivered: true }
  write('workspaces.json', { w: { log: [{ id: 'l', at: 1, kind: 'user', text: 'раз' }] } })
  write('pending.json', { p: [task] })

  const listeners = new Map<string, (...news: string[]) => void>()
  const on = (name: string, listener: () => void) => listeners.set(name, listener)
  const service = createWorkspaceAgents({
    settings: testSettings(),
    stored: { on: () => () => {}, state: noWorkspaces },
    shell: { broadcast: () => {}, inPage: fakePage() },
    terminals: { on, has: () => true } as never,
    network: { envForProvider: async () => ({}) },
    harness: { on, statusEventOf: () => undefined } as never,
    continuation: { goesOn: () => false, isOffered: () => false },
    renewal: { goesOn: () => false },
    paneHands: { on: () => () => {}, submit: async () => ({ ok: true }) },
    speaker: silentSpeaker,
  })
  const report = vi.fn()
  service.on('report', report)
  listeners.get('adopted')?.('p')
  listeners.get('unanswered')?.('p', 'stopped')
  for (const { run } of service.start) run()
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ requestId: 'r', error: expect.any(String) }))
})
