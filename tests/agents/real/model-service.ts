import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/** One request of a program to its model. */
export interface ModelRequest {
  model: string
  effort?: string
  /** what the user wrote in the conversation so far */
  prompts: string[]
}

/** What the model does next: it says something, runs a command that needs approval, or opens a terminal of its own. */
type Reply = { say: string } | { run: string } | { open: string } | { read: string }

/** How a program speaks to its model. */
interface Dialect<Body> {
  read(body: Body): ModelRequest
  /** the request only wants a name for the conversation */
  namesConversation(body: Body): boolean
  /** the last command was run or refused */
  answersTool(body: Body): boolean
  title: string
  write(response: ServerResponse, reply: Reply, model: string, body: Body): void
}

interface ResponsesBody {
  model: string
  reasoning?: { effort?: string }
  text?: { format?: unknown }
  input: { type: string; role?: string; content?: { text?: string }[] }[]
}

interface ChatBody {
  model: string
  reasoning_effort?: string
  tools?: { function?: { name: string } }[]
  messages: { role: string; content: string | { text?: string }[] }[]
}

interface MessagesBody {
  model: string
  tools?: unknown[]
  messages: { role: string; content: string | { type: string; text?: string }[] }[]
}

export const TITLE = 'Починить вход'

const sent = (response: ServerResponse, data: object, event = '') =>
  response.write(`${event && `event: ${event}\n`}data: ${JSON.stringify(data)}\n\n`)

let replies = 0

/** "потрать 100 20 300" makes an answer cost so many tokens of input, of output and from the cache. */
function tokensFor({ prompts }: ModelRequest) {
  const [input = 1, output = 1, cached = 0] =
    asked(prompts.at(-1) ?? '', 'потрать')
      ?.split(' ')
      .map(Number) ?? []
  return { input, output, cached }
}

type ResponsesItem = ResponsesBody['input'][number]
const textOf = ({ content = [] }: ResponsesItem) => content.map(({ text = '' }) => text).join('')
/** Codex itself tells of the surroundings in the user's name. */
const isPrompt = (item: ResponsesItem) =>
  item.type === 'message' && item.role === 'user' && !textOf(item).startsWith('<')

const codex: Dialect<ResponsesBody> = {
  read: ({ model, reasoning, input }) => ({
    model,
    effort: reasoning?.effort,
    prompts: input.filter(isPrompt).map(textOf),
  }),
  namesConversation: ({ text }) => text?.format !== undefined,
  answersTool: ({ input }) =>
    input.findLastIndex(({ type }) => type === 'custom_tool_call_output') > input.findLastIndex(isPrompt),
  title: JSON.stringify({ title: TITLE }),
  write(response, reply, _model, body) {
    const id = `${++replies}`
    const command =
      'run' in reply
        ? { cmd: reply.run, sandbox_permissions: 'require_escalated', justification: 'Нужно для проверки' }
        : 'read' in reply
          ? { cmd: `cat ${reply.read}` }
          : 'open' in reply && { cmd: reply.open, tty: true, yield_time_ms: 500 }
    const item = command
      ? {
          type: 'custom_tool_call',
          call_id: `call_${id}`,
          name: 'exec',
          input: `text((await tools.exec_command(${JSON.stringify(command)})).output)`,
        }
      : { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: 'say' in reply && reply.say }] }
    const { input, output, cached } = tokensFor(codex.read(body))
    // Here the cached tokens are a part of the input.
    const usage = {
      input_tokens: input + cached,
      input_tokens_details: { cached_tokens: cached },
      output_tokens: output,
      total_tokens: input + cached + output,
    }
    for (const event of [
      { type: 'response.created', response: { id } },
      { type: 'response.output_item.done', output_index: 0, item: { id: `item_${id}`, ...item } },
      { type: 'response.completed', response: { id, usage } },
    ]) {
      sent(response, event, event.type)
    }
    response.end()
  },
}

const opencode: Dialect<ChatBody> = {
  read: ({ model, reasoning_effort: effort, messages }) => ({
    model,
    effort,
    prompts: messages
      .filter(({ role }) => role === 'user')
      .map(({ content }) => (typeof content === 'string' ? content : content.map(({ text = '' }) => text).join(''))),
  }),
  namesConversation: ({ tools }) => !tools?.length,
  answersTool: ({ messages }) => messages.at(-1)?.role === 'tool',
  title: TITLE,
  write(response, reply, model, { tools }) {
    const id = `${++replies}`
    const send = (delta: object, finish_reason: string | null = null) =>
      sent(response, { id, object: 'chat.completion.chunk', model, choices: [{ index: 0, delta, finish_reason }] })
    if (!('say' in reply)) {
      // OpenCode 2 has renamed the tool.
      const name = tools?.some((tool) => tool.function?.name === 'shell') ? 'shell' : 'bash'
      const call =
        'read' in reply
          ? { name: 'read', arguments: JSON.stringify({ filePath: reply.read }) }
          : {
              name,
              arguments: JSON.stringify({ command: 'run' in reply ? reply.run : reply.open, description: 'Проверка' }),
            }
      send({ role: 'assistant', tool_calls: [{ index: 0, id: `call_${id}`, type: 'function', function: call }] })
      send({}, 'tool_calls')
    } else {
      send({ role: 'assistant', content: reply.say })
      send({}, 'stop')
    }
    response.end('data: [DONE]\n\n')
  },
}

const userBlocks = ({ messages }: MessagesBody) =>
  messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => (typeof content === 'string' ? [{ type: 'text', text: content }] : content))
