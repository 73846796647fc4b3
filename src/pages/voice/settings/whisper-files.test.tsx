// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { WhisperStatus } from '#shared/voice'
import { WhisperFiles } from './whisper-files.tsx'

afterEach(() => void vi.useRealTimers())

test('a download that goes on since the settings were closed is shown until it ends', async () => {
  vi.useFakeTimers()
  const status: WhisperStatus = { supported: true, downloading: true, runtimeReady: true, models: [], folder: '/w' }
  const whisperStatus = vi.fn(async () => ({ ...status }))
  fakeBridge({ whisperStatus })
  await renderPage(<WhisperFiles />)
  const stop = () => screen.queryByRole('button', { name: 'Остановить' })
  expect(stop()).not.toBeNull()
  status.downloading = false
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect(stop()).toBeNull()
  const asked = whisperStatus.mock.calls.length
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(whisperStatus).toHaveBeenCalledTimes(asked)
})
