import { afterEach, expect, test, vi } from 'vitest'
import { testBus } from '../protocol/testing.ts'
import { connectNotifications } from './notifications.ts'

afterEach(() => void vi.useRealTimers())

test("a click counts that arrives with the notice's number; once the bus has gone nothing is shown", async () => {
  // The bus is given up after three seconds without an answer, and a busy machine may stand still for as long.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The user clicks each notice as soon as it has its number.
  const bus = await testBus(({ method, path }, signal) => {
    if (method === 'Notify') signal(path, 'org.freedesktop.Notifications.ActionInvoked', ['us', [7, 'default']])
    return ['u', [7]]
  })
  const notifications = await connectNotifications()
  expect(notifications.supported()).toBe(true)
  const clicked = vi.fn()
  notifications.show({ title: 'Агент — ждёт вас', body: 'ls?', silent: true }, clicked)
  await vi.waitFor(() => expect(clicked).toHaveBeenCalledOnce())

  bus.goAway()
  await vi.waitFor(() => expect(notifications.supported()).toBe(false))
})
