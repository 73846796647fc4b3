// @vitest-environment happy-dom
import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useActivityTexts, useAgentActivity, useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { fmtWhen } from '#shared/base'
import type { FallbackCandidate, LimitContinueResult, LimitFallbackOffer } from '#shared/programs/limits'
import type { Workspace } from '#shared/window/state'
import { LimitFallbackBanner } from './banner.tsx'
import { useLimitFallbackStore } from './store.ts'
import { offerTitle } from './texts.ts'
import { initLimitFallback } from './watcher.ts'

const NOW = new Date(2026, 0, 5, 12, 0).getTime()
const RESET = new Date(2026, 0, 5, 18, 0).getTime()
const codex: FallbackCandidate = {
  id: 'codex:default',
  kind: 'provider',
  provider: 'codex',
  label: 'Codex · основной',
  status: 'ready',
}
const offer: LimitFallbackOffer = {
  id: 'o1',
  paneId: 'p',
  from: 'claude',
  to: 'codex',
  detectedAt: NOW,
  status: 'ready',
  mode: 'ask',
  limit: { kind: 'session', source: 'hook', resetsAt: RESET },
  candidates: [codex],
  choice: codex.id,
}

const WaitingPanes = () => Object.values(useActivityTexts(useAgentActivity()))

const limitFallbackContinue = vi.fn(async (): Promise<LimitContinueResult> => ({ ok: false, error: 'Нет запроса.' }))
let main: FakeBridge
let end: () => void

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'setInterval', 'clearInterval'] })
  vi.clearAllMocks()
  main = fakeBridge({
    limitFallbackContinue,
    limitFallbackList: async () => [{ ...offer, id: 'old' }],
    lastResponse: async () => 'Кончился лимит подписки',
  })
  const work: Workspace = {
    id: 'w',
    name: 'Проект',
    root: '/w',
    layout: null,
    createdAt: 1,
    updatedAt: 1,
    panes: [{ id: 'p', title: 'Вход', agent: 'claude' }],
  }
  useStore.setState({ loaded: true, workspaces: [work], activeWorkspaceId: 'w' })
  end = initLimitFallback()
})
afterEach(() => {
  end()
  act(() => useLimitFallbackStore.setState({ offers: [] }))
  vi.useRealTimers()
})

test.each<[string, Partial<LimitFallbackOffer>, string]>([
  ['counts down', { autoAt: NOW + 14_200 }, 'Через 15 с продолжу: Codex · основной'],
  ['waits', { waitAt: RESET + 180_000 }, 'Продолжу сам в 18:03'],
  ['is being checked', { status: 'checking' }, 'Проверяю аккаунты и лимиты…'],
  [
    'has nowhere to go',
    {
      candidates: [
        {
          ...codex,
          status: 'blocked',
          availability: {
            provider: 'codex',
            status: 'exhausted',
            message: '',
            checkedAt: 1,
            limits: [],
            retryAt: RESET,
          },
        },
      ],
    },
    'Codex · основной: лимит до 18:00',
  ],
])('the banner of a pane that %s', async (_, facts, text) => {
  main.emit('onLimitFallbackChanged', [{ ...offer, ...facts }])
  await renderPage(<LimitFallbackBanner paneId="p" />)
  expect(screen.getByRole('status').textContent).toContain(`Лимит Claude (сессия, до 18:00)`)
  expect(screen.getByRole('status').textContent).toContain(text)
})

test('wherever the pane is listed as waiting it says that it will go on by itself, until that is called off', async () => {
  const event = {
    paneId: 'p',
    status: 'waiting',
    event: 'StopFailure',
    ts: NOW,
    error: 'Кончился лимит подписки',
  } as const
  useAgentStatusStore.getState().applyAll([event])
  main.emit('onLimitFallbackChanged', [{ ...offer, waitAt: RESET }])
  const list = await renderPage(<WaitingPanes />)
  expect(list.textContent).toBe('Лимит Claude (сессия, до 18:00). Продолжу сам в 18:00')
  await act(async () => main.emit('onLimitFallbackChanged', [offer]))
  expect(list.textContent).toBe('Кончился лимит подписки')
})

test('a switch that fails says why and can be tried again', async () => {
  main.emit('onLimitFallbackChanged', [offer])
  await renderPage(<LimitFallbackBanner paneId="p" />)
  const button = () => screen.getByRole<HTMLButtonElement>('button', { name: /Codex/ })
  const takesFocus = fireEvent.mouseDown(button())
  expect(takesFocus).toBe(false)
  fireEvent.click(button())
  await screen.findByText('Нет запроса.')
  expect(limitFallbackContinue).toHaveBeenCalledWith('p', 'o1', 'codex:default')
  expect(button().disabled).toBe(false)

  limitFallbackContinue.mockResolvedValueOnce({ ok: true, restarted: false, handoff: expect.anything() })
  fireEvent.click(button())
  await screen.findByText(/Перезапустите эту панель/)

  act(() => main.emit('onLimitFallbackChanged', [{ ...offer, id: 'of the next limit' }]))
  expect(screen.queryByText(/Перезапустите эту панель/)).toBeNull()
})

test('who goes on elsewhere is asked first when the agent has left something running', async () => {
  main = fakeBridge({ limitFallbackContinue, ptyJob: async () => 'python' })
  await renderPage(<LimitFallbackBanner paneId="p" />)
  act(() => useLimitFallbackStore.setState({ offers: [offer] }))
  fireEvent.click(screen.getByRole('button', { name: /Codex/ }))
  expect((await screen.findByRole('alertdialog')).textContent).toContain('«Вход» ещё выполняется python')
  await press('Отмена')
  expect(limitFallbackContinue).not.toHaveBeenCalled()
  expect(screen.getByRole<HTMLButtonElement>('button', { name: /Codex/ }).disabled).toBe(false)
})

test('times and limits as the user reads them', () => {
  expect(fmtWhen(new Date(2026, 0, 3, 7, 5).getTime(), NOW)).toBe('03.01 07:05')
  expect(offerTitle({ from: 'opencode', limit: { kind: 'unknown', source: 'hook' } })).toBe('Лимит OpenCode')
  expect(offerTitle({ from: 'claude', limit: { kind: 'model', model: 'Opus', source: 'hook' } })).toBe(
    'Лимит Claude (модель Opus)',
  )
})
