import { profileEnv } from '#main/platform'
import type { PaneNeighbours, SpawnOptions } from '#main/terminals'
import { harnessOf } from '#shared/harness'

/** The homes in which agent programs in panes keep their sessions: the profile's, or those that the user has exported. */
export function agentHomes(): Record<string, string> {
  const { CLAUDE_CONFIG_DIR, CODEX_HOME } = process.env
  return { ...(CLAUDE_CONFIG_DIR && { CLAUDE_CONFIG_DIR }), ...(CODEX_HOME && { CODEX_HOME }), ...profileEnv() }
}

/** The conversation that a running pane holds. */
export interface PaneLink {
  provider: string
  cwd: string
  /** The homes of the agent programs with which the pane runs. */
  env: Record<string, string>
  sessionId?: string
  accountId?: string
}

/** Which conversation runs in which pane, for as long as its process lives. */
export function createPaneLinks() {
  const links = new Map<string, PaneLink>()
  return {
    of: (paneId: string) => links.get(paneId),
    setSession(paneId: string, sessionId: string) {
      const link = links.get(paneId)
      if (link) link.sessionId = sessionId
    },
    neighbours: {
      isLinked: (paneId) => links.has(paneId),
      async link(options: SpawnOptions, env) {
        const { paneId, cwd, agentSessionId: sessionId, accountId } = options
        const provider = harnessOf(options)
        if (provider) links.set(paneId, { provider, cwd, env, sessionId, accountId })
      },
      async unlink(paneId) {
        links.delete(paneId)
      },
    } satisfies Partial<PaneNeighbours['conversations']>,
  }
}
