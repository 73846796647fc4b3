import type { Settings, StateStore } from '#main/base/platform'
import { profileEnv, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Conversations } from '#main/programs/conversations'
import { blockingDialog, continuationReady } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { platform } from '#shared/platform'
import type { Pane } from '#shared/window/state'
import { createAccountStage } from './account-stage.ts'
import { createCodexProviders } from './codex-providers.ts'
import { sessionRequests } from './requests.ts'
import { createSeeds } from './seeds.ts'
import type { CodexAccounts } from './session-list.ts'

export interface HandoffsDeps {
  settings: Pick<Settings, 'current'>
  conversations: Conversations
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  stored: { state: Pick<StateStore, 'loadState'> }
  terminals: Terminals
  paneHands: Pick<PaneHands, 'expect' | 'submit'>
  network: CodexAccounts
}

/** Conversations in panes and pages: follows which pane runs which, serves the pages' requests and types seeds. */
export function createHandoffs({
  settings,
  conversations,
  shell,
  stored,
  terminals,
  paneHands,
  network,
}: HandoffsDeps) {
  const { panes } = conversations
  const rowsOf = (paneId: string) => terminals.mirror.rows(paneId) ?? []
  const seedBlocked = (paneId: string) => blockingDialog(rowsOf(paneId).join('\n'))
  const seeds = createSeeds({
    clock: systemClock,
    has: (paneId) => terminals.has(paneId) && panes.paneSession(paneId) !== undefined,
    onOutput: (listener) => terminals.on('output', listener),
    submit: (paneId, prompt, options) =>
      paneHands.submit(paneId, prompt, { ...options, wake: false, skipWait: true, forAgent: true }),
    seedReady(paneId, { agentSessionId }) {
      const pane = panes.paneSession(paneId)
      return pane !== undefined && pane.sessionId === agentSessionId && continuationReady(pane.provider, rowsOf(paneId))
    },
    seedBlocked,
    shellPrompts: platform.shellPromptPatterns(),
    warn: terminals.notePane,
  })

  terminals.on('spawned', ({ options, extras }) => {
    void panes.linkPaneSpawn(options, extras.env)
    const isOver = paneHands.expect(options.paneId)
    seeds
      .deliverSeed(options)
      .catch((error) => console.error('[session] дайджест переноса не доехал:', error))
      .finally(isOver)
  })
  terminals.on('alreadyRunning', seeds.noteNotRestarted)
  terminals.on('released', (paneId) => void panes.unlinkPaneExit(paneId))

  conversations.on('changed', (link) => shell.broadcast('session:changed', link))
  conversations.on('progress', (event) => shell.broadcast('session:progress', event))
  conversations.on('paneNote', terminals.notePane)
  conversations.on('paneMoved', (paneId, conversationId) => {
    // The pane's next start would find its conversation again.
    shell.inPage('bindConversation', { paneId, conversationId }).catch((error) => {
      console.warn('[session] беседа панели не передана окну:', error)
    })
  })

  /** Where an agent program started for this account keeps its sessions. */
  function accountStoreEnv({ agent, accountId }: Pick<Pane, 'agent' | 'accountId'>) {
    const account = network.listAccountsSync().find(({ id }) => id === accountId)
    const ownStore = agent === 'codex' && account?.provider === 'codex' && !account.builtin
    return { ...profileEnv(), ...(ownStore && { CODEX_HOME: network.codexHomeFor(account.id) }) }
  }

  const savedPanes = async () => (await stored.state.loadState()).workspaces?.flatMap(({ panes }) => panes) ?? []

  let linked: Promise<void> | undefined
  /** Links the panes whose programs outlived the last run, as their starts would have. */
  const livePanesLinked = () => {
    linked ??= linkLivePanes()
    return linked
  }
  async function linkLivePanes() {
    try {
      for (const { root, panes: saved } of (await stored.state.loadState()).workspaces ?? []) {
        for (const pane of saved) {
          if (!terminals.has(pane.id) || panes.paneSession(pane.id)) continue
          void panes.linkPaneSpawn({ ...pane, paneId: pane.id, cwd: pane.cwd || root }, accountStoreEnv(pane))
        }
      }
    } catch (error) {
      console.error('[session] живые панели не зарегистрированы:', error)
    }
  }

  const subsystem = {
    requests: sessionRequests(conversations, seeds, network, accountStoreEnv, savedPanes),
    stages: {
      account: createAccountStage({
        conversations,
        inPage: shell.inPage,
        notePane: terminals.notePane,
        providers: createCodexProviders(yeltoPath('codex-providers.json'), () => settings.current().codexCmd),
      }),
    },
    start: [{ name: 'session', after: ['window'], run: livePanesLinked }],
  } satisfies Subsystem

  return {
    ...subsystem,
    seeds,
    accountStoreEnv,
    livePanesLinked,
    /** Takes a pane's conversation into another program. The caller has the pane changed by the answer's patch. */
    handoff: subsystem.requests['session:handoff'],
  }
}

export type Handoffs = ReturnType<typeof createHandoffs>
