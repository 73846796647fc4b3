import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest'
import type { EngineView, LivePage } from '../view.ts'
import { createPictures } from './pictures.ts'

type Session = EventEmitter & { send: Mock<(method: string) => Promise<object>> }

function createStream() {
  const session: Session = Object.assign(new EventEmitter(), { send: vi.fn(async () => ({})) })
  const live = { session, process: { scaleFactor: 1 } } as unknown as LivePage
  const view = { withPage: (job: (page: LivePage) => unknown) => void job(live) } as EngineView
  const takeSharp = vi.fn(async () => ({ data: btoa('sharp') }))
  const pictures = createPictures(view, takeSharp)
  const { signal } = new AbortController()
  return {
    session,
    pictures,
    takeSharp,
    draw: (text: string) => session.emit('Page.screencastFrame', { data: btoa(text), sessionId: 1 }),
    navigate: (parentId?: string) => session.emit('Page.frameNavigated', { frame: { id: 'frame', parentId } }),
    seen: async () => String((await pictures.next(signal))?.bytes),
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('no picture of the document before is given for the present one', () => {
  const { pictures, draw, navigate } = createStream()
  pictures.setStreaming(true)
  draw('first')
  navigate('main')
  expect(String(pictures.lastJpeg())).toBe('first')
  navigate()
  expect(pictures.lastJpeg()).toBeUndefined()
  draw('second')
  expect(String(pictures.lastJpeg())).toBe('second')
})

test('a stream that the engine refuses while the page changes its document begins after that', async () => {
  vi.useRealTimers()
  const { session, pictures } = createStream()
  session.send.mockRejectedValueOnce(new Error('Not attached to an active page'))
  pictures.setStreaming(true)
  await vi.waitFor(() => expect(session.send).toHaveBeenCalledTimes(2))
  expect(session.send.mock.lastCall?.[0]).toBe('Page.startScreencast')
})

test('a page that looks the same after a reload replaces the blank moment between', async () => {
  const { pictures, takeSharp, draw, navigate, seen } = createStream()
  takeSharp.mockResolvedValueOnce({ data: btoa('blank') })
  pictures.setStreaming(true)
  draw('page')
  expect(await seen()).toBe('page')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await seen()).toBe('blank')
  navigate()
  draw('page')
  expect(await seen()).toBe('page')
})

test('a window that was busy gets the state that the engine sent no picture of', async () => {
  const { pictures, draw, seen } = createStream()
  pictures.setStreaming(true)
  draw('first')
  draw('second')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await seen()).toBe('sharp')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await seen()).toBe('sharp')
})
