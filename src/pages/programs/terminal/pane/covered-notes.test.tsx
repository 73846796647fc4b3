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
  const become = (status: 'waiting' | 'idle') =>
    act(() => useAgentStatusStore.setState({ statuses: { p: { paneId: 'p', status, event: '', ts: 0 } } }))
  become('waiting')
  expect(notes()).toEqual([])
  become('idle')
  await press('Понятно')
  expect(paneNotesRead).toHaveBeenCalledWith('p')
  await tell('p')
  expect(page.textContent).toBe('')
})
