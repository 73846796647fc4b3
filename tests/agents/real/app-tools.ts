import { expect } from 'vitest'
import { createAppTools } from '#main/assistant/app-tools'
import { createPaneHands } from '#main/programs/pane-hands'
import type { RealPanes } from './panes.ts'

type Deps = Parameters<typeof createAppTools>[0]

const unused = () => expect.fail('This test has no use for it')

/** The application's tools over the panes of a test, which has no windows. */
export function createRealTools({ settings, terminals, harness }: RealPanes, more: Partial<Deps>) {
  const { shell = { broadcast() {}, ui: unused, inPage: unused } } = more
  return createAppTools({
    settings: { current: () => settings, on: () => () => {} },
    shell,
    terminals,
    harness,
    paneHands: createPaneHands({ shell, terminals, harness, runsIn: async () => '' }),
    sleep: { leavesWork: () => false },
    handoffs: { handoff: unused },
    conversations: { lists: { listAllSessions: unused } },
    sessions: { adapterFor: unused, contextFor: unused },
    agents: {} as Deps['agents'],
    threads: {
      on: () => () => {},
      chats: async () => ({}) as Awaited<ReturnType<Deps['threads']['chats']>>,
      sendToTask: unused,
    },
    routines: { list: unused, runNow: unused },
    createFolder: unused,
    ...more,
  })
}
