import { serialQueue } from '#shared/base'
import { type Recogniser, type RecogniserEvents, SAMPLE_RATE } from './recogniser.ts'
import { wavOf } from './wav.ts'

/** The text of one recording. */
export type Transcribe = (wav: Buffer, signal: AbortSignal) => Promise<string>

/** A recogniser for what takes whole recordings: it gets each utterance when that has ended, one at a time. */
export function perUtterance(provider: string, transcribe: Transcribe, events: RecogniserEvents): Recogniser {
  const closing = new AbortController()
  const queue = serialQueue()
  let pieces: Uint8Array[] = []
  return {
    provider,
    audio: (piece) => void pieces.push(piece),
    endUtterance() {
      const wav = wavOf(pieces, SAMPLE_RATE)
      pieces = []
      queue
        .run(() => {
          closing.signal.throwIfAborted()
          return transcribe(wav, closing.signal)
        })
        .then(events.final, events.failed)
    },
    close: () => closing.abort(),
  }
}
