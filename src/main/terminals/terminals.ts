import type { StoredState } from '#shared/state'
import type { AdoptedOutput } from './adopted-output.ts'
import { type PtyBackend, ptyBackend } from './backend.ts'
import { DEFAULT_SIZE } from './emulator.ts'
import { type MirrorDeps, ScrollbackMirror } from './mirror.ts'
import { type PaneNeighbours, passThrough } from './neighbours.ts'
import { type PageSender, PageWatchers } from './page-watchers.ts'
import { PaneOutput } from './pane-output.ts'
import { createPaneRequests } from './pane-requests.ts'
import { ScrollbackFiles } from './scrollback-files.ts'
import { SpawnPath } from './spawn-path.ts'

export interface TerminalsDeps {
  pages: PageSender
  /** Groups that are not given leave panes as plain terminals. */
  neighbours?: Partial<PaneNeighbours>
  /** What is read from the screens of agents, and who hears of it. */
  screens?: Partial<MirrorDeps>
  backend?(): PtyBackend
}

const AGENTS: readonly string[] = ['claude', 'codex', 'custom']

/** Everything between the terminal back-end and the pages. */
export function createTerminals(deps: TerminalsDeps) {
  const { pages, backend = () => ptyBackend.current } = deps
  const neighbours = { ...passThrough, ...deps.neighbours }
  const mirror = new ScrollbackMirror({
    codex: {
      status: () => undefined,
      netFailure: () => undefined,
      sessionRef: () => undefined,
      title: () => undefined,
    },
    onCodexStatus() {},
    onCodexTitle() {},
    onCodexSession() {},
    onLiveScreen() {},
    ...deps.screens,
  })
  // What the last page had not drawn yet would hold the program back.
  const watchers = new PageWatchers((paneId) => backend().resetFlow(paneId))
  const output = new PaneOutput({ backend, mirror, watchers, pages, neighbours })
  let lastInputAt = 0
  const files = new ScrollbackFiles({
    mirror,
    isAlive: (paneId) => backend().has(paneId),
    redactLoginTokens: (text) => neighbours.network.redactLoginTokens(text),
    lastInputAt: () => lastInputAt,
    saved: (paneId, seq) => backend().noteSaved?.(paneId, seq),
  })
  const spawnPath = new SpawnPath({
    backend,
    mirror,
    output,
    pages,
    neighbours,
    loadMirrorHistory: (paneId) => files.loadMirrorHistory(paneId),
  })
  const requests = createPaneRequests({
    backend,
    mirror,
    output,
    watchers,
    pages,
    files,
    spawnPath,
    neighbours,
    noteInput: () => {
      lastInputAt = Date.now()
    },
  })

  return {
    mirror,
    output,
    watchers,
    files,
    requests,
    emitPty: output.emitPty,
    notePane: (paneId: string, message: string) => spawnPath.notePane(paneId, message),

    /** To be called again whenever another back-end takes over. */
    wireExitListener() {
      backend().setExitListener((paneId) => {
        const { app, sleeper, extensions, harness, ownAgent, conversations, browser } = neighbours
        if (app.quitting() || sleeper.isAsleep(paneId)) return
        extensions.release(paneId)
        harness.release(paneId)
        ownAgent.forgetPane(paneId)
        void conversations.unlink(paneId)
        browser.release(paneId)
      })
    },

    /** Shows a session that runs already as if its output had passed here. `modes` tells what left its buffer. */
    adopt(paneId: string, printed: AdoptedOutput, modes: string) {
      mirror.adopt(paneId, files.readAtOnce(paneId), printed, modes)
      const tracker = output.termModeTracker(paneId)
      tracker.feed(modes)
      tracker.feed(printed.buffer)
    },

    /** Links panes whose programs outlived the last run to their conversations, as a spawn would have. */
    async registerLivePanes(loadState: () => Promise<StoredState>) {
      const { conversations, limits } = neighbours
      try {
        const { workspaces = [] } = await loadState()
        for (const workspace of workspaces) {
          for (const { id: paneId, agent, cwd = workspace.root, ...pane } of workspace.panes) {
            if (conversations.isLinked(paneId) || !backend().has(paneId) || !AGENTS.includes(agent)) continue
            const { customCommand, agentSessionId, conversationId, accountId } = pane
            await conversations.link(
              {
                paneId,
                workspaceId: workspace.id,
                cwd,
                agent,
                customCommand,
                agentSessionId,
                conversationId,
                accountId,
                ...DEFAULT_SIZE,
              },
              limits.storeEnv(agent, accountId),
            )
          }
        }
      } catch (error) {
        console.error('[session] живые панели не зарегистрированы:', error)
      }
    },
  }
}

export type Terminals = ReturnType<typeof createTerminals>
