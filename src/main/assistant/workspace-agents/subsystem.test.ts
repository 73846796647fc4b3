import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { yeltoPath } from '#main/base/platform'
import { noWorkspaces } from '#main/base/platform/testing'
import { testSettings } from '#main/programs/terminals/testing'
import { silentSpeaker } from '#main/voice/testing'
import type { WorkspaceAgentMode } from '#shared/assistant'
import { createWorkspaceAgents } from './subsystem.ts'

/** The application starts while the pane `p` has this task, and its program lives on; `tell` brings the news of panes. */
function startWith(task: object, mode: WorkspaceAgentMode, leavesWork = () => false, livesOn = true) {
  const write = (name: string, value: object) => {
    const path = yeltoPath('yelt-agent', name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, JSON.stringify(value))
  }
  const sent = { workspaceId: 'w', task: 'раз', title: 'Агент', sentAt: Date.now(), delivered: true }
  write('workspaces.json', { w: { mode, log: [{ id: 'l', at: 1, kind: 'user', text: 'раз' }] } })
  write('pending.json', { p: [{ ...sent, ...task }] })

  const listeners = new Map<string, (...news: unknown[]) => void>()
  const on = (name: string, listener: () => void) => listeners.set(name, listener)
  const service = createWorkspaceAgents({
    settings: testSettings(),
    stored: { on: () => () => {}, state: noWorkspaces },
    shell: { broadcast: () => {}, inPage: fakePage() },
    terminals: { on, has: () => true } as never,
    network: {
      envForProvider: async () => ({}),
      choicesMade: () => 0,
      getPolicy: () => ({ mode: 'system', defaultProxyId: '', requireVpn: false, claudeAccountId: '' }),
    },
    harness: { on, statusEventOf: () => undefined } as never,
    continuation: { goesOn: () => false, isOffered: () => false },
    sleep: { leavesWork: () => leavesWork() },
    limitFallback: { goesOn: () => false },
    paneHands: { on: () => () => {}, submit: async () => ({ ok: true }) },
    speaker: silentSpeaker,
  })
  const tell = (name: string, ...news: unknown[]) => listeners.get(name)?.(...news)
  if (livesOn) tell('adopted', 'p')
  else tell('spawned', { options: { paneId: 'p' } })
  return { service, tell }
}

test('a task whose pane tells its end before the window has opened is reported all the same', () => {
  const { service, tell } = startWith({ requestId: 'r' }, 'agent')
  const report = vi.fn()
  service.on('report', report)
  tell('unanswered', 'p', 'stopped')
  for (const { run } of service.start) run()
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ requestId: 'r', error: expect.any(String) }))
})

test('what a command comes to that has worked on after the turn of its task stands in the log too', () => {
  let goesOnLater = false
  const { service, tell } = startWith({}, 'terminals', () => goesOnLater)
  for (const { run } of service.start) run()
  for (const [answer, leavesWork] of [
    ['запустил', true],
    ['собрано', false],
    ['другое', false],
  ] as const) {
    goesOnLater = leavesWork
    tell('answered', 'p', answer)
  }
  const { log } = service.requests['yeltWs:get']('w')
  expect(log.flatMap((entry) => (entry.kind === 'result' ? entry.text : []))).toEqual(['запустил', 'собрано'])
})

test.each([
  ['lives on', true, ['готово']],
  ['has ended with the application', false, []],
])('the next answer of a pane is that to its task when its program %s', (_, livesOn, results) => {
  const { service, tell } = startWith({}, 'terminals', undefined, livesOn)
  for (const { run } of service.start) run()
  tell('answered', 'p', 'готово')
  const { log } = service.requests['yeltWs:get']('w')
  expect(log.flatMap((entry) => (entry.kind === 'result' ? entry.text : []))).toEqual(results)
})
