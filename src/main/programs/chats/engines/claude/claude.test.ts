import { mkdirSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { ChatEngineConfig } from '../../engine.ts'
import { HOOK_REFUSED, HOOK_STOPPED } from '../../failures.ts'
import { until, withStandIns } from '../test-chat.ts'
import { claudeChatArgs } from './arguments.ts'
import { createClaudeStreamParser } from './parser.ts'
import { exitError } from './process.ts'

const standIns = withStandIns()
const STREAMS =
  '-p --output-format stream-json --input-format stream-json --verbose --include-partial-messages --replay-user-messages --permission-prompt-tool stdio'
/** A command about which the user's own settings have Claude Code ask. */
const BY_RULE = '{"tool_name":"Bash","input":{"command":"git push"},"decision_reason_type":"rule"}'
const lastAnswer = () =>
  standIns
    .sent('claude')
    .flatMap(({ response }) => response?.response ?? [])
    .findLast(({ behavior }) => behavior)

test('the first turn starts a new session and does not name it; later ones do', async () => {
  const chat = standIns.open('claude')
  await chat.turn('Привет\nмир')
  await chat.turn('ещё')
  const { sessionId } = chat.engine
  const [{ args, env } = expect.fail()] = standIns.runs('claude')
  expect(args.join(' ')).toBe(
    `${STREAMS} --permission-mode default --append-system-prompt-file ${standIns.path('prompt.md')} --session-id ${sessionId}`,
  )
  expect(env.YELTO_CHAT_ID).toBe('c1')
  expect(standIns.sent('claude').filter(({ type }) => type === 'user')).toMatchObject([
    { message: { role: 'user', content: [{ type: 'text', text: 'Привет\nмир' }] }, session_id: '' },
    { session_id: sessionId },
  ])
})

test('an early Claude Code gets its instructions as a text, and no option that it doesn’t know', async () => {
  standIns.replace('claude', `PATH="\${PATH#*:}"\nexec claude "$@"`, '"2.0.14 (Claude Code)"')
  expect(await standIns.open('claude', { effort: 'high' }).turn('привет')).toMatchObject({ status: 'ok' })
  const { args = [] } = standIns.runs('claude')[0] ?? {}
  expect(args[args.indexOf('--append-system-prompt') + 1]).toBe('Будь краток')
  expect(args.filter((arg) => /^--(?:effort|append-system-prompt-file)$/.test(arg))).toEqual([])
})

test('a session without a transcript is begun under its id, not resumed', async () => {
  const sessionId = '11111111-1111-4111-8111-111111111111'
  expect(await standIns.open('claude', { sessionId }).turn('привет')).toMatchObject({ status: 'ok' })
  expect(standIns.runs('claude')[0]?.args.slice(-2)).toEqual(['--session-id', sessionId])
})

test.each<[Partial<ChatEngineConfig>, string]>([
  [
    {
      model: 'opus[1m]',
      effort: 'max',
      maxTurns: 2.5,
      bare: true,
      settingsFile: 's',
      mcpConfigFile: 'm',
      addDirs: ['/a', ' '],
    },
    'default --model opus[1m] --effort max --max-turns 2 --bare --settings s --mcp-config m --add-dir /a',
  ],
  [{ model: 'a b', effort: 'ultra', permissionMode: 'all' }, 'default'],
  [{ model: 'claude-sonnet-4-5@20250929' }, 'default --model claude-sonnet-4-5@20250929'],
  [
    { readOnly: true, bare: true, permissionMode: 'bypassPermissions', addDirs: ['/a'] },
    'plan --safe-mode --restricted --tools Read,Glob,Grep,AskUserQuestion --disable-slash-commands --strict-mcp-config',
  ],
  [{ addDirs: ['/a', '/b'], untrustedDirs: ['/a'] }, 'default --add-dir /b'],
  [{ trusted: false }, 'default --setting-sources user'],
])('the command line for %j', (config, middle) => {
  const args = claudeChatArgs({ trusted: true, ...config } as ChatEngineConfig, 'id', true)
  expect(args.join(' ')).toBe(`${STREAMS} --permission-mode ${middle} --resume id`)
})

test('allowing one file for the session does not open its whole folder, as the program suggests', async () => {
  const rules = [{ toolName: 'Read', ruleContent: '//home/user/**' }]
  const suggested = [{ type: 'addRules', rules, behavior: 'allow', destination: 'session' }]
  const chat = standIns.open('claude', { env: { AGENT_SUGGESTIONS: JSON.stringify(suggested) } })
  const { requestId } = await chat.card('спроси ls')
  const statuses = [chat.view().status]
  chat.engine.respond(requestId, { behavior: 'allow', forSession: true })
  statuses.push(chat.view().status)
  await chat.ended()
  expect([...statuses, chat.view().status]).toEqual(['needs_you', 'working', 'idle'])
  expect(lastAnswer()).toEqual({ behavior: 'allow', updatedInput: { command: 'ls' } })
})

test('allowing for the session never widens the mode, outlives the program, and ends with a change of the mode', async () => {
  const allowed = new Set<string>()
  const first = standIns.open('claude', { allowed })
  first.engine.respond((await first.card('спроси ls')).requestId, { behavior: 'allow', forSession: true })
  await first.ended()
  expect(lastAnswer()).toEqual({ behavior: 'allow', updatedInput: { command: 'ls' } })
  const next = standIns.open('claude', { allowed })
  await next.turn('спроси ls')
  expect(next.all('permission.request')).toEqual([])
  await next.engine.setOptions({ permissionMode: 'plan' })
  expect(await next.card('спроси ls')).toMatchObject({ detail: 'ls' })
})

test('for the session one allows every search on the web and all pages of a site, but no other site', async () => {
  const chat = standIns.open('claude')
  const ask = (tool_name: string, input: object) => `запроси can_use_tool ${JSON.stringify({ tool_name, input })}`
  const search = (query: string) => ask('WebSearch', { query })
  const page = (url: string) => ask('WebFetch', { url, prompt: `Что на ${url}?` })
  for (const first of [search('кофе'), page('https://shop.example/a')]) {
    chat.engine.respond((await chat.card(first)).requestId, { behavior: 'allow', forSession: true })
    await chat.ended()
  }
  const next = [search('чай'), page('https://shop.example/b'), page('https://other.example/a')]
  expect(await chat.card(next.join('; '))).toMatchObject({ detail: 'https://other.example/a' })
})

test('a refused plan returns the remarks, and revisions count on over a restart', async () => {
  const chat = standIns.open('claude')
  const first = await chat.card('план Сначала тесты')
  expect(first).toMatchObject({ kind: 'plan', plan: 'Сначала тесты', title: 'План готов' })
  chat.engine.respond(first.requestId, { behavior: 'deny', message: ' короче ' })
  await chat.ended()
  expect(lastAnswer()).toEqual({ behavior: 'deny', message: 'короче' })
  chat.engine.kill('idle')
  await chat.card('план Тесты')
  expect(chat.all('plan.revision').map(({ revision }) => revision)).toEqual([1, 2])
})

test('an approved plan ends the plan mode, into which the user can go back', async () => {
  const modes: string[] = []
  const chat = standIns.open('claude', { permissionMode: 'plan', onModeChange: (mode) => modes.push(mode) })
  const { requestId } = await chat.card('план Тесты')
  await chat.engine.setOptions({ effort: 'low' })
  chat.engine.respond(requestId, { behavior: 'allow' })
  await chat.ended()
  for (const permissionMode of ['acceptEdits', 'plan']) void chat.engine.setOptions({ permissionMode })
  await chat.turn('дальше')
  expect([modes, chat.view().permissionMode]).toEqual([['default'], 'plan'])
})

test('an agent that may do everything once its plan is approved asks only what it would ask then too', async () => {
  let widened: Promise<void> | undefined
  const onModeChange = () => {
    widened = chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
  }
  const chat = standIns.open('claude', { permissionMode: 'plan', onModeChange })
  const plan = await chat.card(`план Тесты; уточни Делать?; спроси ls; запроси can_use_tool ${BY_RULE}`)
  chat.engine.respond(plan.requestId, { behavior: 'allow' })
  const question = await until(() => chat.all('permission.request')[1])
  await widened
  chat.engine.respond(question.requestId, { behavior: 'allow', answers: { 'Делать?': 'Да' } })
  const last = await until(() => chat.all('permission.request')[2])
  expect([question.kind, last.detail, chat.view().statusDetail]).toEqual(['question', 'git push', undefined])
  chat.engine.respond(last.requestId, { behavior: 'allow' })
  expect(await chat.ended()).toMatchObject({ status: 'ok' })
})

test('an agent that was to do only what is allowed, and then everything, is refused nothing more in that turn', async () => {
  const chat = standIns.open('claude', { permissionMode: 'dontAsk' })
  const { requestId } = await chat.card('спроси ls; запроси elicitation {"message":"Кто?"}; спроси rm a')
  await chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
  chat.engine.respond(requestId, { behavior: 'deny' })
  await chat.ended()
  expect(chat.items().flatMap((item) => (item.kind === 'tool' ? [item.ok] : []))).toEqual([false, true])
})

test('whoever gives rights that Claude Code does not take during the turn hears that it goes on asking', async () => {
  const chat = standIns.open('claude', { env: { AGENT_BYPASS_DISABLED: '1' } })
  const first = await chat.card('спроси ls; спроси rm a')
  await chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
  expect(chat.view()).toMatchObject({ status: 'needs_you', statusDetail: expect.stringContaining('с прежними') })
  chat.engine.respond(first.requestId, { behavior: 'allow' })
  expect(await until(() => chat.all('permission.request')[1])).toMatchObject({ detail: 'rm a' })
})

test.each([
  [{ model: 'sonnet', permissionMode: 'plan' }, undefined],
  // Resumed without a name, the conversation would keep the model of before.
  [{ model: '' }, '--permission-mode default --model default --append'],
  [{ effort: 'low' }, '--effort low'],
  [{ permissionMode: 'bypassPermissions' }, '--permission-mode bypassPermissions'],
])('%j, set during a turn, holds for the next one', async (options, restartedWith) => {
  const chat = standIns.open('claude', { model: 'opus' })
  const { requestId } = await chat.card('спроси ls')
  await chat.engine.setOptions(options)
  chat.engine.respond(requestId, { behavior: 'allow' })
  expect(await chat.ended()).toMatchObject({ status: 'ok' })
  expect(await chat.turn('дальше')).toMatchObject({ status: 'ok' })
  const restart = standIns.runs('claude')[1]?.args.join(' ')
  if (restartedWith) expect(restart).toContain(restartedWith)
  else expect([restart, chat.view()]).toMatchObject([undefined, options])
})

test("a turn of the program's own is shown as any other, and waited out by the next one", async () => {
  const chat = standIns.open('claude')
  await chat.turn('фон спроси ls')
  // The card of its request is the only sign of the turn.
  const { requestId } = await until(() => chat.all('permission.request')[0])
  const sending = chat.send('ответь 42')
  chat.engine.respond(requestId, { behavior: 'allow' })
  await sending
  expect(await chat.ended()).toMatchObject({ text: '42' })
  expect(chat.items()).toMatchObject([{ kind: 'text', text: '42' }])
  // The answer to its request does not put the chat at rest.
  expect(chat.all('status')).toMatchObject([{ status: 'working' }])
  expect(chat.view().turns.map(({ user, items, status }) => [user.source, items.length, status])).toEqual([
    [undefined, 1, 'ok'],
    ['self', 3, 'ok'],
    [undefined, 1, 'ok'],
  ])
  expect(chat.all('turn.end').map(({ text }) => text)).toEqual(['Готово: фон спроси ls', 'Готово: спроси ls', '42'])
})

test('what the server of a tool asks reaches the human, and a request that nobody knows holds up no turn', async () => {
  const chat = standIns.open('claude')
  const form = {
    mcp_server_name: 'shop',
    message: 'Сколько?',
    requested_schema: { properties: { n: { type: 'number' }, token: { type: 'string' } } },
  }
  const { requestId, questions } = await chat.card(`запроси x {}; запроси elicitation ${JSON.stringify(form)}`)
  expect(questions).toMatchObject([
    { id: 'n', header: 'shop' },
    { id: 'token', secret: true },
  ])
  chat.engine.respond(requestId, { behavior: 'allow', answers: { n: '2', token: 'secret' } })
  expect(await chat.ended()).toMatchObject({ status: 'ok' })
  expect(standIns.sent('claude').flatMap(({ response }) => response ?? [])).toMatchObject([
    { subtype: 'error' },
    { subtype: 'success', response: { action: 'accept', content: { n: 2, token: 'secret' } } },
    { subtype: 'success' },
  ])
  expect(chat.all('permission.resolved')).toMatchObject([{ decision: { answers: { n: '2' } } }])
  expect(JSON.stringify(chat.all('permission.resolved'))).not.toContain('secret')
})

test('a helper that asks is answered also when the turn has ended meanwhile', async () => {
  const chat = standIns.open('claude')
  await chat.turn('брось can_use_tool {"tool_name":"Bash","input":{"command":"ls"}}; скажи раз')
  await chat.turn('ответь два')
  const last = await until(() => chat.all('permission.request')[2])
  expect(chat.engine.pendingRequests).toEqual([last.requestId])
  expect(last.turnId).toBe(chat.all('turn.end')[1]?.turnId)
  expect(chat.engine.respond(last.requestId, { behavior: 'allow' })).toBe(true)
  const [first] = chat.all('permission.request')
  const answer = await until(() =>
    standIns.sent('claude').find(({ response }) => response?.request_id === first?.requestId),
  )
  expect(answer.response.response).toMatchObject({ behavior: 'allow' })
})

test.each([
  ['between turns', ''],
  ['in a turn', 'спроси ls'],
])('a helper that asks hears of a stop %s', async (_, next) => {
  const chat = standIns.open('claude')
  await chat.turn('брось can_use_tool {"tool_name":"Bash","input":{"command":"ls"}}; скажи раз')
  if (next) await chat.card(next)
  await chat.engine.stop()
  const [{ requestId } = expect.fail()] = chat.all('permission.request')
  const answer = await until(() => standIns.sent('claude').find(({ response }) => response?.request_id === requestId))
  expect(answer.response.response).toMatchObject({ behavior: 'deny' })
  expect(chat.engine.pendingRequests).toEqual([])
})

test('a timer that the agent has set is known until it has begun its turn', async () => {
  const chat = standIns.open('claude')
  await chat.turn('разбуди 0.5')
  expect(chat.engine.goesOnLater).toBe(true)
  await until(() => chat.all('turn.end')[1])
  expect([chat.all('turn.end')[1]?.text, chat.engine.goesOnLater]).toEqual(['проснулся', false])
})

test('so is a daily job that it has saved', async () => {
  const chat = standIns.open('claude')
  await chat.turn('раз')
  expect(chat.engine.goesOnLater).toBe(false)
  const tasks = [{ cron: '0 9 * * *', createdBySessionId: chat.engine.sessionId }]
  mkdirSync(standIns.path('project/.claude'), { recursive: true })
  writeFileSync(standIns.path('project/.claude/scheduled_tasks.json'), JSON.stringify({ tasks }))
  await chat.turn('два')
  await until(() => chat.engine.goesOnLater)
})

test('whoever relies on a timer hears that the program has ended with it', async () => {
  const chat = standIns.open('claude')
  await chat.turn('разбуди 600')
  process.kill(standIns.runs('claude')[0]?.pid ?? expect.fail(), 'SIGKILL')
  expect(await until(() => chat.all('error')[0])).toMatchObject({ message: expect.stringContaining('таймеры') })
  expect(chat.view().status).toBe('error')
})

test("a message waits for a long turn of the program's own, and gets its own answer", async () => {
  const chat = standIns.open('claude')
  await chat.turn('привет')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await chat.turn('фон спроси ls')
  const { requestId } = await until(() => chat.all('permission.request')[0])
  const sending = chat.send('ответь 42')
  await vi.advanceTimersByTimeAsync(90_000)
  vi.useRealTimers()
  expect([chat.all('turn.start').length, chat.engine.isOnItsOwn]).toEqual([3, true])
  chat.engine.respond(requestId, { behavior: 'allow' })
  await sending
  expect(chat.engine.isOnItsOwn).toBe(false)
  expect(await chat.ended()).toMatchObject({ text: '42' })
})

test("a stop ends a turn of the program's own that asks", async () => {
  const chat = standIns.open('claude')
  await chat.turn('фон спроси ls')
  await until(() => chat.all('permission.request')[0])
  await chat.engine.stop()
  expect(await until(() => chat.all('turn.end')[1])).toMatchObject({ status: 'stopped' })
  expect(chat.all('permission.resolved')).toMatchObject([{ by: 'stop' }])
  expect(await chat.turn('ответь 42')).toMatchObject({ text: '42' })
})

test('a server that the agent has started is known as long as it runs', async () => {
  const chat = standIns.open('claude')
  const running: unknown[] = []
  for (const command of ['npm run dev', '']) {
    await chat.turn(`держи ${command}`)
    running.push(await chat.engine.backgroundWork?.())
  }
  expect(running).toEqual([['npm run dev'], []])
})

test.each([
  [{ effort: 'low' }, true],
  [{ permissionMode: 'bypassPermissions' }, false],
])(
  'whoever sets %j keeps the server of the agent, and it is known whether that would end with the next message: %j',
  async (options, ends) => {
    const between = standIns.open('claude')
    await between.turn('держи npm run dev')
    await between.engine.setOptions(options)
    const during = standIns.open('claude')
    const { requestId } = await during.card('спроси ls; держи npm run dev')
    await during.engine.setOptions(options)
    during.engine.respond(requestId, { behavior: 'allow' })
    await during.ended()
    for (const { engine } of [between, during]) expect([engine.alive, engine.endsWorkNext?.()]).toEqual([true, ends])
    // Whoever sends it all the same has something there that must not end.
    await between.turn('ответь 42')
    expect(standIns.runs('claude').length).toBe(2)
  },
)

test('rights that a program does not give up end it with the server of its agent, and the user hears of that', async () => {
  const chat = standIns.open('claude', { permissionMode: 'bypassPermissions' })
  await chat.turn('держи npm run dev')
  process.kill(standIns.runs('claude')[0]?.pid ?? expect.fail(), 'SIGSTOP')
  await chat.engine.setOptions({ permissionMode: 'default' })
  expect(chat.engine.alive).toBe(false)
  expect(chat.all('error')).toMatchObject([{ message: expect.stringContaining('серверы') }])
})

test('a program that does not give up its rights during a turn must not get another', async () => {
  const chat = standIns.open('claude', { permissionMode: 'acceptEdits' })
  await chat.card('держи npm run dev; спроси ls')
  process.kill(standIns.runs('claude')[0]?.pid ?? expect.fail(), 'SIGSTOP')
  await expect(chat.engine.setOptions({ permissionMode: 'default' })).rejects.toThrow('прежними')
})

test("nor does it get the message that has waited for the end of the program's own turn", async () => {
  const chat = standIns.open('claude', { permissionMode: 'acceptEdits' })
  await chat.turn('держи npm run dev; фон спроси ls')
  const { requestId } = await until(() => chat.all('permission.request')[0])
  const sending = chat.send('ответь 42')
  const pid = standIns.runs('claude')[0]?.pid ?? expect.fail()
  process.kill(pid, 'SIGSTOP')
  await expect(chat.engine.setOptions({ permissionMode: 'default' })).rejects.toThrow('прежними')
  process.kill(pid, 'SIGCONT')
  chat.engine.respond(requestId, { behavior: 'allow' })
  await sending
  await chat.ended()
  expect(standIns.runs('claude')).toHaveLength(2)
})

test.each([
  ['агент поиск', true],
  ['npm run dev', false],
])('"%s" in the background will report by itself: %s', async (job, reports) => {
  const chat = standIns.open('claude')
  await chat.turn(`держи ${job}`)
  expect(chat.engine.awaitsHelpers).toBe(reports)
})

test('the end of what the last process left running is taken for no answer', async () => {
  const last = standIns.open('claude')
  await last.turn('держи npm run dev')
  last.engine.kill('shutdown')
  await last.engine.waitForExit()
  const chat = standIns.open('claude', { sessionId: last.engine.sessionId })
  for (const text of ['42', '43']) expect(await chat.turn(`ответь ${text}`)).toMatchObject({ status: 'ok', text })
})

test('a program that does not answer the interrupt is killed', async () => {
  standIns.replace('claude', 'exec sleep 600')
  const chat = standIns.open('claude')
  await chat.send('привет')
  await chat.engine.stop()
  expect(await chat.ended()).toMatchObject({ status: 'stopped', error: 'Остановлено' })
})

const stream = (event: object) => ({ type: 'stream_event', event })
const assistant = (id: string, ...content: object[]) => ({ type: 'assistant', message: { id, content } })
const STREAMED = [
  stream({ type: 'message_start', message: { id: 'm' } }),
  stream({ type: 'content_block_start', index: 0, content_block: { type: 'thinking' } }),
  stream({ type: 'content_block_start', index: 1, content_block: { type: 'text' } }),
]
const TEXT = { type: 'text', text: 'да' }
const EDIT = { type: 'tool_use', id: 'e', name: 'Edit', input: { file_path: 'a', old_string: 'x', new_string: 'y\nz' } }
const failed = (fields: object) => ({ type: 'result', is_error: true, ...fields })

test("a tool of the program's own turn that was cut off is no part of the next answer", () => {
  const parser = createClaudeStreamParser()
  parser.feed(assistant('m', EDIT), 0)
  parser.beginTurn('t2')
  expect(parser.feed({ type: 'result' }, 0)).toMatchObject([{ type: 'turn.end', turnId: 't2' }])
})

test.each<[string, Record<string, unknown>[], object[]]>([
  ['a text takes the id of its streamed block', [...STREAMED, assistant('m', TEXT)], [{ msgId: 'm#1' }]],
  ['another message claims nothing', [...STREAMED, assistant('n', TEXT)], [{ msgId: 'n#0' }]],
  [
    'a thought that was not streamed comes whole',
    [assistant('m', { type: 'redacted_thinking' }, { type: 'thinking', thinking: 'хм' })],
    [{ type: 'thinking', msgId: 'm#1', text: 'хм', done: true, durationMs: 0 }],
  ],
  ['a sub-agent is not shown', [{ ...assistant('m', TEXT), parent_tool_use_id: 'task' }], []],
  [
    'an edit counts its lines',
    [assistant('m', EDIT), { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: 'e' }] } }],
    [{ verb: 'Правлю' }, { ok: true, diffStat: { add: 2, del: 1, file: 'a' } }],
  ],
  [
    'the limit of turns fails the open tool',
    [assistant('m', EDIT), failed({ subtype: 'error_max_turns' })],
    [{}, { type: 'tool.finish', ok: false }, { status: 'max_turns', error: 'Достигнут предел ходов' }],
  ],
  ['an aborted tool is a stop', [failed({ terminal_reason: 'aborted_tools', errors: ['x'] })], [{ status: 'stopped' }]],
  [
    'a message that a hook has refused has its reason',
    [
      {
        type: 'result',
        result: 'UserPromptSubmit operation blocked by hook:\nпароль\n\nOriginal prompt: qwerty\n123',
        prompt_ending: { kind: 'blocked_by_hook' },
      },
    ],
    [{ status: 'error', error: HOOK_REFUSED, text: 'UserPromptSubmit operation blocked by hook:\nпароль' }],
  ],
  [
    'a turn that a hook has ended is none that is done',
    [{ type: 'result', result: '', terminal_reason: 'hook_stopped' }],
    [{ status: 'error', error: HOOK_STOPPED }],
  ],
  ['an error is named', [failed({ errors: ['нет сети'] })], [{ status: 'error', error: 'нет сети' }]],
])('the parser: %s', (_, messages, events) => {
  const parser = createClaudeStreamParser()
  expect(messages.flatMap((message) => parser.feed(message, 0))).toMatchObject(events)
})

