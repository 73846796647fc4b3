// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { FinishNotice } from '#shared/programs/notices'
import { defaults } from '#shared/programs/settings'

const sent: unknown[][] = []
const note =
  (name: string) =>
  (...args: unknown[]) =>
    void sent.push([name, ...args])
const settingsSave = vi.fn(async (change: object) => ({ ...defaults, ...change }))

const notice = (paneId: string, more: Partial<FinishNotice> = {}): FinishNotice => ({
  id: `${paneId}:${more.text ?? ''}`,
  paneId,
  title: paneId,
  workspace: 'w',
  text: `Готов ${paneId}`,
  reason: 'idle',
  sticky: false,
  ts: Date.now(),
  ...more,
})
const post = (...args: Parameters<typeof notice>) => act(async () => main.emit('onNotifyAdd', notice(...args)))
const cards = () => [...document.querySelectorAll('article')]
const titles = () => cards().map((card) => card.querySelector('.notice-title')?.textContent)
const click = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)!.click())
const type = (text: string) =>
  act(async () => {
    const field = document.querySelector('textarea')!
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
const press = (key: string, shiftKey = false) =>
  act(async () => {
    document.querySelector('textarea')!.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true }))
  })
const wait = (ms: number) => act(async () => vi.advanceTimersByTimeAsync(ms))
const hover = (type: string) =>
  act(async () => document.querySelector('main')!.dispatchEvent(new PointerEvent(type, { bubbles: true })))
const OPEN = '[aria-label^="Развернуть"]'
let main: FakeBridge

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  sent.length = 0
  main = fakeBridge({
    settingsLoad: async () => defaults,
    settingsSave,
    notifyResize: (height: number, width: number) => void sent.push(['resize', height > 0, width]),
    notifyActivate: note('activate'),
    notifyReply: note('reply'),
    notifyInteractive: note('interactive'),
    notifyOpenLink: note('link'),
  })
  vi.spyOn(HTMLElement.prototype, 'scrollHeight', 'get').mockReturnValue(90)
  document.elementsFromPoint = () => []
  const { NotifyOverlay } = await import('./notify-overlay.tsx')
  await renderPage(<NotifyOverlay />)
})
afterEach(() => {
  vi.useRealTimers()
})

test('at most four cards stand, one for each pane, and the last one that goes takes the window along', async () => {
  expect(sent.at(-1)).toEqual(['resize', false, 400])
  for (const pane of ['a', 'b', 'c', 'd', 'e']) await post(pane)
  await post('c', { text: 'Ещё раз' })
  expect(titles()).toEqual(['b', 'd', 'e', 'c'])
  expect(sent.at(-1)).toEqual(['resize', true, 400])
  for (const _ of titles()) await click('[aria-label="Убрать"]')
  expect(sent.at(-1)).toEqual(['resize', false, 400])
})

test('chats and tasks have a card each, and none that waits for its answer gives way to others', async () => {
  const chat = (id: string) => post('', { id, title: id, sticky: true, target: { kind: 'chat', id } })
  for (const id of ['c1', 'c2', 'c3']) await chat(id)
  await post('', { id: 'task1', title: 'task1', sticky: true, target: { kind: 'chat', id: '' } })
  await post('', { id: 'task2', title: 'task2', sticky: true, target: { kind: 'chat', id: '' } })
  await chat('c2')
  await post('plain')
  expect(titles()).toEqual(['task1', 'task2', 'c2', 'plain'])
  expect(document.querySelector('.notice-more')?.textContent).toBe('и ещё 2')
  await wait(12_500)
  expect(titles()).toEqual(['c3', 'task1', 'task2', 'c2'])
  await act(async () => main.emit('onNotifyDrop', 'task2'))
  expect(titles()).toEqual(['c1', 'c3', 'task1', 'c2'])
  expect(document.querySelector('.notice-more')).toBeNull()
})

test('a card that nobody needs any more goes, but not with a reply that is being typed', async () => {
  await post('a')
  await click(OPEN)
  await type('черновик')
  await act(async () => main.emit('onNotifyDrop', 'a:'))
  expect(titles()).toEqual(['a'])
  await type('')
  await act(async () => main.emit('onNotifyDrop', 'a:'))
  expect(titles()).toEqual([])
})

test('cards go after twelve seconds, but not the open one, a sticky one or any under the pointer', async () => {
  await post('open')
  await click(OPEN)
  await post('sticky', { sticky: true })
  await post('plain')
  await wait(11_500)
  expect(titles()).toHaveLength(3)
  await hover('pointerover')
  await wait(5000)
  expect(titles()).toHaveLength(3)
  await hover('pointerout')
  await wait(500)
  expect(titles()).toEqual(['open', 'sticky'])
  expect(cards().map((card) => card.textContent?.includes('📌'))).toEqual([false, true])
})

test('a card that is closed after a long read stays under the pointer, and the next stack starts without it', async () => {
  await post('a')
  await hover('pointerover')
  await click(OPEN)
  await wait(20_000)
  await click('[aria-label="Свернуть"]')
  await wait(1000)
  expect(titles()).toEqual(['a'])
  await click('[aria-label="Убрать"]')
  await post('b')
  await wait(12_000)
  expect(titles()).toEqual([])
})

test('the second click of a double click hits no other card', async () => {
  await post('a')
  await post('b')
  const clickAs = (detail: number) =>
    act(async () => {
      const [remove] = document.querySelectorAll('[aria-label="Убрать"]')
      remove!.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
      await vi.advanceTimersByTimeAsync(100)
    })
  await clickAs(1)
  await clickAs(2)
  expect(titles()).toEqual(['b'])
})

