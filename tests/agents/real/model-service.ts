import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Accounts, accountOf, answerVendor, refusalOf, type UsedUp } from './subscriptions.ts'

/** One request of a program to its model. */
export interface ModelRequest {
  /** when the model had it */
  at: number
  /** whose login it came with */
  account: string
  model: string
  effort?: string
  /** what the user wrote in the conversation so far */
  prompts: string[]
}

/** A call of a tool that the application gives to the program. */
interface AppCall {
  /** A server that the user has installed; the application's own are known by their tools. */
  server?: string
  tool: string
  args: Record<string, unknown>
}

/**
 * What the model does next: it says something, runs a command that needs approval, opens a terminal of its own, reads a
 * file or calls one of the application's tools. `inside`: the command stays in the program's sandbox.
 */
type Step = { say: string } | { run: string; inside: boolean } | { open: string } | { read: string } | { call: AppCall }

/**
 * Real models mostly announce what they are about to do, in the same answer. `beside`: a command that they run beside the
 * first, in that answer too. `account`: who asks.
 */
type Reply = Step & { announced?: string; beside?: string; account?: string }

/** In panes, in chats of teammates and in runs of the application's own agent the programs have other servers. */
function serverOf({ server, tool }: AppCall): string {
  if (server) return server
  if (/^(browser|phone)_/.test(tool)) return 'yelto-browser'
  if (tool.startsWith('ext_')) return 'yelto_extensions'
  return tool === 'agent_message' ? 'yelto_team' : 'yelto-app'
}

/** How a program speaks to its model. */
interface Dialect<Body> {
  read(body: Body): Omit<ModelRequest, 'at' | 'account'>
  /** the request only wants a name for the conversation */
  namesConversation(body: Body): boolean
  /** how many tools were run or refused since the last prompt */
  toolsAnswered(body: Body): number
  title: string
  /** The request has the conversation retold, which is how it is made shorter. */
  retold?(body: Body): string | undefined
  /** how the vendor refuses who has used up his subscription */
  refuse(response: ServerResponse, used: UsedUp): void
  write(response: ServerResponse, reply: Reply, model: string, body: Body): void | Promise<void>
  /** the beginning of an answer: the model thinks aloud, or writes */
  begin(response: ServerResponse, part: 'thought' | 'words', text: string): void
}

/** As long as the titles that real models give their thoughts. */
const THOUGHT = '**Investigating the shopping cart discount calculation**\n\nThe discount is taken twice.'
const WORDS = 'Скидка считается дважды: сначала в корзине, потом ещё раз при оплате. Сейчас исправлю.\n\nСначала'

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
  tools?: { name?: string }[]
  messages: { role: string; content: string | { type: string; text?: string }[] }[]
}

export const TITLE = 'Починить вход'

const sent = (response: ServerResponse, data: object, event = '') =>
  response.write(`${event && `event: ${event}\n`}data: ${JSON.stringify(data)}\n\n`)

let replies = 0

/** "потрать 100 20 300" makes an answer cost so many tokens of input, of output and from the cache. */
function tokensFor({ prompts }: Pick<ModelRequest, 'prompts'>) {
  const [input = 1, output = 1, cached = 0] =
    asked(prompts.at(-1) ?? '', 'потрать')
      ?.split(' ')
      .map(Number) ?? []
  return { input, output, cached }
}

type ResponsesItem = ResponsesBody['input'][number]
const textOf = ({ content }: ResponsesItem) => (content ?? []).map(({ text = '' }) => text).join('')
/** While it plans, Codex waits for the answer to a question; else it works on and asks beside that. */
const isPlanning = ({ input }: ResponsesBody) =>
  input
    .map(textOf)
    .findLast((text) => text.startsWith('<collaboration_mode>'))
    ?.includes('# Plan Mode') ?? false
/** Codex itself tells of the surroundings in the user's name. */
const isPrompt = (item: ResponsesItem) =>
  item.type === 'message' && item.role === 'user' && !textOf(item).startsWith('<')

