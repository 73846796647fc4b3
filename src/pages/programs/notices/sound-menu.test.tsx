// @vitest-environment happy-dom

import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { SoundPicker } from '#pages/model/sounds'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { Pane } from '#shared/window/state'
import { soundItems } from './sound-menu.tsx'

test('deleting the sound in use goes back to inheriting', async () => {
  const soundsDelete = vi.fn(async () => {})
  fakeBridge({ soundsList: async () => [{ id: 'own', name: 'Гонг' }], soundsDelete })
  const onChange = vi.fn()
  await renderPage(<SoundPicker target="Терминал" value="custom:own" onChange={onChange} onClose={() => {}} />)
  expect(document.querySelector('[aria-pressed=true]')?.textContent).toContain('Гонг')
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Удалить звук из библиотеки"]')?.click())
  expect(onChange).toHaveBeenCalledWith(undefined)
  expect(soundsDelete).toHaveBeenCalledWith('own')
})

test('the menu of a terminal tells its sound; other panes have none', () => {
  const tooltips = (more: Partial<Pane>) => soundItems(workspace('w'), pane('p', more)).map(({ tooltip }) => tooltip)
  expect(tooltips({ sound: 'off' })).toEqual(['Звук завершения: выключен для этой панели'])
  expect(tooltips({ agent: 'browser' })).toEqual([])
})
