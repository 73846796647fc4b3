import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import { openDatabase } from '#main/programs/sessions'
import { type ChatEvent, REFUSED } from '#shared/programs/chats'
import { codexTransport } from '#shared/programs/engines'
import { parseMarkdown } from '#shared/programs/markdown'
import type { ChatEngineConfig } from '../../engine.ts'
import { HOOK_REFUSED, HOOK_STOPPED } from '../../failures.ts'
import { until, withStandIns } from '../test-chat.ts'
import { execArgs, withHiddenToken } from './exec-arguments.ts'

const standIns = withStandIns()
const OLD = { AGENT_CODEX_VERSION: '0.99.9' }
const paramsOf = (method: string) =>
  standIns.sent('codex').flatMap((sent) => (sent.method === method ? [sent.params] : []))
const answers = () => standIns.sent('codex').filter(({ method }) => !method)

test.each([
  ['0.99.9', 'codex-exec'],
  ['0.100.0-alpha.3', 'codex-appserver'],
  ['1.2', 'codex-appserver'],
  ['codex-cli dev', 'codex-appserver'],
  [undefined, 'codex-appserver'],
])('version %s speaks %s', (version, transport) => expect(codexTransport(version)).toBe(transport))

test('the app server is greeted, and an approval is answered under its id as it came', async () => {
  const chat = standIns.open('codex', { env: { AGENT_CODEX_VERSION: '0.100.0', AGENT_CODEX_FIRST_ID: '7' } })
  expect(await chat.card('спроси ls')).toMatchObject({ requestId: '7', kind: 'command', title: 'Выполнить команду' })
  chat.engine.respond('7', { behavior: 'allow' })
  await chat.ended()
  expect(standIns.sent('codex')).toMatchObject([
    { method: 'initialize', params: { clientInfo: { name: 'yeltocode' } } },
    { method: 'initialized' },
    { method: 'thread/start', params: { approvalPolicy: 'untrusted', developerInstructions: 'Будь краток' } },
    { method: 'hooks/list' },
    { method: 'turn/start' },
    { id: 7, result: { decision: 'accept' } },
  ])
})

test('the reason of a refusal follows it into the turn, or stays in the chat when Codex does not take it', async () => {
  const chat = standIns.open('codex')
  for (const [params, message] of [
    ['{}', REFUSED],
    ['{}', 'опасно'],
    ['{"turnId":"ended"}', 'дорого'],
  ]) {
    const { requestId } = await chat.card(`запроси item/commandExecution/requestApproval ${params}`)
    chat.engine.respond(requestId, { behavior: 'deny', message })
    await chat.ended()
  }
  await until(() => chat.all('error')[0])
  expect(paramsOf('turn/steer').map(({ input }) => input)).toEqual([
    [{ type: 'text', text: 'опасно' }],
    [{ type: 'text', text: 'дорого' }],
  ])
  expect(chat.all('error')).toMatchObject([{ message: expect.stringContaining('дорого') }])
})

test('new options, attached texts and pictures go with the next turn', async () => {
  const models = [{ model: 'own', isDefault: true, defaultReasoningEffort: 'low' }]
  const env = { AGENT_CODEX_ANSWERS: JSON.stringify({ 'model/list': { data: models } }) }
  const chat = standIns.open('codex', { model: 'a', addDirs: ['/more'], mcpUrl: 'http://team', env })
  await chat.turn('раз')
  await chat.engine.setOptions({ model: '', effort: 'high', permissionMode: 'bypassPermissions' })
  // The second text was cut in the middle of a character.
  const blocks = ['два', 'заметка 🚀'.slice(0, -1)].map((text) => ({ type: 'text' as const, text }))
  await chat.turn('два', { blocks, imagePaths: ['/a.png'] })
  expect(paramsOf('thread/start')[0].config).toMatchObject({ mcp_servers: { yelto_team: { url: 'http://team' } } })
  const [first, second] = paramsOf('turn/start')
  expect(first).toMatchObject({
    model: 'a',
    sandboxPolicy: { writableRoots: [first.cwd, '/more'], networkAccess: false },
  })
  // A thread would keep the model of before.
  expect(chat.view().model).toBe('own')
  expect(second).toMatchObject({
    model: 'own',
    effort: 'high',
    sandboxPolicy: { type: 'dangerFullAccess' },
    input: [{ text: 'два\n\nзаметка \ufffd' }, { type: 'localImage', path: '/a.png' }],
  })
})

