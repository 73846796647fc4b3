// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import {
  applyFrame,
  countUnread,
  ensureProfiles,
  followCommunity,
  LOBBY_CHAT,
  lookAtChat,
  openChat,
  openDm,
  useCommunity,
} from './index.ts'

const store = useCommunity.getState
const fresh = store()
const rtRequest = vi.fn(
  async ({ t }: { t: string; users?: number[] }): Promise<unknown> => ({ ok: true, data: t === 'history' ? [] : null }),
)

const message = (seq: number, more = {}) => ({
  chat: 'c1',
  id: `m${seq}`,
  seq,
  author: 2,
  text: `${seq}`,
  at: seq,
  ...more,
})
const chat = { id: 'c1', kind: 'group', title: 'Клуб', seq: 1, readSeq: 1 }
const countNow = () => countUnread(store().chats)
const say = (t: string, frame = {}) => applyFrame({ t, ...frame })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  useCommunity.setState({ ...fresh }, true)
  fakeBridge({ rtRequest } as never)
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  say('welcome', { me: { id: 1, nick: 'anna' }, chats: [chat], caps: ['games.v2'] })
})
afterEach(() => {
  // What still waits belongs to this test.
  vi.runAllTimers()
  vi.useRealTimers()
  rtRequest.mockClear()
})

const asked = (t: string) => rtRequest.mock.calls.filter(([frame]) => frame.t === t).map(([frame]) => frame)

test.each([
  ['from another, in a chat that no view shows', { author: 2 }, 'other', 1],
  ['from another, in a chat that is looked at', { author: 2 }, 'c1', 0],
  ['of my own', { author: 1 }, 'other', 0],
])('a message %s', (_, more, shown, unread) => {
  const leave = lookAtChat(shown)
  say('msg', { msg: message(2, more) })
  expect(countNow()).toBe(unread)
  expect(store().msgs.c1).toBeUndefined()
  expect(asked('read')).toHaveLength(shown === 'c1' ? 1 : 0)
  leave()
  say('msg', { msg: message(3) })
  expect(countNow()).toBe(unread + 1)
})

test('what came while the window was away is read when it has the focus again', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const end = followCommunity()
  const leave = lookAtChat('c1')
  say('msg', { msg: message(2) })
  await openChat('c1')
  expect(countNow()).toBe(1)
  window.dispatchEvent(new Event('focus'))
  expect(countNow()).toBe(0)
  leave()
  end()
})

test('a history that failed is asked for again, and nothing that came meanwhile is lost', async () => {
  rtRequest.mockResolvedValueOnce({ ok: false, code: 'offline', message: 'Нет связи' })
  await openChat('c1')
  expect([store().msgs.c1, store().missed]).toEqual([undefined, { c1: true }])
  rtRequest.mockImplementationOnce(async () => {
    say('msg', { msg: message(3, { text: 'секрет' }) })
    say('msg.update', { msg: message(3, { text: 'взято назад' }) })
    return { ok: true, data: [message(2), message(1)] }
  })
  await openChat('c1')
  expect(store().msgs.c1?.map(({ seq }) => seq)).toEqual([1, 2, 3])
  expect(store().full.c1).toBe(true)
  say('msg.update', { msg: message(2, { text: 'иначе' }) })
  expect(store().msgs.c1?.map(({ text }) => text)).toEqual(['1', 'иначе', 'взято назад'])
})

test('what was changed while the connection was away is read when the chat is looked at again', async () => {
  const bridge = fakeBridge({ rtRequest } as never)
  const end = followCommunity()
  const answerWith = (text: string) => rtRequest.mockResolvedValueOnce({ ok: true, data: [message(1, { text })] })
  answerWith('секрет')
  await openChat('c1')
  lookAtChat('c1')()
  expect(asked('history')).toHaveLength(1)
  bridge.emit('onRtStatus', { state: 'online' })
  answerWith('')
  const leave = lookAtChat('c1')
  await vi.waitFor(() => expect(store().msgs.c1).toMatchObject([{ text: '' }]))
  lookAtChat('c1')()
  expect(asked('history')).toHaveLength(2)
  leave()
  end()
})

test('the list of chats shows the last message as its author has left it', async () => {
  const last = () => store().chats.c1?.last?.text
  say('msg', { msg: message(5, { text: 'секрет' }) })
  say('msg.update', { msg: message(5, { text: 'без секрета' }) })
  expect(last()).toBe('без секрета')
  rtRequest.mockResolvedValueOnce({ ok: true, data: [message(4), message(5, { text: '', deleted: true })] })
  await openChat('c1')
  expect(last()).toBe('удалено')
  say('msg.update', { msg: message(4, { text: 'прежнее' }) })
  expect(last()).toBe('удалено')
})

