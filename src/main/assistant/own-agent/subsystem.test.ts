import { expect, test, vi } from 'vitest'
import type { AppPage } from '#desktop'
import { createEvents } from '#shared/base'
import { createOwnAgent, type OwnAgentSubsystemDeps } from './subsystem.ts'

test('what is said after a command comes to its window alone, and to all once that is closed', async () => {
  const { on, emit } = createEvents<{ said: [string] }>('test')
  const broadcast = vi.fn()
  const send = vi.fn()
  let isClosed = false
  const { requests } = createOwnAgent({
    settings: { current: () => ({}), on() {} },
    shell: { broadcast },
    appTools: { on },
    speaker: { stop() {} },
    network: {},
    harness: {},
    paneHands: {},
  } as unknown as OwnAgentSubsystemDeps)

  const page = { send, isDestroyed: () => isClosed } as unknown as AppPage
  await requests['yelt:submit']({ text: '' }, page)
  emit('said', 'раз')
  isClosed = true
  emit('said', 'два')
  const told = (to: typeof send) => to.mock.calls.map(([, event]) => event.text)
  expect([told(send), told(broadcast)]).toEqual([['раз'], ['два']])
})
