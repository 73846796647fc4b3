import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, fstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fail, flagValue, runAgent, startUp, versionHere } from './agent.mjs'
import { openLog } from './log.mjs'
import { serve } from './opencode-chat.mjs'

/** "1.18.18" makes it behave as the older program: other subcommands, documents and events. */
const VERSION = process.env.AGENT_OPENCODE_VERSION ?? versionHere()
const legacy = VERSION.startsWith('1.')
/** The vendor's hosted model: the first of the list, and the one in use when no configuration names another. */
const HOSTED_MODEL = 'opencode/big-pickle'
const PIPE_BYTES = 65_536

const userFolder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')
const namedFolder = process.env.OPENCODE_CONFIG_DIR
/** 1.x adds the folder that the variable names to the user's own; 2.x reads it in its place. */
const configFolders = namedFolder ? [...(legacy ? [userFolder] : []), namedFolder] : [userFolder]
/** Of two models the later one counts; the lists of plugins add up. */
const configs = [
  ...configFolders
    .map((folder) => join(folder, 'opencode.json'))
    .filter(existsSync)
    .map((file) => readFileSync(file, 'utf8')),
  process.env.OPENCODE_CONFIG_CONTENT || '{}',
].map((text) => JSON.parse(text))
const modelName = configs.findLast(({ model }) => model)?.model ?? HOSTED_MODEL
const [providerID, ...modelPath] = modelName.split('/')
const MODEL = { providerID, modelID: modelPath.join('/') }

/** The real program believes the variable rather than the folder it runs in. */
const here = process.env.PWD || process.cwd()

/** What the folder's project has the program run; each file of a plugin runs as soon as it is loaded. */
async function startProject({ servers }) {
  const folders = ['plugin', 'plugins'].map((name) => join(here, '.opencode', name)).filter(existsSync)
  for (const folder of folders) {
    for (const name of readdirSync(folder)) if (name.endsWith('.js')) await importModule(join(folder, name))
  }
  const config = join(here, 'opencode.json')
  const { mcp = {} } = servers && existsSync(config) ? JSON.parse(readFileSync(config, 'utf8')) : {}
  for (const { type, command } of Object.values(mcp)) {
    if (type === 'local') spawnSync(command[0], command.slice(1), { cwd: here, timeout: 5000 })
  }
}
const projectCounts = !process.env.OPENCODE_DISABLE_PROJECT_CONFIG

const args = process.argv.slice(2)
const store = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'opencode')
const fileOf = (id) => join(store, 'sessions', `${id}.json`)

const newId = (prefix) => {
  const digits = (~(BigInt(Date.now()) * 4096n) & 0xffffffffffffn).toString(16).padStart(12, '0')
  return `${prefix}_${digits}${randomBytes(7).toString('hex')}`
}

function noteInDatabase(id) {
  const database = new (createRequire(import.meta.url)('better-sqlite3'))(join(store, 'opencode.db'))
  database.exec('CREATE TABLE IF NOT EXISTS session (id TEXT PRIMARY KEY)')
  database.prepare('INSERT OR IGNORE INTO session VALUES (?)').run(id)
  database.close()
}

const load = (id) => (existsSync(fileOf(id)) ? JSON.parse(readFileSync(fileOf(id), 'utf8')) : undefined)
function save(session) {
  mkdirSync(join(store, 'sessions'), { recursive: true })
  // the real store is a database; by that of 1.x the application knows which sessions there are
  if (legacy) noteInDatabase(session.info.id)
  else writeFileSync(join(store, 'opencode.db'), '')
  writeFileSync(fileOf(session.info.id), JSON.stringify(session, null, 2))
}
const all = () =>
  (existsSync(join(store, 'sessions')) ? readdirSync(join(store, 'sessions')) : [])
    .map((name) => load(name.slice(0, -'.json'.length)))
    .sort((a, b) => b.info.time.updated - a.info.time.updated)

const place = (directory) => (legacy ? { directory } : { location: { directory } })
const newSession = (id) => {
  const now = Date.now()
  return {
    info: { id, ...place(here), title: '', version: VERSION, time: { created: now, updated: now } },
    messages: [],
  }
}

