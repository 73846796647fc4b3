import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { EngineView, LivePage } from '../view.ts'
import { createPictures } from './pictures.ts'

test('no picture of the document before is given for the present one', () => {
  const session = Object.assign(new EventEmitter(), { send: async () => ({}) })
  const live = { session, process: { scaleFactor: 1 } } as unknown as LivePage
  const view = { withPage: (job: (page: LivePage) => unknown) => void job(live) } as EngineView
  const pictures = createPictures(view, () => new Promise(() => {}))
  const draw = (text: string) => session.emit('Page.screencastFrame', { data: btoa(text), sessionId: 1 })
  pictures.setStreaming(true)

  draw('first')
  session.emit('Page.frameNavigated', { frame: { id: 'a frame in the page', parentId: 'main' } })
  expect(String(pictures.lastJpeg())).toBe('first')
  session.emit('Page.frameNavigated', { frame: { id: 'main' } })
  expect(pictures.lastJpeg()).toBeUndefined()
  draw('second')
  expect(String(pictures.lastJpeg())).toBe('second')
})
