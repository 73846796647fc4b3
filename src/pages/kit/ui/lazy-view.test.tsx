// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { ErrorBoundary } from './error-boundary.tsx'
import { lazyView } from './lazy-view.tsx'
import { renderPage } from './testing.ts'

test('a view loads when it is first shown, says so when it cannot, and is there at once ever after', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const crashReport = vi.fn()
  fakeBridge({ crashReport })
  const load = vi.fn(async () => () => <p>холст</p>).mockRejectedValueOnce(new Error('нет файла'))
  const View = lazyView(load)
  expect(load).not.toHaveBeenCalled()
  const page = await renderPage(
    <ErrorBoundary>
      <View />
    </ErrorBoundary>,
  )
  expect(page.textContent).toContain('Не удалось загрузить')
  expect(crashReport).toHaveBeenCalledWith(expect.stringContaining('нет файла'))
  await act(async () => screen.getByRole('button', { name: /Повторить/ }).click())
  expect(page.textContent).toBe('холст')
  await renderPage(<View />)
  expect([page.textContent, load.mock.calls.length]).toEqual(['холст', 2])
})
