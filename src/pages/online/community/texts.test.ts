// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import type { CommunityChat, CommunityMessage } from '#shared/online/community'
import { dayLabel, findChats, isGrouped, lastLine, presenceLine, startsDay, time } from './texts.ts'

const at = (text: string) => new Date(text).getTime()
const NOW = at('2026-03-02T12:00')

test.each([
  ['2026-03-02T00:05', '00:05', 'Сегодня'],
  ['2026-03-01T23:59', '1 мар.', 'Вчера'],
  ['2026-02-28T12:00', '28 февр.', '28 февраля'],
  ['2025-12-31T12:00', '31 дек.', '31 декабря 2025 г.'],
])('%s reads "%s", and its day "%s"', (moment, short, day) => {
  expect([time(at(moment), NOW), dayLabel(at(moment), NOW)]).toEqual([short, day])
})

const message = (moment: string, more: Partial<CommunityMessage> = {}): CommunityMessage => ({
  chat: 'c',
  seq: 1,
  id: 'm',
  author: 2,
  text: '',
  at: at(moment),
  ...more,
})

test.each([
  ['three minutes later', message('2026-03-02T10:03'), true],
  ['five minutes later', message('2026-03-02T10:05'), false],
  ['of somebody else', message('2026-03-02T10:01', { author: 3 }), false],
  ['an answer', message('2026-03-02T10:01', { replyTo: 1 }), false],
])('a message %s', (_, next, grouped) => {
  expect(isGrouped(next, message('2026-03-02T10:00'))).toBe(grouped)
})

test('midnight parts two messages', () => {
  const [before, after] = [message('2026-03-01T23:59'), message('2026-03-02T00:01')]
  expect([startsDay(after, before), isGrouped(after, before)]).toEqual([true, false])
})

const last = (moment: number, more = {}) => ({ seq: 1, author: 2, text: 'привет', at: moment, ...more })
const chat = (id: string, more: Partial<CommunityChat> = {}): CommunityChat => ({
  id,
  kind: 'group',
  title: id,
  seq: 1,
  readSeq: 0,
  ...more,
})
const boris = { 2: { id: 2, nick: 'boris' } }

test('the common chat comes first, then the newest; capitals find the same', () => {
  const chats = {
    old: chat('old', { title: 'Клуб старый', last: last(1) }),
    none: chat('none', { title: 'Другое' }),
    new: chat('new', { title: 'клуб новый', last: last(2) }),
    all: chat('all', { title: 'Клуб всех', kind: 'public' }),
    dm: chat('dm', { kind: 'dm', peer: 2 }),
  }
  expect(findChats(chats, 'КЛУБ', {}).map(({ id }) => id)).toEqual(['all', 'new', 'old'])
  expect(findChats(chats, 'bor', boris).map(({ id }) => id)).toEqual(['dm'])
})

test.each([
  [chat('a', { about: 'пишем код' }), 'пишем код'],
  [chat('a', { last: last(1, { author: 1 }) }), 'Вы: привет'],
  [chat('a', { last: last(1, { text: '' }) }), '@boris: карточка'],
  [chat('a', { kind: 'dm', last: last(1) }), 'привет'],
])('the line under a chat', (shown, line) => expect(lastLine(shown, 1, boris)).toBe(line))

test.each([
  ['busy', null, 'агент работает'],
  ['away', undefined, 'отошёл'],
  ['constructor', null, 'в сети'],
  [
    'busy',
    { project: 'Магазин', agents: [{ status: 'working' }, null, { status: 'idle' }] },
    '📁 Магазин · 1 работают',
  ],
  ['busy', { project: { toString: 1 }, emoji: '🛒', agents: 5 }, '🛒  · 0 работают'],
])('status "%s" with the work %j', (status, work, line) => expect(presenceLine(status, work)).toBe(line))
