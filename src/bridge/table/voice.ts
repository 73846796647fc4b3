import { bytes, flag, type Result, text } from '#shared/base'
import type {
  OldVoiceModel,
  SttFailure,
  SttFinal,
  SttPartial,
  SttStartOptions,
  SttStartReply,
  SttStateEvent,
  SttStatus,
  SttStopResult,
  TtsAudio,
  WhisperProgress,
  WhisperStatus,
} from '#shared/voice'
import { list, objectOf, optional, record } from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

const sessionId = text

export const voice = {
  ensureMicAccess: request('voice:ensureMicAccess').answers<boolean>(),
  voiceModelStatus: request('voice:status').answers<OldVoiceModel>(),
  voiceModelRead: request('voice:read').answers<Uint8Array | null>(),
  voiceModelDownload: request('voice:download').answers<Result<unknown>>(),
  voiceModelDelete: request('voice:delete').answers<void>(),
  onVoiceModelProgress: event('voice:progress').carries<{ received: number; total: number }>(),
  onVoiceModelChanged: signal('voice:modelChanged'),

  sttStart: request('stt:start', list({ options: objectOf<SttStartOptions>() })).answers<SttStartReply>(),
  /** Sound as 16-bit samples, 16 000 a second. */
  sttAudio: message('stt:audio', record({ sessionId }, { data: bytes })),
  /** Somebody begins to speak, or pauses. */
  sttVad: message('stt:vad', record({ sessionId }, { speaking: flag })),
  /** Answers when all that was heard has its text; `discard`: at once, and no text comes. */
  sttStop: request('stt:stop', list({ sessionId }, { discard: optional(flag) })).answers<SttStopResult>(),
  sttStatus: request('stt:status').answers<SttStatus>(),
  onSttPartial: event('stt:partial').carries<SttPartial>(),
  onSttFinal: event('stt:final').carries<SttFinal>(),
  onSttState: event('stt:state').carries<SttStateEvent>(),
  onSttError: event('stt:error').carries<SttFailure>(),

  whisperStatus: request('whisper:status').answers<WhisperStatus>(),
  whisperInstall: request('whisper:install', list({ id: text })).answers<Result<unknown>>(),
  whisperCancel: request('whisper:cancel').answers<void>(),
  onWhisperProgress: event('whisper:progress').carries<WhisperProgress>(),

  /** Ends the reply that is spoken, and those that wait. */
  ttsStop: request('tts:stop').answers<{ ok: true }>(),
  /** An empty text is replaced by a greeting. */
  ttsTest: request('tts:test', list({ text })).answers<Result<{ audio: TtsAudio }>>(),
}