test.each([{}, OLD])('the user is told that a turn under way keeps its rights (%j)', async (env) => {
  const chat = standIns.open('codex', { permissionMode: 'bypassPermissions', env })
  const told = () => chat.all('status').flatMap(({ detail }) => detail ?? [])
  await chat.send('думай 60')
  await chat.engine.setOptions({ model: 'gpt', permissionMode: 'bypassPermissions' })
  expect(told()).toEqual([])
  await chat.engine.setOptions({ permissionMode: 'default' })
  await chat.engine.stop()
  await chat.ended()
  await chat.engine.setOptions({ permissionMode: 'plan' })
  expect(told()).toEqual([expect.stringContaining('со следующим ходом')])
})

test("in a task's copy Codex may write what a commit needs, and neither settings nor hooks of the project", async () => {
  const project = initRepo(standIns.path('p'), { 'a.txt': '' })
  const git = project.path('.git')
  const copy = standIns.path('p-worktrees/t-1')
  project.git('worktree', 'add', '-q', '-b', 'yelto/task-1', copy)
  project.git('pack-refs', '--all')
  for (const cwd of [copy, project.root]) await standIns.open('codex', { cwd }).turn('привет')
  const folders = ['worktrees/t-1', 'objects', 'refs/heads/yelto', 'logs/refs/heads/yelto']
  expect(
    standIns.runs('codex').map((run) => {
      const turn = run
        .input()
        .map(({ data }) => JSON.parse(data))
        .find(({ method }) => method === 'turn/start')
      return turn.params.sandboxPolicy.writableRoots
    }),
  ).toEqual([[copy, ...folders.map((folder) => `${git}/${folder}`)], [project.root]])
  expect(project.has('.git/refs/heads/yelto')).toBe(true)
})

test('a thread that goes on is told once what has changed in its instructions, and of no new date', async () => {
  const told: string[][] = []
  let sessionId: string | undefined
  const starts: [lasting: string, notes: Record<string, string>][] = [
    ['Будь краток', { вкус: 'чай', дом: 'синий', кот: 'Мурка' }],
    ['Будь краток', { вкус: 'чай', дом: 'синий', кот: 'Мурка' }],
    ['Будь краток', { вкус: 'кофе', кот: 'Мурка', сказка: 'Жили-были. '.repeat(100), быль: 'Нет' }],
    ['Пиши стихами', { вкус: 'кофе', кот: 'Мурка' }],
    ['Пиши стихами', { вкус: 'кофе', кот: 'Мурка' }],
  ]
  for (const [day, [lasting, notes]] of starts.entries()) {
    writeFileSync(standIns.path('prompt.md'), `День ${day}. ${lasting}`)
    const memory = Object.entries(notes).map(([name, text]) => ({ name, text }))
    const chat = standIns.open('codex', { sessionId, instructions: { lasting, memory, memoryTokens: 300 } })
    await chat.turn('привет')
    sessionId = chat.engine.sessionId
    const texts = paramsOf('thread/inject_items').map(({ items }) => items[0].content[0].text)
    told.push(texts.map((text) => text.replace(/(Жили-были\. )+.*\n…/, 'Жили-были…')))
    await chat.close()
  }
  const news = [
    'Заметки в твоей памяти изменились. Теперь в них:',
    '## вкус\nкофе',
    '## сказка\nЖили-были…',
    'Изменились и эти, но не поместились сюда целиком: быль, сказка.',
    'Этих заметок в твоей памяти больше нет: дом.',
  ]
  expect(told).toEqual([[], [], [news.join('\n\n')], [expect.stringContaining('\n\nДень 3. Пиши стихами')], []])
})