/** Codex gets the model's thoughts encrypted, and sends them along with each request. */
const lockedFor = (account = '') => `thought-of-${account}.`
const LOCKED = /thought-of-[^.]*\./g

const codexWords = (text: string) => ({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] })

const codex: Dialect<ResponsesBody> = {
  read: ({ model, reasoning, input }) => ({
    model,
    effort: reasoning?.effort,
    // The application's own agents get their instructions in the same text.
    prompts: input.filter(isPrompt).map(
      (item) =>
        textOf(item)
          .split(/(?:ЗАДАЧА|ЗАПРОС) ЧЕЛОВЕКА:/)
          .at(-1) ?? '',
    ),
  }),
  namesConversation: ({ text }) => text?.format !== undefined,
  toolsAnswered: ({ input }) =>
    input.slice(input.findLastIndex(isPrompt)).filter(({ type }) => type.endsWith('_call_output')).length,
  title: JSON.stringify({ title: TITLE }),
  refuse(response, { window: limit, resetsAt: resets_at }) {
    const error = { type: 'usage_limit_reached', message: 'The usage limit has been reached', resets_at }
    const window = {
      'x-codex-primary-used-percent': '100',
      'x-codex-primary-window-minutes': limit === 'five_hour' ? '300' : '10080',
      'x-codex-primary-reset-at': `${resets_at}`,
      ...(limit === 'overage' && { 'x-codex-rate-limit-reached-type': 'workspace_member_credits_depleted' }),
    }
    response.writeHead(429, { 'content-type': 'application/json', ...window }).end(JSON.stringify({ error }))
  },
  write(response, reply, _model, body) {
    const id = `${++replies}`
    const command =
      'run' in reply
        ? // On a busy machine a command takes longer than Codex waits of itself.
          {
            cmd: reply.run,
            yield_time_ms: 30_000,
            ...(!reply.inside && { sandbox_permissions: 'require_escalated', justification: 'Нужно для проверки' }),
          }
        : 'read' in reply
          ? { cmd: `cat ${reply.read}` }
          : 'open' in reply && { cmd: reply.open, tty: true, yield_time_ms: 500 }
    const drawn = codex.toolsAnswered(body) === 0 && asked(codex.read(body).prompts.at(-1) ?? '', 'нарисуй')
    const script = drawn
      ? `generatedImage(await tools.image_gen__imagegen({ prompt: ${JSON.stringify(drawn)} }))`
      : command
        ? `text((await tools.exec_command(${JSON.stringify(command)})).output)`
        : 'call' in reply &&
          // Keeps the program from telling the model after half a minute that the call is still under way, and asks for all.
          `// @exec: {"yield_time_ms": 700000, "max_output_tokens": 200000}
text(await tools.mcp__${serverOf(reply.call).replace('-', '_')}__${reply.call.tool}(${JSON.stringify(reply.call.args)}))`
    const question = questionOf(codex, body)
    const helper = 'call' in reply && reply.call.tool === 'spawn_agent' && reply.call
    const item = question
      ? {
          type: 'function_call',
          call_id: `call_${id}`,
          name: isPlanning(body) ? 'request_user_input' : 'request_user_input_async',
          arguments: JSON.stringify(
            isPlanning(body) ? choice(question) : { questions: [{ title: question, options: OPTIONS }] },
          ),
        }
      : helper
        ? {
            type: 'function_call',
            call_id: `call_${id}`,
            namespace: 'collaboration',
            name: helper.tool,
            arguments: JSON.stringify(helper.args),
          }
        : script
          ? { type: 'custom_tool_call', call_id: `call_${id}`, name: 'exec', input: script }
          : codexWords('say' in reply ? reply.say : '')
    const beside = reply.beside && {
      type: 'custom_tool_call',
      call_id: `call_${id}_beside`,
      name: 'exec',
      input: `text((await tools.exec_command(${JSON.stringify({ cmd: reply.beside, yield_time_ms: 30_000 })})).output)`,
    }
    const thought = { type: 'reasoning', summary: [], encrypted_content: lockedFor(reply.account) }
    const items = [thought, reply.announced ? codexWords(reply.announced) : [], item, beside || []].flat()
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
      ...items.map((each, output_index) => ({
        type: 'response.output_item.done',
        output_index,
        item: { id: `item_${id}_${output_index}`, ...each },
      })),
      { type: 'response.completed', response: { id, usage } },
    ]) {
      sent(response, event, event.type)
    }
    response.end()
  },
  begin(response, part, text) {
    const id = `item_${++replies}`
    const place = { item_id: id, output_index: 0 }
    const [item, delta] =
      part === 'thought'
        ? [
            { type: 'reasoning', summary: [] },
            { type: 'response.reasoning_summary_text.delta', summary_index: 0 },
          ]
        : [
            { type: 'message', role: 'assistant', content: [] },
            { type: 'response.output_text.delta', content_index: 0 },
          ]
    for (const event of [
      { type: 'response.created', response: { id } },
      { type: 'response.output_item.added', output_index: 0, item: { id, ...item } },
      { ...delta, ...place, delta: text },
    ]) {
      sent(response, event, event.type)
    }
  },
}

