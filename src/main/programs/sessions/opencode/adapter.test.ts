import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import { folderOutsideProjects } from '#main/base/platform'
import { blocksText, HANDOFF_MARKER } from '#shared/programs/canon'
import { agentsFolder } from '../../../../../tests/agents/home.ts'
import { conversationOf, createStore, refTo, said } from '../testing.ts'
import type { AdapterWriteRequest } from '../types.ts'
import { opencodeAdapter } from './adapter.ts'
import { entriesOf } from './entries.ts'
import { parseExport } from './reader.ts'

const ID = 'ses_0123456789abABCDEFGHIJKLMN'
const SESSION = conversationOf([said('user', 'вопрос'), said('assistant', 'ответ'), said('user', 'ещё')])

afterEach(() => vi.unstubAllEnvs())

/** The stand-in in a home of its own; `script` runs before it, and may end the run. */
function install(version: string, { script = '', model = 'local/mine' } = {}) {
  const { home, put } = createStore()
  const temp = join(home, 'tmp')
  mkdirSync(temp)
  vi.stubEnv('TMPDIR', temp)
  const cmd = put('opencode', `#!/bin/sh\necho "$*" >> "$HOME/asked"\n${script}\nexec '${agentsFolder}opencode' "$@"\n`)
  chmodSync(cmd, 0o755)
  put('config/opencode/opencode.json', JSON.stringify({ model: model || undefined }))
  const env = {
    HOME: home,
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CONFIG_HOME: join(home, 'config'),
    AGENT_OPENCODE_VERSION: version,
  }
  const ctx = { home: join(home, 'data', 'opencode'), cwd: home, cmd, env }
  return {
    ctx,
    write: (request: Partial<AdapterWriteRequest> = {}) =>
      opencodeAdapter.write({ session: SESSION, ctx, mode: 'create', appendFrom: 0, ...request }),
    read: async (id: string) => (await opencodeAdapter.read(refTo('opencode', id), ctx)).session,
    // biome-ignore lint/suspicious/noExplicitAny: the two versions store messages of different shapes
    amend(id: string, change: (stored: { messages: any[] }) => object) {
      const file = join(ctx.home, 'sessions', `${id}.json`)
      const stored = JSON.parse(readFileSync(file, 'utf8'))
      writeFileSync(file, JSON.stringify({ ...stored, info: { ...stored.info, ...change(stored) } }))
    },
    asked: () => readFileSync(join(home, 'asked'), 'utf8'),
    leftovers: () => readdirSync(temp),
  }
}

