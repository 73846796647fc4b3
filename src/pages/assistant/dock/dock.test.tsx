// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { withParts } from '#pages/model/parts/testing'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import type { AgentPlan } from '#shared/assistant'
import { YeltDock } from './dock.tsx'
import { YeltPill } from './pill.tsx'
import { useYeltChat } from './store.ts'

const plan: AgentPlan = {
  planId: 'p',
  source: 'router',
  confidence: 1,
  summary: 'Закрыть все терминалы',
  actions: [{ kind: 'closePane', pane: 'b', destructive: true }],
  needsConfirm: true,
}

test('Enter confirms a plan that the user can have seen, and not the one that its own press has brought', async () => {
  const yeltConfirm = vi.fn(async () => ({ plan }))
  fakeBridge({ yeltSubmit: async () => ({ plan }), yeltConfirm })
  useStore.setState({ workspaces: [workspace('w', [{ id: 'b', agent: 'shell', title: 'Сборка' }])] })
  await renderPage(withParts(<YeltDock />))
  vi.useFakeTimers({ toFake: ['Date'] })
  const input = screen.getByLabelText('Сообщение')
  const enter = (more = {}) => act(async () => void fireEvent.keyDown(input, { key: 'Enter', ...more }))
  fireEvent.change(input, { target: { value: 'закрой все терминалы' } })
  await enter()
  expect(screen.getByRole('button', { name: 'Выполнить' })).toBeTruthy()
  // He sees what he is about to lose.
  expect(screen.getByRole('listitem').textContent).toBe('Закрыть терминал (процесс будет остановлен) Сборка')
  await enter()
  vi.setSystemTime(Date.now() + 1000)
  await enter({ repeat: true })
  expect(yeltConfirm).not.toHaveBeenCalled()
  await enter()
  expect(yeltConfirm).toHaveBeenCalledExactlyOnceWith('p')
  vi.useRealTimers()
})

test('a plan that waits while the dock is hidden is no success, and can be cancelled there', async () => {
  const yeltCancel = vi.fn(async () => ({ ok: true }))
  fakeBridge({ yeltSubmit: async () => ({ plan }), yeltCancel })
  useYeltChat.setState({ run: undefined })
  await renderPage(withParts(<YeltPill />))
  await act(() => useYeltChat.getState().submit('закрой все терминалы'))
  expect(screen.getByRole('status').textContent).toBe('🧭?Нужно подтверждение')
  await press('Отменить план')
  expect(yeltCancel).toHaveBeenCalledExactlyOnceWith('p')
  expect(screen.queryByRole('status')).toBeNull()
})