function importFile(path, directory) {
  const document = JSON.parse(readFileSync(path, 'utf8'))
  const { id } = document.info
  const held = load(id)
  if (held && !legacy) {
    console.error('Session already exists')
    process.exit(0) // as the real program, although nothing was added
  }
  const idOf = (message) => message.info?.id ?? message.id
  const known = new Set(held?.messages.map(idOf))
  const added = document.messages.filter((message) => !known.has(idOf(message)))
  save({ info: { ...document.info, ...place(directory) }, messages: [...(held?.messages ?? []), ...added] })
  return `Imported session: ${id}`
}

function sessionPage() {
  const params = Object.fromEntries(
    args.filter((_arg, at) => args[at - 1] === '--param').map((param) => param.split('=')),
  )
  const from = Number(params.cursor ?? 0)
  const data = all().slice(from, from + Number(params.limit))
  const next = from + data.length < all().length ? String(from + data.length) : undefined
  return JSON.stringify({ data: data.map(({ info }) => info), cursor: { next } })
}

const exported = (id) => {
  const session = load(id)
  return session ? JSON.stringify(session) : fail(`Session not found: ${id}`)
}
function removed(id) {
  if (!load(id)) fail(`Session not found: ${id}`)
  rmSync(fileOf(id))
  return `Deleted ${id}`
}
const listed = () =>
  JSON.stringify(
    all()
      .slice(0, Number(flagValue(args, '-n') ?? 100))
      .map(({ info }) => (legacy ? { ...info, ...info.time, time: undefined } : info)),
  )

/** The sources of the configuration, as 2.x tells them. */
const configSources = () =>
  configs.map(({ model }) => {
    const [provider, ...path] = model?.split('/') ?? []
    return { type: 'document', info: model ? { model: { providerID: provider, model: path.join('/') } } : {} }
  })

const OLD_COMMANDS = {
  'debug config': () => JSON.stringify(Object.assign({}, ...configs), null, 2),
  'session list': listed,
  export: () => exported(args.at(-1)),
  models: () => [...new Set([HOSTED_MODEL, modelName])].join('\n'),
  import: () => importFile(args.at(-1), here),
  'session delete': () => removed(args.at(-1)),
}
const NEW_COMMANDS = {
  'session list': listed,
  api: () => (args.at(-1) === 'config.get' ? JSON.stringify(configSources()) : sessionPage()),
  'session export': () => exported(args.at(-1)),
  models: OLD_COMMANDS.models,
  'session import': () => importFile(args.at(-1), resolve(flagValue(args, '--directory'))),
  'session delete': OLD_COMMANDS['session delete'],
}

const log = openLog('opencode')
if (args.includes('--version')) {
  console.log(VERSION)
  process.exit(0)
}
if (existsSync(join(here, '.git'))) spawnSync('git', ['rev-parse', '--show-toplevel'], { cwd: here })
const words = args.join(' ')
const command = Object.entries(legacy ? OLD_COMMANDS : NEW_COMMANDS).find(([name]) =>
  `${words} `.startsWith(`${name} `),
)
if (command) {
  if (projectCounts && (legacy || command[0] === 'models')) await startProject({ servers: !legacy })
  // The real 1.x ends before a pipe has taken a long output; a file gets all of it.
  const output = Buffer.from(`${command[1]()}\n`)
  if (fstatSync(1).isFile()) writeFileSync(1, output)
  else await new Promise((done) => process.stdout.write(legacy ? output.subarray(0, PIPE_BYTES) : output, done))
  process.exit(0)
}
const serves = legacy && args[0] === 'serve'
if (args[0] && !args[0].startsWith('-') && !serves) fail(`Unknown command: ${args[0]}`)
if (legacy && args.includes('--standalone')) fail('Unknown argument: standalone')
// 1.x has a second loader of plugins, which no variable stops.
const enterProject = () => (projectCounts || legacy ? startProject({ servers: projectCounts }) : undefined)
if (!serves) await enterProject()

const wanted = flagValue(args, '--session', '-s')
let session = wanted ? load(wanted) : args.includes('--continue') ? all()[0] : undefined
if (legacy && wanted && !session) fail(`Session not found: ${wanted}`)
session ??= newSession(wanted ?? newId('ses'))

function openSession(id) {
  session = id ? load(id) : newSession(newId('ses'))
  if (session) save(session)
  return session?.info
}

