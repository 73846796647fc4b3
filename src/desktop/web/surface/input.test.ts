import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { expect, test, vi } from 'vitest'
import { createEvents } from '#shared/base'
import type { WebViewEvents } from '../../web-types.ts'
import type { EngineView } from '../view.ts'
import type { bridgeClipboard } from './clipboard.ts'
import { createInput } from './input.ts'
import type { ReadKeys } from './messages.ts'

/** A page that reads what is typed a moment later, unless the engine drops it. `behind`: so far its clock is behind ours. */
function createPage(behind = 0) {
  const read: ReadKeys = { since: 0, times: [], mark: { number: 0, at: 0 } }
  const page = { typed: '', drops: false, answersAfter: 0, warn: () => {} }
  const session = {
    on() {},
    async send(
      _command: string,
      { timestamp, key, type, text, windowsVirtualKeyCode: number }: Protocol.Input.DispatchKeyEventRequest,
    ) {
      if (page.drops) return
      await pause(10)
      const time = Math.round(timestamp! * 1000) - behind
      read.times.push(time)
      if (key === 'Unidentified') read.mark = { number: number!, at: time }
      else if (type === 'keyDown') page.typed += text
    },
  }
  const live = { session }
  const events = createEvents<WebViewEvents>('desktop')
  const clipboard = { beforeGesture: async () => {}, afterGesture() {} }
  const view = {
    on: events.on,
    page: async () => live,
    withPage: (job: (page: typeof live) => unknown) => void job(live),
    frames: { inWorld: () => [{ evaluate: () => pause(page.answersAfter).then(() => structuredClone(read)) }] },
    isAsking: () => false,
    whenAnswered: async () => {},
    isClosed: () => false,
    onDropping(listener: (beganAt: number) => void) {
      page.warn = () => listener(Date.now())
    },
  } as unknown as EngineView
  const input = createInput(view, clipboard as ReturnType<typeof bridgeClipboard>)
  const held = { repeat: false, ctrl: false, alt: false, shift: false, meta: false }
  const press = (key: string, text = key) =>
    input.key({ type: 'down', key, code: '', keyCode: 0, location: 0, text, ...held })
  const type = (text: string) => {
    for (const key of text) press(key)
  }
  return Object.assign(page, { press, type, input, read, clipboard, emit: events.emit })
}

type Page = ReturnType<typeof createPage>

test.each<[string, (page: Page) => unknown, behind?: number]>([
  [
    'by a page that was loaded before the computer slept',
    (page) => {
      page.type('а')
      page.drops = true
      page.type('бв')
      page.warn()
    },
    8 * 3_600_000,
  ],
  [
    'while two pages come in front, one right after the other',
    (page) => {
      page.drops = true
      page.type('абв')
      page.warn()
      page.warn()
    },
  ],
  [
    'when the first of it comes right after the warning',
    async (page) => {
      page.drops = true
      page.warn()
      await new Promise(setImmediate)
      page.type('абв')
    },
  ],
  [
    'on a machine so busy that each answer of the page is late',
    (page) => {
      page.answersAfter = 700
      page.drops = true
      page.type('абв')
      page.warn()
    },
  ],
  [
    'in the same moment as what was looked for before',
    async (page) => {
      page.type('а')
      page.warn()
      page.type('б')
      await vi.waitFor(() => expect(page.typed).toBe('аб'))
      page.drops = true
      page.type('в')
      page.warn()
    },
  ],
])('what the engine drops is typed once: %s', async (_when, act, behind) => {
  const page = createPage(behind)
  await act(page)
  await new Promise(setImmediate)
  page.drops = false
  page.type('г')
  await vi.waitFor(() => expect(page.typed).toContain('г'))
  expect(page.typed).toBe('абвг')
})

test('what a frame has read that has gone since is not typed again into the rest of the page', async () => {
  const page = createPage()
  page.type('аб')
  await vi.waitFor(() => expect(page.typed).toBe('аб'))
  for (const time of page.read.times.splice(0)) page.input.noteRead(time)
  page.warn()
  page.type('в')
  await vi.waitFor(() => expect(page.typed).toContain('в'))
  expect(page.typed).toBe('абв')
})

test('what waits for the clipboard is not typed into the page that has come meanwhile', async () => {
  const page = createPage()
  let emptied = () => {}
  page.clipboard.beforeGesture = () =>
    new Promise((resolve) => {
      emptied = resolve
    })
  // The key without a letter may copy.
  page.press('Tab', '')
  page.type('тайна')
  await new Promise(setImmediate)
  page.emit('navigated', { sameDocument: true })
  page.emit('navigated', { sameDocument: false })
  page.type('аб')
  emptied()
  await vi.waitFor(() => expect(page.typed).toContain('б'))
  expect(page.typed).toBe('аб')
})