describe.skipIf(process.platform === 'win32')('through the program', () => {
  it('reads a conversation whose folder is gone', async () => {
    const { ctx, write } = install('1.18.18')
    const { sessionId } = await write()
    const gone = { ...ctx, cwd: join(ctx.cwd, 'gone') }
    const { session } = await opencodeAdapter.read(refTo('opencode', sessionId), gone)
    expect(session.messages).toHaveLength(3)
  })

  it('starts 1.x in a stranger’s project only for an import, and not beside packages that came with it', async () => {
    const { ctx, write } = install('1.18.18', { script: 'pwd >> "$HOME/places"' })
    const { root, git } = initRepo(join(ctx.cwd, 'project'), { '.gitignore': 'node_modules\n' })
    const place = { ...ctx, cwd: root }
    mkdirSync(join(root, 'node_modules/esprima'), { recursive: true })
    writeFileSync(join(root, 'node_modules/esprima/index.js'), '')
    const { sessionId } = await write({ ctx: place }) // the user has installed them
    git('add', '-f', 'node_modules')
    await expect(write({ ctx: place })).rejects.toThrow('доверие к ней не подтверждено')
    expect(await opencodeAdapter.discover(place)).toMatchObject([{ sessionId }])
    expect((await opencodeAdapter.read(refTo('opencode', sessionId), place)).session.messages).toHaveLength(3)
    const places = readFileSync(join(ctx.cwd, 'places'), 'utf8').split('\n')
    expect(places.filter((each) => each.startsWith(root))).toEqual([root])
    expect(readdirSync(await folderOutsideProjects())).toEqual([])
  })

  it('keeps every subcommand off the network', async () => {
    const script = '[ "$OPENCODE_DISABLE_MODELS_FETCH" ] || echo online >> "$HOME/asked"'
    const { write, asked } = install('1.18.18', { script })
    await write()
    expect(asked()).not.toContain('online')
  })

  it.each([
    ['1.18.18', true],
    ['2.0.29', false],
  ])('%s takes a conversation for the configured model, lists it and gives it back', async (version, appends) => {
    const { ctx, write, read, leftovers } = install(version)
    expect(await opencodeAdapter.probe(ctx)).toEqual({
      available: true,
      version,
      note: expect.stringContaining('стор ещё'),
    })
    const long = 'я'.repeat(100_000)
    const first = await write({
      session: conversationOf(SESSION.messages.slice(0, 2)),
      handshake: `${HANDOFF_MARKER}${long}`,
    })
    expect(first).toMatchObject({
      written: 3,
      warnings: ['модель беседы заменена на доступную в opencode: local/mine'],
    })
    expect(await read(first.sessionId)).toMatchObject({
      conversationId: 'c_1',
      meta: { title: 'Вход', cwd: ctx.cwd, model: 'mine', modelProvider: 'local' },
      messages: [{ handoff: true }, { role: 'user' }, { role: 'assistant' }],
    })
    expect((await read(first.sessionId)).meta.cliVersion).not.toBe('0.0.0')

    const second = await write({ mode: 'append', target: { sessionId: first.sessionId, cursor: {} }, appendFrom: 2 })
    expect([second.sessionId === first.sessionId, second.written]).toEqual([appends, appends ? 1 : 3])
    const { messages } = await read(second.sessionId)
    expect(messages.filter(({ handoff }) => !handoff).map(({ blocks }) => blocksText(blocks))).toEqual([
      'вопрос',
      'ответ',
      'ещё',
    ])

    const elsewhere = { ...ctx, cwd: join(ctx.cwd, 'tmp') }
    expect(await opencodeAdapter.discover(elsewhere)).toEqual([])
    const all = await opencodeAdapter.discover(elsewhere, { all: true })
    expect(all).toMatchObject(Array(appends ? 1 : 2).fill({ title: 'Вход', cwd: ctx.cwd, mtime: 1 }))
    expect(leftovers()).toEqual([])
  })

  it.each(['1.18.18', '2.0.29'])('%s gives back nothing that "/undo" has taken back', async (version) => {
    const { ctx, write, amend } = install(version)
    const { sessionId } = await write()
    amend(sessionId, ({ messages }) => ({ revert: { messageID: messages.at(-1).info?.id ?? messages.at(-1).id } }))
    const { session, takesNoMore } = await opencodeAdapter.read(refTo('opencode', sessionId), ctx)
    expect(session.messages.map(({ blocks }) => blocksText(blocks))).toEqual(['вопрос', 'ответ'])
    expect(takesNoMore).toBe(true)
  })

  it('lists the session of a helper as a run without a human', async () => {
    const { ctx, write, amend } = install('2.0.29')
    const [parent, helper] = [await write(), await write()]
    amend(helper.sessionId, () => ({ parentID: parent.sessionId }))
    const all = await opencodeAdapter.discover(ctx, { all: true })
    expect(all.filter(({ background }) => background)).toMatchObject([{ sessionId: helper.sessionId }])
  })

  it.each([
    ['no model', '', {}, undefined],
    ["the hosted model's name from another program", '', { model: 'big-pickle', modelProvider: 'x' }, undefined],
    [
      "the conversation's own in OpenCode",
      'local/mine',
      { sourceProvider: 'opencode', model: 'big-pickle', modelProvider: 'opencode' },
      'big-pickle',
    ],
  ] as const)('names a hosted model only by the choice of the user: %s', async (_case, model, meta, expected) => {
    const { write, read } = install('2.0.29', { model })
    const { sessionId, warnings } = await write({ session: conversationOf(SESSION.messages, meta) })
    expect((await read(sessionId)).meta.model).toBe(expected)
    expect(warnings).toEqual(expected ? [] : [expect.stringContaining('выберите модель')])
  })

  it.each([
    ['exit 0', /^opencode session import не подтвердил импорт ses_\w{26} \(такая беседа уже есть\?\)$/, 1, false],
    ['echo сбой >&2; exit 3', /^opencode session import завершился с кодом 3: сбой$/, 3, true],
  ])('an import that ends with "%s" fails', async (ending, message, exitCode, deletes) => {
    const { write, asked, leftovers } = install('2.0.29', { script: `if [ "$2" = import ]; then ${ending}; fi` })
    await expect(write()).rejects.toMatchObject({
      name: 'OpencodeImportError',
      message: expect.stringMatching(message),
      exitCode,
    })
    expect([asked().includes('session delete'), leftovers()]).toEqual([deletes, []])
  })

  it('lists by the plain command when the API does not answer, and says why a command failed', async () => {
    const { ctx, write, read } = install('2.0.29', { script: `case "$*" in *session.list) echo '{}'; exit;; esac` })
    const { sessionId } = await write()
    expect(await opencodeAdapter.discover(ctx, { all: true })).toMatchObject([{ sessionId }])
    await expect(read(ID)).rejects.toThrow('opencode session export завершился с кодом 1: Session not found')
    await expect(read('--help')).rejects.toThrow('недопустимый id сессии opencode: --help')
    const missing = { ...ctx, cmd: 'no-such-opencode' }
    expect(await opencodeAdapter.discover(missing)).toEqual([])
    await expect(write({ ctx: missing })).rejects.toMatchObject({ exitCode: 127 })
  })
})

it('opens a session by a command into which no other id gets', () => {
  const { ctx } = createStore()
  const patch = { agent: 'custom', engineId: 'opencode', agentSessionId: ID, resume: false }
  expect(opencodeAdapter.resumeSpec(ID, ctx)).toEqual({ ...patch, customCommand: `opencode --session "${ID}"` })
  expect(() => opencodeAdapter.resumeSpec('ses_a"; rm', ctx)).toThrow('недопустимый id')
})

