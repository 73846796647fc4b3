import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { objectOrEmpty, parsedOrNothing, textOnly, textOrEmpty, timeLimit } from '#shared/base'
import { perUtterance, type Transcribe } from '../utterances.ts'
import { speechIn } from '../whisper/speech-in.ts'
import type { ProviderTicket, TicketedProvider } from './types.ts'

const MODEL = 'whisper-large-v3-turbo'
const ANSWER_MS = 30_000

/** Takes whole utterances: each is one upload. */
export const groq: TicketedProvider = async ({ url, token }: ProviderTicket, { language, hints }, events) => {
  const transcribe: Transcribe = async (wav, signal) => {
    const form = new FormData()
    form.append('file', new Blob([new Uint8Array(wav)], { type: 'audio/wav' }), 'speech.wav')
    form.append('model', MODEL)
    if (language !== 'auto') form.append('language', language)
    if (hints.length > 0) form.append('prompt', hints.join(', '))
    let response: Response
    let said: string
    try {
      response = await fetchBySystemProxy(new URL('/openai/v1/audio/transcriptions', url).href, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        body: form,
        signal: AbortSignal.any([signal, timeLimit(ANSWER_MS)]),
      })
      said = await response.text()
    } catch (error) {
      console.error('[voice] groq:', error)
      throw new Error(`Нет связи со службой распознавания: ${networkReason(error)}.`)
    }
    const answer = objectOrEmpty(parsedOrNothing(said))
    if (!response.ok) {
      const reason = textOrEmpty(objectOrEmpty(answer.error).message)
      throw new Error(`Служба распознавания ответила ошибкой ${response.status}${reason && `: ${reason}`}`)
    }
    const text = textOnly(answer.text)
    // Taken for silence, what the user has said would be gone: so another recogniser hears it again.
    if (text === undefined) throw new Error('Служба распознавания прислала непонятный ответ')
    return speechIn(text)
  }
  return perUtterance('groq', transcribe, events)
}
