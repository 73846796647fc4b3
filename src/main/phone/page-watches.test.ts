import { expect, test, vi } from 'vitest'
import { createMemoryDesktop } from '#desktop'
import type { PhoneFrame } from '#shared/phone'
import type { PhoneManager } from './manager/index.ts'
import { createPageWatches } from './page-watches.ts'

const FRAME: PhoneFrame = { kind: 'jpeg', data: new Uint8Array(1) }
const settle = () => new Promise(setImmediate)

function setUp() {
  let watchers = 0
  const streams = new Set<(frame: PhoneFrame) => void>()
  const input = vi.fn()
  const manager = {
    input,
    watch(on: boolean) {
      watchers += on ? 1 : -1
    },
    subscribe(_id: string, onFrame: (frame: PhoneFrame) => void) {
      const stream = (frame: PhoneFrame) => onFrame(frame)
      streams.add(stream)
      return () => void streams.delete(stream)
    },
  }
  const { windows } = createMemoryDesktop()
  const { page } = windows.create({ title: '', width: 1, height: 1, backgroundColor: '' })
  const send = vi.spyOn(page, 'send')
  const watches = createPageWatches(async () => manager as unknown as PhoneManager)
  const show = () => streams.forEach((stream) => void stream(FRAME))
  return { page, watches, send, input, show, count: () => [watchers, streams.size] }
}

test('of quick messages for one picture the last counts', async () => {
  const { page, watches, send, show, count } = setUp()
  void watches.subscribe(page, 'a', 'R58', true)
  void watches.subscribe(page, 'a', 'R58', false)
  void watches.subscribe(page, 'a', 'R58', true)
  void watches.subscribe(page, 'a:main', 'R58', true)
  await settle()
  expect(count()).toEqual([0, 2])
  show()
  expect(send.mock.calls).toEqual([
    ['phone:frame', ['a', FRAME]],
    ['phone:frame', ['a:main', FRAME]],
  ])
})

test('a page that loads anew leaves no watch, no stream and no finger behind', async () => {
  const { page, watches, input, count } = setUp()
  void watches.watch(page, false)
  for (let pane = 0; pane < 3; pane++) void watches.watch(page, true)
  void watches.subscribe(page, 'a', 'R58', true)
  void watches.input(page, 'R58', { t: 'touch', action: 'down', x: 0.1, y: 0.2 })
  void watches.input(page, 'R58', { t: 'touch', action: 'move', x: 0.3, y: 0.4 })
  await settle()
  expect(count()).toEqual([3, 1])
  await page.load({ file: 'index.html' })
  await settle()
  expect(count()).toEqual([0, 0])
  expect(input).toHaveBeenLastCalledWith('R58', { t: 'touch', action: 'up', x: 0.3, y: 0.4 })
})