test('what the user has told Codex in its settings holds in a chat too, and so does what he changes there', async () => {
  const instructions = { lasting: '', memory: [], memoryTokens: 300 }
  const env = { CODEX_HOME: standIns.path('own-codex') }
  mkdirSync(env.CODEX_HOME)
  const heard: string[][] = []
  let sessionId: string | undefined
  for (const own of ['Только pnpm.', 'Только yarn.', 'Только yarn.']) {
    writeFileSync(join(env.CODEX_HOME, 'config.toml'), `developer_instructions = "${own}"`)
    const chat = standIns.open('codex', { sessionId, instructions, env })
    await chat.turn('привет')
    sessionId = chat.engine.sessionId
    const begun = paramsOf('thread/start').map(({ developerInstructions }) => developerInstructions)
    heard.push([...begun, ...paramsOf('thread/inject_items').map(({ items }) => items[0].content[0].text)])
    await chat.close()
  }
  const changed = expect.stringContaining('Только yarn.\n\nБудь краток')
  expect(heard).toEqual([['Только pnpm.\n\nБудь краток'], [changed], []])
})

const KEPT = `
default_permissions = "own"
permissions.base = { extends = ":workspace", filesystem = { "/vault" = "deny", "/cache" = "write" } }
permissions.own = { extends = "base", filesystem = { ":workspace_roots" = { "." = "write", "*.env" = "deny" } } }
`

test.each<[string, string, boolean, string | undefined, object?]>([
  ['the user has none', '', false, 'workspace-write'],
  ['it is one of Codex', 'default_permissions = ":workspace"', false, 'workspace-write'],
  ['it is his own', KEPT, false, undefined, { default_permissions: 'own' }],
  [
    'it is his own, and the chat may only read',
    KEPT,
    true,
    undefined,
    {
      default_permissions: 'own',
      permissions: {
        base: {
          extends: ':read-only',
          filesystem: { '/vault': 'deny', '/cache': 'read' },
          network: { enabled: false },
        },
        own: { filesystem: { ':workspace_roots': { '.': 'read', '*.env': 'deny' } }, network: { enabled: false } },
      },
    },
  ],
  ['it is named elsewhere, and the chat may only read', 'default_permissions = "own"', true, 'read-only'],
])('a thread leaves the profile of permissions in force: %s', async (_name, settings, readOnly, sandbox, told = {}) => {
  const env = { CODEX_HOME: standIns.path('own-codex') }
  mkdirSync(env.CODEX_HOME)
  writeFileSync(join(env.CODEX_HOME, 'config.toml'), settings)
  const chat = standIns.open('codex', { env, readOnly, permissionMode: readOnly ? 'plan' : 'acceptEdits' })
  await chat.turn('привет')
  const [thread] = paramsOf('thread/start')
  expect(thread.sandbox).toBe(sandbox)
  const { default_permissions, permissions } = thread.config
  expect({ default_permissions, permissions }).toEqual({ ...told })
})

test.each([
  [true, 'team'],
  [false, 'own'],
])('the profile of permissions of a project comes before the user’s if it is trusted: %s', async (trusted, name) => {
  const [home = '', cwd = ''] = ['home', 'project'].map((folder) => standIns.path(`profiles-${trusted}/${folder}`))
  const env = { CODEX_HOME: join(home, '.codex') }
  for (const [folder, profile] of Object.entries({ [home]: 'own', [cwd]: 'team' })) {
    mkdirSync(join(folder, '.codex'), { recursive: true })
    const settings = `default_permissions = "${profile}"\npermissions.${profile} = { extends = ":workspace" }`
    writeFileSync(join(folder, '.codex/config.toml'), settings)
  }
  await standIns.open('codex', { env, cwd, trusted, permissionMode: 'acceptEdits' }).turn('привет')
  const [{ sandbox, config }] = paramsOf('thread/start')
  expect([sandbox, config.default_permissions]).toEqual([undefined, name])
})

test.each([false, true])(
  'what only a trusted project keeps from Codex is kept in its chats, read-only: %s',
  async (readOnly) => {
    const cwd = standIns.path(`kept-${readOnly}`)
    mkdirSync(join(cwd, '.codex'), { recursive: true })
    writeFileSync(join(cwd, '.codex/config.toml'), KEPT)
    const env = { CODEX_HOME: standIns.path('no-profile') }
    mkdirSync(env.CODEX_HOME, { recursive: true })
    const permissionMode = readOnly ? 'plan' : 'acceptEdits'
    await standIns.open('codex', { env, cwd, trusted: true, readOnly, permissionMode }).turn('привет')
    const [{ sandbox, config }] = paramsOf('thread/start')
    const told = { default_permissions: 'own', permissions: { base: { filesystem: { '/vault': 'deny' } } } }
    expect([sandbox, config]).toMatchObject([undefined, told])
  },
)

