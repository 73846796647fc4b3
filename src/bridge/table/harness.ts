import { fields, flag, idOrNothing, onlyTexts, paneId, pathText, textOnly } from '#shared/base'
import type {
  AgentQuestion,
  AgentStatusEvent,
  AttentionItem,
  ModelCatalog,
  ModelProvider,
  OpenCodeConnectionInput,
  OpenCodeConnectionView,
  TurnOffer,
} from '#shared/programs/harness'
import type { ClaudeSessionRow, SessionList } from '#shared/programs/sessions'
import type { ClaudeConfig, ClaudeConfigPatch } from '#shared/programs/settings'
import { absentAs, list, optional, passedOn } from '../arguments.ts'
import { event, request } from '../members.ts'

const claudeConfigPatch = fields<ClaudeConfigPatch>({
  model: textOnly,
  permissionMode: textOnly,
  effortLevel: textOnly,
  theme: textOnly,
})

export const harness = {
  agentStatuses: request('agent:statuses').answers<AgentStatusEvent[]>(),
  onAgentStatus: event('agent:status', { skipsAuxiliary: true }).carries<AgentStatusEvent>(),
  onAgentQuestion: event('agent:question').carries<AgentQuestion>(),

  turnOffers: request('turns:offer').answers<TurnOffer[]>(),
  /** Answers how many panes go on. */
  turnResume: request('turns:resume', list({ paneIds: onlyTexts })).answers<number>(),
  turnDismiss: request('turns:dismiss').answers<void>(),
  /** Starts the pane's program anew, and a turn that this cuts off goes on. False when no program starts. */
  turnRestart: request('turns:restart', list({ paneId })).answers<boolean>(),
  onTurnOffers: event('turns:offer').carries<TurnOffer[]>(),

  attentionList: request('attention:list').answers<AttentionItem[]>(),
  /** Without an id: every item. */
  attentionAck: request('attention:ack', list({ id: optional(idOrNothing) })).answers<void>(),
  attentionClear: request('attention:clear').answers<void>(),
  onAttentionChanged: event('attention:changed').carries<AttentionItem[]>(),

  modelsList: request(
    'models:list',
    list({ provider: passedOn<ModelProvider>() }, { force: absentAs(false, flag) }),
  ).answers<ModelCatalog>(),

  openCodeConnection: request('opencode:connection').answers<OpenCodeConnectionView>(),
  removeOpenCodeConnection: request('opencode:removeConnection').answers<OpenCodeConnectionView>(),
  saveOpenCodeConnection: request(
    'opencode:saveConnection',
    list({ input: passedOn<OpenCodeConnectionInput>() }),
  ).answers<OpenCodeConnectionView>(),

  claudeSessions: request('claude:sessions', list({ root: pathText })).answers<SessionList<ClaudeSessionRow>>(),
  claudeTranscriptSize: request(
    'claude:transcriptSize',
    list({ sessionId: pathText }, { cwd: pathText }),
  ).answers<number>(),
  claudeConfigLoad: request('claude:configLoad').answers<ClaudeConfig>(),
  claudeConfigSave: request('claude:configSave', list({ claudeConfigPatch })).answers<ClaudeConfig>(),
}
