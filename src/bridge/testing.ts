import { type Mock, vi } from 'vitest'
import type { Member } from './members.ts'
import type {
  CommandAnswer,
  CommandPayload,
  InPage,
  ListedPane,
  ListedWorkspace,
  PageCommand,
} from './page-commands.ts'
import { quietBridge } from './quiet.ts'
import { bridgeTable } from './table/index.ts'
import type { Yelto } from './types.ts'

// For tests that put the real bridge between a page and a request table.
export { installBridge } from './main.ts'
export { bridgeTable, type Member }

type Members = Required<Yelto>
type Subscription = Extract<keyof Members, `on${string}`>
type Heard<Key extends Subscription> = Members[Key] extends (callback: (...values: infer Values) => void) => unknown
  ? Values
  : never

export interface FakeBridge {
  /** Sends the page an event. */
  emit<Key extends Subscription>(key: Key, ...values: Heard<Key>): void
  listenerCount(key: Subscription): number
}

type Callback = (...values: unknown[]) => void

/**
 * Gives the page a new `yelto` in place of the main process. It knows every subscription, and of the other members only
 * the given ones.
 */
export function fakeBridge<Served extends Partial<Yelto>>(
  served?: Served & Record<Exclude<keyof Served, keyof Yelto>, never>,
): FakeBridge {
  const listeners = new Set<{ key: string; callback: Callback }>()
  const subscribe = (key: string) => (callback: Callback) => {
    const listener = { key, callback }
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  const events = Object.entries<Member>(bridgeTable).filter(([, { kind }]) => kind === 'event')
  globalThis.yelto = quietBridge({ ...Object.fromEntries(events.map(([key]) => [key, subscribe(key)])), ...served })

  const listenersOf = (key: Subscription) => [...listeners].filter((listener) => listener.key === key)
  return {
    emit(key, ...values) {
      for (const { callback } of listenersOf(key)) callback(...values)
    },
    listenerCount: (key) => listenersOf(key).length,
  }
}

type BriefWorkspace = Partial<Omit<ListedWorkspace, 'panes'>> & { panes?: (Partial<ListedPane> & { id: string })[] }

/** What the page answers to "list", of which a test says only what matters to it. */
export const listed = (workspaces: BriefWorkspace[], activeWorkspaceId?: string): CommandAnswer<'list'> => ({
  activeWorkspaceId,
  workspaces: workspaces.map(({ panes = [], ...workspace }) => ({
    id: 'w1',
    name: '',
    root: '/work',
    archived: false,
    layoutMode: 'split',
    ...workspace,
    panes: panes.map((pane) => ({ title: '', agent: 'shell', ...pane })),
  })),
})

type Answers = {
  [Name in PageCommand]?: (
    payload: CommandPayload<Name>,
  ) => Partial<CommandAnswer<Name>> | Promise<Partial<CommandAnswer<Name>>>
}
type AnyCommand = (command: PageCommand, payload: object) => Promise<object>

/** Stands in for the main window's page, which answers "ok" to the commands that are not named. */
export function fakePage(answers: Answers = {}): InPage & Mock<AnyCommand> {
  const inPage = vi.fn<AnyCommand>(async (command, payload) => {
    const answer = answers[command] as ((payload: object) => object) | undefined
    return answer ? answer(payload) : { ok: true }
  })
  return inPage as typeof inPage & InPage
}