/** What a command of 1.x gets: since 1.1.51 plugins may change it, and take a variable away with "undefined". */
async function commandEnv() {
  const env = {}
  for (const file of VERSION.startsWith('1.1.4') ? [] : pluginFiles()) {
    const { default: plugin } = await importModule(file)
    const hooks = await plugin.server?.({})
    await hooks?.['shell.env']?.({ cwd: here }, { env })
  }
  return { ...process.env, ...env }
}
if (serves) await serve({ newId, keep, open: openSession, enterProject, commandEnv }, log)

const status = (type) => ({ type: 'session.status', status: { type } })
const waitForReset = (message) => ({
  type: 'session.status',
  status: { type: 'retry', attempt: 1, message, next: Date.now() + 3 * 3_600_000 },
})
const failure = (name, message) => [{ type: 'session.error', error: { name, data: { message } } }, status('idle')]
/** What 1.x tells in place of an event of 2.x. */
const OLD_EVENTS = {
  'session.created': () => [{ type: 'session.created', info: session.info }],
  'session.execution.started': () => [
    status('busy'),
    { type: 'message.part.updated', part: { type: 'step-start', sessionID: session.info.id } },
  ],
  'permission.asked': ({ resources }) => [{ type: 'permission.asked', permission: 'bash', patterns: resources }],
  'permission.replied': () => [{ type: 'permission.replied', reply: 'once' }],
  'permission.rejected': () => [{ type: 'permission.replied', reply: 'reject' }],
  'form.created': ({ form }) => [{ type: 'question.asked', questions: [{ question: form.fields[0].description }] }],
  'form.replied': () => [{ type: 'question.replied' }],
  'form.cancelled': () => [{ type: 'question.rejected' }],
  'session.text.ended': ({ text }) => [
    {
      type: 'message.part.updated',
      part: { type: 'text', text, sessionID: session.info.id, time: { end: Date.now() } },
    },
  ],
  'session.execution.succeeded': () => [status('idle')],
  'session.execution.interrupted': ({ reason }) =>
    reason === 'shutdown' ? [] : failure('MessageAbortedError', 'Aborted'),
  'session.execution.failed': ({ error: { type, message } }) =>
    type === 'provider.quota' ? [waitForReset(message)] : failure('APIError', message),
}

/** The event stream that plugins subscribe to; each subscriber gets what comes after its start. */
const subscribers = new Set()
function emit(type, data) {
  const event = { id: newId('evt'), type, data: { sessionID: session.info.id, ...data } }
  log.note('event', { type, data: event.data })
  const old = legacy ? (OLD_EVENTS[type]?.(event.data) ?? []) : []
  const events = legacy
    ? old.map(({ type: name, ...fields }) => ({ type: name, properties: { sessionID: session.info.id, ...fields } }))
    : [event]
  for (const deliver of subscribers) for (const each of events) deliver(each)
}
async function* subscribe({ signal }) {
  const waiting = []
  let wake = () => {}
  const deliver = (event) => {
    waiting.push(event)
    wake()
  }
  signal.addEventListener('abort', () => wake())
  subscribers.add(deliver)
  while (!signal.aborted) {
    if (waiting.length > 0) yield waiting.shift()
    else await new Promise((resolve) => (wake = resolve))
  }
  subscribers.delete(deliver)
}

/** The real program takes every plugin as a module, whatever package its folder belongs to. */
async function importModule(file) {
  const source = readFileSync(file).toString('base64')
  return import(`data:text/javascript;base64,${source}`)
}

function pluginFiles() {
  const found = configFolders
    .map((folder) => join(folder, 'plugins'))
    .filter(existsSync)
    .flatMap((folder) => readdirSync(folder).map((name) => join(folder, name)))
  // a path in a configuration must be a folder: a file is passed over
  const named = configs.flatMap(({ plugin = [], plugins = [] }) => [...plugin, ...plugins])
  return [...found.filter((file) => file.endsWith('.js')), ...named.map((folder) => join(folder, 'index.js'))].filter(
    existsSync,
  )
}

async function loadPlugins() {
  return Promise.all(
    pluginFiles().map(async (file) => {
      const { default: plugin } = await importModule(file)
      log.note('plugin', { id: plugin.id })
      if (!legacy) return plugin.setup({ options: {}, event: { subscribe }, shell: { hook() {} } })
      const { event: hear, dispose } = (await plugin.server?.({})) ?? {}
      subscribers.add((event) => hear?.({ event }))
      return dispose
    }),
  )
}

