// @vitest-environment happy-dom

import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { openFileOutside, openFolder } from './open-outside.ts'

const dialog = () => document.querySelector('[role="alertdialog"]')

test('a folder that does not open says why, and one that opens says nothing', async () => {
  const openPath = vi.fn(async () => 'путь не найден')
  fakeBridge({ openPath })
  await act(async () => void openFolder('/gone'))
  expect(openPath).toHaveBeenCalledWith('/gone')
  expect(dialog()?.querySelector('p')?.textContent).toBe('Папка «/gone» не открылась: путь не найден.')
  const buttons = [...(dialog()?.querySelectorAll('button') ?? [])]
  expect(buttons.map(({ textContent }) => textContent)).toEqual(['Закрыть'])
  await act(async () => buttons[0]?.click())
  expect(dialog()).toBeNull()

  await act(async () => void openFileOutside('/a.bin'))
  expect(dialog()?.querySelector('p')?.textContent).toBe('Файл «/a.bin» не открылся: путь не найден.')
  await act(async () => dialog()?.querySelector('button')?.click())

  openPath.mockResolvedValue('')
  await act(() => openFolder('/there'))
  expect(dialog()).toBeNull()
})
