import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { WebSocketServer } from 'ws'
import { closeServer, listenOn } from '#main/base/http/testing'
import { BYTES_PER_SECOND } from './recogniser.ts'

/** Speech as a test sees it: each byte is one letter, so that what a recogniser heard can be read. */
export const spoken = (text: string): Uint8Array => Buffer.from(text)

const WAV_HEADER = 44

const json = (response: ServerResponse, value: object, status = 200) =>
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))

/** Plays the voice service, its three recognisers and Gemini's speech on one address. */
export async function startSpeechServices() {
  const service = {
    url: '',
    /** What the service gives for a stream. */
    streams: 'deepgram' as 'deepgram' | 'soniox',
    /** A stream hangs up after so many bytes. */
    breaksAfter: Number.POSITIVE_INFINITY,
    /** So many recordings get only half of their answer. */
    halfAnswers: 0,
    /** What every recogniser writes, for a test with real sound; else they write what they heard. */
    text: '',
    /** The recordings that were sent whole. */
    uploads: [] as Buffer[],
    /** How long Gemini speaks, whatever the text. */
    speechSeconds: 0.1,
    /** What the recognisers heard; each writes a text for it with its own name. */
    heard: [] as string[],
    asked: [] as { path: string; headers: IncomingMessage['headers']; body: string }[],
    close: async () => {},
  }

  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://service')
    const body = Buffer.concat(await request.toArray())
    service.asked.push({ path: pathname, headers: request.headers, body: body.toString() })
    if (pathname === '/tickets') {
      const { mode } = JSON.parse(body.toString())
      const provider = mode === 'stream' ? service.streams : 'groq'
      json(response, { provider, url: service.url, token: `${provider}-token` })
    } else if (pathname === '/openai/v1/audio/transcriptions') {
      const form = await new Response(body, {
        headers: { 'content-type': request.headers['content-type'] ?? '' },
      }).formData()
      const upload = Buffer.from(await (form.get('file') as File).arrayBuffer())
      const sound = upload.subarray(WAV_HEADER)
      service.uploads.push(upload)
      service.heard.push(`groq ${sound}`)
      if (service.halfAnswers-- > 0) return void response.writeHead(200).write('{"te', () => response.destroy())
      json(response, { text: service.text || ` ${sound}.` })
    } else if (pathname.endsWith(':generateContent')) {
      const sound = {
        mimeType: 'audio/L16;codec=pcm;rate=8000',
        data: Buffer.alloc(16_000 * service.speechSeconds).toString('base64'),
      }
      json(response, { candidates: [{ content: { parts: [{ inlineData: sound }] } }] })
    } else json(response, {})
  })

  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, { url = '', headers }) => {
    service.asked.push({ path: url, headers, body: '' })
    const answer = (message: object) => socket.send(JSON.stringify(message))
    const isDeepgram = url.startsWith('/v1/listen')
    let all = 0
    let told = 0
    let sound = ''

    function results(final: boolean) {
      const transcript = service.text || sound
      if (isDeepgram) {
        const range = { start: told / BYTES_PER_SECOND, duration: (all - told) / BYTES_PER_SECOND }
        const channel = { alternatives: [{ transcript }] }
        answer({ type: 'Results', is_final: final, from_finalize: final, channel, ...range })
      } else {
        answer({
          tokens: [{ text: transcript, is_final: final }, ...(final ? [{ text: '<fin>', is_final: true }] : [])],
        })
      }
      if (!final) return
      told = all
      sound = ''
    }

    socket.on('message', (data: Buffer, isBinary) => {
      if (!isBinary) {
        const text = data.toString()
        if (/finalize/i.test(text)) results(true)
        else if (text) service.asked.push({ path: url, headers: {}, body: text })
        return
      }
      all += data.length
      sound += data
      service.heard.push(`${isDeepgram ? 'deepgram' : 'soniox'} ${data}`)
      if (all >= service.breaksAfter) socket.terminate()
      else results(false)
    })
  })

  service.url = `http://127.0.0.1:${await listenOn(server)}`
  service.close = async () => {
    for (const socket of sockets.clients) socket.terminate()
    sockets.close()
    await closeServer(server)
  }
  return service
}

/** For an own agent that nobody listens to. */
export const silentSpeaker = { enabled: false, say() {}, stop() {} }
