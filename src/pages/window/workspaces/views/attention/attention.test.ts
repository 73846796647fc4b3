// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { useChromeStore } from '#pages/model/modes'
import type { Activity } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { AttentionItem } from '#shared/programs/harness'
import { gotoAttention, initAttention, isOtherAttention, useAttention } from './list.ts'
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

const attentionAck = vi.fn(async () => {})
let main: FakeBridge

beforeEach(() => {
  attentionAck.mockClear()
  useAttention.setState({ items: [], loaded: false })
  main = fakeBridge({
    attentionAck,
    attentionList: async () => [item('first')],
  })
  useStore.setState({ workspaces: [workspace('w', [pane('p')])], activeWorkspaceId: undefined })
})
afterEach(() => vi.unstubAllGlobals())

it('follows the list with one subscription, and an early change beats the first answer', async () => {
  const end = initAttention()
  expect(initAttention()).toBe(end)
  main.emit('onAttentionChanged', [item('newer')])
  await Promise.resolve()
  await Promise.resolve()
  expect(useAttention.getState().items.map(({ id }) => id)).toEqual(['newer'])
  useAttention.getState().ack('newer')
  expect([useAttention.getState().items[0]?.seen, attentionAck.mock.calls]).toEqual([true, [['newer']]])
  end()
  expect(main.listenerCount('onAttentionChanged')).toBe(0)
})

it('stays empty without the main process', () => {
  fakeBridge()
  initAttention()()
  expect(useAttention.getState().loaded).toBe(false)
})

it.each([
  [{ kind: 'pane', refId: 'p' }, 'code', 'w', undefined],
  [{ id: 'i', kind: 'pane', refId: 'gone' }, 'code', undefined, 'i'],
  [{ id: 'i', kind: 'chat', refId: 'c', agentId: 'a' }, 'agent', undefined, 'i'],
  [{ id: 'i', kind: 'chat', refId: 'c' }, 'chat', undefined, 'i'],
] as const)('leads from %j to mode %s', (target, mode, shown, acked) => {
  useChromeStore.setState({ mode: mode === 'code' ? 'chat' : 'code' })
  gotoAttention(target)
  expect([useChromeStore.getState().mode, useStore.getState().activeWorkspaceId, attentionAck.mock.calls]).toEqual([
    mode,
    shown,
    acked ? [[acked]] : [],
  ])
})

it('marks what a pressed notice is about, and nothing else', () => {
  useAttention.setState({ items: [item('a', { refId: 'c' }), item('b', { refId: 'd' })] })
  gotoAttention({ kind: 'chat', refId: 'c' })
  expect(attentionAck.mock.calls).toEqual([['a']])
})

it('leads to the board from a task that has no chat yet', () => {
  useChromeStore.setState({ mode: 'chat' })
  gotoAttention({ kind: 'chat', refId: '' })
  expect([useChromeStore.getState().mode, useStore.getState().screen]).toEqual(['code', 'dashboard'])
})

it('leaves a chat to the main window, where this one has no place for it', () => {
  const notifyActivate = vi.fn()
  fakeBridge({ attentionAck, notifyActivate })
  location.hash = 'popout=w'
  useChromeStore.setState({ mode: 'code' })
  gotoAttention({ id: 'i', kind: 'chat', refId: 'c', agentId: 'a' })
  location.hash = ''
  expect(notifyActivate.mock.calls).toEqual([['', { kind: 'chat', id: 'c', agentId: 'a' }]])
  expect(useChromeStore.getState().mode).toBe('code')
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

it('lists a phone that waits and an offer to an agent at rest beside the chats, and no agent twice', () => {
  const event = { event: 'Test', ts: 1 }
  const statuses = {
    'ref-agent': { paneId: 'ref-agent', status: 'waiting', ...event },
    'ref-rests': { paneId: 'ref-rests', status: 'idle', ...event },
  } as const
  const asks = [item('chat'), ...['phone', 'agent', 'rests'].map((id) => item(id, { kind: 'pane' }))]
  expect(asks.filter((each) => isOtherAttention(each, statuses)).map(({ refId }) => refId)).toEqual([
    'ref-chat',
    'ref-phone',
    'ref-rests',
  ])
})
