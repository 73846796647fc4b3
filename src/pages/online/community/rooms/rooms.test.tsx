// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { applyFrame, useCommunity } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import type { RoomItem, RtAnswer, RtFrame } from '#shared/online/community'
import { boxOf, freePlace, letterSize, nextPlace } from './places.ts'
import { RoomView } from './room-view.tsx'

const community = useCommunity.getState()
const calls: unknown[] = []
let refused = ''
/** Requests of this kind get no answer until it is called. */
let waiting = ''
let answer = () => {}
const rtPaste = vi.fn(async () => true)

const room = { id: 'r', kind: 'room' as const, title: 'Комната', seq: 0, readSeq: 0, members: 2 }
const geom = { x: 0, y: 0, w: 400, h: 280 }
const card: RoomItem = {
  id: 'theirs',
  room: 'r',
  kind: 'pane',
  owner: 2,
  geom,
  pane: { agent: 'codex', title: 'Тесты', status: 'idle' },
}

const store = () => useCommunity.getState()
const items = () => store().rooms.r ?? []

/** The service pushes what was put. */
async function rtRequest(frame: RtFrame): Promise<RtAnswer> {
  const item = frame.item as RoomItem
  if (frame.room === 'slow') return new Promise(() => {})
  if (frame.t === 'room.items') return { ok: true, data: [{ ...card, id: 'old', owner: 1 }, card] }
  if (frame.t !== 'profile.get') calls.push(frame.t === 'room.put' ? `put, live ${item.live}` : frame.t)
  if (frame.t === waiting) {
    await new Promise<void>((resolve) => {
      answer = resolve
    })
  }
  if (frame.t === refused) return { ok: false, code: 'x', message: 'Отказ' }
  if (frame.t === 'room.put') applyFrame({ t: 'room.item', item: { ...item, room: 'r', owner: 1 } })
  return { ok: true, data: null }
}

beforeEach(async () => {
  calls.length = 0
  refused = ''
  waiting = ''
  rtPaste.mockResolvedValue(true)
  useCommunity.setState({ ...community, me: { id: 1, nick: 'anna' } }, true)
  const pane = { id: 'p1', agent: 'shell' as const, title: 'Сборка', geom: { ...geom, z: 0 } }
  const workspace = { id: 'w', name: 'Проект', root: '/w', panes: [pane], layout: null, createdAt: 1, updatedAt: 1 }
  useStore.setState({ workspaces: [workspace] })
  fakeBridge({
    rtRequest,
    rtPaste,
    rtLive: async ({ paneId, on }) => {
      calls.push(`stream of "${paneId}" ${on}`)
      return on
    },
    notifyShow: ({ title, workspace }) => void calls.push(`${workspace}: ${title}`),
  })
  await renderPage(null)
  await renderPage(<RoomView chat={room} />)
})

async function putPane() {
  await press('Выложить панель')
  await press('📁 Проект · Сборка')
  return items().at(-1)!
}
const own = () => screen.getByRole('article', { name: 'Сборка' })
const pressIn = (box: HTMLElement, name: string) =>
  act(async () => void fireEvent.click([...box.querySelectorAll('button')].find((each) => each.textContent === name)!))

test('a screen is hidden even when the service refuses to hear of it', async () => {
  expect((await putPane()).geom).toEqual({ x: 860, y: 20, w: 400, h: 280 })
  await pressIn(own(), 'Показать экран')
  refused = 'room.put'
  await pressIn(own(), 'Скрыть экран')
  expect(calls).toEqual([
    'put, live false',
    'put, live true',
    'stream of "p1" true',
    'stream of "" false',
    'put, live false',
  ])
  screen.getByText('Отказ')
})

test('a screen is hidden at once while the service answers nothing, and a late answer does not show it again', async () => {
  await putPane()
  await pressIn(own(), 'Показать экран')
  waiting = 'room.put'
  await press('Выложить панель')
  await press('📁 Проект · Сборка')
  calls.length = 0
  await pressIn(own(), 'Скрыть экран')
  expect(calls[0]).toBe('stream of "" false')
  expect(own().dataset.live).toBe('false')

  await pressIn(own(), 'Показать экран')
  const late = answer
  await act(async () => applyFrame({ t: 'room.item', item: { ...items().at(-1)!, live: true } }))
  await pressIn(own(), 'Скрыть экран')
  calls.length = 0
  await act(async () => late())
  expect(calls).toEqual([])
})

