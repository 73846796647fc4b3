import { loadClaudeConfig } from '#main/base/platform'
import type { Conversations } from '#main/programs/conversations'
import { codexHome, findCodexRollout, locateClaudeSession, servedClaudeModel } from '#main/programs/sessions'
import type { Launch, LaunchStage, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'

export interface AccountStageDeps {
  conversations: Pick<Conversations, 'getLink' | 'handoff'>
  inPage: Shell['inPage']
  notePane: Terminals['notePane']
}

/**
 * Claude Code takes another model by itself when it is signed in by a token, because it doesn't know the account's plan. A
 * conversation that came from another account goes on with the model that it had.
 */
async function keepModel({ options, extras }: Launch): Promise<void> {
  const { agentSessionId, freshSession, model, cwd } = options
  const isByToken = extras.env.CLAUDE_CODE_OAUTH_TOKEN && !extras.env.ANTHROPIC_MODEL
  if (!isByToken || !agentSessionId || freshSession || model || extras.model) return
  // What the user has chosen for all conversations counts in every account.
  const config = await loadClaudeConfig().catch(() => undefined) // Claude Code says itself what is wrong in the file
  if (!config || config.model) return
  const { path } = await locateClaudeSession(agentSessionId, { cwd })
  extras.model = path && (await servedClaudeModel(path))
}

/** Each account of Codex keeps its own sessions: a pane whose account was changed takes its conversation along. */
export const createAccountStage = ({ conversations, inPage, notePane }: AccountStageDeps): LaunchStage => ({
  name: 'account',
  async run(launch): Promise<undefined> {
    const { options, extras } = launch
    const { paneId, agent, agentSessionId, conversationId = '', freshSession, cwd, accountId } = options
    if (agent === 'claude') return void (await keepModel(launch))
    if (agent !== 'codex' || !agentSessionId || freshSession) return
    const home = extras.env.CODEX_HOME || codexHome()
    if (findCodexRollout(agentSessionId, home)) return
    const link = await conversations.getLink(conversationId)
    const entry = link?.links.find(({ provider, sessionId }) => provider === agent && sessionId === agentSessionId)
    // The conversations of an account that was removed are in the main one.
    const held = [entry?.home, codexHome()].find((place) => findCodexRollout(agentSessionId, place))
    if (!entry || !held) return
    const from = { ...entry, home: held }

    const env = { CODEX_HOME: home }
    const request = { conversationId, to: from.provider, paneId, cwd, accountId, env, from }
    const { sessionId, error } = await conversations.handoff(request)
    if (!sessionId) return void notePane(paneId, `Беседа осталась в прежнем аккаунте: ${error}`)
    options.agentSessionId = sessionId
    // Another window may hold the pane; the program tells its session itself later.
    inPage('bindCodexSession', { paneId, sessionId }).catch(() => {})
  },
})
