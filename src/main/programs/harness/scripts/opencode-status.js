// YeltoCode writes this file and overwrites changes. OpenCode loads it as a plugin; in a pane of YeltoCode it reports
// how the session goes. Outside such a pane it does nothing.
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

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

const cut = (value, length) => (typeof value === 'string' ? value.slice(0, length) : '')

const DETAILS = {
  'permission.asked': ({ action, resources }) => ({
    message: cut([action, ...(Array.isArray(resources) ? resources : [])].filter(Boolean).join(' '), 300),
  }),
  'form.created': ({ form }) => ({ message: cut(form?.title || form?.message, 300) }),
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

function setup(context) {
  const paneId = process.env.YELTO_PANE_ID
  if (!takeOwner() || !paneId) return () => {}

  const workspaceId = process.env.YELTO_WORKSPACE_ID ?? ''
  const pinned = process.env.YELTO_OC_SESSION ?? ''
  const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
  const children = new Set()
  const lastTexts = new Map()
  let current = pinned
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

  function handle({ type, id: eventId, data }) {
    const session = data?.sessionID ?? data?.form?.sessionID
    if (!session) return
    if (type === 'session.created') {
      if (data.parentID) children.add(session)
      return
    }
    const isChild = children.has(session)
    if (type === 'session.text.ended') {
      if (!isChild) lastTexts.set(session, cut(data.text, 64000))
      return
    }
    if (type === 'session.renamed') {
      const title = cut(data.title, 200)
      if (!isChild && title) post(type, session, { eventId, title })
      return
    }
    const status = STATUS[type]
    if (!status || (isChild && !isAsk(type))) return
    if (type === 'session.execution.interrupted' && data.reason === 'shutdown') return

    const fields = { eventId, status, ...DETAILS[type]?.(data) }
    if (type === 'session.execution.started') {
      lastTexts.delete(session)
      if (session !== current) {
        current = session
        post('session.switched', session)
      }
    }
    if (type === 'session.execution.succeeded') {
      fields.text = lastTexts.get(session) ?? ''
      lastTexts.delete(session)
    }
    post(type, session, fields)
  }

  const subscription = new AbortController()
  async function listen() {
    const { signal } = subscription
    for await (const event of await context.event.subscribe({ signal })) {
      try {
        handle(event)
      } catch {
        // one odd event must not end the reports
      }
    }
  }

  post('ready', pinned)
  listen().catch(() => {}) // OpenCode has ended the stream
  return () => subscription.abort()
}

export default { id: 'yelto-status', setup }
