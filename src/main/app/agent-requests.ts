import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { ControlResponse, OpenCodeConnection } from '#main/harness'
import { claudeTranscriptSize, listClaudeSessions } from '#main/sessions'
import type { Core } from './core.ts'
import { agentHomes } from './pane-links.ts'

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** What pages ask and tell about the agents in panes. */
export function agentRequests({ panes, engines }: Core, connection: OpenCodeConnection) {
  const { agents, control, turns, modelsList } = panes
  const { agentStatuses, attentionList, attentionAck, attentionClear, lastResponse } = agents.requests
  return {
    'agent:statuses': agentStatuses,
    'attention:list': attentionList,
    'attention:ack': ([id]) => attentionAck(textOf(id) || undefined),
    'attention:clear': attentionClear,
    'pane:lastResponse': ([paneId]) => lastResponse(textOf(paneId)),

    'turns:offer': control.requests.turnOffers,
    'turns:dismiss': control.requests.turnDismiss,
    'turns:resume': ([paneIds]) => turns.resumeOfferedTurns(paneIds),

    'claude:sessions': ([folder]) => listClaudeSessions(textOf(folder)),
    // A session that can't be measured is not known to be long.
    'claude:transcriptSize': ([sessionId, cwd]) =>
      claudeTranscriptSize(textOf(sessionId), textOf(cwd), agentHomes().CLAUDE_CONFIG_DIR).catch(() => 0),

    'engines:detect': ([options]) => engines.detect((options as { force?: unknown } | undefined)?.force === true),
    'models:list': ([provider, force]) => modelsList(provider, force),
    'opencode:connection': connection.openCodeConnectionView,
    'opencode:saveConnection': ([input]) => connection.saveOpenCodeConnection(input),
    'opencode:removeConnection': connection.removeOpenCodeConnection,

    'control:response': ([response]) => control.control.handleControlResponse(response as ControlResponse),
  } satisfies Handlers<AppPage>
}