test('a server whose program an update has taken away, so that it can start no command, is to be replaced', async () => {
  standIns.replace('codex', `PATH="\${PATH#*:}"\nexec codex "$@"`)
  renameSync(standIns.path('bin/codex'), standIns.path('codex-1'))
  symlinkSync(standIns.path('codex-1'), standIns.path('bin/codex'))
  const { engine, turn } = standIns.open('codex')
  await turn('привет')
  const before = engine.endsWorkNext?.()
  rmSync(standIns.path('codex-1'))
  expect([before, engine.endsWorkNext?.()]).toEqual([false, true])
})

test('a thread that Codex has lost is replaced by a new one', async () => {
  const chat = standIns.open('codex', { sessionId: 'lost' })
  expect(await chat.turn('привет')).toMatchObject({ status: 'ok' })
  expect(chat.view().sessionId).toBe(paramsOf('turn/start')[0].threadId)
  expect(chat.engine.sessionId).not.toBe('lost')
})

test('edits, plans and all calls of the model count; another thread and a retried error do not', async () => {
  const chat = standIns.open('codex')
  const foreign = 'сообщи item/agentMessage/delta {"threadId":"other","itemId":"x","delta":"чужое"}'
  const end = await chat.turn(`правь a.ts; план Так; ${foreign}; сообщи error {"willRetry":true}`)
  expect(end).toMatchObject({ status: 'ok', usage: { inputTokens: 20, cacheReadTokens: 40, outputTokens: 10 } })
  expect(chat.items()).toMatchObject([
    { verb: 'Правлю', arg: 'a.ts', diffStat: { add: 2, del: 1 } },
    { kind: 'plan', text: 'Так\n- [x] раз\n- [ ] два' },
    { kind: 'text' },
  ])
})

test.each([
  ['the message', '', { status: 'error', error: HOOK_REFUSED, text: 'пароль' }],
  ['the reason of a denial', 'сбой ls; ', { status: 'error', error: HOOK_STOPPED, text: 'пароль' }],
  ['one of two such reasons', 'сбой ls; ', { status: 'ok', text: '42' }, 'скажи 42; '],
])('a turn that a hook has ended by refusing %s is none that is done', async (_, before, end, after = '') => {
  const run = { eventName: 'userPromptSubmit', status: 'blocked', entries: [{ kind: 'feedback', text: 'пароль' }] }
  const refuse = `сообщи hook/completed ${JSON.stringify({ run })}; `
  // To Codex it is completed.
  const over = 'сообщи turn/completed {"turn":{"status":"completed"}}'
  expect(await standIns.open('codex').turn(before + refuse + after + over)).toMatchObject(end)
})

test('a picture that Codex has drawn stands in the answer as a link to its file', async () => {
  const chat = standIns.open('codex')
  const savedPath = '/my home/a(1).png'
  const item = JSON.stringify({ id: 'i', type: 'imageGeneration', savedPath })
  const end = await chat.turn(`сообщи item/completed {"item":${item}}; ответь Какую берём?`)
  expect(end.text).toBe('Какую берём?')
  expect(chat.items().map((each) => each.kind === 'text' && parseMarkdown(each.text))).toMatchObject([
    [{ children: [{ kind: 'link', href: savedPath }] }],
    [{ children: [{ text: end.text }] }],
  ])
})

test('an unknown request is refused, and permissions are granted as they were asked for', async () => {
  const chat = standIns.open('codex')
  const card = await chat.card('запроси x/y {}; запроси item/permissions/requestApproval {"permissions":{"net":true}}')
  chat.engine.respond(card.requestId, { behavior: 'allow' })
  await chat.ended()
  expect(answers()).toEqual([
    { id: 0, error: { code: -32601, message: 'Unsupported request: x/y' } },
    { id: 1, result: { permissions: { net: true }, scope: 'turn' } },
  ])
})

