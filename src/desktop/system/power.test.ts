import { expect, test, vi } from 'vitest'
import { createEvents } from '#shared/base'
import type { BusSignal } from '../protocol/dbus.ts'
import type { DesktopWindow, WindowHostEvents } from '../types.ts'
import { watchPower } from './power.ts'

const { hears } = vi.hoisted(() => ({ hears: [] as ((signal: BusSignal) => void)[] }))
vi.mock('../protocol/dbus.ts', () => ({
  sessionBusPath: () => '',
  systemBusPath: () => '',
  connectBus: async () => ({ onSignal: async (_: string, hear: (signal: BusSignal) => void) => hears.push(hear) }),
}))

const ASKED = 'org.freedesktop.login1.Session.Lock'
const TOLD = 'org.freedesktop.ScreenSaver.ActiveChanged'

test.each([
  [[ASKED], ['lock', 'unlock']],
  [[ASKED, TOLD], ['lock']],
  [[TOLD, ASKED], ['lock']],
])('after %j a window in use ends only a lock that nobody tells about', async (signals, expected) => {
  hears.length = 0
  const windows = createEvents<WindowHostEvents>('desktop')
  const power = watchPower(windows)
  const heard: string[] = []
  for (const event of ['lock', 'unlock'] as const) power.on(event, () => heard.push(event))
  await vi.waitFor(() => expect(hears).toHaveLength(3))
  for (const name of signals) hears[0]!({ name, values: [true] } as BusSignal)
  windows.emit('focusChanged', undefined)
  expect(heard).toEqual(['lock'])
  windows.emit('focusChanged', {} as DesktopWindow)
  expect(heard).toEqual(expected)
})
