// YeltoCode writes this file and overwrites changes. OpenCode loads it as a plugin; in a pane of YeltoCode it reports
// how the session goes. Outside such a pane it does nothing.
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

const POST_MS = 1500
/** Survives a second load of the plugin in the same process, by when the variable is gone. */
const OWNER = Symbol.for('yelto-status.owner')

const STATUS = {
  'session.execution.started': 'working',
  'permission.asked': 'waiting',
  'form.created': 'waiting',
  'permission.replied': 'working',
  'permission.rejected': 'working',
  'form.replied': 'working',
  'form.cancelled': 'working',
  'session.execution.succeeded': 'idle',
  'session.execution.interrupted': 'idle',
  'session.execution.failed': 'error',
}
/** Questions reach the human whichever agent of the session asks them. */
const isAsk = (type) => type.startsWith('permission.') || type.startsWith('form.')
const isDeclined = (type, { reply }) =>
  reply === 'reject' || type === 'permission.rejected' || type === 'form.cancelled'

const cut = (value, length) => (typeof value === 'string' ? value.slice(0, length) : '')

const DETAILS = {
  'permission.asked': ({ action, resources }) => ({
    message: cut([action, ...(Array.isArray(resources) ? resources : [])].filter(Boolean).join(' '), 300),
  }),
  'form.created'({ form }) {
    // All questions of the model have the same title.
    const question = form?.metadata?.kind === 'question' && form.fields?.[0]?.description
    return { message: cut(question || form?.title || form?.message, 300) }
  },
  'session.execution.interrupted': ({ reason }) => ({ reason: cut(reason, 32) }),
  'session.execution.failed': ({ error }) => ({
    message: cut(error?.message, 500),
    ...(error && { errorType: cut(error.type, 64) }),
  }),
}

function takeOwner() {
  const owner = process.env.YELTO_OC_OWNER
  if (owner) {
    globalThis[OWNER] = owner
    // an OpenCode that a tool of this session starts must not report for the pane
    delete process.env.YELTO_OC_OWNER
  }
  return globalThis[OWNER]
}

/**
 * What takes the events of a session, in the form of 2.x; nothing outside a pane. `recordOf` answers what OpenCode has
 * stored of a session.
 */
function createReports(recordOf) {
  const paneId = process.env.YELTO_PANE_ID
  if (!takeOwner() || !paneId) return undefined

  const workspaceId = process.env.YELTO_WORKSPACE_ID ?? ''
  const pinned = process.env.YELTO_OC_SESSION ?? ''
  const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
  /** The conversations of the human that are at work: he may begin one while another goes on. */
  const running = new Set()
  /** The sessions of helpers, each with the one that it helps. */
  const parents = new Map()
  const lastTexts = new Map()
  /** The last words of turns that the model has ended. */
  const finalTexts = new Map()
  /** The questions that wait for the human: what runs side by side asks side by side. */
  const open = new Map()
  let current = pinned
  /** The conversation that the human has stopped by declining a question: 2.x gives its own end as the reason then. */
  let declined
  let seq = 0

  function post(event, sessionID, fields) {
    try {
      const { port, token } = JSON.parse(readFileSync(controlFile, 'utf8'))
      if (!port || !token) return
      seq += 1
      fetch(`http://127.0.0.1:${port}/hook/opencode`, {
        method: 'POST',
        headers: { 'content-type': 'application/json', 'x-yelto-token': token },
        body: JSON.stringify({ paneId, workspaceId, pinned, event, sessionID, ...fields, seq, ts: Date.now() }),
        signal: AbortSignal.timeout(POST_MS),
      }).catch(() => {})
    } catch {
      // the application is not running
    }
  }

  /** An agent also goes on with helpers from before this process began, which then tells of no new session. */
  async function learn(session) {
    const record = await Promise.race([recordOf(session), new Promise((resolve) => setTimeout(resolve, POST_MS))])
    if (record?.parentID) parents.set(session, record.parentID)
  }

  const conversationOf = (session) => (parents.has(session) ? conversationOf(parents.get(session)) : session)

  async function handle({ type, id: eventId, data }) {
    const session = data?.sessionID ?? data?.form?.sessionID
    if (!session) return
    if (type === 'session.created') {
      if (data.parentID) parents.set(session, data.parentID)
      return
    }
    const isOther = type === 'session.execution.started' && session !== current && !parents.has(session)
    if (isOther) await learn(session).catch(() => {}) // what is not known to be a helper's is the human's
    const isChild = parents.has(session)
    if (type === 'session.text.ended') {
      if (!isChild) lastTexts.set(session, cut(data.text, 64000))
      return
    }
    if (type === 'session.step.ended') {
      finalTexts.delete(session)
      if (!isChild && data.finish === 'stop') finalTexts.set(session, lastTexts.get(session))
      return
    }
    if (type === 'session.inbox.delivered') {
      // This prompt has waited behind the turn, and is answered in the same run.
      const text = finalTexts.get(session)
      finalTexts.delete(session)
      lastTexts.delete(session)
      if (text) post('session.answered', session, { eventId, text })
      return
    }
    if (type === 'session.renamed') {
      const title = cut(data.title, 200)
      if (!isChild && title) post(type, session, { eventId, title })
      return
    }
    // Declined in words, the question lets the turn go on.
    if (type === 'session.step.started') declined = undefined
    const status = STATUS[type]
    if (!status || (isChild && !isAsk(type))) return
    if (type === 'session.execution.interrupted' && data.reason === 'shutdown' && declined !== session) return
    declined = isDeclined(type, data) ? conversationOf(session) : undefined

    const fields = { eventId, status, ...DETAILS[type]?.(data) }
    if (type === 'session.execution.started') {
      lastTexts.delete(session)
      finalTexts.delete(session)
      if (session !== current) {
        current = session
        post('session.switched', session)
      }
    }
    if (type === 'session.execution.succeeded') {
      fields.text = lastTexts.get(session) ?? ''
      lastTexts.delete(session)
    }
    const asked = open.size
    if (isAsk(type)) {
      const id = data.form?.id ?? data.requestID ?? data.id
      if (status === 'waiting') open.set(id, [type, session, fields])
      else open.delete(id)
    } else {
      // A turn that ends takes its questions along.
      for (const [id, [, asker]] of open) if (conversationOf(asker) === session) open.delete(id)
      if (status === 'working') running.add(session)
      else running.delete(session)
    }
    const hasEnded = status === 'idle' || status === 'error'
    if (hasEnded && running.size > 0) {
      // The pane works on in another conversation.
      if (fields.text) post('session.answered', session, { eventId, text: fields.text })
      if (open.size < asked) post('permission.rejected', session, { eventId, status: 'working' })
    } else {
      post(type, session, fields)
    }
    if (status === 'waiting') return
    // A question that is still open takes the place of an answered one, and stays while other conversations go on.
    const [next] = open.values()
    if (next) post(...next)
  }

  post('ready', pinned)
  let last = Promise.resolve()
  return (event) => {
    last = last.then(() => handle(event)).catch(() => {}) // one odd event must not end the reports
    return last
  }
}