test.each([
  ['commandExecution', { command: 'ls', cwd: '/p' }, { command: 'ls', cwd: '/q' }],
  ['commandExecution', { command: 'ls' }, { command: 'ls', reason: 'Нужна сеть' }],
  ['commandExecution', { networkApprovalContext: { host: 'a' } }, { networkApprovalContext: { host: 'b' } }],
  ['permissions', { permissions: { net: true } }, { permissions: { files: true } }],
])('what is allowed of %s for the session is that alone, until the rights change', async (item, params, others) => {
  const chat = standIns.open('codex')
  const ask = (given: object) => `запроси item/${item}/requestApproval ${JSON.stringify(given)}`
  const answerCard = async (text: string, forSession = false) => {
    chat.engine.respond((await chat.card(text)).requestId, { behavior: 'allow', forSession })
    await chat.ended()
  }
  await answerCard(ask(params), true)
  expect(await chat.turn(ask(params))).toMatchObject({ status: 'ok' })
  await answerCard(ask(others))
  await chat.engine.setOptions({ permissionMode: 'acceptEdits' })
  await answerCard(ask(params))
  expect(chat.all('permission.request')).toHaveLength(3)
})

test('files whose change is allowed for the session may be changed one by one, and no others with them', async () => {
  const chat = standIns.open('codex')
  const change = (id: string, ...changes: object[]) => {
    const item = { id, type: 'fileChange', changes }
    return `сообщи item/started ${JSON.stringify({ item })}; запроси item/fileChange/requestApproval {"itemId":"${id}"}`
  }
  const edit = (id: string, ...paths: string[]) => change(id, ...paths.map((path) => ({ path })))
  chat.engine.respond((await chat.card(edit('1', 'a', 'b'))).requestId, { behavior: 'allow', forSession: true })
  await chat.ended()
  expect(await chat.turn(edit('2', 'b'))).toMatchObject({ status: 'ok' })
  const asked = await chat.card(edit('3', 'a', 'c'))
  expect(asked.detail).toBe('a, c')
  chat.engine.respond(asked.requestId, { behavior: 'allow' })
  await chat.ended()
  const renamed = { path: 'a', kind: { type: 'update', move_path: 'd' } }
  expect((await chat.card(change('4', renamed))).detail).toBe('a, d')
})

test("the human is asked for the tools of a server and for what it wants to know itself, not for the team's own", async () => {
  const chat = standIns.open('codex')
  const ask = (params: object) => `запроси mcpServer/elicitation/request ${JSON.stringify({ message: 'm', ...params })}`
  const tool = { codex_approval_kind: 'mcp_tool_call', tool_name: 'order', tool_params: { count: 2 } }
  const own = ask({ serverName: 'yelto_team', _meta: tool })
  const called = await chat.card(`${own}; ${ask({ serverName: 'shop', _meta: tool })}`)
  expect(called).toMatchObject({ kind: 'tool', detail: 'shop · order', input: { count: 2 } })
  chat.engine.respond(called.requestId, { behavior: 'allow', forSession: true })
  await chat.ended()
  const asked = await chat.card(ask({ serverName: 'shop', requestedSchema: { properties: { n: { type: 'number' } } } }))
  chat.engine.respond(asked.requestId, { behavior: 'allow', answers: { n: '2,5' } })
  await chat.ended()
  expect(answers().map(({ result }) => result)).toEqual([
    { action: 'accept', content: {}, _meta: null },
    { action: 'accept', content: {}, _meta: null },
    { action: 'accept', content: { n: 2.5 }, _meta: null },
  ])
})

test('a turn that Codex begins for its goal is shown, can ask and be stopped, and a message waits for its end', async () => {
  const chat = standIns.open('codex')
  const own = async () => {
    await chat.turn('фон спроси ls')
    const { turnId, requestId } = await until(() => chat.all('permission.request').at(-1))
    await until(() => chat.engine.pendingRequests.length > 0)
    return { turnId, requestId }
  }
  const { turnId, requestId } = await own()
  expect(chat.all('turn.start')[1]).toMatchObject({ turnId, text: '', source: 'self' })
  expect([chat.engine.busy, chat.engine.isOnItsOwn]).toEqual([false, true])
  const sending = chat.send('ответь 42')
  chat.engine.respond(requestId, { behavior: 'allow' })
  await sending
  expect(await chat.ended()).toMatchObject({ text: '42' })
  expect(chat.all('turn.end')[1]).toMatchObject({ turnId, status: 'ok' })

  await own()
  const cancelled = expect(chat.send('ответь 43')).rejects.toThrow('отменён')
  await chat.engine.stop()
  await cancelled
  await until(() => !chat.engine.isOnItsOwn)
  expect(chat.all('turn.end').at(-1)).toMatchObject({ status: 'stopped' })
  expect(await chat.turn('ответь 44')).toMatchObject({ text: '44' })
})

