// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { endWriting, watchKeyboard } from '#pages/kit/keyboard'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useChromeStore } from '#pages/model/modes'
import { withParts } from '#pages/model/parts/testing'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import type { AgentCommandUnderWay, AgentPlan } from '#shared/assistant'
import { YeltDock } from './dock.tsx'
import { DockHost } from './dock-host.tsx'
import { YeltPill } from './pill.tsx'
import { openYeltChat, useYeltChat } from './store.ts'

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
  const yeltBeside = async () => 'Сборка — свободен'
  fakeBridge({ yeltSubmit: async () => ({ plan }), yeltConfirm, yeltBeside })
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
  // Whoever asks something meanwhile, and presses twice, has not decided yet.
  fireEvent.change(input, { target: { value: 'статус' } })
  await enter()
  await enter()
  expect(yeltConfirm).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() + 1000)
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

test('a spoken command leaves the keyboard where the user writes by the time it is recognised', async () => {
  onTestFinished(watchKeyboard())
  onTestFinished(endWriting)
  fakeBridge({ yeltSubmit: async () => ({ plan }) })
  await renderPage(
    withParts(
      <>
        <textarea aria-label="Терминал" />
        <DockHost />
      </>,
    ),
  )
  const terminal = screen.getByLabelText('Терминал')
  const speakAfter = async (letter?: string) => {
    act(() => useYeltChat.getState().setOpen(false))
    terminal.focus()
    if (letter) fireEvent.keyDown(terminal, { key: letter })
    await act(() => useYeltChat.getState().submit('закрой все терминалы', 'voice'))
    return document.activeElement
  }
  expect(await speakAfter()).not.toBe(terminal)
  expect(await speakAfter('a')).toBe(terminal)
})

test('who opens the dock sees it and writes there, also when it is open already', async () => {
  fakeBridge()
  await renderPage(
    withParts(
      <>
        <textarea aria-label="Терминал" />
        <DockHost />
      </>,
    ),
  )
  act(() => useYeltChat.getState().setOpen(false))
  for (const open of [false, true]) {
    screen.getByLabelText('Терминал').focus()
    useChromeStore.setState({ drawer: 'memory' })
    expect(useYeltChat.getState().open).toBe(open)
    act(openYeltChat)
    expect(document.activeElement).toBe(screen.getByLabelText('Сообщение'))
    expect(useChromeStore.getState().drawer).toBeNull()
  }
  // Another mode has no drawer for it to lie under: that of the code is there again afterwards.
  act(() => useChromeStore.setState({ mode: 'agent', drawer: 'memory' }))
  act(openYeltChat)
  expect(useChromeStore.getState().drawer).toBe('memory')
  act(() => useChromeStore.setState({ mode: 'code', drawer: null }))
})

test("the command of a window that has closed is taken over once this one's own has ended", async () => {
  const own: AgentCommandUnderWay = { source: 'text', chatId: 'c', givenAt: 1, answer: { plan }, state: 'works' }
  const left = { ...own, answer: { plan: { ...plan, planId: 'left' } } }
  const yeltUnderWay = vi.fn(async () => own)
  const bridge = fakeBridge({ yeltSubmit: async () => ({ plan: { ...plan, needsConfirm: false } }), yeltUnderWay })
  useYeltChat.setState({ run: undefined })
  await renderPage(withParts(<DockHost />))
  const end = () => bridge.emit('onYeltEvent', { planId: 'p', phase: 'done', step: 1, total: 1, text: 'Готово' })
  const runs = () => useYeltChat.getState().run
  await act(() => useYeltChat.getState().submit('раз'))
  await act(async () => end())
  // The main process has not quite ended it.
  expect(runs()).toMatchObject({ planId: 'p', busy: false, done: true })
  await act(() => useYeltChat.getState().submit('два'))
  yeltUnderWay.mockResolvedValue(left)
  await act(async () => useStore.setState({ poppedOut: [] }))
  expect(runs()).toMatchObject({ planId: 'p', busy: true })
  await act(async () => end())
  expect(runs()).toMatchObject({ planId: 'left', busy: true })
})
