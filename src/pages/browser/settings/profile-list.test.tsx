// @vitest-environment happy-dom

import { fireEvent, render, screen } from '@testing-library/react'
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { refreshProfiles } from '../profiles.tsx'
import { ProfileList } from './profile-list.tsx'

test('another default profile is for new panes: those that there are keep theirs', async () => {
  const profiles = ['main', 'work'].map((id) => ({ id, name: id, createdAt: 1 }))
  const browserProfilesSetDefault = vi.fn(async (defaultId: string) => ({ profiles, defaultId }))
  fakeBridge({ browserProfilesList: async () => ({ profiles, defaultId: 'main' }), browserProfilesSetDefault })
  const browser = (id: string, profileId?: string) =>
    pane(id, { agent: 'browser', browser: { scope: 'workspace', profileId } })
  useStore.setState({ workspaces: [workspace('w', [browser('a'), browser('b', 'work'), pane('t')])] })

  await act(async () => void render(<ProfileList />))
  await act(async () => void fireEvent.click(screen.getByRole('button', { name: /^по умолчанию/ })))
  expect(browserProfilesSetDefault).toHaveBeenCalledWith('work')
  const panes = useStore.getState().workspaces[0]!.panes
  expect(panes.map(({ browser }) => browser?.profileId)).toEqual(['main', 'work', undefined])
})

test('caches that stay are not passed over in silence', async () => {
  const profiles = ['main', 'work'].map((id) => ({ id, name: id, createdAt: 1 }))
  const answers = [1, 2]
  const browserClearCaches = async () => answers.shift() ?? 0
  fakeBridge({ browserProfilesList: async () => ({ profiles, defaultId: 'main' }), browserClearCaches })
  await act(async () => void render(<ProfileList />))
  for (const told of [1, 0]) {
    await act(async () => void fireEvent.click(screen.getByRole('button', { name: /Очистить кэш/ })))
    expect(screen.queryAllByText(/не у всех профилей/)).toHaveLength(told)
  }
})

test('a name that is being typed stays when a browser pane reads the profiles', async () => {
  const profiles = [{ id: 'main', name: 'Основной', createdAt: 1 }]
  const browserProfilesRename = vi.fn(async () => ({ profiles, defaultId: 'main' }))
  fakeBridge({ browserProfilesList: async () => ({ profiles, defaultId: 'main' }), browserProfilesRename })
  await act(async () => void render(<ProfileList />))
  const field = screen.getByLabelText<HTMLInputElement>('Имя профиля')
  fireEvent.change(field, { target: { value: 'Рабочий' } })
  await act(async () => refreshProfiles())
  expect(field.value).toBe('Рабочий')
  await act(async () => void fireEvent.blur(field))
  expect(browserProfilesRename.mock.calls).toEqual([['main', 'Рабочий']])
})