test.each([false, true])(
  'Codex ends its turn with a question, and does not go on with an answer of its own, read-only: %s',
  async (readOnly) => {
    const chat = standIns.open('codex', { readOnly })
    expect(await chat.turn('уточни Через какой сервис платить?')).toMatchObject({ text: 'Через какой сервис платить?' })
  },
)

test('a secret answer reaches the program and no event', async () => {
  const chat = standIns.open('codex')
  const questions = ['имя', 'пароль'].map((id) => ({ id, question: id, isSecret: id === 'пароль' }))
  const card = await chat.card(`запроси item/tool/requestUserInput ${JSON.stringify({ questions })}`)
  expect(card.questions?.map(({ secret }) => secret)).toEqual([undefined, true])
  chat.engine.respond(card.requestId, { behavior: 'allow', answers: { имя: 'Аня', пароль: 'ландыш' } })
  await chat.ended()
  expect(answers()[0].result.answers).toEqual({ имя: { answers: ['Аня'] }, пароль: { answers: ['ландыш'] } })
  expect(chat.all('permission.resolved')[0]?.decision.answers).toEqual({ имя: 'Аня' })
})

test('the request of a helper agent reaches the human with its files, also when the turn has ended meanwhile', async () => {
  const chat = standIns.open('codex')
  const edit = { threadId: 'helper', item: { id: 'e', type: 'fileChange', changes: [{ path: 'a.ts' }] } }
  const request = 'запроси item/fileChange/requestApproval {"threadId":"helper","itemId":"e"}'
  const card = await chat.card(`сообщи item/started ${JSON.stringify(edit)}; ${request}`)
  expect([card.detail, chat.all('tool.start')]).toEqual(['a.ts', []])
  chat.engine.respond(card.requestId, { behavior: 'allow' })
  await chat.ended()

  const asked = request.replace('запроси', 'брось')
  const report = (what: string) => `сообщи turn/${what} {"threadId":"helper","turn":{"id":"h"}}`
  await chat.turn(`${report('started')}; сообщи item/started ${JSON.stringify(edit)}; ${asked}`)
  await chat.turn(`сообщи turn/completed {"turn":{}}; ${asked}`)
  const [first, between] = (await until(() => {
    const last = chat.all('permission.request').slice(-2)
    return last.every(({ turnId }) => turnId === 't3') && last.length === 2 && last
  })) as ChatEvent<'permission.request'>[]
  expect([first?.detail, chat.view().status, chat.engine.awaitsHelpers]).toEqual(['a.ts', 'needs_you', true])
  expect(chat.engine.pendingRequests).toEqual([first?.requestId, between?.requestId])
  expect(await chat.engine.backgroundWork?.()).toHaveLength(1)
  chat.engine.respond(first?.requestId ?? '', { behavior: 'allow' })
  await chat.engine.stop()
  await until(() => answers().length === 3)
  expect(answers().map(({ id, result }) => [id, result.decision])).toEqual([
    [0, 'accept'],
    [1, 'accept'],
    [2, 'decline'],
  ])
  expect(paramsOf('turn/interrupt').map(({ threadId }) => threadId)).toEqual(['helper'])
  expect([chat.engine.pendingRequests, chat.view().status]).toEqual([[], 'idle'])
})

test('what a helper agent asks is closed when the program ends between turns', async () => {
  const chat = standIns.open('codex')
  await chat.turn('брось item/fileChange/requestApproval {"threadId":"helper","itemId":"e"}')
  await until(() => chat.all('permission.request')[1])
  process.kill(standIns.runs('codex')[0]?.pid ?? expect.fail(), 'SIGKILL')
  await until(() => chat.all('permission.resolved')[1])
  expect([chat.engine.pendingRequests, chat.view().pending]).toEqual([[], []])
})

test('a stop also interrupts the helper agents that still work', async () => {
  const chat = standIns.open('codex')
  const report = (what: string, id: string) => `сообщи turn/${what} ${JSON.stringify({ threadId: id, turn: { id } })}`
  await chat.turn([report('started', 'done'), report('started', 'busy'), report('completed', 'done')].join(';'))
  await chat.card('спроси ls')
  await chat.engine.stop()
  expect(paramsOf('turn/interrupt').map(({ threadId }) => threadId)).toEqual([chat.engine.sessionId, 'busy'])
})

