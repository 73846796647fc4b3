import { objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import { BYTES_PER_SECOND, SAMPLE_RATE } from '../recogniser.ts'
import { openStream } from './stream.ts'
import type { TicketedProvider } from './types.ts'

/** The answer to "Finalize" may leave out the silence at the end. */
const SILENCE_S = 0.5
const ROUNDING_S = 0.02

export const deepgram: TicketedProvider = ({ url, token }, { language, hints, smartFormat }, events) => {
  const address = new URL('/v1/listen', url)
  const asked = {
    model: 'nova-3',
    encoding: 'linear16',
    sample_rate: String(SAMPLE_RATE),
    language: language === 'auto' ? 'multi' : language,
    interim_results: 'true',
    smart_format: String(smartFormat),
    // We say ourselves when an utterance ends.
    endpointing: 'false',
  }
  for (const [name, value] of Object.entries(asked)) address.searchParams.append(name, value)
  for (const hint of hints) address.searchParams.append('keyterm', hint)

  /** The pieces of the utterance that won't change any more. */
  let settled: string[] = []
  let changing = ''
  /** The seconds at which utterances ended that have no text yet. */
  const ends: number[] = []
  return openStream(
    {
      provider: 'deepgram',
      url: address,
      headers: { Authorization: `Bearer ${token}` },
      keepAlive: { type: 'KeepAlive' },
      finalize: { type: 'Finalize' },
      farewell: JSON.stringify({ type: 'CloseStream' }),
    },
    {
      read({ type, is_final, from_finalize, start, duration, channel }) {
        if (type === 'Error') throw new Error('deepgram: ошибка распознавания')
        if (type !== 'Results') return
        const [best] = onlyObjects(objectOrEmpty(channel).alternatives)
        changing = textOrEmpty(best?.transcript)
        if (is_final !== true) return
        settled.push(changing)
        changing = ''
        const reached = Number(start) + Number(duration) + (from_finalize === true ? SILENCE_S : ROUNDING_S)
        if (!(reached >= (ends[0] ?? Number.POSITIVE_INFINITY))) return
        ends.shift()
        const text = settled.join(' ')
        settled = []
        return text
      },
      partial: () => [...settled, changing].join(' '),
      ended: (bytes) => void ends.push(bytes / BYTES_PER_SECOND),
    },
    events,
  )
}
