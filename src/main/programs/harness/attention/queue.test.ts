import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import type { AttentionItem } from '#shared/programs/harness'
import { type AttentionInput, AttentionQueue } from './queue.ts'

let queue: AttentionQueue
let announced: AttentionItem[][]
let news: string[]

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
  announced = []
  queue = new AttentionQueue(systemClock)
  news = []
  queue.initAttention({
    broadcast: (items) => announced.push(items),
    pushed: ({ refId }, isNews) => isNews && news.push(refId),
    goesOn() {},
  })
})
afterEach(() => void vi.useRealTimers())

const push = (refId: string, more: Partial<AttentionInput> = {}) =>
  queue.attentionPush({ kind: 'pane', refId, title: 'Терминал', text: refId, reason: 'waiting', ...more })
const ids = () => queue.attentionList().map(({ id }) => id)

it('holds one waiting item for a pane or chat, which any newer item ends', () => {
  push('p', { text: 'первое' })
  push('p', { text: 'второе', title: 'x'.repeat(200) })
  expect(queue.attentionList()).toMatchObject([{ id: 'w-pane:p', text: 'второе', title: 'x'.repeat(120), seen: false }])
  push('c', { kind: 'chat', reason: 'question', ts: 2000 })
  push('c', { kind: 'chat', reason: 'done', ts: 3000 })
  expect(ids()).toEqual(['n-1-2bc', 'w-pane:p'])
  queue.attentionDropWaiting('pane', 'p')
  expect(queue.attentionList()).toMatchObject([{ id: 'n-1-2bc', seen: false }])
  queue.attentionDropWaiting('chat', 'c')
  expect(queue.attentionList()).toMatchObject([{ id: 'n-1-2bc', seen: true }])
})

it('tells once of what waits, until it no longer does, and of every notice', () => {
  push('p')
  push('p', { text: 'подробности' })
  push('q')
  queue.attentionDropWaiting('pane', 'p')
  push('p')
  push('c', { kind: 'chat', reason: 'question' })
  push('c', { kind: 'chat', reason: 'done' })
  push('c', { kind: 'chat', reason: 'done' })
  expect(news).toEqual(['p', 'q', 'p', 'c', 'c', 'c'])
})

it('drops notices for want of room, those already seen first, and nothing that waits', () => {
  for (let n = 0; n < 200; n++) push(`c${n}`, { kind: 'chat', reason: 'done', ts: n })
  const seen = ids().slice(0, 10)
  queue.attentionAck(seen)
  for (let n = 200; n < 250; n++) push(`c${n}`, { kind: 'chat', reason: 'error', ts: n })
  expect(ids()).toHaveLength(200)
  expect(ids().filter((id) => seen.includes(id))).toEqual([])
  expect(queue.attentionList().at(-1)?.ts).toBe(40)
  for (let n = 0; n < 300; n++) push(`p${n}`)
  expect(ids()).toHaveLength(300)
})

it('announces changes together, and only changes', () => {
  for (let n = 0; n < 5; n++) push(`p${n}`)
  vi.advanceTimersByTime(50)
  expect(announced.map((items) => items.map(({ refId }) => refId))).toEqual([['p4', 'p3', 'p2', 'p1', 'p0']])

  queue.attentionAck(['w-pane:p1'])
  vi.advanceTimersByTime(50)
  queue.attentionAck(['w-pane:p1', 'unknown'])
  queue.attentionDropWaiting('pane', 'unknown')
  vi.advanceTimersByTime(50)
  expect(announced).toHaveLength(2)
  expect(announced[0]?.some(({ seen }) => seen)).toBe(false)

  queue.attentionClear()
  queue.attentionClear()
  vi.advanceTimersByTime(500)
  expect(announced.slice(2)).toEqual([[]])
})
