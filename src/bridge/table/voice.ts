import { list, record } from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

export const voice = {
  ensureMicAccess: request('voice:ensureMicAccess'),
  voiceModelStatus: request('voice:status'),
  voiceModelRead: request('voice:read'),
  voiceModelDownload: request('voice:download'),
  voiceModelDelete: request('voice:delete'),
  onVoiceModelProgress: event('voice:progress'),
  onVoiceModelChanged: signal('voice:modelChanged'),

  sttStart: request('stt:start', list('opts')),
  sttAudio: message('stt:audio', record('sessionId', 'data')),
  sttVad: message('stt:vad', record('sessionId', 'speaking')),
  sttStop: request('stt:stop', list('sessionId')),
  sttStatus: request('stt:status'),
  onSttPartial: event('stt:partial'),
  onSttFinal: event('stt:final'),
  onSttState: event('stt:state'),
  onSttError: event('stt:error'),

  whisperStatus: request('whisper:status'),
  whisperInstall: request('whisper:install', list('id')),
  whisperCancel: request('whisper:cancel'),
  onWhisperProgress: event('whisper:progress'),

  ttsStop: request('tts:stop'),
  ttsTest: request('tts:test', list('text')),
}