test('a reply goes to the pane and takes the card and the keyboard along', async () => {
  await post('a')
  await click(OPEN)
  expect(sent).toContainEqual(['interactive', true])
  await wait(60)
  expect(document.activeElement?.tagName).toBe('TEXTAREA')
  await type(' \n')
  await press('Enter')
  await type('да\nи тесты')
  await press('Enter', true)
  expect(titles()).toEqual(['a'])
  await press('Enter')
  expect(sent.filter(([name]) => name === 'reply')).toEqual([['reply', 'a', 'да\nи тесты']])
  expect(sent.filter(([name]) => name === 'interactive').at(-1)).toEqual(['interactive', false])
  expect(titles()).toEqual([])
})

test('news leaves a reply alone that is being typed', async () => {
  await post('a')
  await click(OPEN)
  await type('черновик')
  for (const pane of ['b', 'c', 'd', 'e', 'f']) await post(pane)
  expect(titles()).toEqual(['a', 'd', 'e', 'f'])
  expect(document.querySelector('textarea')?.value).toBe('черновик')
  await post('a', { text: 'Новое' })
  expect(titles()).toEqual(['a', 'e', 'f', 'a'])
  expect(document.querySelector('textarea')?.value).toBe('черновик')
  expect(sent.filter(([name]) => name === 'interactive').at(-1)).toEqual(['interactive', true])
  await type('')
  await act(async () => main.emit('onNotifyDrop', 'a:Новое'))
  expect(titles()).toEqual(['e', 'f'])
})

test('a reply that was begun is there again in the next card of its pane, until it is sent', async () => {
  const written = () => document.querySelector('textarea')?.value
  await post('a')
  await post('b')
  await click(OPEN)
  await type('черновик')
  await click(OPEN)
  expect(written()).toBe('')
  await click(OPEN)
  expect(written()).toBe('черновик')
  // He looks at the terminal first.
  await click('[data-open] .notice-title')
  await post('a', { text: 'Новое' })
  await click('article:last-child [aria-label^="Развернуть"]')
  expect(written()).toBe('черновик')
  await press('Enter')
  await post('a')
  await click('article:last-child [aria-label^="Развернуть"]')
  expect(written()).toBe('')
})

test('a reply that an agent could not take stays beside the next news of its pane', async () => {
  const refused = { text: 'Агент занят\n\nмой ответ', reason: 'error', sticky: true, force: true } as const
  await post('a', { text: 'Вопрос' })
  await post('a', refused)
  await post('a', { text: 'Новое' })
  expect(cards().map((card) => card.querySelector('.notice-text')?.textContent)).toEqual([refused.text, 'Новое'])

  // He goes to see why, and has it nowhere else.
  await click('article')
  expect(sent).toContainEqual(['activate', 'a', undefined])
  await click(OPEN)
  await click('[data-open] .notice-title')
  expect(cards().map((card) => card.querySelector('.notice-text')?.textContent)).toEqual([refused.text, 'Новое'])
  expect(sent.filter(([name]) => name === 'interactive').at(-1)).toEqual(['interactive', false])
  await click('[aria-label="Убрать"]')
  expect(cards()).toHaveLength(1)
})

test('news of the same pane closes the open card, Escape closes it too', async () => {
  await post('a')
  await click(OPEN)
  await post('a', { text: 'Новое' })
  expect(document.querySelector('textarea')).toBeNull()
  expect(sent.filter(([name]) => name === 'interactive').at(-1)).toEqual(['interactive', false])
  await click(OPEN)
  expect(document.querySelector('textarea')?.value).toBe('')
  await press('Escape')
  expect(document.querySelector('textarea')).toBeNull()
})

test('a click leads to the pane, a click on an address only to the address', async () => {
  await post('a', { text: 'Отчёт: https://example.com/1. Готово' })
  expect(document.querySelector('.notice-text')?.textContent).toBe('Отчёт: https://example.com/1. Готово')
  await click('.notice-text a')
  await click('article')
  const acts = sent.filter(([name]) => name === 'link' || name === 'activate')
  expect(acts).toEqual([
    ['link', 'a', 'https://example.com/1'],
    ['activate', 'a', undefined],
  ])
  expect(titles()).toEqual([])
})

test('only a finished turn can be answered, and a card without text says what happened', async () => {
  await post('a', { reason: 'exit', text: '' })
  await click(OPEN)
  expect(document.querySelector('textarea')).toBeNull()
  expect(document.querySelector('.notice-text')?.textContent).toBe('Процесс завершился')
})

test('a stretched card keeps its size within limits and saves it when it is let go', async () => {
  await post('a')
  await click(OPEN)
  const point = (target: EventTarget, type: string, screenX: number, screenY: number) =>
    act(async () => target.dispatchEvent(new PointerEvent(type, { screenX, screenY, bubbles: true })))
  await point(document.querySelector('.notice-grip')!, 'pointerdown', 1000, 500)
  await point(window, 'pointermove', 400, 400)
  expect(sent.at(-1)).toEqual(['resize', true, 900])
  expect(settingsSave).not.toHaveBeenCalled()
  await point(window, 'pointerup', 400, 400)
  expect(settingsSave).toHaveBeenCalledExactlyOnceWith({ notifyWidth: 900, notifyTextHeight: 340 })
})