test("a stop ends the commands of its turn that work on in the background, and no earlier turn's", async () => {
  const data = ['earlier', 'now'].map((itemId) => ({ itemId, processId: `of ${itemId}` }))
  const env = { AGENT_CODEX_ANSWERS: JSON.stringify({ 'thread/backgroundTerminals/list': { data } }) }
  const chat = standIns.open('codex', { env })
  const begin = (id: string) => `сообщи item/started ${JSON.stringify({ item: { id, type: 'commandExecution' } })}`
  await chat.turn(begin('earlier'))
  expect(await chat.engine.backgroundWork?.()).toHaveLength(2)
  await chat.card(`${begin('now')}; спроси ls`)
  expect(await chat.engine.backgroundWork?.()).toHaveLength(1)
  await chat.engine.stop()
  expect(paramsOf('thread/backgroundTerminals/terminate')).toMatchObject([{ processId: 'of now' }])
})

test('a stop while the server starts is no failure', async () => {
  standIns.replace('codex', 'exec sleep 600')
  const chat = standIns.open('codex')
  const sending = chat.send('привет')
  await until(() => chat.all('turn.start')[0])
  await Promise.all([sending, chat.engine.stop()])
  expect(chat.events).toMatchObject([{ type: 'turn.start' }, { type: 'turn.end', status: 'stopped', error: undefined }])
})

test('while another Codex takes the earlier sessions in, a chat waits and says why, until it is stopped', async () => {
  const home = standIns.path('codex')
  const file = join(home, 'state_5.sqlite')
  mkdirSync(home)
  writeFileSync(file, '')
  const database = openDatabase(file)
  onTestFinished(() => void database.close())
  database.exec('CREATE TABLE backfill_state (status TEXT, updated_at INTEGER)')
  database.prepare("INSERT INTO backfill_state VALUES ('running', ?)").run(Math.floor(Date.now() / 1000))
  const chat = standIns.open('codex', { env: { CODEX_HOME: home } })
  const sent = chat.send('раз')
  await until(() => chat.all('error')[0]?.message.includes('готовит свою базу'))
  await chat.engine.stop()
  await sent
  const next = chat.turn('два')
  database.exec("UPDATE backfill_state SET status = 'complete'")
  expect(await next).toMatchObject({ status: 'ok' })
  expect(standIns.runs('codex')).toHaveLength(1)
})

test("a read-only chat switches off the user's servers and gets none of its own", async () => {
  const env = {
    AGENT_CODEX_ANSWERS: JSON.stringify({ 'config/read': { config: { mcp_servers: { db: { url: 'x' } } } } }),
  }
  await standIns.open('codex', { readOnly: true, mcpUrl: 'http://team', env }).turn('привет')
  const [{ sandbox, config }] = paramsOf('thread/start')
  expect([sandbox, config.mcp_servers, config['features.hooks']]).toEqual([
    'read-only',
    { db: { enabled: false } },
    false,
  ])
  expect(standIns.runs('codex')[0]?.args).toContain('features.plugins=false')
})

test.each([
  ['config/read', {}, 'Codex не подтвердил конфигурацию read-only'],
  ['config/read', { config: { mcp_servers: [] } }, 'Не удалось проверить конфигурацию MCP'],
  ['thread/start', {}, 'Codex не вернул идентификатор беседы'],
  [
    'thread/start',
    { thread: { id: 'a' }, approvalPolicy: 'never' },
    'Codex не подтвердил запрет записи и расширения прав',
  ],
  [
    'mcpServerStatus/list',
    { data: [{ tools: { rm: {} } }] },
    'В read-only треде доступны внешние инструменты; запуск остановлен',
  ],
])('a read-only chat does not run when %s answers %j', async (method, result, error) => {
  const chat = standIns.open('codex', {
    readOnly: true,
    env: { AGENT_CODEX_ANSWERS: JSON.stringify({ [method]: result }) },
  })
  await expect(chat.send('привет')).rejects.toThrow(error)
  expect(chat.all('turn.end')).toMatchObject([{ status: 'error', error }])
  expect([chat.engine.alive, paramsOf('turn/start')]).toEqual([false, []])
})

