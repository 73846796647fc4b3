import { expect } from 'vitest'
import { createAppTools } from '#main/assistant/app-tools'
import type { RealPanes } from './panes.ts'

type Deps = Parameters<typeof createAppTools>[0]

const unused = () => expect.fail('This test has no use for it')

/** The application's tools over the panes of a test, which has no windows. */
export const createRealTools = ({ settings, terminals, harness, paneHands }: RealPanes, more: Partial<Deps>) =>
  createAppTools({
    settings: { current: () => settings, on: () => () => {} },
    shell: { broadcast() {}, ui: unused, inPage: unused },
    terminals,
    harness,
    paneHands,
    conversations: { lists: { listAllSessions: unused } },
    sessions: { adapterFor: unused, contextFor: unused },
    agents: {} as Deps['agents'],
    threads: { chats: async () => ({}) as Awaited<ReturnType<Deps['threads']['chats']>> },
    routines: { list: unused, runNow: unused },
    createFolder: unused,
    say() {},
    ...more,
  })
