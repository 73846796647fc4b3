import { appendFileSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import Sqlite from 'better-sqlite3'
import { describe, expect, it } from 'vitest'
import { worktreesDirsOf } from '#main/base/git'
import { blocksText, HANDOFF_MARKER } from '#shared/programs/canon'
import { conversationOf, createStore, jsonLines, linesOfFile, refTo, said } from '../testing.ts'
import type { AdapterWriteRequest } from '../types.ts'
import { codexAdapter } from './adapter.ts'
import { flattenCall, flattenResult } from './format.ts'
import { codexSessionIds } from './rollouts.ts'

const ID = '01a2b3b3-52cb-7f31-a306-5a84c06ade0e'
/** The file after a step back has an id of its own. */
const FURTHER = '01a2b45b-6b7b-7a01-a6d2-f65c7a870054'

const line = (type: string, payload: object, timestamp = '2026-03-05T09:07:02.000Z') => ({ timestamp, type, payload })
const meta = (more = {}) => line('session_meta', { id: ID, cwd: '/p', model_provider: 'openai', ...more })
const item = (payload: object) => line('response_item', payload)
const message = (role: string, text: string) => item({ type: 'message', role, content: [{ type: 'input_text', text }] })
const numbered = (lines: object[], ordinals: number[]) => lines.map((each, at) => ({ ...each, ordinal: ordinals[at] }))
const kindsOf = (lines: ReturnType<typeof linesOfFile>) => lines.map(({ payload }) => payload.role ?? payload.type)

function storeWith(lines: unknown[], tail = '') {
  const store = createStore()
  const path = store.put(`sessions/2026/03/05/rollout-x-${ID}.jsonl`, jsonLines(lines) + tail)
  return { ...store, path, read: () => codexAdapter.read(refTo('codex', ID), store.ctx) }
}

const WITH_TOOL = conversationOf([
  said('user', 'что тут?'),
  said('assistant', { type: 'tool_call', callId: 'call_a.b', name: 'Bash', input: { command: 'ls' } }),
  said('user', { type: 'tool_result', callId: 'call_a.b', text: 'a.ts' }),
  said('system', { type: 'system_note', channel: 'env', text: 'linux' }),
  said('assistant', 'один файл'),
])

describe('a session in which the user went back', () => {
  const base = { thread_id: ID, end_ordinal_exclusive: 2 }
  const first = [
    meta({ history_mode: 'paginated' }),
    ...['раз', 'два', 'отменено'].map((text) => message('user', text)),
  ]
  const later = [meta({ history_mode: 'paginated', history_base: base }), message('user', 'иначе')]

  it('is read without what was taken back, and goes on in its last file', async () => {
    const { put, home, ctx, path, read } = storeWith(numbered(first, [0, 1, 2, 3]))
    const last = put(`sessions/2026/03/06/rollout-y-${ID}_${FURTHER}.jsonl`, jsonLines(numbered(later, [2, 3])))
    const texts = async () => (await read()).session.messages.map(({ blocks }) => blocksText(blocks))
    expect([await texts(), await codexAdapter.locate?.(ID, ctx)]).toEqual([['раз', 'иначе'], last])
    expect(await codexAdapter.discover(ctx)).toEqual([
      expect.objectContaining({ sessionId: ID, title: 'раз', path: last, size: readFileSync(last).length }),
    ])

    const before = readFileSync(path)
    const target = { sessionId: ID, path, cursor: {} }
    const session = conversationOf([said('user', 'дальше')])
    const written = await codexAdapter.write({ session, ctx, mode: 'append', target, appendFrom: 0 })
    expect([written.path, linesOfFile(last).map(({ ordinal }) => ordinal)]).toEqual([last, [2, 3, 4, 5, 6, 7]])
    expect([readFileSync(path).equals(before), await texts()]).toEqual([true, ['раз', 'иначе', 'дальше']])
    expect(await codexSessionIds(home)).toEqual([ID])
  })

  it('is read so too where an earlier Codex noted that in the same file, counted in prompts', async () => {
    const back = (num_turns: number) => line('event_msg', { type: 'thread_rolled_back', num_turns })
    const prompt = (text: string) => [message('user', text), message('assistant', `ответ на ${text}`)]
    const around = message('user', '<environment_context>')
    const stopped = message('user', '<turn_aborted>')
    const { read } = storeWith([
      ...[meta(), around, ...prompt('раз'), ...prompt('два'), ...prompt('три'), stopped, back(2)],
      ...[...prompt('четыре'), ...prompt('добавлено'), around, back(1), ...prompt('пять')],
    ])
    const { session } = await read()
    const texts = session.messages.filter(({ role }) => role === 'user').map(({ blocks }) => blocksText(blocks))
    expect(texts).toEqual(['раз', 'четыре', 'пять'])
    expect(session.messages.map(({ seq }) => seq)).toEqual([0, 1, 2, 3, 4, 5, 6])
  })
})

describe('reading', () => {
  it('tells the kinds of items apart, and pairs calls with their results', async () => {
    const { session } = await storeWith([
      meta({ cli_version: '0.1', git: { branch: 'main' } }),
      message('developer', '<permissions x>'),
      message('user', ' <environment_context>'),
      message('user', `${HANDOFF_MARKER} перенос`),
      message('user', 'вопрос'),
      line('event_msg', {}),
      line('turn_context', { model: 'sol', effort: 'high' }),
      item({ type: 'reasoning', summary: [{ text: 'хм' }], encrypted_content: 'secret' }),
      ...['A', 'B'].map((name) => message('assistant', flattenCall({ name }))),
      ...['of A', 'of B', 'of none'].map((text) => message('assistant', flattenResult(text))),
      item({ type: 'function_call', call_id: 'c1', name: 'find', namespace: 'mcp', arguments: '{"q":1}' }),
      item({ type: 'function_call_output', call_id: 'c1', output: { content: [{ text: 'нет' }] }, status: 'failed' }),
      item({ type: 'custom_tool_call', call_id: 'c2', name: 'exec', input: 'sleep' }),
    ]).read()
    expect(session.messages.map(({ role, handoff, blocks }) => ({ role, handoff, ...blocks[0] }))).toMatchObject([
      { role: 'system', channel: 'permissions' },
      { role: 'system', channel: 'env' },
      { role: 'user', handoff: true },
      { role: 'user', text: 'вопрос' },
      { type: 'reasoning', text: 'хм', opaque: { provider: 'codex', value: 'secret' } },
      { callId: 'codex-flat-5', name: 'A', input: {} },
      { callId: 'codex-flat-6', name: 'B' },
      { role: 'tool', callId: 'codex-flat-5', name: 'A', text: 'of A' },
      { role: 'tool', callId: 'codex-flat-6', text: 'of B' },
      { role: 'tool', callId: 'codex-flat-orphan-9' },
      { role: 'assistant', name: 'find@mcp', inputText: '{"q":1}' },
      { role: 'tool', name: 'find@mcp', text: 'нет', isError: true },
      { callId: 'c2' },
    ])
    expect(session.pending.openToolCalls).toEqual([{ callId: 'c2', name: 'exec', inputPreview: 'sleep' }])
    expect(session.meta).toMatchObject({ title: 'вопрос', model: 'sol', effort: 'high', gitBranch: 'main' })
    expect(session.report).toMatchObject({ dropped: ['codex:event_msg:1'], warnings: [] })
  })

  it('goes as far as a damaged file does, and says what it dropped', async () => {
    const lines = [message('user', 'a'), line('world', {}), item({ type: 'new' }), line('compacted', {})]
    const { read, path } = storeWith(lines, '{"type":"resp')
    const { session, cursor } = await read()
    expect(session.messages.map(({ blocks }) => blocks[0]?.type)).toEqual(['text', 'raw', 'system_note'])
    expect(session.report.dropped).toEqual([
      'codex:world:1',
      'codex:response_item:new:1',
      'codex:compacted:1',
      'codex:unparsable:1',
    ])
    expect(session.report.warnings).toEqual([
      expect.stringContaining('компакция'),
      expect.stringContaining('нет session_meta'),
    ])
    expect(cursor).toMatchObject({ bytes: readFileSync(path).lastIndexOf('\n') + 1, lines: 4 })
    await expect(codexAdapter.read(refTo('codex', 'other'), createStore().ctx)).rejects.toThrow(
      'сессия Codex other не найдена',
    )
  })
})

describe('writing', () => {
  async function create(request: Partial<AdapterWriteRequest> = {}) {
    const { ctx, home } = createStore()
    const written = await codexAdapter.write({ session: WITH_TOOL, ctx, mode: 'create', appendFrom: 0, ...request })
    return { ...written, ctx, home, lines: linesOfFile(written.path) }
  }

  it('makes a session that Codex resumes, with calls as texts', async () => {
    const { lines, sessionId, path = '', home, ctx, ...result } = await create({ handshake: HANDOFF_MARKER })
    expect(relative(home, path)).toMatch(new RegExp(`^sessions.\\d{4}.\\d\\d.\\d\\d.rollout-.+-${sessionId}\\.jsonl$`))
    const [{ timestamp, payload }, ...body] = lines
    expect(Object.entries(payload)).toEqual(
      Object.entries({
        id: sessionId,
        session_id: sessionId,
        timestamp,
        cwd: '/p',
        originator: 'yeltocode',
        cli_version: '0.147.0',
        model_provider: 'openai',
        source: 'cli',
        history_mode: 'legacy',
      }),
    )
    const shown = [
      ['user', HANDOFF_MARKER],
      ['user', 'что тут?'],
      ['assistant', '[external_agent_tool_call: Bash]\ninput: {"command":"ls"}\n[/external_agent_tool_call]'],
      ['assistant', '[external_agent_tool_result]\na.ts\n[/external_agent_tool_result]'],
      ['assistant', 'один файл'],
    ]
    expect(body).toMatchObject(
      shown.flatMap(([role, text]) => [
        {
          timestamp,
          type: 'event_msg',
          payload: { type: role === 'user' ? 'user_message' : 'agent_message', message: text },
        },
        { timestamp, type: 'response_item', payload: { role, content: [{ text }] } },
      ]),
    )
    const warnings = ['системные врезки не переносятся: 1 (Codex создаст свои)']
    expect(result).toMatchObject({ written: 4, cursor: { lines: 11 }, warnings })
    expect(codexAdapter.existsSync(sessionId, ctx)).toBe(true)
  })

  it('keeps calls as calls, and leaves out what is only shown, when asked to', async () => {
    const { lines } = await create({ options: { structuredTools: true, prettyTranscript: false } })
    expect(kindsOf(lines.slice(1))).toEqual(['user', 'function_call', 'function_call_output', 'assistant'])
    expect(lines.slice(2, 4).map(({ payload }) => payload)).toEqual([
      { type: 'function_call', id: 'fc_a_b', name: 'Bash', arguments: '{"command":"ls"}', call_id: 'call_a_b' },
      { type: 'function_call_output', id: 'fco_a_b', call_id: 'call_a_b', output: 'a.ts' },
    ])
  })

  it("copies Codex's own lines without their numbers, but not to another account", async () => {
    const own = [
      meta(),
      message('user', 'a'),
      item({ type: 'reasoning', encrypted_content: 's' }),
      line('compacted', {}),
    ]
    const { session } = await storeWith(numbered(own, [0, 1, 2, 3])).read()
    const { lines } = await create({ session })
    expect(kindsOf(lines.slice(1))).toEqual(['user_message', 'user', 'reasoning'])
    expect(lines[3]).toEqual({ ...own[2], timestamp: lines[0].timestamp })
    const rebuilt = await create({ session, options: { rawFirst: false } })
    expect([rebuilt.lines.length, rebuilt.warnings[0]]).toEqual([3, 'рассуждения не переносятся: 1 блок'])
  })

  const append = ({ ctx }: ReturnType<typeof createStore>) =>
    codexAdapter.write({
      session: WITH_TOOL,
      ctx,
      mode: 'append',
      target: { sessionId: ID, cursor: { lines: 3 } },
      appendFrom: 4,
      handshake: HANDOFF_MARKER,
    })
  const PAGINATED = [meta({ history_mode: 'paginated' }), message('user', 'a'), message('assistant', 'b')]

  it('adds to a session, and begins a new one when that is gone', async () => {
    const store = storeWith([meta()], JSON.stringify(message('user', 'a')))
    const warnings = ['файл сессии не заканчивался переводом строки — добавлен перед дозаписью']
    expect(await append(store)).toMatchObject({ sessionId: ID, written: 1, cursor: { lines: 7 }, warnings })
    const texts = (await store.read()).session.messages.map(({ blocks }) => blocksText(blocks))
    expect(texts).toEqual(['a', HANDOFF_MARKER, 'один файл'])

    const anew = await append(createStore())
    expect([anew.sessionId === ID, anew.written, anew.warnings[0]]).toEqual([
      false,
      4,
      expect.stringContaining('не найден'),
    ])
  })

  it('frames turns and numbers on in a paginated file', async () => {
    const store = storeWith(numbered(PAGINATED, [0, 1, 2]))
    await append(store)
    const added = linesOfFile(store.path).slice(3)
    expect(kindsOf(added)).toEqual([
      'task_started',
      'item_completed',
      'user',
      'assistant',
      'item_completed',
      'task_complete',
    ])
    expect(added.map(({ ordinal }) => ordinal)).toEqual([3, 4, 5, 6, 7, 8])
    const { turn_id } = added[0].payload
    expect(added[4].payload).toMatchObject({ thread_id: ID, turn_id, item: { type: 'AgentMessage' } })
    expect(added[5].payload).toMatchObject({ turn_id, last_agent_message: 'один файл' })
  })

  it.each([[[0, 1, 3]], [[0, 1, 1]], [[1, 2, 3]], [[0, 1]]])(
    'leaves a file with the numbers %j alone',
    async (ordinals) => {
      const store = storeWith(numbered(PAGINATED, ordinals))
      const before = readFileSync(store.path, 'utf8')
      await expect(append(store)).rejects.toThrow('История Codex содержит повреждённую нумерацию; дозапись отменена')
      expect(readFileSync(store.path, 'utf8')).toBe(before)
    },
  )
})

it('lists the sessions of a folder and its worktrees under the best name that Codex has for each', async () => {
  const { ctx, home, put } = createStore()
  let day = 0
  const session = (id: string, payload: object, ...lines: object[]) =>
    put(
      `sessions/rollout-${id}.jsonl`,
      jsonLines([meta({ id, ...payload }), ...lines, { timestamp: `2026-04-0${++day}T00:00:00Z` }]),
    )
  session('indexed', {}, message('user', '# AGENTS.md'), message('user', 'первый'))
  session('stored', { cwd: '/p-worktrees/a' })
  session('handed', {}, message('user', HANDOFF_MARKER), message('user', 'перенесённый'))
  session('deep', {}, message('developer', 'x'.repeat(300_000)), message('user', 'глубоко'))
  session('headless', { source: 'exec', cwd: join(worktreesDirsOf('/p')[1], 'a') })
  const inTask = { cwd: '/p-worktrees/t-0123456789ab', git: { branch: 'yelto/task-01234567' } }
  session('task', { ...inTask, originator: 'yeltocode', source: 'vscode' })
  session('review', { ...inTask, source: 'cli' }, message('user', 'проверь'))
  session('elsewhere', { cwd: '/pq' })
  put('sessions/rollout-foreign.jsonl', jsonLines([message('user', 'без заголовка файла')]))
  const empty = put('sessions/rollout-late.jsonl', '')
  const index = put('session_index.jsonl', jsonLines([{ id: 'indexed', thread_name: ' Из  индекса ' }]))
  const db = new Sqlite(join(home, 'state_5.sqlite'))
  db.exec(`CREATE TABLE threads (id, title); INSERT INTO threads VALUES
    ('indexed', 'Старое'), ('stored', 'Из базы'), ('handed', '${HANDOFF_MARKER} перенос')`)
  db.close()

  const rows = async () =>
    (await codexAdapter.discover(ctx)).map(({ sessionId, title, preview, background }) => [
      sessionId,
      title,
      preview ?? background,
    ])
  expect(await rows()).toEqual([
    ['review', 'проверь', undefined],
    ['task', '(без заголовка)', true],
    ['headless', '(без заголовка)', true],
    ['deep', 'глубоко', undefined],
    ['handed', 'перенесённый', undefined],
    ['stored', 'Из базы', undefined],
    ['indexed', 'Из индекса', 'первый'],
  ])
  expect(await codexAdapter.discover(ctx, { all: true, limit: 1 })).toMatchObject([
    { sessionId: 'elsewhere', cwd: '/pq' },
  ])

  appendFileSync(empty, jsonLines([meta({ id: 'late' })]))
  appendFileSync(index, jsonLines([{ id: 'late', thread_name: 'Поздняя' }]))
  expect((await rows()).slice(-2).map(([, title]) => title)).toEqual(['Из индекса', 'Поздняя'])
})

it('is available where its program is', async () => {
  const { ctx } = createStore()
  expect(await codexAdapter.probe({ ...ctx, cmd: `"${process.execPath}" --x` })).toEqual({
    available: true,
    version: '0.147.0',
  })
  const note = 'не нашёл «no-such-codex» в PATH — перенос в Codex недоступен'
  expect(await codexAdapter.probe({ ...ctx, cmd: 'no-such-codex --x' })).toMatchObject({ available: false, note })
})
