// `codex app-server`, and `codex exec --json` as versions without an app server have it.
import { randomUUID } from 'node:crypto'
import { text as readAll } from 'node:stream/consumers'
import { createQuestions, playTurn, readLines, withoutRecall, writeLine } from './chat.mjs'

const DIFF = '--- a\n+++ b\n-было\n+стало\n+и ещё'
const CALL = { inputTokens: 30, cachedInputTokens: 20, outputTokens: 5 }
const SANDBOXES = {
  'read-only': 'readOnly',
  'workspace-write': 'workspaceWrite',
  'danger-full-access': 'dangerFullAccess',
}

const leave = () => new Promise(() => process.stdout.write('', () => process.exit(0)))

/** `thread` opens and writes the session file. AGENT_CODEX_ANSWERS, a JSON record, replaces the results of methods. */
export async function serveApp(thread, log) {
  const replaced = JSON.parse(process.env.AGENT_CODEX_ANSWERS ?? '{}')
  const questions = createQuestions()
  const allowedForSession = new Set()
  let nextRequest = Number(process.env.AGENT_CODEX_FIRST_ID ?? 0)
  let threadId
  let turnId
  let turn
  let calls = 0
  let asks = true
  let asksBesideWork = true
  let goal

  const notify = (method, params) => writeLine({ method, params: { threadId, turnId, ...params } })
  const countCall = () => {
    calls++
    const total = Object.fromEntries(Object.entries(CALL).map(([name, tokens]) => [name, tokens * calls]))
    notify('thread/tokenUsage/updated', { tokenUsage: { total, last: CALL } })
  }

  function ask(method, params) {
    const id = nextRequest++
    writeLine({ id, method, params: { threadId, turnId, ...params } })
    return questions.wait(id, turn.signal).finally(() => notify('serverRequest/resolved', { requestId: id }))
  }

  function item(fields) {
    const itemId = randomUUID()
    notify('item/started', { item: { id: itemId, ...fields } })
    return {
      itemId,
      delta: (method, delta) => notify(`item/${fields.type}/${method}`, { itemId, delta }),
      complete: (more) => notify('item/completed', { item: { id: itemId, ...fields, ...more } }),
    }
  }

  const program = {
    text() {
      const { delta, complete } = item({ type: 'agentMessage', text: '' })
      return {
        piece: (text) => delta('delta', text),
        end(text) {
          thread.say(text)
          complete({ text })
        },
      }
    },
    thought() {
      const { delta, complete } = item({ type: 'reasoning' })
      return { piece: (text) => delta('summaryTextDelta', text), end: () => complete() }
    },
    tool({ command, file }) {
      const { itemId, delta, complete } = item(
        file ? { type: 'fileChange', changes: [{ path: file, diff: DIFF }] } : { type: 'commandExecution', command },
      )
      return {
        async ask() {
          if (!asks || allowedForSession.has(command)) return true
          const { decision } = await ask('item/commandExecution/requestApproval', { itemId, command })
          if (decision === 'acceptForSession') allowedForSession.add(command)
          return decision !== 'decline'
        },
        end(ok, output) {
          delta('outputDelta', output)
          complete({ status: ok ? 'completed' : 'failed', ...(command && { aggregatedOutput: output }), durationMs: 7 })
          countCall()
        },
      }
    },
    /** It doesn't wait for the answer, which would come as a message in the turn, and soon takes the first one for given. */
    get question() {
      if (!asksBesideWork) return undefined
      return (title, options) => {
        const text = [title, ...options].join('\n- ')
        item({ type: 'agentMessage', text, delivery: 'async', questions: [{ title, options }] }).complete()
        return options[0]
      }
    },
    plan: (explanation) =>
      notify('turn/plan/updated', {
        explanation,
        plan: [
          { step: 'раз', status: 'completed' },
          { step: 'два', status: 'pending' },
        ],
      }),
    words: {
      начни(text) {
        program.text().piece(text)
        notify('error', { error: { message: 'Reconnecting... 1/5' }, willRetry: true })
      },
      /** Any request or notification, as its method and the JSON of its parameters. */
      запроси: (text) => ask(text.split(' ')[0], JSON.parse(text.slice(text.indexOf(' ')))),
      /** The thread has a goal, for which the program plays a turn of its own after this one. */
      фон(prompt) {
        goal = prompt
      },
      /** A request for whose answer the turn does not wait. */
      брось: (text) => void program.words.запроси(text).catch(() => {}),
      /** One that it takes back at once. */
      отзови(text) {
        const requestId = nextRequest
        program.words.брось(text)
        notify('serverRequest/resolved', { requestId })
      },
      сообщи: (text) => notify(text.split(' ')[0], JSON.parse(text.slice(text.indexOf(' ')))),
    },
  }

  async function perform(prompt) {
    notify('turn/started', { turnId: undefined, turn: { id: turnId } })
    thread.hear(prompt)
    const { answer, failure, stopped } = await playTurn(prompt, program, turn.signal)
    countCall()
    const error = failure && { message: failure }
    if (error) notify('error', { error, willRetry: false })
    const status = stopped ? 'interrupted' : error ? 'failed' : 'completed'
    notify('turn/completed', { turnId: undefined, turn: { id: turnId, status, error } })
    log.note('finished', { answer })
    if (!goal) return
    beginTurn(goal)
    goal = undefined
  }

  function beginTurn(prompt) {
    turnId = randomUUID()
    turn = new AbortController()
    setImmediate(perform, prompt)
  }

  function open({ threadId: wanted, model = thread.model, sandbox, approvalPolicy, config }) {
    const reads =
      sandbox === 'read-only' ||
      Object.values(config?.permissions ?? {}).some(({ network }) => network?.enabled === false)
    thread.enterProject(config?.projects ?? {}, !reads)
    threadId = thread.open(wanted)
    asksBesideWork = config?.['tools.experimental_request_user_input.enabled'] !== false
    if (!threadId) throw new Error(`no rollout found for thread id ${wanted}`)
    return {
      thread: { id: threadId },
      model,
      sandbox: { type: reads ? 'readOnly' : SANDBOXES[sandbox] },
      approvalPolicy,
    }
  }

  const methods = {
    initialize: () => ({}),
    'config/read': () => ({ config: thread.config }),
    'skills/list': () => ({ data: [] }),
    'mcpServerStatus/list': () => ({ data: [], nextCursor: null }),
    'thread/start': open,
    'thread/resume': open,
    'thread/inject_items': () => ({}),
    'thread/unsubscribe': () => ({}),
    'turn/start'({ input, sandboxPolicy }) {
      asks = sandboxPolicy.type !== 'dangerFullAccess'
      beginTurn(input[0].text)
      return { turn: { id: turnId } }
    },
    'turn/steer'({ expectedTurnId, input }) {
      if (expectedTurnId !== turnId) throw new Error('no active turn to steer')
      thread.hear(input[0].text)
      return { turnId }
    },
    'turn/interrupt'() {
      turn.abort()
      return {}
    },
  }

  await readLines(log, ({ id, method, params, result, error }) => {
    if (!method) return questions.answer(id, result ?? error)
    if (id === undefined) return
    try {
      writeLine({ id, result: replaced[method] ?? methods[method](params) })
    } catch ({ message }) {
      writeLine({ id, error: { code: -32600, message } })
    }
  })
  await leave()
}

