import { onlyObjects, textOrEmpty } from '#shared/base'
import { SAMPLE_RATE } from '../recogniser.ts'
import { openStream } from './stream.ts'
import type { TicketedProvider } from './types.ts'

const FINALIZED = '<fin>'

export const soniox: TicketedProvider = ({ url, token }, { language, hints }, events) => {
  let settled = ''
  let changing = ''
  return openStream(
    {
      provider: 'soniox',
      url: new URL('/transcribe-websocket', url),
      greeting: {
        api_key: token,
        model: 'stt-rt-v5',
        audio_format: 'pcm_s16le',
        sample_rate: SAMPLE_RATE,
        num_channels: 1,
        language_hints: language === 'auto' ? ['ru', 'en'] : [language],
        ...(hints.length > 0 && { context: { terms: hints } }),
      },
      keepAlive: { type: 'keepalive' },
      finalize: { type: 'finalize' },
      // An empty frame.
      farewell: '',
    },
    {
      read({ tokens, error_message: error }) {
        if (error) throw new Error(`soniox: ${textOrEmpty(error)}`)
        let text: string | undefined
        changing = ''
        for (const token of onlyObjects(tokens)) {
          const piece = textOrEmpty(token.text)
          if (piece === FINALIZED) {
            text = settled
            settled = ''
          } else if (token.is_final === true) settled += piece
          else changing += piece
        }
        return text
      },
      partial: () => settled + changing,
      ended() {},
    },
    events,
  )
}
