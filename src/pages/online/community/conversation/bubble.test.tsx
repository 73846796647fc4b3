// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useCommunity } from '#pages/model/community'
import { setUiMode, useChromeStore } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/online/community'
import { Bubble } from './bubble.tsx'
import { renderText } from './render-text.tsx'

const openExternal = vi.fn(async () => {})
const rtPicture = vi.fn(async (): Promise<Uint8Array | null> => new TextEncoder().encode('картинка'))
const rtRequest = vi.fn(async () => ({ ok: true as const, data: null }))
const actions = { reply: vi.fn(), edit: vi.fn(), remove: vi.fn(), report: vi.fn() }

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge({ openExternal, rtRequest, rtHttp: async () => 'https://files.example', rtPicture })
  useCommunity.setState({ me: { id: 1, nick: 'anna' }, profiles: { 2: { id: 2, nick: 'boris' } } })
})

const draw = (given: object) =>
  renderPage(
    <Bubble
      message={messageOf({ chat: 'c', id: 'm', seq: 3, author: 2, at: 1, text: 'привет', ...given })!}
      grouped={false}
      actions={actions}
    />,
  )

/** Links in square brackets, mentions in round ones, the user's own with a sign. */
async function marked(text: string) {
  const page = await renderPage(<p>{renderText(text, 'anna')}</p>)
  for (const link of page.querySelectorAll('a')) link.textContent = `[${link.textContent}]`
  for (const mark of page.querySelectorAll('mark')) {
    mark.textContent = mark.dataset.me === 'true' ? `(!${mark.textContent})` : `(${mark.textContent})`
  }
  return page.textContent
}

test.each([
  ['см. https://a.ru/x?y=1. И', 'см. [https://a.ru/x?y=1.] И'],
  ['HTTPS://A.RU <http://b.ru>', 'HTTPS://A.RU <[http://b.ru]>'],
  ['@anna, @an и @boris', '(!@anna), @an и (@boris)'],
  ['почта a@bcd.ru', 'почта a(@bcd).ru'],
  ['https://t.me/@anna', '[https://t.me/@anna]'],
  [`@${'a'.repeat(26)}`, `(@${'a'.repeat(24)})aa`],
  ['**жирно** <b>нет</b> javascript:alert(1)', '**жирно** <b>нет</b> javascript:alert(1)'],
])('%s', async (text, shown) => expect(await marked(text)).toBe(shown))

test('a link opens outside, and the page stays', async () => {
  await draw({ text: 'https://a.ru' })
  expect(fireEvent.click(screen.getByRole('link'))).toBe(false)
  expect(openExternal).toHaveBeenCalledWith('https://a.ru')
})

test('a second click takes a reaction back', async () => {
  await draw({ reactions: { '🔥': [2, 1], '👍': [2], '😂': [] } })
  for (const chip of screen.getAllByRole('button')) fireEvent.click(chip)
  const reacted = { t: 'react', chat: 'c', seq: 3 }
  expect(rtRequest.mock.calls).toEqual([
    [{ ...reacted, emoji: '🔥', on: false }],
    [{ ...reacted, emoji: '👍', on: true }],
  ])
})

test('what can be done with a message depends on whose it is', async () => {
  await draw({ author: 1 })
  fireEvent.pointerEnter(screen.getByRole('article'))
  fireEvent.click(screen.getByRole('button', { name: 'Удалить' }))
  expect(actions.remove).toHaveBeenCalled()
  expect(screen.queryByRole('button', { name: 'Пожаловаться' })).toBeNull()
  await draw({ author: 2 })
  expect(screen.queryByRole('button', { name: 'Удалить' })).toBeNull()
  fireEvent.click(screen.getByRole('button', { name: 'Пожаловаться' }))
  expect(actions.report).toHaveBeenCalled()
})

test('a picture comes by way of the main process, whatever its id says; another file is a link', async () => {
  const page = await draw({
    attach: [
      { id: '../../evil?', name: 'вид.png', mime: 'image/png', size: 5 },
      { id: 'f2', name: 'отчёт.pdf', mime: 'application/pdf', size: 1500 },
    ],
  })
  const picture = await screen.findByRole<HTMLImageElement>('img', { name: 'вид.png' })
  expect(picture.src).toMatch(/^data:image\/png;base64,/)
  expect(rtPicture.mock.calls).toEqual([['../../evil?']])
  expect(page.querySelector('a')?.href).toBe('https://files.example/v1/files/..%2F..%2Fevil%3F')
  expect(screen.getByText('📎 отчёт.pdf · 1 КБ').closest('a')?.href).toBe('https://files.example/v1/files/f2')
})

test('an invitation leads to its match, whatever fills the window', async () => {
  setUiMode('chat')
  await draw({ card: { kind: 'game', game: { matchId: 'm1', game: 'chess' } } })
  fireEvent.click(screen.getByRole('button', { name: 'Играть' }))
  expect([useChromeStore.getState().mode, useStore.getState().screen]).toEqual(['code', 'games'])
  await vi.waitFor(() => expect(rtRequest).toHaveBeenCalledWith({ t: 'match.join', match: 'm1' }), 10_000)
})

const odd = { toString: 1, valueOf: 1 }

test.each([
  ['a game without its record', { kind: 'game' }, 'эта версия'],
  ['a card of a newer version', { kind: 'hologram', work: {} }, 'эта версия'],
  ['a game that nobody knows', { kind: 'game', game: { game: 'constructor', matchId: odd } }, 'игра не поддерживается'],
  ['a pane of odd fields', { kind: 'pane', pane: { agent: 'toString', title: odd, status: '__proto__' } }, 'Панель'],
  [
    'a plan with impossible places',
    { kind: 'work', work: { project: 'П', agents: [odd, { kind: 'valueOf' }], layout: [{ x: -1e9, w: 1e300 }, null] } },
    'valueOf',
  ],
  ['a bundle that is none', { kind: 'skills', bundle: { items: [odd, 5], title: 7 } }, 'Установить'],
])('a stranger sends %s', async (_, card, shown) => {
  const page = await draw({
    text: odd,
    at: 1e300,
    editedAt: odd,
    attach: [odd, { id: '\ud800' }],
    reactions: { '👍': odd },
    card,
  })
  expect(page.textContent).toContain(shown)
})
