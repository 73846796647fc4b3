import { objectOrEmpty, paneId, text, unlessFalse } from '#shared/base'
import type {
  CommunityAttachment,
  RtAnswer,
  RtFrame,
  RtLiveInput,
  RtStatus,
  RtUploadInput,
} from '#shared/online/community'
import type { AiMoveReply, AiMoveRequest } from '#shared/online/games'
import type { Achievement, StatsSnapshot, UsageEvent } from '#shared/online/statistics'
import { list, optional, passedOn, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

export const community = {
  gameAiMove: request('game:ai-move', list({ req: passedOn<AiMoveRequest>() })).answers<AiMoveReply>(),

  statsGet: request('stats:get').answers<StatsSnapshot>(),
  statsRecord: message('stats:record', list({ name: passedOn<UsageEvent>() }, { payload: optional(objectOrEmpty) })),
  onStatsUnlocked: event('stats:unlocked').carries<Achievement[]>(),

  rtRequest: request('rt:request', list({ frame: passedOn<RtFrame>() })).answers<RtAnswer>(),
  rtStatus: request('rt:status').answers<RtStatus>(),
  rtConnect: request('rt:connect', list({ on: unlessFalse })).answers<RtStatus>(),
  rtReconnect: request('rt:reconnect').answers<RtStatus>(),
  /** The text as it would leave this machine. */
  rtPreview: request('rt:preview', list({ text })).answers<string>(),
  /** Where attachments are fetched from; empty before the first connection. */
  rtHttp: request('rt:http').answers<string>(),
  /** The picture of a message; null for what is none. */
  rtPicture: request('rt:picture', list({ id: text })).answers<Uint8Array | null>(),
  rtUpload: request('rt:upload', list({ input: passedOn<RtUploadInput>() })).answers<CommunityAttachment>(),
  rtLive: request('rt:live', list({ input: passedOn<RtLiveInput>() })).answers<boolean>(),
  rtPaste: request('rt:paste', record({ paneId }, { text })).answers<boolean>(),
  onRtEvent: event('rt:event').carries<RtFrame>(),
  onRtStatus: event('rt:status').carries<RtStatus>(),
  /** The item whose live screen the service refused. */
  onRtLiveStopped: event('rt:live-stopped').carries<string>(),
  /** The chat of a desktop notice that was clicked. */
  onRtOpenChat: event('rt:open-chat').carries<string>(),
}
