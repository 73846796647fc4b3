// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { suppressFinishSound } from '#pages/model/pane-runtime'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { AgentCompletion, AgentStatusEvent, HarnessId } from '#shared/programs/harness'
import { type AppSettings, defaults } from '#shared/programs/settings'
import type { Pane, Workspace } from '#shared/window/state'
import { completionForNotice, initFinishSounds } from './watcher.ts'

const playSound = vi.hoisted(() => vi.fn())
vi.mock('#pages/model/sounds', async (load) => ({ ...(await load<object>()), playSound }))

const panes: Pane[] = [
  { id: 'agent', title: 'Агент', agent: 'claude' },
  { id: 'second', title: 'Второй', agent: 'claude' },
  { id: 'quiet', title: 'Тихий', agent: 'claude', sound: 'off' },
  { id: 'bell', title: 'Звонок', agent: 'claude', sound: 'bell' },
  { id: 'shell', title: 'Терминал', agent: 'shell' },
]
const work: Workspace = {
  id: 'w',
  name: 'Проект',
  root: '/w',
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  panes,
  activePaneId: 'agent',
}

let stop: () => void
let now = 0
const notifyShow = vi.fn()
const termDebug = vi.fn()
const lastResponse = vi.fn(async () => 'последние строки')

const completion = (id: string, more: Partial<AgentCompletion> = {}): AgentCompletion => ({
  id,
  text: 'Готово',
  agent: 'claude',
  ...more,
})
const turn = (paneId: string, id: string): AgentStatusEvent => ({
  paneId,
  status: 'idle',
  event: 'AgentTurnComplete',
  ts: 1,
  completion: completion(id),
})
const set = (settings: Partial<AppSettings>) => useSettingsStore.setState({ settings: { ...defaults, ...settings } })
const outcomes = () => termDebug.mock.calls.map(([{ why }]) => why)
let main: FakeBridge
const exit = (paneId: string) => main.emit('onPtyExit', { paneId, exitCode: 0 })

beforeEach(() => {
  // What the page remembers of a pane outlives a test.
  now += 60_000
  vi.useFakeTimers({ now })
  vi.clearAllMocks()
  main = fakeBridge({
    notifyShow,
    termDebug,
    lastResponse,
  })
  useStore.setState({ loaded: true, workspaces: [work], activeWorkspaceId: 'w', screen: 'workspace' })
  set({ soundOnFinish: true, notifyOnFinish: true })
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  stop = initFinishSounds()
})
afterEach(() => {
  stop()
  location.hash = ''
  vi.useRealTimers()
})

test('a finished turn sounds and makes a card once, however often it is told', async () => {
  set({ soundOnFinish: true, notifyOnFinish: true, notifyStickyUntilReply: true })
  main.emit('onAgentStatus', turn('agent', 'a1'))
  main.emit('onAgentStatus', turn('agent', 'a1'))
  main.emit('onAgentStatus', turn('second', 'a1'))
  main.emit('onAgentStatus', turn('agent', 'a2'))
  await vi.runAllTimersAsync()
  expect(playSound.mock.calls).toEqual(Array(3).fill(['ding', 0.6]))
  expect(notifyShow.mock.calls.map(([{ paneId }]) => paneId)).toEqual(['agent', 'second', 'agent'])
  const ts = Date.now()
  expect(notifyShow).toHaveBeenCalledWith({
    id: `agent:${ts}`,
    paneId: 'agent',
    title: 'Агент',
    workspace: 'Проект',
    text: 'Готово',
    reason: 'idle',
    sticky: true,
    ts,
  })
})

test.each<[what: string, paneId: string, settings: Partial<AppSettings>, outcome: string]>([
  ['the pane is silent', 'quiet', { soundOnFinish: true, notifyOnFinish: true }, 'muted'],
  ['the pane has a sound of its own', 'bell', {}, 'played'],
  ['only cards are wanted', 'agent', { notifyOnFinish: true }, 'card'],
  ['finished work makes no cards', 'agent', { notifyOnFinish: true, notifyDone: false }, 'muted'],
  ['all is on', 'agent', { soundOnFinish: true, notifyOnFinish: true }, 'played+card'],
])('when %s, the outcome is right', (what, paneId, settings, outcome) => {
  set(settings)
  main.emit('onAgentStatus', turn(paneId, what))
  expect(outcomes()).toEqual([outcome])
})

test('who looks at the pane hears less', () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  main.emit('onAgentStatus', turn('agent', 'seen'))
  expect(playSound.mock.calls[0]![1]).toBeCloseTo(0.21)
})

test('the end of a shell is news with its last words, that of an agent or right after other news is none', async () => {
  exit('agent')
  exit('shell')
  exit('shell')
  await vi.runAllTimersAsync()
  expect(outcomes()).toEqual(['played+card', 'too-soon'])
  expect(notifyShow).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ reason: 'exit', sticky: false, text: 'последние строки' }),
  )
})

test('a pane that the user closes stays silent, also while its last words are fetched', async () => {
  exit('shell')
  suppressFinishSound('shell')
  await vi.advanceTimersByTimeAsync(4999)
  expect(notifyShow).not.toHaveBeenCalled()
  exit('shell')
  await vi.advanceTimersByTimeAsync(1)
  exit('shell')
  expect(outcomes()).toEqual(['played+card', 'closed-by-user', 'played+card'])
  vi.clearAllMocks()
  suppressFinishSound('shell')
  vi.setSystemTime(0) // set back by more than the pause
  exit('shell')
  expect(outcomes()).toEqual(['played+card'])
})

test('the window of one workspace tells nothing', () => {
  location.hash = 'popout=w'
  main = fakeBridge()
  initFinishSounds()
  expect(main.listenerCount('onAgentStatus')).toBe(0)
})

test.each<[HarnessId | undefined, Partial<AgentStatusEvent>, boolean]>([
  ['claude', {}, true],
  ['claude', { completion: completion('1', { agent: 'generic' }) }, false],
  ['aider', { completion: completion('1', { agent: 'generic' }) }, true],
  ['codex', {}, false],
  [undefined, {}, false],
  ['claude', { event: 'Stop' }, false],
  ['claude', { status: 'working' }, false],
  ['claude', { completion: completion('1', { text: ' \n' }) }, false],
  ['claude', { completion: undefined }, false],
])('a turn of %s with %j counts: %s', (program, more, counts) => {
  expect(Boolean(completionForNotice({ ...turn('agent', '1'), ...more }, program))).toBe(counts)
})