test('what was missed and read elsewhere stays read', () => {
  say('chat', { chat: { ...chat, seq: 9, readSeq: 9, last: { seq: 9, author: 2, text: 'последнее', at: 9 } } })
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  for (const [seq, author] of [
    [5, 1],
    [6, 2],
  ])
    say('msg', { msg: message(seq!, { author }) })
  expect(countNow()).toBe(0)
  expect(store().chats.c1?.last?.text).toBe('последнее')
})

test.each([
  ['a sign-out', () => {}, 'signin'],
  ['the switch in the settings', () => {}, 'off'],
  ['another user', () => say('welcome', { me: { id: 2 }, chats: [] }), 'online'],
] as const)('%s leaves nothing of the last user', async (_, happens, state) => {
  const bridge = fakeBridge({ rtRequest } as never)
  const end = followCommunity()
  await openChat('c1')
  say('match', { match: { id: 'm', seats: [] } })
  happens()
  bridge.emit('onRtStatus', { state })
  expect(store()).toMatchObject({ chats: {}, msgs: {}, matches: {}, activeChat: LOBBY_CHAT })
  end()
})

test('the card of a pane that was closed is not on air any more', () => {
  const bridge = fakeBridge({ rtRequest } as never)
  const end = followCommunity()
  const card = { kind: 'pane', room: 'r', owner: 1, geom: { x: 0, y: 0, w: 400, h: 280 }, live: true }
  for (const id of ['i1', 'i2']) say('room.item', { item: { ...card, id } })
  for (const id of ['i1', 'unknown']) bridge.emit('onRtLiveStopped', id)
  expect(asked('room.put')).toMatchObject([{ room: 'r', item: { id: 'i1', live: false } }])
  end()
})

test('who is online when the connection begins', async () => {
  const boris = { profile: { id: 2, nick: 'boris' }, status: 'busy', work: { project: 'Магазин' } }
  rtRequest.mockResolvedValueOnce({ ok: true, data: [boris, { profile: null }] })
  say('welcome', { me: { id: 1 }, chats: [] })
  await vi.waitFor(() => expect(store().presence).toEqual({ 2: { status: 'busy', work: { project: 'Магазин' } } }))
  expect(store().profiles[2]?.nick).toBe('boris')

  // Boris left while there was no connection, and Vera came while the answer was on its way.
  rtRequest.mockImplementationOnce(async () => {
    say('presence', { user: 3, status: 'busy', work: null })
    return { ok: true, data: [] }
  })
  say('welcome', { me: { id: 1 }, chats: [] })
  await vi.waitFor(() => expect(Object.keys(store().presence)).toEqual(['3']))
})

test('until a direct chat is open, no other one is', async () => {
  useCommunity.setState({ activeChat: 'c1' })
  rtRequest.mockImplementationOnce(async () => {
    expect(store().activeChat).toBe('')
    return { ok: true, data: { id: 'd1', kind: 'dm', peer: 2, seq: 0, readSeq: 0 } }
  })
  await openDm(2)
  expect(store().activeChat).toBe('d1')
  rtRequest.mockResolvedValueOnce({ ok: false, code: 'offline', message: 'Нет связи' })
  await expect(openDm(3)).rejects.toThrow('Нет связи')
  expect(store().activeChat).toBe('d1')
})

test('many unknown users are asked for in one request', () => {
  vi.runAllTimers()
  rtRequest.mockClear()
  ensureProfiles(Array.from({ length: 300 }, (_, i) => i + 10))
  vi.advanceTimersByTime(60)
  expect(asked('profile.get').map(({ users }) => users?.length)).toEqual([200])
})

test('whatever strangers send, the store keeps its shape', () => {
  const wrong = [
    null,
    5,
    'x',
    [],
    {},
    { id: '__proto__' },
    { id: 'constructor', seq: 'x', kind: 9 },
    { chat: 'toString' },
  ]
  const types = ['welcome', 'msg', 'msg.update', 'chat', 'chat.gone', 'read', 'typing', 'presence', 'profile', 'match']
  const rooms = ['room.item', 'room.item.gone', 'room.frame', 'room.suggestion', 'constructor', '__proto__']
  for (const t of [...types, ...rooms]) {
    for (const value of wrong) {
      const fields = [
        'me',
        'msg',
        'chat',
        'chats',
        'caps',
        'user',
        'seq',
        'profile',
        'match',
        'say',
        'room',
        'item',
        'frame',
      ]
      say(t, Object.fromEntries([...fields, 'suggestion', 'status'].map((field) => [field, value])))
    }
  }
  expect(store().chats).toEqual({})
  expect(store().matches).toEqual({})
  expect(store().activeChat).toBe(LOBBY_CHAT)
  expect(countNow()).toBe(0)
})
