// `opencode serve` of version 1: the HTTP interface and its stream of events.
import { createServer } from 'node:http'
import { text as readAll } from 'node:stream/consumers'
import { createQuestions, GARBAGE, playTurn } from './chat.mjs'

const TOKENS = { input: 10, output: 5, cache: { read: 20, write: 0 } }
/** The real program's events come later than its answers to requests. */
const EVENT_LAG_MS = 20

/**
 * `store` makes ids, keeps the sessions and knows the plugins. Serves until it is killed: the real one does not notice its
 * parent's end.
 */
export function serve(store, log) {
  const { newId, commandEnv } = store
  const questions = createQuestions()
  const listeners = new Set()
  let turn

  const later = (act) => setTimeout(() => listeners.forEach(act), EVENT_LAG_MS)
  const sendData = (data) => later((listener) => listener.write(`data: ${data}\n\n`))
  const publish = (type, properties) => sendData(JSON.stringify({ id: newId('evt'), type, properties }))
  const breakStreams = () => later((listener) => listener.destroy())
  process.on('SIGUSR2', breakStreams)

  async function prompt(sessionID, body) {
    await store.enterProject()
    turn = new AbortController()
    const emit = (type, properties) => publish(type, { sessionID, ...properties })
    const info = { id: newId('msg'), sessionID, role: 'assistant' }
    const parts = new Map()
    const update = (part) => {
      parts.set(part.id, { sessionID, messageID: info.id, ...part })
      emit('message.part.updated', { part: parts.get(part.id) })
    }
    const ask = (type, properties) => {
      const id = newId('req')
      emit(type, { id, ...properties })
      return questions.wait(id, turn.signal)
    }
    const streamed = (type) => {
      const id = newId('prt')
      const start = Date.now()
      update({ id, type, text: '', time: { start } })
      return {
        piece: (delta) => emit('message.part.delta', { partID: id, field: 'text', delta }),
        end(text) {
          if (type === 'text') store.keep('assistant', text)
          update({ id, type, text, time: { start, end: Date.now() } })
        },
      }
    }
    const program = {
      text: () => streamed('text'),
      thought: () => streamed('reasoning'),
      tool({ command, file }) {
        const part = { id: newId('prt'), type: 'tool', tool: file ? 'edit' : 'bash', callID: newId('call') }
        const input = file ? { filePath: file } : { command }
        update({ ...part, state: { status: 'pending', input: {} } })
        update({ ...part, state: { status: 'running', input } })
        const request = { permission: part.tool, patterns: [file ?? command], metadata: input }
        return {
          ask: async () => (await ask('permission.asked', request)).reply !== 'reject',
          end(ok, text) {
            const state = ok ? { status: 'completed', output: text } : { status: 'error', error: text }
            update({ ...part, state: { ...state, input } })
          },
        }
      },
      async question(question, labels) {
        const options = labels.map((label) => ({ label, description: label }))
        const questions = [{ question, header: 'Выбор', options }]
        return (await ask('question.asked', { questions })).answers?.[0].join(', ')
      },
      garbage: () => GARBAGE.forEach(sendData),
      commandEnv,
      words: {
        начни(text) {
          program.text().piece(text)
          update({ id: newId('prt'), type: 'step-start' })
        },
        оборви: breakStreams,
        /** The answer ends for this reason. */
        обрежь: (finish) => void Object.assign(info, { finish }),
        /** From now on, no turn can be stopped. */
        упрись: () => void delete routes['POST session abort'],
        /** The model service has refused the request, at this attempt; it is repeated after so many seconds. */
        async откажи(told) {
          const [seconds, attempt = 1] = told.split(' ').map(Number)
          const wait = seconds * 1000
          emit('session.status', { status: { type: 'retry', attempt, message: 'Quota', next: Date.now() + wait } })
          await new Promise((resolve) => setTimeout(resolve, wait))
        },
        /** The model refuses the conversation as too long. With "сожми" it is made shorter, and the turn goes on. */
        переполни(how) {
          emit('session.error', { error: { name: 'ContextOverflowError', data: {} } })
          emit('message.part.updated', { part: { type: 'compaction', messageID: newId('msg') } })
          if (how === 'сожми') emit('session.compacted')
        },
        /** A helper agent asks from its own session, which an earlier server has made. */
        поручи: (command) =>
          ask('permission.asked', { sessionID: newId('ses'), permission: 'bash', patterns: [command] }),
      },
    }

    const [{ text }] = body.parts
    store.keep('user', text)
    const user = { id: newId('msg'), sessionID, role: 'user' }
    emit('message.updated', { info: user })
    emit('message.part.updated', { part: { id: newId('prt'), sessionID, messageID: user.id, type: 'text', text } })
    emit('message.updated', { info })
    const { answer, failure, stopped } = await playTurn(text, program, turn.signal)
    const error = stopped
      ? { name: 'MessageAbortedError', data: { message: 'Aborted' } }
      : failure && { name: 'APIError', data: { message: failure } }
    // After an error the session is reported idle twice, before and after its last message.
    if (error) emit('session.error', { error })
    if (error) emit('session.idle')
    Object.assign(info, { tokens: TOKENS, cost: 0.25, error })
    emit('message.updated', { info })
    emit('session.idle')
    log.note('finished', { answer })
    return { info, parts: [...parts.values()] }
  }

  const answered = (id, body) => {
    questions.answer(id, body)
    return true
  }
  const routes = {
    'POST session': () => store.open(),
    'GET session': store.open,
    'PATCH session': store.open,
    'POST session message': prompt,
    'POST session abort'() {
      turn?.abort()
      return true
    },
    'POST permission reply': answered,
    'POST question reply': answered,
    'POST question reject': answered,
  }

  const password = `Basic ${Buffer.from(`opencode:${process.env.OPENCODE_SERVER_PASSWORD}`).toString('base64')}`
  const server = createServer(async (request, response) => {
    if (request.headers.authorization !== password) return response.writeHead(401).end()
    const path = request.url.split('?')[0]
    const body = JSON.parse((await readAll(request)) || '{}')
    log.input(JSON.stringify({ method: request.method, path, body }))
    if (path === '/event') {
      listeners.add(response)
      response.on('close', () => listeners.delete(response))
      return response.write('data: {"type":"server.connected","properties":{}}\n\n')
    }
    const [, kind, id, action] = path.split('/')
    const result = await routes[[request.method, kind, action].filter(Boolean).join(' ')]?.(id, body)
    const missing = { name: 'NotFoundError', data: { message: `Session not found: ${id}` } }
    response.writeHead(result ? 200 : 404).end(JSON.stringify(result ?? missing))
  })
  server.listen(0, '127.0.0.1', () => {
    // A pipe may cut the line anywhere.
    const line = `opencode server listening on http://127.0.0.1:${server.address().port}\n`
    process.stdout.write(line.slice(0, -3))
    setTimeout(() => process.stdout.write(line.slice(-3)), EVENT_LAG_MS)
  })
  return new Promise(() => {})
}
