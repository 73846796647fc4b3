import type { AppPage } from '#desktop'
import type { Settings } from '#main/base/platform'
import { messageOf, oneOf, onlyTexts, textOrEmpty } from '#shared/base'
import { scopedVoiceTerms } from '#shared/programs/settings'
import { type SttStartReply, voiceHints } from '#shared/voice'
import type { SpeechOptions } from './recogniser.ts'
import type { SttSessionManager } from './sessions/manager.ts'
import { type WhisperAssets, whisperModel } from './whisper/assets.ts'
import { localWhisperProvider } from './whisper/runner.ts'

interface SpeechRequestDeps {
  settings: Settings
  sessions: SttSessionManager
  whisper: WhisperAssets
  /** For what the local recogniser works on. */
  workFolder: string
}

/** Starting and stopping dictation, and the installation that must not replace a recogniser at work. */
export function createSpeechRequests({ settings, sessions, whisper, workFolder }: SpeechRequestDeps) {
  const watched = new WeakSet<AppPage>()
  /** Requests under way that open or stop the local recogniser. */
  let busy = 0

  async function whileBusy<T>(work: () => Promise<T>): Promise<T> {
    busy++
    try {
      return await work()
    } finally {
      busy--
    }
  }

  /** A page that goes takes its microphone along. */
  function watch(page: AppPage) {
    if (watched.has(page)) return
    watched.add(page)
    const dispose = () => sessions.disposeTarget(page)
    page.on('navigated', ({ sameDocument }) => !sameDocument && dispose())
    page.on('gone', dispose)
    page.on('destroyed', dispose)
  }

  function speechOptions(given: Record<string, unknown>): SpeechOptions {
    const now = settings.current()
    const vocabulary = now.voiceVocabularyEnabled
      ? scopedVoiceTerms(now.voiceVocabulary, textOrEmpty(given.workspaceId))
      : []
    const language = oneOf(['auto', 'ru'], now.voiceLang)(given.lang)
    return {
      language: now.voiceMixedLanguage ? 'auto' : language,
      vocabulary,
      hints: voiceHints(vocabulary, now.voiceProjectContext ? onlyTexts(given.contextTerms) : []),
      smartFormat: now.voiceSmartFormat,
    }
  }

  async function localRecogniser() {
    if ((await whisper.status()).downloading) throw new Error('Дождитесь завершения загрузки Whisper')
    const files = await whisper.verify(whisperModel(settings.current().voiceWhisperModel))
    const recogniser = localWhisperProvider(files, workFolder)
    // Beside many agents the system may end it for want of memory. What was said can't be said again, so it has a second try.
    return { primary: recogniser, fallback: recogniser }
  }

  async function start(given: Record<string, unknown>, page: AppPage): Promise<SttStartReply> {
    const { recognition = settings.current().voiceRecognition } = given
    if (recognition !== 'local' && recognition !== 'cloud') return { error: 'Неизвестный режим голоса' }
    const open = async () => {
      const own = recognition === 'local' ? await localRecogniser() : undefined
      if (page.isDestroyed()) throw new Error('Окно закрыто')
      watch(page)
      const purpose = given.purpose === 'command' ? 'command' : 'dictation'
      return sessions.start(page, { purpose, ...speechOptions(given) }, own)
    }
    try {
      return await (recognition === 'local' ? whileBusy(open) : open())
    } catch (error) {
      return { error: messageOf(error), ...(recognition === 'local' && { code: 'local' }) }
    }
  }

  return {
    start,
    stop: (page: AppPage, sessionId: string, discard: boolean) =>
      whileBusy(() => sessions.stop(page, sessionId, discard)),

    async install(model: string, page: AppPage) {
      const atWork = busy > 0 || sessions.status().sessions.some(({ provider }) => provider === 'whisper')
      if (atWork) throw new Error('Сначала остановите локальное распознавание')
      await whisper.install(whisperModel(model), (progress) => {
        if (!page.isDestroyed()) page.send('whisper:progress', progress)
      })
    },
  }
}