test('whoever leaves before his screen is shown is told so when it is', async () => {
  useCommunity.setState({ chats: { r: room } })
  await putPane()
  waiting = 'room.put'
  await pressIn(own(), 'Показать экран')
  await renderPage(null)
  calls.length = 0
  await act(async () => answer())
  expect(calls).toEqual(['stream of "p1" true', 'Комната «Комната»: Экран панели «Сборка»'])
})

test('whoever leaves a room in which his screen is shown is told so', async () => {
  useCommunity.setState({ chats: { r: room } })
  await putPane()
  await pressIn(own(), 'Показать экран')
  await renderPage(null)
  expect(calls.at(-1)).toBe('Комната «Комната»: Экран панели «Сборка»')

  await renderPage(<RoomView chat={room} />)
  await putPane()
  await pressIn(own(), 'Показать экран')
  await pressIn(own(), 'Скрыть экран')
  calls.length = 0
  await renderPage(null)
  expect(calls).toEqual([])
})

test('a card that was put elsewhere has no screen to show here', async () => {
  await press('Показать экран')
  screen.getByText('Включить экран можно только для панели, выложенной из этого окна')
  expect(calls).toEqual([])
})

test('a room is asked for its cards before the last one has answered, and again after a lost connection', async () => {
  await renderPage(<RoomView chat={{ ...room, id: 'slow' }} />)
  await renderPage(<RoomView chat={{ ...room, id: 'next' }} />)
  expect(store().rooms.next).toHaveLength(2)
  await act(async () => useCommunity.setState({ rooms: {}, status: { state: 'online' } }))
  expect(store().rooms.next).toHaveLength(2)
})

test('a prompt for somebody waits until it is sent', async () => {
  const field = () => screen.getByLabelText<HTMLTextAreaElement>('Промпт')
  await press('Предложить промпт')
  await act(async () => void fireEvent.change(field(), { target: { value: 'ls' } }))
  await press('Отмена')
  await press('Предложить промпт')
  expect(field().value).toBe('ls')
  refused = 'room.suggest'
  await press('Предложить')
  expect(field().value).toBe('ls')
  refused = ''
  await press('Предложить')
  expect(field().value).toBe('')
})

test('a suggestion stays until the pane has taken it', async () => {
  const { id } = await putPane()
  const suggest = (item: string, suggestion: string) =>
    act(async () => {
      const fields = { id: suggestion, room: 'r', item, from: 2, text: 'ls', status: 'pending' }
      applyFrame({ t: 'room.suggestion', suggestion: fields })
    })
  await suggest('theirs', 's0')
  expect(screen.queryByRole('article', { name: 'Предложение' })).toBeNull()
  await suggest(id, 's1')
  rtPaste.mockResolvedValueOnce(false)
  await press('Вставить в панель (без Enter)')
  screen.getByText(/^Программа панели спит/)
  expect(calls).not.toContain('room.answer')
  refused = 'room.answer'
  await press('Вставить в панель (без Enter)')
  refused = ''
  await press('Вставить в панель (без Enter)')
  expect(rtPaste.mock.calls).toEqual([
    ['p1', 'ls'],
    ['p1', 'ls'],
  ])
  expect(calls).toContain('room.answer')
  expect(screen.queryByRole('article', { name: 'Предложение' })).toBeNull()
})

test('a double click takes one suggestion, not also the one that moves up', async () => {
  rtPaste.mockClear()
  const { id } = await putPane()
  for (const text of ['ls', 'rm x']) {
    const suggestion = { id: text, room: 'r', item: id, from: 2, text, status: 'pending' }
    await act(async () => applyFrame({ t: 'room.suggestion', suggestion }))
  }
  for (const detail of [1, 2]) {
    const [first] = screen.getAllByRole('button', { name: 'Вставить в панель (без Enter)' })
    await act(async () => void fireEvent.click(first!, { detail }))
  }
  expect(rtPaste.mock.calls).toEqual([['p1', 'ls']])
})

test('cards lie in three columns, and no stranger can put one out of reach', () => {
  expect([0, 1, 2, 3].map((count) => nextPlace(count)).map(({ x, y }) => [x, y])).toEqual([
    [20, 20],
    [440, 20],
    [860, 20],
    [20, 320],
  ])
  // The first of three cards was taken off.
  expect(freePlace([1, 2].map((count) => ({ geom: nextPlace(count) })))).toEqual(nextPlace(3))
  expect(boxOf({ x: -500, y: 1e300, w: 0, h: 1e9 })).toEqual({ left: 0, top: 20_000, width: 200, height: 2_000 })
  expect(letterSize({ cols: 80, rows: 24 }, geom)).toBeCloseTo(7.7, 1)
  expect(letterSize({ cols: 0, rows: 0 }, geom)).toBe(12)
})
