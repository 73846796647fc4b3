import { beforeEach, expect, test } from 'vitest'
import type { AgentPlan, AgentRunEvent } from '#shared/assistant'
import { flowIntents, flowLabel, flowPhase, useYeltFlow } from './packets.ts'

const flow = () => useYeltFlow.getState()
const prompt = (paneId: string, text = 'проверь') => [{ type: 'prompt' as const, paneId, text }]
const settle = (ok: boolean) => [{ type: 'settle' as const, ok }]

beforeEach(() => useYeltFlow.setState({ packets: [], spawned: [], origin: 'orb' }))

test('panes are born one after another, once each, and tasks follow their birth', () => {
  for (const pane of ['a', 'b', 'c', 'a']) flow().spawn('p', pane, undefined, '', 1000)
  flow().apply('p', prompt('b'), 1000)
  expect(flow().packets.map(({ paneId, startAt }) => [paneId, startAt])).toEqual([
    ['a', 1000],
    ['b', 1160],
    ['c', 1320],
    ['b', 1810],
  ])
})

test('a step lands what was sent before it, a failure everything', () => {
  flow().apply('p', prompt('a'), 1000)
  flow().apply('p', prompt('b'), 1100)
  flow().apply('p', settle(true), 1150)
  expect(flow().packets.map(({ settleAt }) => settleAt)).toEqual([1150, undefined])
  flow().apply('other', settle(false), 1200)
  expect(flow().packets.map(({ ok }) => ok)).toEqual([true, false])
})

test('a task waits at its pane until that works, but not for ever', () => {
  flow().apply('p', prompt('a'), 0)
  const phases = (...times: number[]) => times.map((now) => flowPhase(flow().packets[0]!, now).phase)
  expect(phases(-1, 0, 1100, 31_099, 31_100, 31_750)).toEqual(['pending', 'fly', 'wait', 'wait', 'land', 'gone'])
  flow().delivered('a', 5000)
  expect(phases(4999, 5000, 5650)).toEqual(['wait', 'land', 'gone'])
  flow().prune(5650)
  expect(flow().packets).toEqual([])
})

test('what an event asks for', () => {
  const event = (more: Partial<AgentRunEvent>) => ({ phase: 'step', step: 1, text: '', ...more }) as AgentRunEvent
  const plan = (more: Partial<AgentPlan>) => ({ actions: [], ...more }) as unknown as AgentPlan
  const ok = { type: 'settle', ok: true }
  const agent = plan({ mode: 'agent' })
  const sends = { type: 'prompt', paneId: 'a', workspaceId: undefined, text: 'команда' }
  expect(flowIntents(event({ paneId: 'a', tool: 'pane_send' }), agent, 'команда')).toEqual([ok, sends])
  expect(flowIntents(event({ paneId: 'a', tool: 'pane_send', say: true }), agent, 'команда')).toEqual([ok])
  expect(flowIntents(event({ paneId: 'a', tool: 'pane_output' }), agent, 'команда')).toEqual([ok])
  const steps = plan({ actions: [{ kind: 'sendPrompt', pane: '$1', text: 'раз' }] })
  expect(flowIntents(event({ paneId: 'a' }), steps, 'команда')).toEqual([ok, { ...sends, text: 'раз' }])
  expect(flowIntents(event({ phase: 'error' }), steps, '')).toEqual([{ type: 'settle', ok: false }])
})

test('labels are cut between words where that leaves enough', () => {
  const words = `${'а'.repeat(50)} ${'б'.repeat(30)}`
  expect(flowLabel(words)).toBe(`${'а'.repeat(50)}…`)
  expect(flowLabel('в'.repeat(80))).toBe(`${'в'.repeat(63)}…`)
  expect(flowLabel(' раз\n два ')).toBe('раз два')
})
