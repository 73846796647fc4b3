import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { configuration, type Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { AccountService } from '#main/online/account'
import type { Shell } from '#main/window/shell'
import { messageOf } from '#shared/base'
import { createVoiceService } from './cloud/service.ts'
import { createOldModel } from './old-model.ts'
import { createSpeechRequests } from './requests.ts'
import { SttSessionManager } from './sessions/manager.ts'
import { createGeminiSpeech } from './speech/gemini.ts'
import { createSpeaker } from './speech/speaker.ts'
import { WhisperAssets } from './whisper/assets.ts'
import { whisperRelease } from './whisper/releases.ts'

const GREETING = 'Привет! Я YeltoAgent. Скажите, что сделать — и я сделаю.'

export interface VoiceDeps {
  userData: string
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'ui'>
  account: Pick<AccountService, 'readSession'>
}

/** The answer of work that reports its failure. */
const outcome = <Done extends object>(work: () => Promise<Done>) =>
  work().then(
    (done) => ({ ok: true as const, ...done }),
    (error) => ({ ok: false as const, error: messageOf(error) }),
  )

/** Speech becomes text, and the own agent's lines become speech. */
export function createVoice({ userData, settings, shell, account }: VoiceDeps) {
  const whisper = new WhisperAssets(join(userData, 'whisper'), whisperRelease)
  const workFolder = join(whisper.root, 'sessions')
  const oldModel = createOldModel(join(userData, 'models', 'voice-model.zip'))
  const service = createVoiceService({
    addresses: configuration.voiceService,
    account,
    economy: () => settings.current().voiceEconomyMode,
  })
  const sessions = new SttSessionManager({
    recognisers: service.recognisers,
    ended: (provider, seconds) => void service.reportUsage(provider, seconds),
  })
  const speech = createSpeechRequests({ settings, sessions, whisper, workFolder })

  const speak = createGeminiSpeech(configuration.geminiApi)
  /** One window speaks: in several at once it would echo. */
  const speakingPage = () => shell.ui().windows.main()?.page ?? { send: shell.broadcast }
  const speaker = createSpeaker({
    key: () => settings.current().yeltVoiceKey,
    voice: () => settings.current().yeltVoiceName,
    model: () => settings.current().yeltVoiceModel,
    speak,
    emit(audio) {
      if (audio) speakingPage().send('yelt:say', audio)
      // Silence is for all: each may speak with the system's voice.
      else shell.broadcast('yelt:say', null)
    },
    onError(code, message) {
      console.warn('[YeltoAgent/голос]', code, message)
      speakingPage().send('yelt:sayError', { code, message })
    },
  })

  settings.on('saved', (now, before) => {
    if (before.yeltVoiceReply && !now.yeltVoiceReply) speaker.stop()
  })

  const subsystem = {
    requests: {
      // Where the system asks for the microphone, it asks when the page opens it.
      'voice:ensureMicAccess': () => true,
      'voice:status': oldModel.status,
      'voice:read': oldModel.read,
      async 'voice:delete'() {
        await oldModel.remove()
        shell.broadcast('voice:modelChanged', null)
      },
      async 'voice:download'(page) {
        const result = await oldModel.download((progress) => page.send('voice:progress', progress))
        if (result.ok) shell.broadcast('voice:modelChanged', null)
        return result
      },

      'stt:start': speech.start,
      'stt:audio': ({ sessionId, data }, page) => void (data.length > 0 && sessions.audio(page, sessionId, data)),
      'stt:vad': ({ sessionId, speaking }, page) => sessions.vad(page, sessionId, speaking),
      'stt:stop': (sessionId, discard, page) => speech.stop(page, sessionId, discard),
      'stt:status': (page) => sessions.status(page),

      'whisper:status': () => whisper.status(),
      'whisper:install': (model, page) => outcome(async () => ({ done: await speech.install(model, page) })),
      'whisper:cancel': () => whisper.cancel(),

      'tts:stop'() {
        speaker.stop()
        return { ok: true }
      },
      async 'tts:test'(text) {
        const { yeltVoiceKey: key, yeltVoiceName: voice, yeltVoiceModel: model } = settings.current()
        if (!key) return { ok: false, error: 'нет ключа Gemini' }
        return outcome(async () => ({ audio: await speak({ text: text.trim() || GREETING, voice, model }, key) }))
      },
    },
    start: [
      { name: 'old-voice-model', after: ['window'], run: oldModel.remove },
      // A crash may have left a recording.
      { name: 'recordings', after: ['window'], run: () => rm(workFolder, { recursive: true, force: true }) },
    ],
    quit: {
      kills: [
        { name: 'stt', run: () => sessions.disposeAll() },
        { name: 'whisper', run: () => whisper.cancel() },
      ],
    },
  } satisfies Subsystem

  return { ...subsystem, speaker }
}

export type Voice = ReturnType<typeof createVoice>
