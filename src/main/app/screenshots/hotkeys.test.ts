import { beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryDesktop } from '#desktop'
import { createHotkeys, type Hotkeys } from './hotkeys.ts'

let desktop: MemoryDesktop
let hotkeys: Hotkeys
const action = vi.fn()
const grabbed = () => [...desktop.globalKeys.grabbed.keys()]

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  desktop = createMemoryDesktop()
  hotkeys = createHotkeys(desktop.globalKeys, desktop.power, action)
})

test('a new list replaces the old one, and a key of another program is told', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await hotkeys.applyHotkeys(['Alt+1'])
  desktop.globalKeys.taken.add('Alt+3')
  expect(await hotkeys.applyHotkeys(['Alt+2', '', 'Alt+3'])).toEqual([
    { accel: 'Alt+2', registered: true },
    { accel: 'Alt+3', registered: false },
  ])
  expect(grabbed()).toEqual(['Alt+2'])
  desktop.globalKeys.grabbed.get('Alt+2')?.()
  expect(action).toHaveBeenCalledExactlyOnceWith('Alt+2')
})

test.each<[outcome: string, taken: boolean, press: boolean, answer: boolean]>([
  ['pressed', false, true, true],
  ['not pressed in time', false, false, false],
  ['taken by another program', true, false, false],
])('the tested key is %s: the old keys work again', async (_, taken, press, answer) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await hotkeys.applyHotkeys(['Alt+1'])
  if (taken) desktop.globalKeys.taken.add('Alt+2')
  const tested = hotkeys.verifyHotkey('Alt+2', 6000)
  await vi.advanceTimersByTimeAsync(5999)
  if (!taken) expect(grabbed()).toEqual(['Alt+2'])
  if (press) desktop.globalKeys.grabbed.get('Alt+2')?.()
  await vi.advanceTimersByTimeAsync(1)
  expect(await tested).toBe(answer)
  expect(grabbed()).toEqual(['Alt+1'])
  expect(action).not.toHaveBeenCalled()
})

test('after the machine has slept the keys are taken anew', async () => {
  await hotkeys.applyHotkeys(['Alt+1'])
  desktop.globalKeys.grabbed.clear()
  desktop.power.emit('resume')
  await vi.waitFor(() => expect(grabbed()).toEqual(['Alt+1']))
})

test('a key that another profile had works once that is closed', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  desktop.globalKeys.taken.add('Alt+1')
  await hotkeys.applyHotkeys(['Alt+1'])
  // Its window is closed, and it still ends.
  hotkeys.retryTaken()
  await vi.advanceTimersByTimeAsync(3000)
  desktop.globalKeys.taken.clear()
  await vi.advanceTimersByTimeAsync(2000)
  expect(grabbed()).toEqual(['Alt+1'])
  expect(log).toHaveBeenCalledOnce()
})
