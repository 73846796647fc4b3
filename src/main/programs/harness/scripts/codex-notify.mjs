// YeltoCode writes this file and overwrites changes. Codex runs it at the end of each turn; it runs the notify program
// that the user has configured and tells the application about the turn.
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'

const POST_MS = 2500
const TITLE_REQUEST = /^\s*Generate a concise, single-line task title/i

const [, , prior = '', ...rest] = process.argv
const [notification = '{}'] = rest.slice(-1)

const isBatch = (file) => /\.(?:cmd|bat)$/i.test(file)
const inQuotes = (text) => `"${text.replace(/"/g, '""')}"`

/** Windows starts a bare name only when it names an .exe; the others are found as the command processor does. */
function findProgram(name, env) {
  if (/[\\/]/.test(name) || /\.[^.]+$/.test(name)) return name
  const extensions = env.PATHEXT.toLowerCase().split(';').filter(Boolean)
  const folders = (env.PATH ?? env.Path ?? '').split(';').filter(Boolean)
  const candidates = folders.flatMap((folder) => extensions.map((extension) => join(folder, name + extension)))
  return candidates.find((path) => existsSync(path)) ?? name
}

/** The same JSON with nothing in its texts on which the command processor acts. */
const escapeTexts = (json) =>
  json.replace(/"(?:[^"\\]|\\.)*"/g, (text) => {
    const escaped = JSON.parse(text).replace(
      /[^A-Za-z0-9 ]/g,
      (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
    )
    return `"${escaped}"`
  })

/** How the notify program that the user has configured is started with a notification. */
function priorNotifyLaunch([name, ...args], notification, env) {
  const file = env.PATHEXT ? findProgram(name, env) : name
  if (!env.PATHEXT || !isBatch(file)) return { file, args: [...args, notification], verbatim: false }
  const line = [file, ...args, escapeTexts(notification)].map(inQuotes).join(' ')
  return { file: env.ComSpec ?? 'cmd.exe', args: ['/d', '/s', '/c', `"${line}"`], verbatim: true }
}

/** As Codex has it: our launcher keeps from this script what would lead it away, such as a proxy. */
function ownEnvironment() {
  const { YELTO_LD_PRELOAD: LD_PRELOAD, YELTO_NODE_OPTIONS: NODE_OPTIONS } = process.env
  return { ...process.env, ...(LD_PRELOAD && { LD_PRELOAD }), ...(NODE_OPTIONS && { NODE_OPTIONS }) }
}

function runPrior() {
  const command = JSON.parse(Buffer.from(prior, 'base64').toString('utf8'))
  if (!Array.isArray(command) || command.length === 0 || !command.every((part) => typeof part === 'string')) return
  const { file, args, verbatim } = priorNotifyLaunch(command, notification, process.env)
  // Not detached: some launchers end what a finished program has started, so this script stays until it is through.
  const options = { stdio: 'ignore', windowsHide: true, windowsVerbatimArguments: verbatim }
  const child = spawn(file, args, { ...options, env: ownEnvironment() })
  child.on('error', () => {})
}

function report() {
  const turn = JSON.parse(notification)
  const paneId = process.env.YELTO_PANE_ID
  // Codex names a new thread in a thread of its own, whose end is not the end of the pane's turn.
  const isTitleThread = TITLE_REQUEST.test(String(turn['input-messages']?.[0] ?? ''))
  if (!paneId || turn.type !== 'agent-turn-complete' || isTitleThread) return
  const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
  const { port, token } = JSON.parse(readFileSync(controlFile, 'utf8'))
  const headers = { 'content-type': 'application/json', 'x-yelto-token': token }
  // Node's own agent could take the request, and with it the token, to the proxy of the user's company.
  const place = { host: '127.0.0.1', port, method: 'POST', path: '/hook/codex', headers, agent: false }
  const post = request(place, (answer) => answer.on('error', () => {}).resume())
  post.on('error', () => {})
  const body = {
    paneId,
    threadId: turn['thread-id'],
    turnId: turn['turn-id'],
    text: turn['last-assistant-message'],
    type: turn.type,
  }
  post.end(JSON.stringify(body))
  // A busy machine may let the limit pass while this script stands still: what is ready by then is still sent.
  setTimeout(() => setImmediate(() => post.destroy()), POST_MS).unref()
}

// A failure of the user's program or of our report must stop neither the other nor Codex.
for (const step of [runPrior, report]) {
  try {
    step()
  } catch {
    // nothing to run, or nobody to tell
  }
}
