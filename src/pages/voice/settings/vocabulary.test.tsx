// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { useSettingsStore } from '#pages/model/settings'
import { defaults } from '#shared/programs/settings'
import { VocabularyGroup } from './vocabulary.tsx'

// A changed setting is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const texts = () => useSettingsStore.getState().settings.voiceVocabulary.map(({ text }) => text)
const names = () => screen.getAllByRole<HTMLInputElement>('textbox', { name: 'Название' })

test('a new name is kept once it is written', async () => {
  fakeBridge({})
  const codex = { id: 'a', text: 'Codex', aliases: [], enabled: true }
  useSettingsStore.setState({ settings: { ...defaults, voiceVocabulary: [codex] } })
  await renderPage(<VocabularyGroup />)
  await act(async () => screen.getByRole('button', { name: 'Добавить название' }).click())
  expect(names().map(({ value }) => value)).toEqual(['', 'Codex'])
  await act(async () => fireEvent.blur(names()[0]!))
  expect(texts()).toEqual(['Codex'])
  fireEvent.change(names()[0]!, { target: { value: 'Vite' } })
  await act(async () => fireEvent.blur(names()[0]!))
  expect(texts()).toEqual(['Vite', 'Codex'])
  expect(names()).toHaveLength(2)
})
