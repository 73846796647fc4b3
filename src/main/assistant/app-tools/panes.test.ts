import { expect, test } from 'vitest'
import { createPanes, type PanesDeps } from './panes.ts'

test('a pane that is still being started starts anew with the options that its task needs', async () => {
  let isUp = false
  let started = () => {}
  const changes: object[] = []
  const panes = createPanes({
    terminals: {
      has: () => isUp,
      isLaunching: () => !isUp,
      on(_: string, listener: (launch: object) => void) {
        started = () => listener({ options: { paneId: 'p' } })
        return () => {}
      },
    },
    harness: { prompts: {} },
    paneHands: {
      ensure: async () => (isUp = true),
      async change(...given: object[]) {
        changes.push(given)
        started()
        return true
      },
    },
    inPage: async (...given: object[]) => changes.push(given),
    sleep: {},
  } as unknown as PanesDeps)
  await panes.setOptions('p', { model: 'opus' })
  expect(changes).toEqual([['setPaneOpts', { paneId: 'p', model: 'opus', restart: true }]])
})
