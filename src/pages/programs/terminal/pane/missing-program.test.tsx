// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useEnginesStore } from '#pages/model/programs'
import { useStore } from '#pages/model/workspaces'
import type { DetectedEngine } from '#shared/programs/engines'
import type { Delivered } from '#shared/programs/terminals'
import { MissingProgram } from './missing-program.tsx'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an installation that fails is tried again in its terminal, and the program opens by itself after one that works', async () => {
  const command = 'npm i -g @openai/codex'
  const state = { found: true, runs: '' }
  const paneSubmit = vi.fn(async (): Promise<Delivered> => ({ ok: true }))
  fakeBridge({
    paneSubmit,
    ptyProgram: async () => state.runs,
    enginesDetect: async () => [{ id: 'codex', found: state.found, install: { command } } as DetectedEngine],
  })
  await useEnginesStore.getState().detect()
  // Removed since the last look.
  state.found = false
  const workspaceId = useStore.getState().createWorkspace({ name: 'shop', root: '/shop', panes: [] })
  const panes = () => useStore.getState().workspaces.find(({ id }) => id === workspaceId)?.panes
  const onStart = vi.fn()
  await renderPage(<MissingProgram program="codex" workspaceId={workspaceId} onStart={onStart} />)

  const install = () => screen.queryByRole('button', { name: 'Установить' })
  paneSubmit.mockResolvedValueOnce({ ok: false, reason: 'вопрос' })
  await act(async () => void fireEvent.click(install()!))
  expect(install()).not.toBeNull()
  useStore.getState().removePane(workspaceId, panes()![0]!.id)
  paneSubmit.mockClear()

  const goOn = (runs: string) =>
    act(() => {
      state.runs = runs
      return vi.advanceTimersByTimeAsync(2500)
    })
  // Over before anybody could see it run.
  await act(async () => void fireEvent.click(install()!))
  expect(install()).toBeNull()
  await goOn('')
  for (const found of [false, true]) {
    await act(async () => void fireEvent.click(install()!))
    await goOn('npm')
    expect(install()).toBeNull()
    state.found = found
    expect(onStart).not.toHaveBeenCalled()
    await goOn('')
  }
  expect(onStart.mock.calls).toEqual([[false]])
  expect(panes()).toHaveLength(1)
  expect(paneSubmit.mock.calls).toEqual([1, 2, 3].map(() => [panes()?.[0]?.id, command, true]))
})

test('who installs with the system’s rights is told of the password that the terminal asks for', async () => {
  const install = { command: 'sudo apt install -y nodejs', first: 'Node.js' }
  fakeBridge({
    paneSubmit: async () => ({ ok: true }),
    ptyProgram: async () => 'sudo',
    enginesDetect: async () => [{ id: 'codex', found: false, install } as DetectedEngine],
  })
  await useEnginesStore.getState().detect(true)
  const workspaceId = useStore.getState().createWorkspace({ name: 'shop', root: '/shop', panes: [] })
  await renderPage(<MissingProgram program="codex" workspaceId={workspaceId} onStart={() => {}} />)
  await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Установить Node.js' })))
  screen.getByText(/пароль/)
})