/** Programs put the server's name before the tool's, each in its own way, or let the model call tools by a script. */
function asOffered({ tool, args }: AppCall, offered: readonly (string | undefined)[]): { name: string; input: object } {
  const name = offered.find((each) => each?.endsWith(tool))
  if (name) return { name, input: args }
  const code = `return await tools["yelto-browser"].${tool}(${JSON.stringify(args)})`
  return { name: 'execute', input: { code } }
}

const saidIn = ({ messages }: ChatBody) =>
  messages
    .filter(({ role }) => role === 'user')
    .map(({ content }) => (typeof content === 'string' ? content : content.map(({ text = '' }) => text).join('')))
    // While it plans, 1.x reminds the model of that behind the user's words.
    .map((text) => text.replace(/<system-reminder>.*/s, ''))

const opencode: Dialect<ChatBody> = {
  read: (body) => ({
    model: body.model,
    effort: body.reasoning_effort,
    prompts: opencode.retold?.(body)?.match(/(?<=^\[User\]: ).*/gm) ?? saidIn(body),
  }),
  namesConversation: (body) => !body.tools?.length && !opencode.retold?.(body),
  // So 1.x does it; 2.x goes on in the conversation, like the others.
  retold: (body) => /<conversation>(.*)<\/conversation>/s.exec(saidIn(body).at(-1) ?? '')?.[1],
  toolsAnswered: ({ messages }) =>
    messages.slice(messages.findLastIndex(({ role }) => role === 'user')).filter(({ role }) => role === 'tool').length,
  title: TITLE,
  refuse(response, { resetsAt }) {
    const error = { type: 'usage_limit_reached', message: 'The usage limit has been reached' }
    const headers = { 'content-type': 'application/json', 'retry-after': `${resetsAt - Math.floor(Date.now() / 1000)}` }
    response.writeHead(429, headers).end(JSON.stringify({ error }))
  },
  write(response, reply, model, body) {
    const { tools } = body
    const id = `${++replies}`
    const question = questionOf(opencode, body)
    const send = (delta: object, finish_reason: string | null = null) =>
      sent(response, { id, object: 'chat.completion.chunk', model, choices: [{ index: 0, delta, finish_reason }] })
    if (reply.announced) send({ role: 'assistant', content: reply.announced })
    if (question && tools?.some((tool) => tool.function?.name === 'question')) {
      const call = { name: 'question', arguments: JSON.stringify(choice(question)) }
      send({ role: 'assistant', tool_calls: [{ index: 0, id: `call_${id}`, type: 'function', function: call }] })
      send({}, 'tool_calls')
    } else if (!('say' in reply)) {
      // OpenCode 2 has renamed the tool.
      const name = tools?.some((tool) => tool.function?.name === 'shell') ? 'shell' : 'bash'
      const called = 'call' in reply && asOffered(reply.call, tools?.map((tool) => tool.function?.name) ?? [])
      const call = called
        ? { name: called.name, arguments: JSON.stringify(called.input) }
        : 'read' in reply
          ? // Each version has its own name for it.
            { name: 'read', arguments: JSON.stringify({ filePath: reply.read, path: reply.read }) }
          : {
              name,
              arguments: JSON.stringify({
                ...('run' in reply
                  ? { command: reply.run }
                  : 'open' in reply && { command: reply.open, background: true }),
                description: 'Проверка',
              }),
            }
      const beside = { name, arguments: JSON.stringify({ command: reply.beside, description: 'Проверка' }) }
      for (const [index, each] of [call, ...(reply.beside ? [beside] : [])].entries())
        send({
          role: 'assistant',
          tool_calls: [{ index, id: `call_${id}_${index}`, type: 'function', function: each }],
        })
      send({}, 'tool_calls')
    } else {
      send({ role: 'assistant', content: reply.say })
      send({}, asked(opencode.read(body).prompts.at(-1) ?? '', 'обрежь') ?? 'stop')
    }
    const { input, output } = tokensFor(opencode.read(body))
    const usage = { prompt_tokens: input, completion_tokens: output, total_tokens: input + output }
    sent(response, { id, object: 'chat.completion.chunk', model, choices: [], usage })
    response.end('data: [DONE]\n\n')
  },
  begin(response, part, text) {
    const delta = { role: 'assistant', ...(part === 'thought' ? { reasoning_content: text } : { content: text }) }
    const choices = [{ index: 0, delta, finish_reason: null }]
    sent(response, { id: `${++replies}`, object: 'chat.completion.chunk', model: 'first', choices })
  },
}

