// `claude -p` with stream-json on its output, and on its input unless it is asked a single question.
import { randomUUID } from 'node:crypto'
import { text } from 'node:stream/consumers'
import { createQuestions, playTurn, readLines, writeLine } from './chat.mjs'

const TURN_COST = 0.25
const NOTICE = { kind: 'task-notification' }
const USAGE = { input_tokens: 10, output_tokens: 5, cache_read_input_tokens: 20, cache_creation_input_tokens: 0 }

/** What the real program offers with a shell command: its rule is not for the session, a wider mode is. */
const suggestionsFor = (command) =>
  process.env.AGENT_SUGGESTIONS
    ? JSON.parse(process.env.AGENT_SUGGESTIONS)
    : [
        {
          type: 'addRules',
          rules: [{ toolName: 'Bash', ruleContent: `${command} *` }],
          behavior: 'allow',
          destination: 'localSettings',
        },
        { type: 'addDirectories', directories: [process.cwd()], destination: 'session' },
        { type: 'setMode', mode: 'acceptEdits', destination: 'session' },
      ]

/** `session` has the facts of the start and writes the transcript. Ends the process when its input is closed. */
export async function serveChat(session, log) {
  const { sessionId, version, records } = session
  let { model, permissionMode } = session
  const questions = createQuestions()
  const send = (message) => writeLine({ ...message, session_id: sessionId })
  const stream = (event) => send({ type: 'stream_event', event, parent_tool_use_id: null })
  // The cost is a running total, which a resumed session takes up again.
  let cost = records.findLast(({ type }) => type === 'cost-state')?.totalCostUSD ?? 0
  let turn
  let turns = Promise.resolve()
  let inTool = false
  /** Who starts the program may want to hear of each turn's end. */
  let hasStopHook = false
  const timers = new Set()

  function block(type) {
    const id = `msg_${randomUUID()}`
    stream({ type: 'message_start', message: { id } })
    stream({ type: 'content_block_start', index: 0, content_block: { type } })
    return {
      piece: (text) =>
        stream({ type: 'content_block_delta', index: 0, delta: { type: `${type}_delta`, [type]: text } }),
      end(text) {
        const content = [{ type, [type]: text }]
        if (type === 'text') session.say(content)
        send({ type: 'assistant', message: { id, role: 'assistant', content } })
        stream({ type: 'content_block_stop', index: 0 })
      },
    }
  }

  function call(name, input, permission_suggestions) {
    const id = session.callTool(name, input)
    inTool = true
    send({ type: 'assistant', message: { id: `msg_${id}`, content: [{ type: 'tool_use', id, name, input }] } })
    return {
      async ask() {
        if (name === 'Bash' && permissionMode === 'bypassPermissions') return {}
        if (name === 'Bash' && permissionMode === 'dontAsk') return false
        const request_id = randomUUID()
        const request = { subtype: 'can_use_tool', tool_name: name, input, tool_use_id: id, permission_suggestions }
        writeLine({ type: 'control_request', request_id, request })
        const answer = await questions.wait(request_id, turn.signal).catch((error) => {
          writeLine({ type: 'control_cancel_request', request_id })
          throw error
        })
        return answer.behavior === 'allow' && answer
      },
      end(ok, content) {
        inTool = false
        session.toolDone(id, content, !ok)
        send({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, content, is_error: !ok }] } })
      },
    }
  }

  function changeMode(mode) {
    permissionMode = mode
    // The answer to a request for it comes first.
    setImmediate(send, { type: 'system', subtype: 'status', status: null, permissionMode })
  }

  async function decide(tool) {
    const answer = await tool.ask()
    tool.end(Boolean(answer), answer ? 'ok' : 'отказано')
    return answer
  }

  /** Any request to the application, as its kind and the JSON of its fields. */
  function request(text) {
    const request_id = randomUUID()
    const request = { subtype: text.split(' ')[0], ...JSON.parse(text.slice(text.indexOf(' '))) }
    writeLine({ type: 'control_request', request_id, request })
    return { request_id, answered: questions.wait(request_id, turn.signal) }
  }

  const program = {
    text: () => block('text'),
    thought: () => block('thinking'),
    tool: ({ command, file }) =>
      file
        ? call('Edit', { file_path: file, old_string: 'было', new_string: 'стало\nи ещё' })
        : call('Bash', { command }, suggestionsFor(command)),
    async question(question, labels) {
      const options = labels.map((label) => ({ label, description: label }))
      const questions = [{ question, header: 'Выбор', multiSelect: false, options }]
      return (await decide(call('AskUserQuestion', { questions }))).updatedInput?.answers?.[question]
    },
    async plan(plan) {
      const approved = await decide(call('ExitPlanMode', { plan, planFilePath: '/plans/plan.md' }))
      if (!approved || permissionMode !== 'plan') return
      changeMode('default')
      // The new mode is told before the turn goes on.
      await new Promise(setImmediate)
    },
    words: {
      /** During this turn a background agent reports, and after it the program plays a turn of its own. */
      фон(prompt) {
        send({ type: 'system', subtype: 'task_notification' })
        turns = turns.then(() => perform(prompt))
      },
      начни(text) {
        block('text').piece(text)
        send({ type: 'stream_event', event: { type: 'message_stop' }, abandoned_blocks: { from_block_index: 0 } })
      },
      запроси: (text) => request(text).answered,
      /** A request for whose answer the turn does not wait. */
      брось: (text) => void request(text).answered.catch(() => {}),
      /** One that it takes back at once. No turn begins with a request. */
      отзови(text) {
        block('thinking').end('Спрошу')
        const { request_id, answered } = request(text)
        answered.catch(() => {})
        writeLine({ type: 'control_cancel_request', request_id })
      },
      /** A turn of the program's own comes after so many seconds. */
      разбуди(seconds) {
        const timer = { id: randomUUID(), schedule: '* * * * *', prompt: 'ответь проснулся' }
        timers.add(timer)
        const fire = () => {
          timers.delete(timer)
          return perform(timer.prompt)
        }
        setTimeout(() => {
          turns = turns.then(fire)
        }, seconds * 1000).unref()
      },
      /** This command runs on in the background from now on, or none any more. */
      держи(command) {
        session.append({ type: 'left-running', command })
        const task_type = command.startsWith('агент') ? 'local_agent' : 'local_bash'
        const tasks = command ? [{ task_id: 'b1', task_type, description: command }] : []
        send({ type: 'system', subtype: 'background_tasks_changed', tasks })
      },
    },
  }

  async function perform(prompt, opening) {
    turn = new AbortController()
    inTool = false
    const tools = ['Bash', 'Edit', 'Read']
    send({ type: 'system', subtype: 'init', model, permissionMode, tools, claude_code_version: version })
    if (opening) send(opening)
    const { answer, failure, stopped } = await playTurn(prompt, program, turn.signal)
    if (answer !== undefined && hasStopHook) {
      const request_id = randomUUID()
      const input = { hook_event_name: 'Stop', background_tasks: [], session_crons: [...timers] }
      writeLine({
        type: 'control_request',
        request_id,
        request: { subtype: 'hook_callback', callback_id: 'stop', input },
      })
      await questions.wait(request_id, turn.signal).catch(() => {})
    }
    cost += TURN_COST
    const ending = stopped
      ? {
          subtype: 'error_during_execution',
          terminal_reason: inTool ? 'aborted_tools' : 'aborted_streaming',
          errors: ['[ede_diagnostic] result_type=user'],
        }
      : { subtype: 'success', result: answer ?? failure, terminal_reason: failure ? 'api_error' : 'completed' }
    const origin = opening ? undefined : NOTICE
    const counts = { usage: USAGE, total_cost_usd: cost, duration_ms: 1200, num_turns: 1, origin }
    send({ type: 'result', is_error: answer === undefined, ...ending, ...counts })
    log.note('finished', { answer })
  }

  /** Each answers the code of its refusal, if it refuses. */
  const controls = {
    initialize({ hooks }) {
      hasStopHook = Boolean(hooks?.Stop)
    },
    interrupt: () => turn?.abort(),
    /** As of a version that doesn't know this request. */
    get_settings: () => 'unsupported',
    set_model(request) {
      model = request.model
    },
    set_permission_mode({ mode }) {
      if (mode === 'bypassPermissions') {
        if (process.env.AGENT_BYPASS_DISABLED) return 'bypass_disabled'
        if (session.permissionMode !== mode) return 'bypass_not_launched'
      }
      changeMode(mode)
    },
  }

  if (records.findLast(({ type }) => type === 'left-running')?.command) {
    session.append({ type: 'left-running' })
    // Its message to the model goes along with the human's next one.
    send({ type: 'system', subtype: 'task_notification', status: 'stopped', reason: 'unfinished_at_resume' })
    turns = Promise.resolve().then(() => {
      send({ type: 'result', subtype: 'success', is_error: false, result: '', num_turns: 0, origin: NOTICE })
    })
  }
  if (session.plainInput) {
    const question = await text(process.stdin)
    log.input(question)
    // What comes before is the application's own.
    turns = perform(process.env.AGENT_QUESTION ?? question.trim().split('\n').at(-1), {
      type: 'user',
      message: { content: question },
    })
  }
  await readLines(log, ({ type, message, request_id, request, response }) => {
    if (type === 'control_response') return questions.answer(response.request_id, response.response)
    if (type === 'control_request') {
      const error_code = controls[request.subtype](request)
      const outcome = error_code ? { subtype: 'error', error: 'Cannot do this', error_code } : { subtype: 'success' }
      return writeLine({ type: 'control_response', response: { ...outcome, request_id } })
    }
    turns = turns.then(() => {
      session.hear(message.content)
      const [{ text }] = typeof message.content === 'string' ? [{ text: message.content }] : message.content
      return perform(text, { type: 'user', message, isReplay: true })
    })
  })
  // As the real one, it plays its turn to the end although nobody listens, and takes its questions for refused.
  questions.refuseAll()
  await turns
  session.append({ type: 'cost-state', sessionId, totalCostUSD: cost })
  await new Promise(() => process.stdout.write('', () => process.exit(0)))
}
