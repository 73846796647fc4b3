// @vitest-environment happy-dom

import { screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { FsSearchResult } from '#shared/project/files'
import { SearchResults } from './search-results.tsx'

test('"nothing found" is only said of what is asked now', async () => {
  let finish = () => {}
  const fsSearch = () =>
    new Promise<FsSearchResult>((resolve) => {
      finish = () => resolve({ ok: true, hits: [], truncated: false })
    })
  fakeBridge({ fsFindFiles: async () => [], fsSearch })
  const show = (inContent: boolean) =>
    renderPage(
      <SearchResults
        root="/w"
        revision={0}
        selected={undefined}
        onOpen={() => {}}
        query="setUp"
        inContent={inContent}
        entered={false}
        onEntered={() => {}}
      />,
    )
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