const userBlocks = ({ messages }: MessagesBody) =>
  messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => (typeof content === 'string' ? [{ type: 'text', text: content }] : content))
/** Claude Code itself adds reminders, the output of commands and notes on stopped turns in the user's name. */
const isClaudePrompt = ({ text = '' }) =>
  /^(?:<(?:pasted_content|teammate-message)|(?!Tool loaded\.)[^<[])/.test(text.trim())

const OPTIONS = ['Да', 'Нет']
/** What the programs' tools for questions take. */
const choice = (question: string) => ({
  questions: [
    {
      id: 'choice',
      question,
      header: 'Выбор',
      multiSelect: false,
      options: OPTIONS.map((label) => ({ label, description: label })),
    },
  ],
})
/** What the model has to ask the user before it does anything else. */
const questionOf = <Body>({ toolsAnswered, read }: Dialect<Body>, body: Body) =>
  toolsAnswered(body) === 0 ? asked(read(body).prompts.at(-1) ?? '', 'уточни') : undefined

/** Tools that only Claude Code has, by the word that asks for them. */
const CLAUDE_TOOLS: Readonly<Record<string, (text: string) => object>> = {
  уточни: (question) => ({ name: 'AskUserQuestion', input: choice(question) }),
  прочитай: (file_path) => ({ name: 'Read', input: { file_path } }),
  найди: (query) => ({ name: 'WebSearch', input: { query } }),
  вернись: (delay) => ({
    name: 'ScheduleWakeup',
    input: { delaySeconds: Number(delay), reason: 'сборка идёт', prompt: 'ответь вернулся' },
  }),
  планируй: () => ({ name: 'EnterPlanMode', input: {} }),
  запиши: (file_path) => ({ name: 'Write', input: { file_path, content: 'новое\n' } }),
}

/** A plan is written into the file that the program names, then handed over. */
function planStep(body: MessagesBody, text: string) {
  const steps = claude.toolsAnswered(body)
  const file = /\/[^\s"\\`]+\/plans\/[^\s"\\`]+\.md/.exec(JSON.stringify(body))?.[0]
  if (steps === 0) return { name: 'Write', input: { file_path: file, content: `${text}\n` } }
  return steps === 1 ? { name: 'ExitPlanMode', input: {} } : undefined
}

/** Claude Code has written a part of an answer down by then, as it mostly has when real models go on. */
const NEXT_PART_MS = 500

const claude: Dialect<MessagesBody> = {
  read: (body) => ({
    model: body.model,
    prompts: userBlocks(body)
      .filter(isClaudePrompt)
      .map(({ text = '' }) => text.replace(/<\/?teammate-message.*?>/g, '').trim()),
  }),
  // The agents that hand tasks out have no tools either.
  namesConversation: (body) => !body.tools?.length && !/Yelto(Agent|Code)/.test(JSON.stringify(body)),
  toolsAnswered(body) {
    const blocks = userBlocks(body)
    return blocks.slice(blocks.findLastIndex(isClaudePrompt)).filter(({ type }) => type === 'tool_result').length
  },
  title: JSON.stringify({ title: TITLE }),
  refuse(response, { window, resetsAt }) {
    const limits = 'anthropic-ratelimit-unified'
    const headers = {
      [`${limits}-status`]: 'rejected',
      [`${limits}-representative-claim`]: window,
      [`${limits}-reset`]: `${resetsAt}`,
    }
    const error = { type: 'rate_limit_error', message: 'This request would exceed your rate limit' }
    response
      .writeHead(429, { 'content-type': 'application/json', 'x-should-retry': 'false', ...headers })
      .end(JSON.stringify({ type: 'error', error }))
  },
  async write(response, reply, model, body) {
    const id = `${++replies}`
    const lastPrompt = (!claude.namesConversation(body) && claude.read(body).prompts.at(-1)) || ''
    const prompt = claude.toolsAnswered(body) > 0 ? '' : lastPrompt
    const [calledTool] = Object.entries(CLAUDE_TOOLS).flatMap(([word, call]) => {
      const text = asked(prompt, word)
      return text ? [call(text)] : []
    })
    const plan = asked(lastPrompt, 'план')
    const ownTool = plan ? planStep(body, plan) : calledTool
    const appTool = 'call' in reply && asOffered(reply.call, body.tools?.map((tool) => tool.name) ?? [])
    const { name, input } = (ownTool ||
      appTool ||
      ('run' in reply
        ? { name: 'Bash', input: { command: reply.run } }
        : 'open' in reply
          ? { name: 'Bash', input: { command: reply.open, run_in_background: true } }
          : {})) as { name?: string; input?: object }
    const words = (text: string) => [
      { type: 'text', text: '' },
      { type: 'text_delta', text },
    ]
    const use = (toolId: string, tool: string, given?: object) => [
      { type: 'tool_use', id: toolId, name: tool, input: {} },
      { type: 'input_json_delta', partial_json: JSON.stringify(given) },
    ]
    const content = [
      ...(reply.announced ? [words(reply.announced)] : []),
      name ? use(`toolu_${id}`, name, input) : words('say' in reply ? reply.say : ''),
      ...(reply.beside ? [use(`toolu_${id}_beside`, 'Bash', { command: reply.beside })] : []),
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
      ...content.flatMap(([content_block, delta], index) => [
        { type: 'content_block_start', index, content_block },
        { type: 'content_block_delta', index, delta },
        { type: 'content_block_stop', index },
      ]),
      { type: 'message_delta', delta: { stop_reason: name ? 'tool_use' : 'end_turn' }, usage },
      { type: 'message_stop' },
    ]) {
      if ('index' in event && event.index > 0 && event.type === 'content_block_start') await sleep(NEXT_PART_MS)
      sent(response, event, event.type)
    }
    response.end()
  },
  begin(response, part, text) {
    const usage = { input_tokens: 1, output_tokens: 1 }
    const message = { id: `msg_${++replies}`, type: 'message', role: 'assistant', model: 'first', content: [], usage }
    const [content_block, delta] =
      part === 'thought'
        ? [
            { type: 'thinking', thinking: '', signature: '' },
            { type: 'thinking_delta', thinking: text },
          ]
        : [
            { type: 'text', text: '' },
            { type: 'text_delta', text },
          ]
    for (const event of [
      { type: 'message_start', message },
      { type: 'content_block_start', index: 0, content_block },
      { type: 'content_block_delta', index: 0, delta },
    ]) {
      sent(response, event, event.type)
    }
  },
}

const DIALECTS: Readonly<Record<string, Dialect<never>>> = {
  '/v1/messages': claude,
  '/v1/responses': codex,
  '/v1/chat/completions': opencode,
}

/** After so many seconds a limit is reset. */
const LIMIT_S = 3 * 3600

/** What chats add about a turn that was cut off, and what was said before a command of the dock; it steers nothing. */
const RECALLED =
  /\s*<interrupted-turn>.*?<\/interrupted-turn>|раньше в этой беседе \(.*(?:Новый запрос\.|ФРАЗА ЧЕЛОВЕКА:)/gis
/** The application's general agent hears its user in JSON. */
const asked = (prompt: string, word: string) =>
  new RegExp(`(?<![а-яё])${word} ([^;]+)`).exec(prompt.replace(RECALLED, ''))?.[1]?.trim().replaceAll('\\"', '"')

/** Those of Claude Code itself begin with a capital letter. */
const fullName = (call: AppCall) => (/^[A-Z]/.test(call.tool) ? call.tool : `mcp__${serverOf(call)}__${call.tool}`)
/** Claude Code may show its model only the names of most tools; the rest is loaded by a search. */
const searchFor = (calls: readonly AppCall[]): AppCall => ({
  tool: 'ToolSearch',
  args: { query: `select:${calls.map(fullName).join()}` },
})

/**
 * "вызови browser_click {"ref": "<Войти>"}" stands for one call; the ref is that of the last line with this name, and
 * "<панель 2>" the second pane of a workspace that was made before. A tool of the user's own server has that server's name
 * in front: "notes.add".
 */
function appCalls(prompt: string, body: string): AppCall[] {
  return [...prompt.replace(RECALLED, '').matchAll(/вызови (?:(\w+)\.)?(\w+) (\{[^;]*\})/g)].map(
    ([, server, tool = '', args = '']) => ({
      server,
      tool,
      args: JSON.parse(
        args.replace(/<([^>]+)>/g, (_, name: string) => {
          const [, number] = /^панель (\d)$/.exec(name) ?? []
          if (number) return /Панели: ([\w, -]+)/.exec(body)?.[1]?.split(', ')[Number(number) - 1] ?? 'no-pane'
          const lines = body.split(/\\+n/).filter((line) => line.includes(name))
          return lines.flatMap((line) => /\be\d+\b/.exec(line)?.[0] ?? []).at(-1) ?? `no-${name}`
        }),
      ),
    }),
  )
}

/** A model on this machine. Prompts steer it in the words that the stand-ins know: think, ask, answer, fail, limit. */
export async function startModelService() {
  const requests: ModelRequest[] = []
  const bodies: string[] = []
  const delays = { answer: 0 }
  const losses = { next: 0 }
  const room = { characters: Number.POSITIVE_INFINITY }
  const script: { say?(body: string): string | undefined | Promise<undefined> } = {}
  const served: { id: string; type?: 'vlm'; loaded_context_length?: number }[] = []

  const accounts: Accounts = { usedUp: new Map(), signedOut: new Set() }

  async function answer<Body>(dialect: Dialect<Body>, body: Body, response: ServerResponse, account: string) {
    const request = dialect.read(body)
    const prompt = request.prompts.at(-1) ?? ''
    const stream = () => response.writeHead(200, { 'content-type': 'text/event-stream' })
    await sleep(delays.answer)
    if (dialect.namesConversation(body)) return dialect.write(stream(), { say: dialect.title }, request.model, body)
    requests.push({ ...request, at: Date.now(), account })
    bodies.push(JSON.stringify(body))
    if (JSON.stringify(body).length > room.characters) {
      const error = { code: 'context_length_exceeded', message: "This is longer than the model's context window" }
      return response.writeHead(400, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
    }
    const retold = dialect.retold?.(body)
    if (retold) {
      const say = (await script.say?.(JSON.stringify(body))) ?? retold
      return dialect.write(stream(), { say }, request.model, body)
    }
    const used = accounts.usedUp.get(account)
    if (used && used.resetsAt * 1000 > Date.now() && request.model.includes(used.model ?? ''))
      return dialect.refuse(response, used)
    if (asked(prompt, 'лимит')) {
      return dialect.refuse(response, { window: 'five_hour', resetsAt: Math.floor(Date.now() / 1000) + LIMIT_S })
    }
    const locked = JSON.stringify(body)
      .match(LOCKED)
      ?.find((thought) => thought !== lockedFor(account))
    if (locked) {
      const error = {
        code: 'invalid_encrypted_content',
        message: `The encrypted content ${locked} could not be verified.`,
      }
      return response.writeHead(400, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
    }
    if (asked(prompt, 'откажи')) {
      const error = { type: 'invalid_request_error', message: 'The request was refused' }
      return response.writeHead(400, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
    }
    stream().flushHeaders()
    const begun = asked(prompt, 'размышляй') ? 'thought' : asked(prompt, 'пиши') && 'words'
    // The answer goes on until the program is stopped.
    if (begun) return dialect.begin(response, begun, begun === 'thought' ? THOUGHT : WORDS)
    if (!questionOf(dialect, body)) await sleep(Number(asked(prompt, 'думай') ?? 0) * 1000)
    if (asked(prompt, 'упади') || losses.next-- > 0) return response.destroy()
    const sameSoFar = requests.filter(
      ({ prompts }) => prompts.length === request.prompts.length && (prompts.at(-1) ?? '') === prompt,
    )
    if (sameSoFar.length <= Number(asked(prompt, 'споткнись') ?? 0)) return response.destroy()
    const inside = asked(prompt, 'выполни')
    const run = inside ?? asked(prompt, 'спроси')
    const open = asked(prompt, 'открой')
    const say = (await script.say?.(JSON.stringify(body))) ?? asked(prompt, 'ответь') ?? 'Готово'
    const read = asked(prompt, 'прочитай')
    const action = run ? { run, inside: inside !== undefined } : open ? { open } : read && { read }
    const answered = dialect.toolsAnswered(body)
    // "листай 7 400" reads the files call-7 to call-406, one after the other.
    const [first = 0, count = 0] = asked(prompt, 'листай')?.split(' ').map(Number) ?? []
    const page = answered < count && { run: `cat call-${first + answered}`, inside: true }
    const calls = appCalls(prompt, JSON.stringify(body))
    const searches = dialect === claude && calls.length > 0 && bodies.at(-1)?.includes('"name":"ToolSearch"')
    const call = (searches ? [searchFor(calls), ...calls] : calls)[answered]
    const announced = answered === 0 ? asked(prompt, 'объяви') : undefined
    const before = asked(prompt, 'план') ? 2 : asked(prompt, 'уточни') ? 1 : 0
    const step = (call && { call }) || page || (answered === before && action) || { say }
    const beside = step === action ? asked(prompt, 'рядом') : undefined
    await dialect.write(response, { ...step, announced, beside, account }, request.model, body)
  }

  const server = createServer(async (request, response) => {
    if (answerVendor(request, response, accounts)) return
    const account = accountOf(request)
    if (accounts.signedOut.has(account)) {
      response.writeHead(401, { 'content-type': 'application/json' }).end(JSON.stringify(refusalOf(401)))
      return
    }
    const dialect = DIALECTS[request.url?.split('?')[0] ?? '']
    const body = Buffer.concat(await request.toArray()).toString()
    if (request.url === '/api/v0/models') response.end(JSON.stringify({ data: served }))
    else if (dialect) await answer(dialect, JSON.parse(body) as never, response, account)
    else response.writeHead(404).end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    /** without those that only name a conversation */
    requests,
    accounts,
    /** how many ms each answer takes, whatever the prompt says */
    delays,
    /** how many of the next answers break off */
    losses,
    /** a longer request is refused */
    room,
    /**
     * answers to whole requests, where what a program is told has no place for the words that steer the model; a promise
     * holds the answer back
     */
    script,
    /** models as LM Studio lists them */
    served,
    /** the same requests whole, with instructions and the results of tools */
    bodies,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
