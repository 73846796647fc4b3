// YeltoCode writes this file and overwrites changes. Codex runs it on its hook events; it tells the application what
// happened in the pane and never makes Codex fail.
import { readFileSync, unlinkSync, writeSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'

const POST_MS = 2500

const [event, noteFile] = process.argv.slice(2)
const paneId = process.env.YELTO_PANE_ID
const end = () => process.exit(0)

if (!event || !paneId) end()
try {
  if (noteFile) {
    // Codex adds it to the conversation, which needs to hear it only once.
    writeSync(1, readFileSync(noteFile))
    unlinkSync(noteFile)
    end()
  }
  const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
  const { port, token } = JSON.parse(readFileSync(controlFile, 'utf8'))
  const headers = { 'content-type': 'application/json', 'x-yelto-token': token }
  // Node's own agent could take the request, and with it the token, to the proxy of the user's company.
  const place = { host: '127.0.0.1', port, method: 'POST', path: '/hook/codex', headers, agent: false }
  // Codex waits for this script, and `fetch` takes longer to load than all the rest together.
  const post = request(place, (answer) => answer.on('end', end).resume())
  post.on('error', end)
  post.end(JSON.stringify({ paneId, type: 'hook', event }))
  // A busy machine may let the limit pass while this script stands still: what is ready by then is still sent.
  setTimeout(() => setImmediate(end), POST_MS)
} catch {
  end() // the application is not running
}