test.each<[string, Record<string, unknown>[], object[]]>([
  [
    'API Error: 400 No balance',
    [{ type: 'assistant', message: { model: '<synthetic>', content: [{ type: 'text', text: 'Error' }] } }],
    [{ status: 'error', error: 'Беседа не сжата: API Error: 400 No balance', text: undefined }],
  ],
  ['', [], [{ status: 'error', error: 'Беседа не сжата' }]],
  ['', [{ type: 'system', subtype: 'compact_boundary' }], [{ verb: 'Беседа сжата' }, { ok: true }, { status: 'ok' }]],
])('a success of /compact with the result %j is one only when the conversation is shorter', (result, told, events) => {
  const parser = createClaudeStreamParser()
  parser.beginTurn('t1', '/compact')
  const messages = [...told, { type: 'result', subtype: 'success', is_error: false, result }]
  expect(messages.flatMap((message) => parser.feed(message, 0))).toMatchObject(events)
})

test.each([
  [9009, '', 'claude не найден или не запускается (9009). Проверьте установку CLI'],
  [null, '\uFFFD\uFFFD', 'claude не найден или не запускается (?). Проверьте установку CLI'],
  [1, 'a\nb\n\nc\r\nd', 'b c d'],
  [null, '', 'процесс claude завершился'],
])('the exit with %s and %j', (code, stderr, text) => expect(exitError({ code, stderr, started: true })).toBe(text))
