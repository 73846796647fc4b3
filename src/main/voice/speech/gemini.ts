import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { objectOrEmpty, onlyObjects, parsedOrNothing, textOrEmpty, timeLimit } from '#shared/base'
import type { TtsAudio } from '#shared/voice'
import { BYTES_PER_SAMPLE, wavOf } from '../wav.ts'

const DEFAULT_MODEL = 'gemini-3.1-flash-tts-preview'
const DEFAULT_VOICE = 'Kore'
const ANSWER_MS = 30_000
/** What the service sends when its answer names no rate. */
const USUAL_RATE = 24_000
const TOO_MANY_REQUESTS = 429

export interface Line {
  text: string
  voice?: string
  model?: string
}

export type Speak = (line: Line, key: string, signal?: AbortSignal) => Promise<TtsAudio>

/** `code`: "key", "empty", "timeout", "quota" or "service". */
export class SpeechError extends Error {
  constructor(
    message: string,
    readonly code: string,
  ) {
    super(message)
  }
}

/** The sound lies beside other parts of the answer, as bare samples. */
function soundIn(answer: unknown) {
  const [candidate] = onlyObjects(objectOrEmpty(answer).candidates)
  const parts = onlyObjects(objectOrEmpty(candidate?.content).parts)
  const found = parts.map(({ inlineData }) => objectOrEmpty(inlineData)).find(({ data }) => textOrEmpty(data))
  if (!found) throw new SpeechError('Gemini не прислал звук. Попробуйте другую модель озвучки.', 'service')
  const rate = Number(/rate=(\d+)/.exec(textOrEmpty(found.mimeType))?.[1]) || USUAL_RATE
  return { sound: Buffer.from(textOrEmpty(found.data), 'base64'), rate }
}

/** Speaks with the user's own key of Google AI Studio. */
export const createGeminiSpeech =
  (api: string): Speak =>
  async ({ text, voice = DEFAULT_VOICE, model = DEFAULT_MODEL }, key, signal) => {
    if (!key) throw new SpeechError('нет ключа Gemini для озвучки', 'key')
    if (!text.trim()) throw new SpeechError('нечего произносить', 'empty')
    const late = timeLimit(ANSWER_MS)
    let response: Response
    let answer: unknown
    try {
      response = await fetchBySystemProxy(`${api}/models/${encodeURIComponent(model)}:generateContent`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'x-goog-api-key': key },
        body: JSON.stringify({
          contents: [{ parts: [{ text }] }],
          generationConfig: {
            responseModalities: ['AUDIO'],
            speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName: voice } } },
          },
        }),
        // A redirect would take the key along.
        redirect: 'error',
        signal: signal ? AbortSignal.any([signal, late]) : late,
      })
      answer = parsedOrNothing(await response.text())
    } catch (error) {
      if (signal?.aborted) throw error
      if (late.aborted) throw new SpeechError('Gemini не ответил вовремя', 'timeout')
      throw new SpeechError(`Нет связи с Gemini: ${networkReason(error)}.`, 'service')
    }
    if (!response.ok) {
      const reason = textOrEmpty(objectOrEmpty(objectOrEmpty(answer).error).message)
      const code = response.status === TOO_MANY_REQUESTS ? 'quota' : 'service'
      throw new SpeechError(reason || `Gemini ответил ошибкой ${response.status}`, code)
    }
    const { sound, rate } = soundIn(answer)
    const wav = wavOf([sound], rate)
    return {
      dataUrl: `data:audio/wav;base64,${wav.toString('base64')}`,
      bytes: wav.length,
      seconds: sound.length / BYTES_PER_SAMPLE / rate,
      voice,
      model,
    }
  }
