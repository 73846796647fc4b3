import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { thread } from '#pages/model/chats/testing'
import { useEnginesStore } from '#pages/model/programs'
import { newThread } from './new-thread.ts'

test.each([
  [{ claude: false, codex: true }, 'codex'],
  [{ claude: true, codex: true }, 'claude'],
  [{ claude: false, codex: false }, 'claude'],
])('a new thread where there is %j begins with %s', (found, engine) => {
  const threadCreate = vi.fn(async () => thread('c'))
  fakeBridge({ threadCreate })
  useEnginesStore.setState(({ engines }) => ({
    engines: engines.map((card) => ({ ...card, found: { ...found }[card.id] })),
  }))
  newThread()
  expect(threadCreate).toHaveBeenCalledWith({ engine })
})
