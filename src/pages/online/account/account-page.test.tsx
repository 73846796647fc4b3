// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { AccountPage } from './account-page.tsx'

test('the cabinet opens, or the page says why not', async () => {
  const accountPortal = vi.fn(async () => {})
  const accountGet = async () => ({ email: 'anna@example.com', displayName: 'Анна' })
  fakeBridge({
    accountGet,
    accountPortal,
    accountService: async () => ({ available: true, site: 'https://site.test' }),
  })
  await renderPage(<AccountPage />)
  const open = () => act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Личный кабинет' })))
  await open()
  expect([accountPortal.mock.calls.length, screen.queryByRole('alert')]).toEqual([1, null])
  accountPortal.mockRejectedValueOnce(new Error('Нет связи'))
  await open()
  expect(screen.getByRole('alert').textContent).toBe('Нет связи')
})
