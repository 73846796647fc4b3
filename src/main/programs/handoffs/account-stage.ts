import { homesBefore } from '#main/base/platform'
import type { Conversations } from '#main/programs/conversations'
import {
  CodexTurnLog,
  claudeModelToKeep,
  codexHome,
  findCodexRollout,
  locateCodexRollout,
  ownClaudeModel,
} from '#main/programs/sessions'
import type { Launch, LaunchStage, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { programFailure } from '#shared/programs/harness'
import type { CodexProviders } from './codex-providers.ts'

export interface AccountStageDeps {
  conversations: Pick<Conversations, 'getLink' | 'handoff'>
  inPage: Shell['inPage']
  notePane: Terminals['notePane']
  providers: CodexProviders
}

/** Into another session of the same store, without what is locked. */
const ANEW = { fork: true, crossAccount: true } as const

/** The last turn was refused: the session has thoughts of the model for whoever was signed in before, in the same home. */
async function isLocked(file: string): Promise<boolean> {
  const turns = await new CodexTurnLog(file).read().catch(() => []) // Codex will tell what is wrong with it
  const last = turns.at(-1)
  return last?.kind === 'ended' && programFailure(last.error?.message ?? '', Date.now())?.kind === 'account'
}

/**
 * Each account of Codex keeps its own sessions: a pane whose account was changed takes its conversation along. Where the user
 * has signed in to another account in the same home, that is seen only when it refuses the old session. With another model
 * provider, Codex would not open that at all.
 */
export const createAccountStage = ({ conversations, inPage, notePane, providers }: AccountStageDeps): LaunchStage => {
  /** Panes that have worked with the model of an account, as of Yelto Router. Other accounts may not have that one. */
  const hadModelOfAccount = new Set<string>()
  async function run({ options, extras }: Launch): Promise<undefined> {
    const { paneId, agent, agentSessionId, conversationId = '', freshSession, model, cwd, accountId } = options
    if (extras.model) hadModelOfAccount.add(paneId)
    const home = extras.env.CODEX_HOME || codexHome()
    if (agent === 'codex') await providers.present(home)
    if (!agentSessionId || freshSession) return
    if (agent === 'claude' && !model) {
      extras.model ||= await claudeModelToKeep(extras.env, { sessionId: agentSessionId, cwd })
      if (hadModelOfAccount.has(paneId)) extras.model ||= await ownClaudeModel({ ...process.env, ...extras.env })
    }
    if (agent !== 'codex') return
    const isHere = findCodexRollout(agentSessionId, home) !== undefined
    const file = isHere ? await locateCodexRollout(agentSessionId, home) : undefined
    if (file && !(await providers.hasLeft(file, home)) && !(await isLocked(file))) return
    const link = await conversations.getLink(conversationId)
    const entry = link?.links.find(({ provider, sessionId }) => provider === agent && sessionId === agentSessionId)
    // The main account's sessions may name no home, and the conversations of an account that was removed are there too.
    const places = [entry?.home ?? codexHome(), codexHome(), ...homesBefore(agent)]
    const held = places.find((place) => findCodexRollout(agentSessionId, place))
    if (!entry || !held) return
    const from = { ...entry, home: held }

    const env = { CODEX_HOME: home }
    const request = { conversationId, to: from.provider, paneId, cwd, accountId, env, from, ...(isHere && ANEW) }
    const { sessionId, error } = await conversations.handoff(request)
    const kept = isHere ? 'Codex может не продолжить эту беседу' : 'Беседа осталась в прежнем аккаунте'
    if (!sessionId) return void notePane(paneId, `${kept}: ${error}`)
    options.agentSessionId = sessionId
    // Another window may hold the pane; the program tells its session itself later.
    inPage('bindCodexSession', { paneId, sessionId, goesOn: true }).catch(() => {})
  }
  return { name: 'account', run }
}
