import { networkReason } from '#main/base/http'
import { isRecord, parsedOrNothing } from '#shared/base'
import { anthropicError } from './errors.ts'
import type { CallIds } from './ids.ts'
import { SseParser } from './sse.ts'
import { StreamTranslator } from './stream.ts'

const CUT_OFF = 'Соединение с Yelto Router оборвалось'
const broken = (message: string) => anthropicError(502, 'api_error', message)

interface StreamedTurn {
  model: string
  inputTokens: number
  callId: CallIds
  /** The body of the service's answer. */
  body: AsyncIterable<Uint8Array>
  /** Passes events on as text; resolves when the client takes more. */
  write(text: string): Promise<void> | undefined
  /** Aborted once the client has gone. */
  signal: AbortSignal
}

/** Streams one answer to the client; true when the service brought it to an end. */
export async function pipeStream({ model, inputTokens, callId, body, write, signal }: StreamedTurn): Promise<boolean> {
  let events = ''
  const send = () => {
    const text = events
    events = ''
    return text && !signal.aborted ? write(text) : undefined
  }
  const translator = new StreamTranslator({
    model,
    inputTokens,
    callId,
    emit: (event) => {
      events += `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`
    },
  })
  let done = false
  const over = () => done || translator.isEnded
  const parser = new SseParser({
    data(payload) {
      if (over()) return
      const piece = parsedOrNothing(payload)
      // The answer may still come to its end.
      if (isRecord(piece)) translator.chunk(piece)
    },
    comment: () => over() || translator.keepalive(),
    done() {
      done = true
    },
  })
  await send()
  try {
    const decoder = new TextDecoder()
    let empty = true
    // Leaving the loop ends the request.
    for await (const piece of body) {
      empty &&= piece.length === 0
      parser.push(decoder.decode(piece, { stream: true }))
      await send()
      if (over()) break
    }
    if (empty) translator.fail(broken('Yelto Router вернул пустой поток'))
    else if (!over()) {
      parser.push(decoder.decode())
      parser.flush()
    }
  } catch (error) {
    if (signal.aborted) return false
    translator.fail(broken(`${CUT_OFF}: ${networkReason(error)}`))
  }
  const complete = !translator.isEnded && (done || translator.finished)
  if (complete) translator.end()
  else translator.fail(broken(`${CUT_OFF} — повторите запрос`))
  await send()
  return complete
}
