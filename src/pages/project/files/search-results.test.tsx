// @vitest-environment happy-dom

import { act, screen, waitFor } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { FsSearchResult } from '#shared/project/files'
import { SearchResults } from './search-results.tsx'

const show = (inContent: boolean, revision = 0) =>
  renderPage(
    <SearchResults
      root="/w"
      revision={revision}
      selected={undefined}
      onOpen={() => {}}
      query="setUp"
      inContent={inContent}
      entered={false}
      onEntered={() => {}}
    />,
  )

test('"nothing found" is only said of what is asked now', async () => {
  let finish = () => {}
  const fsSearch = () =>
    new Promise<FsSearchResult>((resolve) => {
      finish = () => resolve({ ok: true, hits: [], truncated: false })
    })
  fakeBridge({ fsFindFiles: async () => [], fsSearch })
  await show(false)
  await screen.findByText('Ничего не найдено.')
  await show(true)
  expect(screen.queryByText('Ничего не найдено.')).toBeNull()
  // The question is asked once the user pauses.
  await waitFor(() => {
    finish()
    screen.getByText('Ничего не найдено.')
  })
})

test('a file that came after the list of names had been made is found without another change', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  let names: string[] = []
  fakeBridge({ fsFindFiles: async () => names })
  await show(false)
  await pass(9000)
  await show(false, 1)
  await pass(5000)
  screen.getByText('Ничего не найдено.')
  names = ['/w/setUp.ts']
  for (const ms of [5000, 200]) await pass(ms)
  expect(screen.queryByText('Ничего не найдено.')).toBeNull()
})
