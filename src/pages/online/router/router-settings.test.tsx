// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { RouterModel, RouterView } from '#shared/online/router'
import { modelOption, rubles } from './money.ts'
import { RouterSettings } from './router-settings.tsx'

const view: RouterView = {
  available: true,
  signedIn: true,
  enabled: false,
  hasKey: true,
  balanceKop: 123_456,
  models: [],
  selectedModel: 'gone/model',
  claudeDefault: false,
  opencode: false,
  topupUrl: '',
  baseUrl: '',
  bridge: { running: true, port: 53_200 },
  updatedAt: 0,
}

async function open(change: Partial<RouterView> = {}, served = {}) {
  const shown = async () => ({ ...view, ...change })
  const bridge = fakeBridge({ routerView: shown, routerRefresh: shown, ...served })
  await renderPage(<RouterSettings />)
  return bridge
}
const claude = () => screen.getByRole<HTMLInputElement>('checkbox', { name: /^Claude Code/ })
const seen = (text: string | RegExp) => screen.queryByText(text) !== null

test('money and models are written as the user reads them', () => {
  expect([123_456, 0].map((sum) => rubles(sum).replace(/\s/g, ' '))).toEqual(['1 234,56 ₽', '0,00 ₽'])
  const model = { label: 'М', inKopPerMtok: 0, outKopPerMtok: 0, live: true } as RouterModel
  expect(modelOption(model)).toBe('М')
  expect(modelOption({ ...model, outKopPerMtok: 150, live: false })).toBe(
    'М · 0,00 ₽ / 1,50 ₽ за 1M · сейчас не отвечает',
  )
})

test('shows what the main process tells, also later', async () => {
  const bridge = await open()
  expect([seen('1 234,56 ₽'), seen('gone/model'), seen(/127\.0\.0\.1:53200/)]).toEqual([true, true, true])
  await act(async () => bridge.emit('onRouterChanged', { ...view, balanceKop: null, error: 'Нет связи' }))
  expect([seen('—'), screen.getByRole('alert').textContent]).toEqual([true, 'Нет связи'])
})

test('who signs in while the page is open sees the balance', async () => {
  const routerRefresh = async () => ({ ...view, balanceKop: 5000 })
  const bridge = await open({ signedIn: false }, { routerRefresh: async () => ({ ...view, signedIn: false }) })
  expect(seen('Войти')).toBe(true)
  Object.assign(yelto, { routerRefresh })
  await act(async () => bridge.emit('onRouterChanged', { ...view, balanceKop: null }))
  expect(seen('50,00 ₽')).toBe(true)
})

test.each<[Partial<RouterView>, boolean]>([
  [{ signedIn: false }, true],
  [{ signedIn: false, claudeDefault: true }, false],
  [{}, false],
])('with %j the switch for Claude Code is off limits: %s', async (change, disabled) => {
  await open(change)
  expect([claude().disabled, seen('Войти')]).toEqual([disabled, change.signedIn === false])
})

test('a switch follows the hand, and goes back with the reason', async () => {
  let answer = (_: RouterView) => {}
  const later = new Promise<RouterView>((resolve) => {
    answer = resolve
  })
  const routerSetClaudeDefault = () => later
  await open({}, { routerSetClaudeDefault })
  await act(async () => void fireEvent.click(claude()))
  expect([claude().checked, claude().disabled]).toEqual([true, true])
  await act(async () => answer({ ...view, error: undefined }))
  expect([claude().checked, claude().disabled]).toEqual([false, false])
  expect(screen.getByRole('alert').textContent).toBe('Не удалось включить Router для Claude Code.')
})

test('without the service it says so and offers nothing', async () => {
  await open({ available: false })
  expect([seen(/в этой сборке нет адреса/), screen.queryAllByRole('checkbox')]).toEqual([true, []])
})
