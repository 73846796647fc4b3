// @vitest-environment happy-dom
import { act } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { CoveredNotes } from './covered-notes.tsx'

test('notes that a program covers stand above it until the user has read them, but hide no question', async () => {
  const paneNotesRead = vi.fn()
  const main = fakeBridge({ paneNotes: async () => ['Беседы больше нет'], paneNotesRead })
  const page = await renderPage(<CoveredNotes paneId="p" />)
  const notes = () => [...page.querySelectorAll('p')].map(({ textContent }) => textContent)
  const tell = (paneId: string, ...told: string[]) => act(async () => main.emit('onPaneNotes', { paneId, notes: told }))
  await tell('other', 'Чужое')
  expect(notes()).toEqual(['Беседы больше нет'])
  await tell('p', 'Беседы больше нет', 'Не продолжено')
  expect(notes()).toEqual(['Беседы больше нет', 'Не продолжено'])
  const wait = (error?: string) =>
    act(() => useAgentStatusStore.getState().apply({ paneId: 'p', status: 'waiting', event: '', ts: 0, error }))
  wait()
  expect(notes()).toEqual([])
  // A turn that has failed asks nothing, and they may tell what to do about it.
  wait('Лимит исчерпан')
  expect(notes()).toHaveLength(2)
  await press('Понятно')
  expect(paneNotesRead).toHaveBeenCalledWith('p')
  await tell('p')
  expect(page.textContent).toBe('')
})
