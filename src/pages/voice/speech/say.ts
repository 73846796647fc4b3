import { play, stopPlaying } from './player.ts'

type OnError = (message: string) => void

const LONGEST = 700
const NO_SYSTEM_VOICE = 'Системный голос недоступен. Подключите озвучку в настройках YeltoAgent.'
const SYSTEM_VOICE_FAILED =
  'Не удалось воспроизвести системный голос. Проверьте устройство звука или подключите озвучку в настройках YeltoAgent.'
const CLOUD_FAILED = 'Озвучка Google недоступна. Использую системный голос.'
/** The list comes after it was first asked for; on Linux it has thousands of voices and takes seconds. */
const VOICES_MS = 8000

/** Counts the stops: what was asked for before one is no longer wanted. */
let stops = 0
let lastLine = ''

/** Ends all speech of the page. */
function stop(): void {
  stops++
  lastLine = ''
  stopPlaying()
  globalThis.speechSynthesis?.cancel()
}

/** The user speaks, or wants silence: what is said ends, and what waits is dropped. */
export function bargeIn(): void {
  stop()
  void yelto.ttsStop()
}

let listed: Promise<unknown> | undefined

/** Waits for the list once: some systems have no voices at all. */
async function loadVoices(speech: SpeechSynthesis): Promise<SpeechSynthesisVoice[]> {
  if (speech.getVoices().length === 0) {
    listed ??= new Promise((resolve) => {
      speech.addEventListener('voiceschanged', resolve, { once: true })
      setTimeout(resolve, VOICES_MS)
    })
    await listed
  }
  return speech.getVoices()
}

/** The user gives a command aloud, and the system's voice will answer it soon. */
export function prepareVoice(): void {
  if (globalThis.speechSynthesis) void loadVoices(speechSynthesis)
}

/** Some systems list a Russian voice for each country. */
const russianAmong = (list: readonly SpeechSynthesisVoice[]): SpeechSynthesisVoice | undefined =>
  list.find(({ lang }) => /^ru([-_]RU)?$/i.test(lang)) ?? list.find(({ lang }) => /^ru\b/i.test(lang))

const withoutMarks = (text: string): string =>
  text
    .replace(/```[\s\S]*?(```|$)/g, ' ')
    .replace(/[*_#>`]/g, '')
    .trim()
    .slice(0, LONGEST)

/** Speaks with the system's own voice. */
export async function sayLocal(text: string, onError: OnError): Promise<void> {
  const line = withoutMarks(text)
  if (!line || line === lastLine) return
  const speech = globalThis.speechSynthesis
  if (!speech) return onError(NO_SYSTEM_VOICE)
  lastLine = line
  const asked = stops
  const voice = russianAmong(await loadVoices(speech))
  if (asked !== stops) return
  const utterance = new SpeechSynthesisUtterance(line)
  utterance.lang = 'ru-RU'
  utterance.voice = voice ?? null
  utterance.onerror = ({ error }) => {
    if (error !== 'canceled' && error !== 'interrupted') onError(SYSTEM_VOICE_FAILED)
  }
  speech.speak(utterance)
}

/** Speaks with the voice of the speech service, or else with the system's. */
export async function sayCloud(text: string, onError: OnError): Promise<void> {
  const asked = stops
  const answer = await yelto.ttsTest(text).catch(() => undefined)
  if (asked !== stops) return
  if (answer?.ok) return play(answer.audio.dataUrl, onError)
  onError(CLOUD_FAILED)
  await sayLocal(text, onError)
}

/** Plays the speech that the main process makes, from now on, and tells why there is none. */
export function listen(onError: OnError): () => void {
  /** Every line of a run may fail for the same reason. */
  let told = ''
  const endings = [
    yelto.onYeltSay((audio) => {
      told = ''
      globalThis.speechSynthesis?.cancel()
      if (audio) void play(audio.dataUrl, onError)
      else stopPlaying()
    }),
    yelto.onYeltSayError(({ message }) => {
      if (message !== told) onError(`Ответ не озвучен: ${message}`)
      told = message
    }),
  ]
  return () => {
    for (const end of endings) end?.()
  }
}
