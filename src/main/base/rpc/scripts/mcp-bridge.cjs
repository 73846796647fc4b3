// Carries the messages of an MCP client between its pipes and the application's HTTP server: a message a line. The
// address is in YELTO_MCP_URL or the variable given as argument or, so that the client outlives a restart of the application,
// in the file given there.
const { readFileSync } = require('node:fs')
const { request } = require('node:http')
const { createInterface } = require('node:readline')

const RETRY_MS = 1000
const GIVE_UP_MS = 30_000

const [, , place = 'YELTO_MCP_URL'] = process.argv
// People and agents free a busy port by `killall node`, and would take the agent's tools away with it.
if (process.platform === 'linux') process.title = ['YeltoCode', ...process.argv.slice(1)].join(' ')
let session

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
const address = () => process.env[place] ?? JSON.parse(readFileSync(place, 'utf8')).url

function write(text) {
  let message
  try {
    message = JSON.parse(text)
  } catch {
    return false
  }
  if (message?.jsonrpc !== '2.0') return false
  process.stdout.write(`${JSON.stringify(message)}\n`)
  return true
}

/** Hands on each message as it comes; tells whether there was any. */
async function readEvents(response) {
  let any = false
  for await (const line of createInterface({ input: response })) {
    if (line.startsWith('data:')) any = write(line.slice(5)) || any
  }
  return any
}

async function readWhole(response) {
  const pieces = []
  for await (const piece of response) pieces.push(piece)
  return write(Buffer.concat(pieces).toString('utf8'))
}

const post = (line) =>
  new Promise((resolve, reject) => {
    const headers = {
      'Content-Type': 'application/json',
      'Content-Length': Buffer.byteLength(line),
      Accept: 'application/json, text/event-stream',
      ...(session && { 'Mcp-Session-Id': session }),
    }
    request(address(), { method: 'POST', agent: false, headers }, (response) => {
      session = response.headers['mcp-session-id'] ?? session
      const isStream = response.headers['content-type']?.startsWith('text/event-stream')
      const read = isStream ? readEvents(response) : readWhole(response)
      read.then((answered) => resolve({ answered, status: response.statusCode }), reject)
    })
      .on('error', reject)
      .end(line)
  })

/** While the application restarts, nobody listens: what has not reached it is sent again. */
async function postPatiently(line) {
  for (const until = Date.now() + GIVE_UP_MS; ; await pause(RETRY_MS)) {
    try {
      return await post(line)
    } catch (error) {
      if (error.code !== 'ECONNREFUSED' || Date.now() >= until) throw error
    }
  }
}

async function carry(line) {
  let id
  try {
    ;({ id } = JSON.parse(line))
  } catch {
    // the server says what is wrong with it
  }
  const fail = (reason) => {
    if (id === undefined || id === null) return
    const error = { code: -32000, message: `YeltoCode не ответил: ${reason}` }
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, error })}\n`)
  }
  try {
    const { answered, status } = await postPatiently(line)
    if (!answered) fail(`HTTP ${status}`)
  } catch (error) {
    fail(error.message)
  }
}

// The script ends by itself: with its input closed and no message under way, nothing is left to wait for.
createInterface({ input: process.stdin }).on('line', (line) => line.trim() && carry(line))
