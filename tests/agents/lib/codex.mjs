import { spawn, spawnSync } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { parse, stringify } from 'smol-toml'
import { dim, fail, flagValue, runAgent, startUp, versionHere } from './agent.mjs'
import { runExec, serveApp } from './codex-chat.mjs'
import { openLog } from './log.mjs'

const VERSION = process.env.AGENT_CODEX_VERSION ?? versionHere()
/** The input box stands there before the session does, without the names of model and folder. */
const START_MS = 300
/** No part of the window title is longer. */
const TITLE_PART = 32

const args = process.argv.slice(2)
if (args.includes('--version')) {
  console.log(`codex-cli ${VERSION}`)
  process.exit(0)
}

const log = openLog('codex')
const home = process.env.CODEX_HOME || join(homedir(), '.codex')
const cwd = process.cwd()

if (args[0] === 'mcp') {
  addServer(args.slice(2))
  process.exit(0)
}

/** A server of the same name gives way without a word. */
function addServer([name, ...options]) {
  const file = join(home, 'config.toml')
  const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const isOld = (table) => table.startsWith(`[mcp_servers.${name}]`) || table.startsWith(`[mcp_servers.${name}.`)
  const kept = text.split(/^(?=\[)/m).filter((table) => !isOld(table))
  const end = options.indexOf('--')
  const url = flagValue(options, '--url')
  const variables = options.flatMap((option, at) => (option === '--env' ? [options[at + 1].split(/=(.*)/s)] : []))
  const token = flagValue(options, '--bearer-token-env-var')
  const server = url
    ? { url, ...(token && { bearer_token_env_var: token }) }
    : { command: options[end + 1], args: options.slice(end + 2) }
  if (variables.length > 0) server.env = Object.fromEntries(variables.map(([key, value]) => [key, value]))
  mkdirSync(home, { recursive: true })
  writeFileSync(file, `${kept.join('').trimEnd()}\n\n${stringify({ mcp_servers: { [name]: server } })}`.trimStart())
  console.log(`Added global MCP server '${name}'.`)
}

/** The user's file with every `-c` laid over it; a value that is no TOML counts as text. */
function readConfig() {
  const file = join(home, 'config.toml')
  const config = existsSync(file) ? parse(readFileSync(file, 'utf8')) : {}
  for (const [at, arg] of args.entries()) if (arg === '-c') merge(config, override(args[at + 1]))
  return config
}

function override(text) {
  try {
    return parse(text)
  } catch {
    const at = text.indexOf('=')
    return parse(`${text.slice(0, at)}=${JSON.stringify(text.slice(at + 1))}`)
  }
}

const isTable = (value) => typeof value === 'object' && value !== null && !Array.isArray(value)
function merge(into, from) {
  for (const [key, value] of Object.entries(from)) {
    if (isTable(value) && isTable(into[key])) merge(into[key], value)
    else into[key] = value
  }
}

const config = readConfig()
const model = flagValue(args, '--model', '-m') ?? config.model ?? 'gpt-5.5'
const effort = config.model_reasoning_effort ?? 'medium'

const sessions = join(home, 'sessions')
const rollouts = () =>
  existsSync(sessions)
    ? readdirSync(sessions, { recursive: true })
        .filter((name) => /^rollout-.*\.jsonl$/.test(basename(name)))
        .sort()
        .map((name) => join(sessions, name))
    : []
const idOf = (path) => path.slice(-'019a0000-0000-7000-8000-000000000001.jsonl'.length, -'.jsonl'.length)

function newId() {
  const bytes = randomBytes(16)
  bytes.writeUIntBE(Date.now(), 0, 6)
  bytes[6] = 0x70 | (bytes[6] & 0x0f)
  bytes[8] = 0x80 | (bytes[8] & 0x3f)
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

function newRollout(id) {
  const now = new Date()
  const two = (number) => String(number).padStart(2, '0')
  const day = [String(now.getFullYear()), two(now.getMonth() + 1), two(now.getDate())]
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(two)
  return join(sessions, ...day, `rollout-${day.join('-')}T${time.join('-')}-${id}.jsonl`)
}

function resumedRollout() {
  const at = args.indexOf('resume')
  if (at < 0) return undefined
  const wanted = args[at + 1]
  const found = wanted ? rollouts().find((path) => idOf(path) === wanted.toLowerCase()) : rollouts().at(-1)
  if (!found && wanted) fail(`ERROR: No saved session found with ID ${wanted}`)
  return found
}

let rollout = resumedRollout()
let threadId = rollout ? idOf(rollout) : newId()
let threadTitle = rollout ? titleOf(threadId) : ''
rollout ??= newRollout(threadId)

function titleOf(id) {
  const file = join(home, 'session_index.jsonl')
  if (!existsSync(file)) return ''
  const rows = readFileSync(file, 'utf8').trim().split('\n').map(JSON.parse)
  return rows.findLast((row) => row.id === id)?.thread_name ?? ''
}

function write(type, payload) {
  if (!existsSync(rollout)) {
    mkdirSync(join(rollout, '..'), { recursive: true })
    const timestamp = new Date().toISOString()
    const meta = {
      id: threadId,
      session_id: threadId,
      timestamp,
      cwd,
      originator: 'codex-tui',
      cli_version: VERSION,
    }
    line('session_meta', {
      ...meta,
      model_provider: config.model_provider ?? 'openai',
      source: 'cli',
      history_mode: 'paginated',
    })
  }
  line(type, payload)
}
function line(type, payload) {
  const ordinal = existsSync(rollout) ? readFileSync(rollout, 'utf8').split('\n').length - 1 : 0
  appendFileSync(rollout, `${JSON.stringify({ timestamp: new Date().toISOString(), ordinal, type, payload })}\n`)
}

let turnId = ''
const report = (type, fields) => write('event_msg', { type, turn_id: turnId, ...fields })
const completed = (item) => {
  const now = Date.now()
  report('item_completed', { thread_id: threadId, item, started_at_ms: now, completed_at_ms: now })
}

function hear(text) {
  write('response_item', { type: 'message', role: 'user', content: [{ type: 'input_text', text }] })
  completed({ type: 'UserMessage', id: newId(), content: [{ type: 'text', text, text_elements: [] }] })
}

function say(text) {
  completed({ type: 'AgentMessage', id: newId(), content: [{ type: 'Text', text }] })
  write('response_item', { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })
}

/** Turns to a new thread or to the wanted one, and answers its id unless there is no such thread. */
function openThread(wanted) {
  threadId = wanted ?? newId()
  rollout = wanted ? rollouts().find((path) => idOf(path) === wanted) : newRollout(threadId)
  return rollout && threadId
}

/** Takes a thread that may write for the user's trust in the folder, unless its start says something else. */
function enterProject(given, mayWrite) {
  const told = Object.values(given)[0] ?? config.projects?.[cwd]
  if (!told && mayWrite) {
    mkdirSync(home, { recursive: true })
    appendFileSync(join(home, 'config.toml'), `\n${stringify({ projects: { [cwd]: { trust_level: 'trusted' } } })}`)
  }
  const file = join(cwd, '.codex/config.toml')
  const isTrusted = told ? told.trust_level === 'trusted' : mayWrite
  const { mcp_servers = {} } = isTrusted && existsSync(file) ? parse(readFileSync(file, 'utf8')) : {}
  for (const { command, args = [] } of Object.values(mcp_servers)) spawnSync(command, args, { cwd, timeout: 5000 })
}

if (args.at(-1) === 'app-server') await serveApp({ model, config, open: openThread, enterProject, hear, say }, log)
if (args.includes('exec')) {
  await runExec({ id: threadId, hear, say, report, stored: () => readFileSync(rollout, 'utf8') }, log)
}

const sorted = (value) => {
  if (Array.isArray(value)) return value.map(sorted)
  if (!isTable(value)) return value
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((key) => [key, sorted(value[key])]),
  )
}
const stateName = (event) => event.replace(/(?<!^)[A-Z]/g, '_$&').toLowerCase()

/** The hooks given on the command line, each only when its command is the one marked as trusted. */
function hooksFor(event) {
  const entries = config.hooks?.[event] ?? []
  return entries.flatMap((entry, row) =>
    entry.hooks.map((hook, column) => {
      const name = stateName(event)
      const identity = { event_name: name, hooks: [{ timeout: 600, async: false, ...hook }] }
      const hash = `sha256:${createHash('sha256')
        .update(JSON.stringify(sorted(identity)))
        .digest('hex')}`
      const state = config.hooks.state?.[`/<session-flags>/config.toml:${name}:${row}:${column}`]
      return { command: hook.command, trusted: state?.trusted_hash === hash }
    }),
  )
}
const HOOK_EVENTS = ['UserPromptSubmit', 'PermissionRequest', 'PostToolUse', 'Stop']

const run = (file, argv, input, event) =>
  new Promise((resolve) => {
    const child = spawn(file, argv, { cwd, stdio: ['pipe', 'ignore', 'ignore'] })
    const ended = (code) => {
      log.note(event, { command: [file, ...argv], code })
      resolve()
    }
    child.on('error', () => ended(-1))
    child.on('close', ended)
    child.stdin.on('error', () => {}) // it ended without reading
    child.stdin.end(input)
  })

async function fire(event, fields = {}) {
  const input = JSON.stringify({ session_id: threadId, cwd, hook_event_name: event, ...fields })
  for (const { command, trusted } of hooksFor(event)) {
    if (trusted) await run('/bin/sh', ['-c', command], input, 'hook')
    else log.note('untrusted hook', { command })
  }
}

const notify = (thread, turnId, inputs, answer) => {
  const [file, ...argv] = config.notify ?? []
  if (!file) return
  const notification = {
    type: 'agent-turn-complete',
    'thread-id': thread,
    'turn-id': turnId,
    cwd,
    'input-messages': inputs,
    'last-assistant-message': answer,
  }
  void run(file, [...argv, JSON.stringify(notification)], '', 'notify')
}

function showTitle() {
  const id = `${threadId.slice(0, TITLE_PART - 3)}...`
  const parts = { 'app-name': 'codex', 'thread-id': id, 'thread-title': threadTitle || threadId }
  const shown = (config.tui?.terminal_title ?? ['app-name']).map((name) => parts[name])
  process.stdout.write(`\x1b]0;${shown.join(' | ')}\x07`)
}

/** The program names a thread in a thread of its own, whose end it notifies as well. */
function nameThread(prompt) {
  renamed(prompt.split('\n')[0].slice(0, 40))
  const request = `Generate a concise, single-line task title for: ${prompt}`
  notify(newId(), newId(), [request], threadTitle)
}

function renamed(title) {
  threadTitle = title
  mkdirSync(home, { recursive: true })
  const row = { id: threadId, thread_name: title, updated_at: new Date().toISOString() }
  appendFileSync(join(home, 'session_index.jsonl'), `${JSON.stringify(row)}\n`)
  showTitle()
}

/** What it works towards, turn after turn, until it is stopped: also when it resumes the thread. */
let goal = goalOf(rollout)

function goalOf(path) {
  const lines = existsSync(path) ? readFileSync(path, 'utf8').trim().split('\n').map(JSON.parse) : []
  const last = lines.findLast(({ payload }) => payload.type === 'thread_goal_updated')?.payload.goal
  return last?.status === 'active' ? last.objective : undefined
}

function setGoal(objective, status) {
  write('event_msg', { type: 'thread_goal_updated', threadId, goal: { threadId, objective, status } })
  goal = status === 'active' ? objective : undefined
}

let starting = true
let startedAt = 0
const QUEUED = '• Messages to be submitted after next tool call (press esc to interrupt and send immediately)'

/** Of a prompt that waits it shows three rows. */
function queued(prompt, width) {
  const rows = prompt.split('\n').flatMap((line) => line.match(new RegExp(`.{1,${width - 4}}`, 'gu')) ?? '')
  const shown = rows.length > 3 ? [...rows.slice(0, 3), '…'] : rows
  return shown.map((row, at) => `  ${at === 0 ? '↳' : ' '} ${row}`)
}

const program = {
  ownPrompt: () => goal,
  echo: (prompt) => (prompt === goal ? [] : [`› ${prompt.replaceAll('\n', '\n  ')}`, '']),
  reply: (text) => [`• ${text}`, ''],

  box: (draft, { working, width, queue }) => [
    ...(working ? [`• Working (${Math.round((Date.now() - startedAt) / 1000)}s • esc to interrupt)`] : []),
    ...(queue.length > 0 ? [QUEUED, ...queue.flatMap((prompt) => queued(prompt, width))] : []),
    '',
    '─'.repeat(width),
    `› ${draft.replaceAll('\n', '\n  ') || dim('Ask Codex to do anything')}`,
    '─'.repeat(width),
    ...(starting ? [] : [`  ${model} ${effort} · ${cwd}`]),
    draft ? '' : starting ? '  ? for shortcuts' : '  ← for agents · ? for shortcuts',
  ],

  question: (text) => [
    '  Would you like to run the following command?',
    '',
    '  Environment: local',
    '',
    `  $ ${text}`,
    '',
    '› 1. Yes, proceed (y)',
    `  2. Yes, and don't ask again for commands that start with \`${text}\` (p)`,
    '  3. No, and tell Codex what to do differently (esc)',
    '',
    '  Press enter to confirm or esc to cancel',
  ],

  async started(prompt) {
    startedAt = Date.now()
    turnId = newId()
    await fire('UserPromptSubmit', { prompt })
    report('task_started', { root_turn_id: turnId, started_at: Math.floor(startedAt / 1000) })
    write('turn_context', { cwd, model, effort, approval_policy: flagValue(args, '-a') ?? 'on-request' })
    if (prompt !== goal) hear(prompt)
    if (!threadTitle) nameThread(prompt)
  },

  async tool(command) {
    const call_id = `call_${newId()}`
    write('response_item', { type: 'function_call', name: 'shell', arguments: JSON.stringify({ command }), call_id })
    write('response_item', { type: 'function_call_output', call_id, output: 'ok' })
    await fire('PostToolUse', { tool_name: 'shell' })
  },

  asked: (command) => fire('PermissionRequest', { tool_name: 'shell', tool_input: { command } }),
  answered: (allowed, command) => (allowed ? program.tool(command) : undefined),

  async failed(kind, resets) {
    const [message, codex_error_info] =
      kind === 'network'
        ? ['stream disconnected before completion: Transport error: error sending request for url', 'other']
        : [`You’ve hit your usage limit. Try again at ${resets}.`, 'usage_limit_exceeded']
    report('task_complete', { last_agent_message: null, error: { message, codex_error_info } })
    return [`■ ${message}`, '']
  },

  async ending(answer) {
    say(answer)
    await fire('Stop', { last_assistant_message: answer })
  },
  finished(answer, prompt) {
    const times = { started_at: Math.floor(startedAt / 1000), completed_at: Math.floor(Date.now() / 1000) }
    report('task_complete', { root_turn_id: turnId, last_agent_message: answer, ...times })
    notify(threadId, turnId, [prompt], answer)
  },

  interrupted() {
    if (goal) setGoal(goal, 'paused')
    report('turn_aborted', { root_turn_id: turnId, reason: 'interrupted' })
    return ['■ Conversation interrupted - use /feedback if something went wrong', '']
  },

  renamed,
  closing: () => {},

  commands: {
    '/goal'(objective) {
      setGoal(objective, 'active')
      return [`• Goal active Objective: ${objective}`, '']
    },
    async '/new'() {
      goal = undefined
      threadId = newId()
      threadTitle = ''
      rollout = newRollout(threadId)
      showTitle()
      return ['  New conversation', '']
    },
  },
}

const untrusted = HOOK_EVENTS.flatMap(hooksFor).filter((hook) => !hook.trusted)
await startUp()
const screen = runAgent(program, log)
screen.print(`>_ OpenAI Codex (v${VERSION})`, `   model: ${model} ${effort}`, `   directory: ${cwd}`, '')
if (untrusted.length > 0) screen.print(`⚠ ${untrusted.length} hooks are not trusted and do not run.`, '')
showTitle()
setTimeout(() => {
  starting = false
  screen.paint()
  void screen.goOn()
}, START_MS)