test('an isolated helper has a new thread for each turn, and without tools a tool ends it', async () => {
  const taskContext = { baseInstructions: 'Суди' }
  expect(() => standIns.open('codex', { taskContext })).toThrow('Изолированный помощник требует read-only')
  const chat = standIns.open('codex', { readOnly: true, toolFree: true, taskContext, sessionId: 'old' })
  await chat.turn('раз')
  expect(await chat.turn('инструмент ls')).toMatchObject({
    error: 'Общий YeltoAgent попытался использовать недоступный инструмент: commandExecution',
  })
  const started = { ...taskContext, ephemeral: true, developerInstructions: '', config: { web_search: 'disabled' } }
  expect(paramsOf('thread/start')).toMatchObject([started, started])
  const [first, second] = paramsOf('turn/start').map(({ threadId }) => threadId)
  expect(second).not.toBe(first)
  expect([paramsOf('thread/unsubscribe'), chat.engine.alive]).toEqual([[{ threadId: first }], false])
})

test('an old Codex runs once for each turn, read-only and with a warning, and resumes its thread', async () => {
  const chat = standIns.open('codex', { env: OLD })
  expect(await chat.turn('мусор; инструмент ls; ответь 42')).toMatchObject({
    status: 'ok',
    text: '42',
    usage: { inputTokens: 10 },
  })
  expect(chat.items()).toMatchObject([
    { kind: 'error', message: expect.stringMatching(/^У этой версии Codex нет интерактивных разрешений/) },
    { kind: 'tool', arg: 'ls', ok: true, output: 'ok' },
    { kind: 'text', text: '42' },
  ])
  expect((await chat.turn('дальше')).usage).toMatchObject({ inputTokens: 10, cacheReadTokens: 20, outputTokens: 5 })
  await chat.engine.waitForExit()
  const flags = '--json --skip-git-repo-check -c approval_policy="never" -c sandbox_mode="read-only" -'
  expect(standIns.runs('codex').map((run) => [run.args.join(' '), run.input()[0]?.data])).toEqual([
    [`exec ${flags}`, 'Будь краток\n\nмусор; инструмент ls; ответь 42'],
    [`exec resume ${chat.view().sessionId} ${flags}`, 'дальше'],
  ])
  expect(chat.all('turn.end')).toHaveLength(2)
})

test('an old Codex: a stop, an exit without a result, and no read-only chat', async () => {
  const chat = standIns.open('codex', { env: OLD, permissionMode: 'bypassPermissions' })
  await chat.send('спроси sleep 600')
  await until(() => chat.all('tool.start')[0])
  await chat.engine.stop()
  expect(await chat.ended()).toMatchObject({ status: 'stopped', error: undefined })
  expect(await chat.turn('выйди 0')).toMatchObject({ status: 'error', error: 'Codex не прислал результат хода' })
  expect(chat.all('error')).toEqual([])
  await expect(standIns.open('codex', { env: OLD, readOnly: true }).send('привет')).rejects.toThrow('обновите Codex')
})

test('the command line of an old Codex carries the provider and the servers', () => {
  const providerConfig = { model_provider: 'p', model_providers: { p: { args: ['x'] } } }
  const given = { providerConfig, mcpUrl: 'http://u/mcp/secret', mcpServers: { db: { url: 'v' } } }
  const options = { model: 'm', effort: 'low', permissionMode: 'bypassPermissions', env: { A: 'a' } }
  const config = withHiddenToken({ ...given, ...options } as unknown as ChatEngineConfig)
  expect(config.env).toEqual({ A: 'a', YELTO_TEAM_TOKEN: 'secret' })
  expect(execArgs(config, ['a.png']).join(' ')).toBe(
    '-c model_providers.p.args=["x"] -c model_provider="p" -c mcp_servers.db.url="v" ' +
      '-c mcp_servers.yelto_team.bearer_token_env_var="YELTO_TEAM_TOKEN" -c mcp_servers.yelto_team.url="http://u/mcp/" ' +
      'exec --json --skip-git-repo-check -c approval_policy="never" -c sandbox_mode="danger-full-access" ' +
      '-m m -c model_reasoning_effort="low" -i a.png -- -',
  )
})
