import { once } from 'node:events'
import { connectToService } from '#main/base/http'
import { objectOrEmpty } from '#shared/base'
import type { Recogniser, RecogniserEvents } from '../recogniser.ts'

const OPEN_MS = 8000
/** Speech is sent only while somebody speaks; the services hang up on a line that stays silent. */
const KEEP_ALIVE_MS = 5000
/** An ended utterance has its text within a second. After this long the next recogniser hears it instead. */
const FINAL_MS = 5000

interface Stream {
  provider: string
  url: URL
  headers?: Record<string, string>
  /** Sent before any sound. */
  greeting?: object
  keepAlive: object
  /** Asks for the text of all that was sent. */
  finalize: object
  /** Ends the stream. */
  farewell: string
}

interface StreamReader {
  /** Of each message; answers the text of an utterance when it completes one. Throws when the service reports a failure. */
  read(message: Record<string, unknown>): string | undefined
  /** Of the utterance that goes on. */
  partial(): string
  /** So many bytes of sound had been sent when an utterance ended. */
  ended(bytes: number): void
}

/** A recogniser that hears speech while it is spoken, over a WebSocket. */
export async function openStream(stream: Stream, reader: StreamReader, events: RecogniserEvents): Promise<Recogniser> {
  const { provider, greeting, keepAlive, finalize, farewell } = stream
  const { WebSocket } = await import('ws')
  // Last: a connection that fails before the socket has it would end nowhere.
  const bySystemProxy = await connectToService(stream.url.href)
  const socket = new WebSocket(stream.url, {
    headers: stream.headers,
    handshakeTimeout: OPEN_MS,
    createConnection: bySystemProxy && (() => bySystemProxy),
  })
  await once(socket, 'open')
  const send = (message: object) => socket.send(JSON.stringify(message))
  if (greeting) send(greeting)

  let done = false
  let bytes = 0
  /** Utterances that have ended and still have no text. */
  let due = 0
  let late: ReturnType<typeof setTimeout> | undefined
  const beat = setInterval(send, KEEP_ALIVE_MS, keepAlive)

  function end(reason?: Error) {
    if (done) return
    done = true
    clearInterval(beat)
    clearTimeout(late)
    if (reason) events.failed(reason)
  }
  function awaitFinal() {
    clearTimeout(late)
    if (due > 0) late = setTimeout(() => end(new Error(`${provider}: нет текста для сказанного`)), FINAL_MS)
  }

  socket.on('message', (data) => {
    if (done) return
    try {
      const text = reader.read(objectOrEmpty(JSON.parse(String(data))))
      if (text === undefined) return events.partial(reader.partial())
      due--
      awaitFinal()
      events.final(text)
    } catch (error) {
      end(error as Error)
    }
  })
  socket.on('error', end)
  socket.on('close', (code) => end(new Error(`${provider}: соединение закрыто (${code})`)))

  return {
    provider,
    audio(piece) {
      if (done) return
      bytes += piece.length
      socket.send(piece)
    },
    endUtterance() {
      if (done) return
      due++
      reader.ended(bytes)
      send(finalize)
      awaitFinal()
    },
    close() {
      end()
      if (socket.readyState === WebSocket.OPEN) socket.send(farewell)
      socket.close()
    },
  }
}