export async function runExec(thread, log) {
  const input = await readAll(process.stdin)
  log.input(input)
  writeLine({ type: 'thread.started', thread_id: thread.id })
  thread.hear(input)

  const whole = (type) => ({
    piece() {},
    end(text) {
      if (type === 'agent_message') thread.say(text)
      writeLine({ type: 'item.completed', item: { id: randomUUID(), type, text } })
    },
  })
  const program = {
    text: () => whole('agent_message'),
    thought: () => whole('reasoning'),
    tool({ command, file }) {
      const fields = file ? { type: 'file_change', changes: [{ path: file }] } : { type: 'command_execution', command }
      const item = { id: randomUUID(), ...fields }
      writeLine({ type: 'item.started', item })
      return {
        ask: () => true,
        end(ok, output) {
          const result = { status: ok ? 'completed' : 'failed', aggregated_output: command && output }
          writeLine({ type: 'item.completed', item: { ...item, ...result } })
        },
      }
    },
  }

  // The first prompt of a session comes after the instructions.
  const prompt = process.env.AGENT_QUESTION ?? withoutRecall(input).split('\n\n').at(-1)
  const { failure } = await playTurn(prompt, program, new AbortController().signal)
  // The tokens are those of the whole thread.
  const turns = thread.stored().split('"total_token_usage"').length
  const usage = { input_tokens: 30 * turns, cached_input_tokens: 20 * turns, output_tokens: 5 * turns }
  thread.report('token_count', { info: { total_token_usage: usage } })
  writeLine(failure ? { type: 'turn.failed', error: { message: failure } } : { type: 'turn.completed', usage })
  await leave()
}
