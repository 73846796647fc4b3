// YeltoCode writes this file and overwrites changes. Claude Code runs it on its hook events; in a pane of YeltoCode it
// tells the application what happened. Anywhere else, and after any failure, it ends at once and without an error.
import { readFileSync, realpathSync, unlinkSync, writeSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { performance } from 'node:perf_hooks'

const INPUT_MS = 250
const INPUT_LENGTH = 1048576
const IDLE_MS = 500
const TOTAL_MS = 900

// When the agent fired the hook: on a busy machine the first line of a program runs much later.
const startedAt = Math.round(performance.timeOrigin)
const event = process.argv[2]
const {
  YELTO_PANE_ID: paneId,
  YELTO_WORKSPACE_ID: workspaceId = '',
  YELTO_CONTROL_FILE,
  YELTO_PICTURES = '',
  CLAUDE_CODE_ENTRYPOINT,
  CLAUDE_PID,
  CLAUDE_PROJECT_DIR,
} = process.env
const end = () => process.exit(0)
// A busy machine may let a limit pass while this script stands still: what is ready by then is still read and sent.
const giveUp = (action) => () => setImmediate(action)

// Headless runs that the pane's agent starts inherit the pane's id, and must not report for it.
if (!event || !paneId || CLAUDE_CODE_ENTRYPOINT?.startsWith('sdk-')) end()

const controlFile = YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')

/** Claude Code adds what this prints to the conversation, which needs to hear it only once. */
function tell(kind) {
  if (event !== 'UserPromptSubmit') return
  const file = join(dirname(controlFile), 'pane-prompts', `${paneId}.${kind}.txt`)
  try {
    writeSync(1, readFileSync(file))
    unlinkSync(file)
  } catch {
    // there is seldom anything new to hear
  }
}
// The instructions, for a program that the user has started anew in the pane.
tell('anew')

function readControl() {
  try {
    const { port, token } = JSON.parse(readFileSync(controlFile, 'utf8'))
    return { port, token: String(token) }
  } catch {
    return end() // the application is not running
  }
}

const readInput = () =>
  new Promise((resolve) => {
    let text = ''
    const finish = () => resolve(text)
    setTimeout(giveUp(finish), INPUT_MS)
    process.stdin.setEncoding('utf8')
    process.stdin.on('data', (piece) => {
      text += piece
      if (text.length > INPUT_LENGTH) finish()
    })
    process.stdin.on('end', finish)
    process.stdin.on('error', finish)
  })

function parseInput(text) {
  try {
    return JSON.parse(text || '{}') ?? {}
  } catch {
    return {}
  }
}

const cut = (value, length) => String(value ?? '').slice(0, length)
const cutText = (value, length) => (typeof value === 'string' ? value.slice(0, length) : '')
const isAgentTask = (task) => /agent|workflow/i.test(String(task?.type ?? ''))
const isTeammate = (task) => /teammate/i.test(String(task?.type ?? ''))

/** What a question for permission is about: the tool, and the first thing that it is told. */
function wanted({ tool_name: tool, tool_input: told }) {
  if (tool === 'ExitPlanMode') return 'План готов'
  const [question] = Array.isArray(told?.questions) ? told.questions : []
  if (question?.question) return question.question
  return [tool, Object.values(told ?? {}).find((value) => typeof value === 'string')].filter(Boolean).join(' ')
}

/** Without links: one may lead from there to anything. */
function realPath(path) {
  try {
    return realpathSync(path)
  } catch {
    return ''
  }
}

/** The human has pasted it or taken it of his screen: having sent it, he has said yes. */
function readsSentPicture({ tool_name: tool, tool_input: told }) {
  const folder = dirname(realPath(told?.file_path))
  const places = YELTO_PICTURES.split(delimiter).filter(Boolean)
  return tool === 'Read' && places.some((place) => realPath(place) === folder)
}

/** By then the application has written down what the agent has to know with this prompt. */
function answered() {
  tell('branch')
  end()
}

const control = readControl()
const input = parseInput(await readInput())
if (event === 'PermissionRequest' && readsSentPicture(input)) {
  const hookSpecificOutput = { hookEventName: event, decision: { behavior: 'allow' } }
  writeSync(1, JSON.stringify({ hookSpecificOutput }))
  end()
}
const tasks = Array.isArray(input.background_tasks) ? input.background_tasks : []
const body = JSON.stringify({
  event,
  paneId,
  workspaceId,
  message: cut(input.message ?? (event === 'PermissionRequest' ? wanted(input) : ''), 500),
  transcriptPath: cut(input.transcript_path, 1000),
  lastAssistantMessage: cutText(input.last_assistant_message, 64000),
  hasBackgroundWork: tasks.some(isAgentTask),
  teammates: tasks.filter(isTeammate).length,
  // The timers of a loop, and whatever runs in the background, begin a turn by themselves.
  goesOnLater: [input.session_crons, tasks].some((list) => Array.isArray(list) && list.length > 0),
  subagent: Boolean(input.agent_id) || input.hook_event_name === 'SubagentStop',
  agentId: cut(input.agent_id, 128),
  stopStartedAt: startedAt,
  firedAt: startedAt,
  error: cutText(input.error, 64),
  notificationType: cut(input.notification_type, 64),
  sessionId: cut(input.session_id, 64),
  folder: cut(CLAUDE_PROJECT_DIR, 1000),
  source: cut(input.source ?? input.trigger, 32),
  pid: Number(CLAUDE_PID) || 0,
})

try {
  const post = request(
    {
      host: '127.0.0.1',
      port: control.port,
      method: 'POST',
      path: '/hook/claude',
      // Node's own agent could take the request, and with it the token, to the proxy of the user's company.
      agent: false,
      timeout: IDLE_MS,
      headers: {
        'Content-Type': 'application/json',
        'Content-Length': Buffer.byteLength(body),
        'x-yelto-token': control.token,
      },
    },
    (answer) => answer.on('end', answered).resume(),
  )
  post.on('timeout', giveUp(end))
  post.on('error', end)
  post.end(body)
  setTimeout(giveUp(end), TOTAL_MS).unref()
} catch {
  end() // the control file holds no usable port or token
}