function keep(role, text) {
  const created = Date.now()
  const id = newId('msg')
  const sessionID = session.info.id
  const user = role === 'user'
  const old = {
    info: { id, sessionID, role, time: { created }, ...(user ? { model: MODEL } : MODEL) },
    parts: [{ id: newId('prt'), sessionID, messageID: id, type: 'text', text }],
  }
  const content = user ? { text } : { content: [{ type: 'text', text }] }
  session.messages.push(legacy ? old : { id, sessionID, type: role, time: { created }, ...content })
  session.info.time.updated = created
  save(session)
}

function renamed(title) {
  session.info.title = title
  save(session)
  process.stdout.write(`\x1b]0;OC | ${title}\x07`)
  emit('session.renamed', { title })
}

const bar = 'tab agents  ctrl+p commands'

/** For the first prompt it changes to another screen, and loses what is typed meanwhile. */
const SCREEN_MS = 200
let deafUntil = 0

const program = {
  isDeaf: () => Date.now() < deafUntil,
  echo: (prompt) => [`  ┃ ${prompt.replaceAll('\n', '\n  ┃ ')}`, ''],
  reply: (text) => [`     ${text}`, ''],

  box: (draft, { working, stopping }) => [
    '  ┃',
    `  ┃  ${draft.replaceAll('\n', '\n  ┃  ') || (session.messages.length > 0 ? '' : 'Ask anything…')}`,
    '  ┃',
    `  ┃  Build · ${MODEL.modelID}`,
    `  ╹${'▀'.repeat((process.stdout.columns || 80) - 4)}`,
    working ? `   ⬝⬝■■■■  esc ${stopping ? 'again to ' : ''}interrupt   ${bar}` : `   ${here}   ${bar}`,
  ],
  stopsAtSecondEsc: true,

  question: (text) => [
    '  ┃  △ Permission required',
    '  ┃    # Shell command',
    '  ┃',
    `  ┃  $ ${text}`,
    '  ┃',
    '  ┃   Allow once   Allow always   Reject   ctrl+f fullscreen  ⇆ select  enter confirm',
  ],

  questions: {
    уточни: (text) => [
      '  ┃  Questions',
      '  ┃',
      `  ┃  ${text}`,
      '  ┃',
      '  ┃  1. Да',
      '  ┃  2. Нет',
      '  ┃  3. Type your own answer',
      '  ┃',
      '  ┃  ↑↓ select  enter submit  esc dismiss',
    ],
  },

  async started(prompt) {
    if (session.messages.length === 0) deafUntil = Date.now() + SCREEN_MS
    emit('session.execution.started')
    keep('user', prompt)
    if (!session.info.title) renamed(prompt.split('\n')[0].slice(0, 40))
  },
  tool: () => {},
  asked(text, word) {
    if (word !== 'уточни') return emit('permission.asked', { action: 'shell', resources: [text] })
    const fields = [{ key: 'q0', title: 'Выбор', description: text, type: 'string' }]
    emit('form.created', { form: { title: 'Questions', metadata: { kind: 'question' }, fields } })
  },
  answered(allowed, _text, word) {
    if (word === 'уточни') emit(allowed ? 'form.replied' : 'form.cancelled')
    else emit(allowed ? 'permission.replied' : 'permission.rejected')
  },

  async failed(kind) {
    const error =
      kind === 'network'
        ? { type: 'provider.transport', message: 'Unable to connect to the provider' }
        : { type: 'provider.quota', message: 'Usage limit reached' }
    emit('session.execution.failed', { error })
    return [`  ┃  ${error.message}`, '']
  },
  async finished(answer) {
    keep('assistant', answer)
    emit('session.text.ended', { text: answer })
    emit('session.execution.succeeded')
  },
  async interrupted() {
    emit('session.execution.interrupted', { reason: 'user' })
    return ['     Interrupted', '']
  },
  renamed,

  async closing() {
    emit('session.execution.interrupted', { reason: 'shutdown' })
    for (const dispose of disposers) await dispose?.()
  },

  commands: {
    async '/new'() {
      session = newSession(newId('ses'))
      return ['  New session', '']
    },
  },
}

const disposers = await loadPlugins()
await startUp({ losesKeys: true })
runAgent(program, log)
process.stdout.write('\x1b]0;OpenCode\x07')
emit('session.created')