/** Claude Code itself adds reminders, the output of commands and notes on stopped turns in the user's name. */
const isClaudePrompt = ({ text = '' }) => /^(?:<pasted_content|[^<[])/.test(text.trim())

/** Tools that only Claude Code has, by the word that asks for them. */
const CLAUDE_TOOLS: Readonly<Record<string, (text: string) => object>> = {
  уточни: (question) => ({
    name: 'AskUserQuestion',
    input: {
      questions: [
        {
          question,
          header: 'Выбор',
          multiSelect: false,
          options: ['Да', 'Нет'].map((label) => ({ label, description: label })),
        },
      ],
    },
  }),
  прочитай: (file_path) => ({ name: 'Read', input: { file_path } }),
  запиши: (file_path) => ({ name: 'Write', input: { file_path, content: 'новое\n' } }),
}

/** A plan is written into the file that the program names, then handed over. */
function planStep(body: MessagesBody, text: string) {
  const blocks = userBlocks(body)
  const steps = blocks.slice(blocks.findLastIndex(isClaudePrompt)).filter(({ type }) => type === 'tool_result').length
  const file = /\/[^\s"\\`]+\/plans\/[^\s"\\`]+\.md/.exec(JSON.stringify(body))?.[0]
  if (steps === 0) return { name: 'Write', input: { file_path: file, content: `${text}\n` } }
  return steps === 1 ? { name: 'ExitPlanMode', input: {} } : undefined
}

const claude: Dialect<MessagesBody> = {
  read: (body) => ({
    model: body.model,
    prompts: userBlocks(body)
      .filter(isClaudePrompt)
      .map(({ text = '' }) => text.trim()),
  }),
  namesConversation: ({ tools }) => !tools?.length,
  answersTool: (body) =>
    userBlocks(body).findLastIndex(({ type }) => type === 'tool_result') >
    userBlocks(body).findLastIndex(isClaudePrompt),
  title: JSON.stringify({ title: TITLE }),
  write(response, reply, model, body) {
    const id = `${++replies}`
    const lastPrompt = (!claude.namesConversation(body) && claude.read(body).prompts.at(-1)) || ''
    const prompt = claude.answersTool(body) ? '' : lastPrompt
    const [calledTool] = Object.entries(CLAUDE_TOOLS).flatMap(([word, call]) => {
      const text = asked(prompt, word)
      return text ? [call(text)] : []
    })
    const plan = asked(lastPrompt, 'план')
    const ownTool = plan ? planStep(body, plan) : calledTool
    const { name, input } = (ownTool ?? ('run' in reply ? { name: 'Bash', input: { command: reply.run } } : {})) as {
      name?: string
      input?: object
    }
    const [content_block, delta] = name
      ? [
          { type: 'tool_use', id: `toolu_${id}`, name, input: {} },
          { type: 'input_json_delta', partial_json: JSON.stringify(input) },
        ]
      : [
          { type: 'text', text: '' },
          { type: 'text_delta', text: 'say' in reply && reply.say },
        ]
    const spent = tokensFor(claude.read(body))
    const usage = { input_tokens: spent.input, output_tokens: spent.output, cache_read_input_tokens: spent.cached }
    for (const event of [
      {
        type: 'message_start',
        message: {
          id: `msg_${id}`,
          type: 'message',
          role: 'assistant',
          model,
          content: [],
          usage: { ...usage, output_tokens: 1 },
        },
      },
      { type: 'content_block_start', index: 0, content_block },
      { type: 'content_block_delta', index: 0, delta },
      { type: 'content_block_stop', index: 0 },
      { type: 'message_delta', delta: { stop_reason: name ? 'tool_use' : 'end_turn' }, usage },
      { type: 'message_stop' },
    ]) {
      sent(response, event, event.type)
    }
    response.end()
  },
}

const DIALECTS: Readonly<Record<string, Dialect<never>>> = {
  '/v1/messages': claude,
  '/v1/responses': codex,
  '/v1/chat/completions': opencode,
}

const asked = (prompt: string, word: string) => new RegExp(`${word} ([^;]+)`).exec(prompt)?.[1]?.trim()

/** A model on this machine. Prompts steer it in the words that the stand-ins know: think, ask, answer, fail, limit. */
export async function startModelService() {
  const requests: ModelRequest[] = []
  const bodies: string[] = []

  async function answer<Body>(dialect: Dialect<Body>, body: Body, response: ServerResponse) {
    const request = dialect.read(body)
    const prompt = request.prompts.at(-1) ?? ''
    const stream = () => response.writeHead(200, { 'content-type': 'text/event-stream' })
    if (dialect.namesConversation(body)) return dialect.write(stream(), { say: dialect.title }, request.model, body)
    requests.push(request)
    bodies.push(JSON.stringify(body))
    if (asked(prompt, 'лимит')) {
      const resets_at = Math.floor(Date.now() / 1000) + 3600
      const error = { type: 'usage_limit_reached', message: 'The usage limit has been reached', resets_at }
      return response.writeHead(429, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
    }
    stream().flushHeaders()
    await sleep(Number(asked(prompt, 'думай') ?? 0) * 1000)
    if (asked(prompt, 'упади')) return response.destroy()
    const run = asked(prompt, 'спроси')
    const open = asked(prompt, 'открой')
    const say = asked(prompt, 'ответь') ?? 'Готово'
    const read = asked(prompt, 'прочитай')
    const action = run ? { run } : open ? { open } : read && { read }
    const reply = (!dialect.answersTool(body) && action) || { say }
    dialect.write(response, reply, request.model, body)
  }

  const server = createServer(async (request, response) => {
    const dialect = DIALECTS[request.url?.split('?')[0] ?? '']
    const body = Buffer.concat(await request.toArray()).toString()
    if (dialect) await answer(dialect, JSON.parse(body) as never, response)
    else response.writeHead(404).end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    /** without those that only name a conversation */
    requests,
    /** the same requests whole, with instructions and the results of tools */
    bodies,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
