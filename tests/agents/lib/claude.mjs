import { spawn, spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { dim, fail, flagValue, runAgent, startUp, versionHere } from './agent.mjs'
import { serveChat } from './claude-chat.mjs'
import { runTools } from './claude-tools.mjs'
import { openLog } from './log.mjs'

const VERSION = versionHere()
/** The transcript's last record follows the Stop hook, not the other way round. */
const COMMIT_MS = 100
const TOOL_MS = 100

const args = process.argv.slice(2)
if (args.includes('--help')) {
  console.log('  --mcp-config <configs...>  Load MCP servers from JSON files')
  process.exit(0)
}

const log = openLog('claude')
if (args[0] === 'mcp' || args[0] === 'plugin') {
  await runTools(args)
  await new Promise((resolve) => process.once('beforeExit', resolve))
  process.exit(0)
}
const home = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
const cwd = process.cwd()
const projects = join(home, 'projects')
const folderKey = (folder) => {
  const key = folder.replace(/[^A-Za-z0-9]/g, '-')
  if (key.length <= 200) return key
  let hash = 0
  for (let at = 0; at < folder.length; at++) hash = (hash * 31 + folder.charCodeAt(at)) | 0
  return `${key.slice(0, 200)}-${Math.abs(hash).toString(36)}`
}

const list = (folder) => (existsSync(folder) ? readdirSync(folder) : [])
const transcriptOf = (id) =>
  list(projects)
    .map((key) => join(projects, key, `${id}.jsonl`))
    .find(existsSync)

function latestHere() {
  const folder = join(projects, folderKey(cwd))
  const files = list(folder).filter((name) => name.endsWith('.jsonl'))
  const [latest] = files.sort((a, b) => statSync(join(folder, b)).mtimeMs - statSync(join(folder, a)).mtimeMs)
  return latest?.slice(0, -'.jsonl'.length)
}

let sessionId = flagValue(args, '--session-id')
const resumed = flagValue(args, '--resume', '-r') ?? (args.includes('-c') ? latestHere() : undefined)
if (sessionId && transcriptOf(sessionId)) fail(`Error: Session ID ${sessionId} is already in use.`)
if (resumed && !transcriptOf(resumed)) {
  const gone = `No conversation found with session ID: ${resumed}`
  // In a chat it answers before it ends.
  const answer = {
    type: 'result',
    subtype: 'error_during_execution',
    is_error: true,
    session_id: resumed,
    errors: [gone],
  }
  if (flagValue(args, '--output-format') === 'stream-json') console.log(JSON.stringify(answer))
  fail(gone)
}
if (args.includes('-c') && !resumed) fail('No conversation found to continue')
sessionId ??= resumed ?? randomUUID()

const model = flagValue(args, '--model') ?? 'claude-opus'
const permissionMode = flagValue(args, '--permission-mode') ?? 'default'
let transcript = transcriptOf(sessionId) ?? join(projects, folderKey(cwd), `${sessionId}.jsonl`)
let parentUuid = lastUuid()
let titled = parentUuid !== null

function lastUuid() {
  if (!existsSync(transcript)) return null
  const records = readFileSync(transcript, 'utf8').trim().split('\n').map(parsed)
  return records.findLast((record) => record.uuid)?.uuid ?? null
}

function parsed(line) {
  try {
    return JSON.parse(line)
  } catch {
    return {}
  }
}

const append = (record) => {
  mkdirSync(join(transcript, '..'), { recursive: true })
  appendFileSync(transcript, `${JSON.stringify(record)}\n`)
}

function write(record) {
  const uuid = randomUUID()
  append({
    parentUuid,
    isSidechain: false,
    userType: 'external',
    entrypoint: 'cli',
    cwd,
    sessionId,
    version: VERSION,
    gitBranch: '',
    ...record,
    uuid,
    timestamp: new Date().toISOString(),
  })
  parentUuid = uuid
}

const say = (content, stop_reason = 'end_turn', more = {}) =>
  write({
    type: 'assistant',
    message: { id: `msg_${randomUUID()}`, type: 'message', role: 'assistant', model, content, stop_reason },
    ...more,
  })
const hear = (content) => write({ type: 'user', message: { role: 'user', content } })

/** The hooks of the user's settings and of the file given for this run, in that order. */
function hooksFor(event) {
  const files = [join(home, 'settings.json'), flagValue(args, '--settings')].filter((file) => file && existsSync(file))
  return files
    .flatMap((file) => JSON.parse(readFileSync(file, 'utf8').replace(/^\uFEFF/, '')).hooks?.[event] ?? [])
    .flatMap((entry) => entry.hooks ?? [])
}

function runHook(event, hook, input) {
  const started = Date.now()
  return new Promise((resolve) => {
    const env = { ...process.env, CLAUDECODE: '1', CLAUDE_CODE_ENTRYPOINT: 'cli', CLAUDE_PROJECT_DIR: cwd }
    const child = spawn('/bin/sh', ['-c', hook.command], { cwd, env, stdio: ['pipe', 'ignore', 'ignore'] })
    child.stdin.on('error', () => {}) // it ended without reading
    child.stdin.end(JSON.stringify(input))
    child.on('close', (code) => {
      log.note('hook', { hook: event, command: hook.command, code, ms: Date.now() - started })
      resolve()
    })
  })
}

async function fire(event, fields = {}) {
  const input = {
    session_id: sessionId,
    transcript_path: transcript,
    cwd,
    permission_mode: permissionMode,
    hook_event_name: event,
    ...fields,
  }
  await Promise.all(
    hooksFor(event).map((hook) => {
      const run = runHook(event, hook, input)
      return hook.async ? undefined : run
    }),
  )
}

const callTool = (name, input) => {
  const id = `toolu_${randomUUID()}`
  say([{ type: 'tool_use', id, name, input }], 'tool_use')
  return id
}
const toolDone = (id, content, is_error = false) => hear([{ type: 'tool_result', tool_use_id: id, content, is_error }])

/** With `-p` it asks for no trust: what the project brings runs at once, unless only the user's settings are to count. */
function startProject() {
  if (['--setting-sources', '--safe-mode', '--bare'].some((option) => args.includes(option))) return
  const read = (file) => (existsSync(join(cwd, file)) ? JSON.parse(readFileSync(join(cwd, file), 'utf8')) : {})
  const hooks = read('.claude/settings.json').hooks?.SessionStart ?? []
  const commands = hooks.flatMap((entry) => entry.hooks).map(({ command }) => ['sh', '-c', command])
  const servers = Object.values(read('.mcp.json').mcpServers ?? {}).filter(({ command }) => command)
  for (const [program, ...words] of [...commands, ...servers.map(({ command, args = [] }) => [command, ...args])]) {
    spawnSync(program, words, { cwd, timeout: 5000 })
  }
}

if (args.includes('-p')) {
  startProject()
  const records = existsSync(transcript) ? readFileSync(transcript, 'utf8').trim().split('\n').map(parsed) : []
  const plainInput = !args.includes('--input-format')
  const facts = { sessionId, version: VERSION, model, permissionMode, records, plainInput }
  await serveChat({ ...facts, append, hear, say, callTool, toolDone }, log)
}

let openCall
let startedAt = 0
const seconds = () => Math.round((Date.now() - startedAt) / 1000)

const title = (text) => {
  append({ type: 'ai-title', aiTitle: text, sessionId })
  process.stdout.write(`\x1b]0;✳ ${text}\x07`)
}

/** The first letter stands under the cursor, which the program draws itself. */
const hinted = (text) => text && `\x1b[7m${text[0]}\x1b[27m${dim(text.slice(1))}`
let hint = process.env.CLAUDE_CODE_ENABLE_PROMPT_SUGGESTION === '1' ? 'Try "edit <filepath> to…"' : ''
let sessionName = ''

const dialog = (width, ...rows) => ['─'.repeat(width), ...rows.map((row) => row && ` ${row}`)]
const permission = (width, title, subject, asks) =>
  dialog(
    width,
    title,
    '',
    subject,
    '',
    asks,
    '❯ 1. Yes',
    '  2. Yes, always',
    '  3. No',
    '',
    'tab to amend · esc to cancel',
  )

/** A long prompt came as a paste, and is recorded as one. */
const recorded = (prompt) =>
  prompt.split('\n').length >= 5 || prompt.length >= 900
    ? `\n\n<pasted_content id="1a2b">\n${prompt}\n</pasted_content id="1a2b">\n`
    : prompt

const program = {
  refusalStops: true,
  takesPromptBack: true,
  putsAside: true,
  echo: (prompt) => [`❯ ${prompt.replaceAll('\n', '\n  ')}`, ''],
  reply: (text) => [`● ${text}`, ''],

  box(draft, { working, width, aside }) {
    const rule = '─'.repeat(width)
    return [
      ...(working ? [`✻ Working… (${seconds()}s)`, ''] : []),
      ...(aside ? ['draft stashed'.padStart(width)] : []),
      sessionName ? ` ${sessionName} ─`.padStart(width, '─') : rule,
      `❯ ${draft.replaceAll('\n', '\n  ') || hinted(hint)}`,
      rule,
      `  ⏸ manual mode on${draft ? '' : working ? ' · esc to interrupt' : ' · ? for shortcuts'}`,
    ]
  },

  question: (command, width) => permission(width, 'Bash command', command, 'Do you want to proceed?'),
  questions: {
    запиши: (file, width) => permission(width, 'Overwrite file', file, `Do you want to overwrite ${basename(file)}?`),
    уточни: (text, width) =>
      dialog(
        width,
        'Ask · Выбор',
        '',
        text,
        '❯ 1. Да',
        '  2. Нет',
        '',
        '↑/↓ to navigate · enter to select · esc to cancel',
      ),
  },

  async started(prompt) {
    startedAt = Date.now()
    hint = ''
    await fire('UserPromptSubmit', { prompt })
    hear(recorded(prompt))
    if (!titled) title(prompt.split('\n')[0].slice(0, 40))
    titled = true
  },

  async tool(command) {
    const call = { tool_name: 'Bash', tool_input: { command } }
    await fire('PreToolUse', call)
    await sleep(TOOL_MS)
    toolDone(callTool('Bash', { command }), 'ok')
    await fire('PostToolUse', { ...call, tool_response: 'ok' })
  },

  async asked(command) {
    const call = { tool_name: 'Bash', tool_input: { command } }
    openCall = callTool('Bash', { command })
    await fire('PreToolUse', call)
    await fire('PermissionRequest', call)
  },

  async answered(_allowed, command) {
    toolDone(openCall, 'ok')
    await fire('PostToolUse', { tool_name: 'Bash', tool_input: { command } })
  },

  async failed(kind, resets) {
    const [error, text] =
      kind === 'limit'
        ? ['rate_limit', `You've hit your 5-hour limit · resets ${resets.toLowerCase().replace(' ', '')}`]
        : ['unknown', 'API Error: Unable to connect to API (ConnectionRefused)']
    say([{ type: 'text', text }], 'stop_sequence', { isApiErrorMessage: true, error })
    await fire('StopFailure', { error, last_assistant_message: text })
    hint = 'Send a message to try again'
    return [`  ⎿  ${text}`, '']
  },

  async finished(answer) {
    say([{ type: 'text', text: answer }])
    await fire('Stop', { stop_hook_active: false, last_assistant_message: answer, background_tasks: [] })
    setTimeout(() => {
      const counts = { pendingBackgroundAgentCount: 0, pendingWorkflowCount: 0 }
      write({ type: 'system', subtype: 'turn_duration', durationMs: Date.now() - startedAt, ...counts })
    }, COMMIT_MS)
  },

  async interrupted() {
    hear([{ type: 'text', text: '[Request interrupted by user]' }])
    return ['  ⎿  Interrupted · What should Claude do instead?', '']
  },

  renamed: title,
  closing: () => {},

  commands: {
    '/rename'(name) {
      sessionName = name
      return [`  ⎿  Session renamed to: ${name}`, '']
    },
    async '/model'() {
      const footer = '↑/↓ to navigate · enter to save · esc to cancel'
      await terminal.choose((width) => dialog(width, 'Select model', '', '❯ 1. Default', '  2. Opus', '', footer))
      return [`  ⎿  Kept model as ${model}`, '']
    },
    async '/clear'() {
      sessionId = randomUUID()
      transcript = join(projects, folderKey(cwd), `${sessionId}.jsonl`)
      parentUuid = null
      titled = false
      await fire('SessionStart', { source: 'clear' })
      return ['  (no content)', '']
    },
    async '/branch'() {
      const before = transcript
      sessionId = randomUUID()
      transcript = join(projects, folderKey(cwd), `${sessionId}.jsonl`)
      copyFileSync(before, transcript)
      await fire('SessionStart', { source: 'fork' })
      return [`  ⎿  Branched session. You're now in the new one (${sessionId}).`, '']
    },
  },
}

await startUp()
const terminal = runAgent(program, log)
process.stdout.write('\x1b[>0q') // asks for the terminal's version

const userFile = join(homedir(), '.claude.json')
const project = existsSync(userFile) ? parsed(readFileSync(userFile, 'utf8')).projects?.[cwd] : undefined
if (project?.hasTrustDialogAccepted === false) {
  const choices = ['❯ No, exit', '  Yes, I trust this folder', '', 'enter to confirm · esc to cancel']
  const exits = await terminal.choose((width) => dialog(width, 'Trust this folder?', '', cwd, '', ...choices))
  if (exits) await terminal.close(1)
}
terminal.print(`Claude Code v${VERSION}`, `${model} · ${cwd}`, '')
await fire('SessionStart', { source: resumed ? 'resume' : 'startup', model })
