// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useChromeStore } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import type { AttentionItem } from '#shared/harness'
import { pane, workspace } from '../../../model/workspaces/testing.ts'
import { type Activity, connectViews } from '../around.ts'
import { gotoAttention, initAttention, useAttention } from './list.ts'
import { bellGroups } from './notify-bell.tsx'

const item = (id: string, more: Partial<AttentionItem> = {}): AttentionItem => ({
  id,
  kind: 'chat',
  refId: `ref-${id}`,
  title: id,
  text: '',
  reason: 'waiting',
  ts: 1,
  seen: false,
  ...more,
})

let announce: (items: AttentionItem[]) => void
const attentionAck = vi.fn(async () => {})
const went: string[] = []

beforeEach(() => {
  went.length = 0
  attentionAck.mockClear()
  useAttention.setState({ items: [], loaded: false })
  vi.stubGlobal('yelto', {
    attentionAck,
    attentionList: async () => [item('first')],
    onAttentionChanged: (callback: typeof announce) => {
      announce = callback
      return () => went.push('ended')
    },
  })
  connectViews({
    gotoPane: (workspaceId, paneId) => went.push(`pane ${workspaceId} ${paneId}`),
    openAgentChat: (agentId, chatId) => went.push(`agent ${agentId} ${chatId}`),
    openThread: (chatId) => went.push(`thread ${chatId}`),
  })
  useStore.setState({ workspaces: [workspace('w', [pane('p')])] })
})
afterEach(() => vi.unstubAllGlobals())

it('follows the list with one subscription, and an early change beats the first answer', async () => {
  const end = initAttention()
  expect(initAttention()).toBe(end)
  announce([item('newer')])
  await Promise.resolve()
  await Promise.resolve()
  expect(useAttention.getState().items.map(({ id }) => id)).toEqual(['newer'])
  useAttention.getState().ack('newer')
  expect([useAttention.getState().items[0]?.seen, attentionAck.mock.calls]).toEqual([true, [['newer']]])
  end()
  expect(went).toEqual(['ended'])
})

it('stays empty without the main process', () => {
  vi.stubGlobal('yelto', {})
  initAttention()()
  expect(useAttention.getState().loaded).toBe(false)
})

it.each([
  [{ kind: 'pane', refId: 'p' }, 'code', ['pane w p'], ''],
  [{ id: 'i', kind: 'pane', refId: 'gone' }, 'code', [], 'i'],
  [{ id: 'i', kind: 'chat', refId: 'c', agentId: 'a' }, 'agent', ['agent a c'], 'i'],
  [{ id: 'i', kind: 'chat', refId: 'c' }, 'chat', ['thread c'], 'i'],
] as const)('leads from %j to mode %s', (target, mode, places, acked) => {
  useChromeStore.setState({ mode: mode === 'code' ? 'chat' : 'code' })
  gotoAttention(target)
  expect([useChromeStore.getState().mode, went, attentionAck.mock.calls]).toEqual([mode, places, [[acked]]])
})

it('groups who waits, works and has finished', () => {
  const home = workspace('w')
  const of = (status: Activity['status'], count: number): Activity[] =>
    Array.from({ length: count }, (_, i) => ({ workspace: home, pane: pane(`${status}${i}`), status, since: 1 }))
  const chats = [
    item('asks', { reason: 'permission', seen: true }),
    item('ended', { reason: 'done' }),
    item('old', { reason: 'error', seen: true }),
  ]
  const { waitCount, total, finished, finishedChats } = bellGroups([...of('waiting', 1), ...of('idle', 7)], chats)
  expect([waitCount, total, finished.length, finishedChats.map(({ id }) => id)]).toEqual([2, 10, 5, ['ended']])
})