/** The human has chosen them in an earlier program, which ended before his next prompt. */
async function takeChoice({ session }) {
  const { YELTO_OC_SESSION: sessionID, YELTO_OC_CHOICE: choice } = process.env
  delete process.env.YELTO_OC_CHOICE
  if (!sessionID || !choice) return
  const { agent, model = '', variant } = JSON.parse(choice)
  const [providerID, ...id] = model.split('/')
  if (agent) await session.switchAgent({ sessionID, agent })
  if (id.length > 0) await session.switchModel({ sessionID, model: { providerID, id: id.join('/'), variant } })
}

/** Where YeltoCode keeps the pictures that the human pastes or takes of his screen. Having sent one, he has said yes. */
const sentPictures = () =>
  (process.env.YELTO_PICTURES || '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, '*'))

/** Lets 2.x read them where it would ask. What the human has forbidden stays forbidden. */
async function allowSentPictures({ permission }) {
  const sent = sentPictures().map((place) => place.replaceAll('\\', '/'))
  await permission.hook('evaluate', (asked) => {
    const isSent = asked.action === 'external_directory' && asked.resources.every((place) => sent.includes(place))
    if (isSent && asked.effect === 'ask') asked.effect = 'allow'
  })
}

const rulesIn = (given) => (typeof given === 'string' ? { '*': given } : { ...given })

/** The same for 1.x, where the last rule that fits counts: the human's own for single folders stay behind ours. */
function allowSentPicturesBy(config) {
  const rules = rulesIn(config.permission)
  const { '*': all, ...places } = rulesIn(rules.external_directory)
  if ((all ?? rules['*']) === 'deny') return
  const sent = Object.fromEntries(sentPictures().map((place) => [place, 'allow']))
  // In its old place: a later rule for all tools counts more.
  config.permission = { ...rules, external_directory: { ...(all && { '*': all }), ...sent, ...places } }
}

/** Commands get the environment of the program that the human sees, which still has the owner. */
async function hideOwner({ shell }) {
  await shell.hook('create.before', ({ env }) => {
    env.YELTO_OC_OWNER = undefined
  })
}

/** How 2.x loads the plugin. */
async function setup(context) {
  const report = createReports((sessionID) => context.session.get({ sessionID }))
  if (!report) return () => {}
  await hideOwner(context).catch(() => {}) // this 2.x has no such hook, and is to report all the same
  await takeChoice(context).catch(() => {}) // the session, the agent or the model is gone
  await allowSentPictures(context).catch(() => {}) // this 2.x has no such hook, and asks
  const subscription = new AbortController()
  async function listen() {
    const { signal } = subscription
    for await (const event of await context.event.subscribe({ signal })) report(event)
  }
  listen().catch(() => {}) // OpenCode has ended the stream
  return () => subscription.abort()
}

const OLD_ERRORS = { MessageAbortedError: 'aborted', ProviderAuthError: 'provider.auth' }
const OLD_STATUS_CODES = {
  401: 'provider.auth',
  402: 'provider.quota',
  403: 'provider.auth',
  429: 'provider.rate-limit',
}
/** The system's codes for a name that was not found and a connection that failed. 1.x passes some on as unknown errors. */
const NO_CONNECTION = /\b(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH)\b/

/** What 2.x calls an error of 1.x, which gives up after a minute without a connection. */
function errorType({ name, data = {} }) {
  const { statusCode, isRetryable, message } = data
  const known = OLD_ERRORS[name] ?? OLD_STATUS_CODES[statusCode]
  if (known) return known
  if (statusCode) return isRetryable && statusCode >= 500 ? 'provider.internal' : ''
  return isRetryable || NO_CONNECTION.test(message) ? 'provider.transport' : ''
}

/**
 * At a used-up limit 1.x waits for the reset, maybe for days, or tries again every half minute until then. A busy model
 * service takes requests again sooner.
 */
const LONG_WAIT_MS = 10 * 60_000
const LIMIT = /limit|quota|usage|too many requests/i

/** Tells the events of 1.x as 2.x would. A turn there is the time between "busy" and "idle". */
function createTranslation() {
  const running = new Set()
  const errors = new Map()
  /** By session: since when the model has refused its request. */
  const refusedSince = new Map()
  /** The messages to which conversations were made shorter: nobody has asked for these words. */
  const summaries = new Set()
  /** The prompts that sessions answer. */
  const prompts = new Map()

  function wrote({ id, sessionID, parentID, summary, finish }) {
    if (summary) summaries.add(id)
    if (finish) return { type: 'session.step.ended', data: { sessionID, finish } }
    if (prompts.get(sessionID) === parentID) return undefined
    prompts.set(sessionID, parentID)
    return { type: 'session.inbox.delivered', data: { sessionID } }
  }
  function ended(sessionID) {
    if (!running.delete(sessionID)) return undefined
    const error = errors.get(sessionID)
    errors.delete(sessionID)
    if (!error?.name) return { type: 'session.execution.succeeded', data: { sessionID } }
    const { message } = error.data ?? {}
    return { type: 'session.execution.failed', data: { sessionID, error: { type: errorType(error), message } } }
  }
  /** A turn that waits for long has failed, as with 2.x. Once the model answers again, it counts as a new one. */
  function repeats(sessionID, { message, next }) {
    const now = Date.now()
    if (!refusedSince.has(sessionID)) refusedSince.set(sessionID, now)
    const since = LIMIT.test(message) ? refusedSince.get(sessionID) : now
    if (!(next - since > LONG_WAIT_MS)) return undefined
    errors.set(sessionID, { name: 'APIError', data: { statusCode: 429, message } })
    return ended(sessionID)
  }
  function started(sessionID) {
    // It only tries again.
    if (running.has(sessionID) || refusedSince.has(sessionID)) return undefined
    running.add(sessionID)
    errors.delete(sessionID)
    return { type: 'session.execution.started', data: { sessionID } }
  }
  function answers(sessionID) {
    return refusedSince.delete(sessionID) ? started(sessionID) : undefined
  }

  return ({ type, properties = {} }) => {
    const { sessionID = properties.info?.id, id, requestID, info, part, status, questions } = properties
    switch (type) {
      case 'session.created':
        return { type, data: { sessionID, parentID: info?.parentID } }
      case 'session.status':
        if (status?.type === 'retry') return repeats(sessionID, status)
        if (status?.type !== 'idle') return started(sessionID)
        refusedSince.delete(sessionID)
        return ended(sessionID)
      case 'session.deleted':
        // Its turn goes on unseen, or waits for ever for an answer to its question.
        return running.delete(sessionID) ? { type: 'session.execution.interrupted', data: { sessionID } } : undefined
      case 'session.error':
        if (sessionID && properties.error) errors.set(sessionID, properties.error)
        return undefined
      case 'session.compacted':
        // The conversation was too long for the model: made shorter, it goes on.
        errors.delete(sessionID)
        return undefined
      case 'message.updated':
        return info?.role === 'assistant' ? wrote(info) : undefined
      case 'message.part.updated':
        if (part?.type === 'step-start') return answers(part.sessionID)
        // The user's own words have no time.
        if (part?.type !== 'text' || !part.time?.end || summaries.has(part.messageID)) return undefined
        return { type: 'session.text.ended', data: { sessionID: part.sessionID, text: part.text } }
      case 'permission.asked':
        return { type, data: { id, sessionID, action: properties.permission, resources: properties.patterns } }
      case 'permission.replied':
        return { type, data: { sessionID, requestID } }
      case 'question.asked':
        return { type: 'form.created', data: { form: { id, sessionID, title: questions?.[0]?.question } } }
      case 'question.replied':
      case 'question.rejected':
        return { type: 'form.replied', data: { id: requestID, sessionID } }
      default:
        return undefined
    }
  }
}

/** How 1.x loads it. */
async function server({ client }) {
  const report = createReports(async (id) => (await client.session.get({ path: { id } })).data)
  if (!report) return {}
  const translate = createTranslation()
  return {
    config: async (config) => allowSentPicturesBy(config),
    async event({ event }) {
      const told = translate(event)
      if (told) await report(told)
    },
  }
}

export default { id: 'yelto-status', setup, server }
