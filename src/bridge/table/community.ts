import type { RtAnswer, RtFrame } from '#shared/community'
import { objectOrEmpty } from '#shared/forms'
import type { Achievement, StatsSnapshot, UsageEvent } from '#shared/statistics'
import { list, optional, passedOn, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

export const community = {
  gameAiMove: request('game:ai-move', list('req')),

  statsGet: request('stats:get').answers<StatsSnapshot>(),
  statsRecord: message('stats:record', list({ name: passedOn<UsageEvent>() }, { payload: optional(objectOrEmpty) })),
  onStatsUnlocked: event('stats:unlocked').carries<Achievement[]>(),

  rtRequest: request('rt:request', list({ frame: passedOn<RtFrame>() })).answers<RtAnswer>(),
  rtStatus: request('rt:status'),
  rtConnect: request('rt:connect', list('on')),
  rtReconnect: request('rt:reconnect'),
  rtPreview: request('rt:preview', list('text')),
  rtHttp: request('rt:http'),
  rtUpload: request('rt:upload', list('input')),
  rtLive: request('rt:live', list('input')),
  rtPaste: request('rt:paste', record('paneId', 'text')),
  onRtEvent: event('rt:event'),
  onRtStatus: event('rt:status'),
  onRtLiveStopped: event('rt:live-stopped'),
  onRtOpenChat: event('rt:open-chat'),
}
