import { absentAs, list } from '../arguments.ts'
import { event, request } from '../members.ts'

export const harness = {
  agentStatuses: request('agent:statuses'),
  onAgentStatus: event('agent:status'),
  onAgentQuestion: event('agent:question'),

  turnOffers: request('turns:offer'),
  turnResume: request('turns:resume', list('paneIds')),
  turnDismiss: request('turns:dismiss'),
  onTurnOffers: event('turns:offer'),

  attentionList: request('attention:list'),
  attentionAck: request('attention:ack', list('id')),
  attentionClear: request('attention:clear'),
  onAttentionChanged: event('attention:changed'),

  modelsList: request('models:list', list('provider', absentAs('force', false))),

  openCodeConnection: request('opencode:connection'),
  removeOpenCodeConnection: request('opencode:removeConnection'),
  saveOpenCodeConnection: request('opencode:saveConnection', list('input')),

  claudeSessions: request('claude:sessions', list('root')),
  claudeTranscriptSize: request('claude:transcriptSize', list('sessionId', 'cwd')),
  claudeConfigLoad: request('claude:configLoad'),
  claudeConfigSave: request('claude:configSave', list('patch')),
}