describe('the messages of an import', () => {
  const entries = (messages: Parameters<typeof conversationOf>[0], options = {}) =>
    entriesOf(conversationOf(messages), { sessionId: ID, ...options }).entries

  it('have ids and rising times that a second import repeats', () => {
    const early = { ...said('user', 'a'), ts: 1_699_999_999_000 }
    const known = { ...said('assistant', 'b'), id: 'm_00000000000000000001', ts: 1_700_000_000_000 }
    expect(entries([known]).map(({ id }) => id)).toEqual([expect.any(String), 'msg_bcfe56801000ejmzKO2JZPQqY2'])
    const [prompt, answer] = entries([early, known])
    expect(entries([early, known], { from: 1 })).toEqual([answer])
    expect(answer?.parentId).toBe(prompt?.id)
    const falling = [1000, 1000, 900].map((ts) => ({ ...said('user', 'a'), ts }))
    expect(entries(falling, { handshake: 'h' }).map(({ time }) => time)).toEqual([1000, 1001, 1002, 1003])
  })

  it('are texts, and begin with a prompt', () => {
    const written = entries([
      said('system', { type: 'system_note', channel: 'env', text: 'окружение Codex' }),
      said('assistant', { type: 'reasoning', text: 'хм' }),
      said('assistant', 'зову', { type: 'tool_call', callId: 'c', name: 'Bash', inputText: 'x'.repeat(3000) }),
      // Claude Code records both in the user's name.
      said('user', { type: 'tool_result', callId: 'c', text: 'ok' }, 'стоп'),
      said('user', { type: 'attachment', kind: 'image', path: 'data:image/png;base64,AA', placeholder: '[вложение]' }),
    ])
    expect(written.map(({ role, text }) => [role, text.replace('x'.repeat(2000), 'X')])).toEqual([
      ['user', '(перенесённая беседа)'],
      ['assistant', 'зову\n\n[external_agent_tool_call: Bash]\nX\n…[урезано 1000 симв.]\n[/external_agent_tool_call]'],
      ['assistant', '[external_agent_tool_result]\nok\n[/external_agent_tool_result]'],
      ['user', 'стоп'],
      ['user', '[вложение]'],
    ])
  })
})

it('reads the exports of both versions, whatever they hold', async () => {
  const tool = (callID: string, state: object) => ({ type: 'tool', callID, tool: 'bash', state })
  const parts = [
    { type: 'step-start' },
    { type: 'text', text: 'скрыто', ignored: true },
    'мусор',
    tool('a', { status: 'completed', output: { n: 1 } }),
    tool('b', { status: 'error', error: 'нет прав' }),
    tool('c', { status: 'running', input: { command: 'sleep' } }),
    { type: 'file', mime: 'image/png', filename: 'b.png', url: 'data:image/png;base64,BB' },
    { type: 'step-finish' },
    { type: 'patch', hash: 'a', files: ['/a.ts'] },
  ]
  const failed = {
    type: 'tool',
    id: 'd',
    name: 'shell',
    state: { status: 'error', content: [], error: { message: 'сбой' } },
  }
  const messages = [
    { info: { id: '1', role: 'assistant' }, parts },
    { info: { role: 'system' } },
    null,
    {
      type: 'user',
      text: 'вот',
      files: [{ mime: 'image/png', name: 'a.png', data: 'AA', source: { uri: 'file:///a' } }],
    },
    { type: 'idle' },
    { type: 'x' },
    { type: 'x' },
    { type: 'assistant', content: [failed] },
    { info: { role: 'user' }, parts: [{ type: 'compaction', auto: true }] },
    { info: { role: 'user' }, parts: [{ type: 'subtask', prompt: 'проверь', agent: 'review' }] },
  ]
  const session = await parseExport({ info: { id: ID, model: { modelID: 'm' } }, messages }, '/p')
  expect(session.messages.map(({ blocks }) => blocksText(blocks))).toEqual([
    'bash\n{"n":1}\nbash\nнет прав\nbash: {"command":"sleep"}\n[вложение: b.png]',
    'вот\n[вложение: a.png]',
    'shell\nсбой',
    'OpenCode сжал контекст: дальше его сводка',
    'проверь',
  ])
  expect(session.messages.map(({ role }) => role)).toEqual(['assistant', 'user', 'assistant', 'system', 'user'])
  const pictures = session.messages.flatMap(({ blocks }) => blocks.filter((block) => block.type === 'attachment'))
  expect(pictures).toMatchObject(['BB', 'AA'].map((data) => ({ kind: 'image', url: `data:image/png;base64,${data}` })))
  expect(session.messages[2]?.blocks[1]).toMatchObject({ callId: 'd', isError: true })
  expect(session.pending.openToolCalls).toEqual([
    { callId: 'c', name: 'bash', inputPreview: 'bash: {"command":"sleep"}' },
  ])
  expect(session).toMatchObject({
    meta: { cwd: '/p', model: 'm' },
    report: { dropped: ['opencode-x:2'] },
  })
  expect((await parseExport('не запись', '/p')).messages).toEqual([])
})
