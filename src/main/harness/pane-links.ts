import { agentHomes } from '#main/sessions'
import type { Terminals } from '#main/terminals'
import { harnessOf } from '#shared/harness'
import type { Pane, StoredState } from '#shared/state'
import type { SpawnOptions } from '#shared/terminals'

const AGENTS: readonly string[] = ['claude', 'codex', 'custom']

/** The conversation that a running pane holds. */
interface PaneLink {
  provider: string
  /** The homes of the agent programs with which the pane runs. */
  env: Record<string, string>
  sessionId?: string
}

/** Which conversation runs in which pane, for as long as its process lives. */
export function createPaneLinks(terminals: Pick<Terminals, 'on' | 'has'>) {
  const links = new Map<string, PaneLink>()

  const link = (paneId: string, pane: Pane | SpawnOptions, env: PaneLink['env']) => {
    const provider = harnessOf(pane)
    if (provider) links.set(paneId, { provider, env, sessionId: pane.agentSessionId })
  }
  terminals.on('spawned', ({ options, extras }) => link(options.paneId, options, extras.env))
  terminals.on('released', (paneId) => links.delete(paneId))

  return {
    of: (paneId: string): Readonly<PaneLink> | undefined => links.get(paneId),

    setSession(paneId: string, sessionId: string) {
      const known = links.get(paneId)
      if (known) known.sessionId = sessionId
    },

    /** Links the panes whose programs outlived the last run, as a spawn would have. */
    async registerLivePanes(loadState: () => Promise<StoredState>) {
      try {
        const { workspaces = [] } = await loadState()
        for (const pane of workspaces.flatMap(({ panes }) => panes)) {
          if (!links.has(pane.id) && terminals.has(pane.id) && AGENTS.includes(pane.agent)) {
            link(pane.id, pane, agentHomes())
          }
        }
      } catch (error) {
        console.error('[session] живые панели не зарегистрированы:', error)
      }
    },
  }
}

export type PaneLinks = ReturnType<typeof createPaneLinks>
