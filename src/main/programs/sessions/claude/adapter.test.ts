import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import { worktreesDirsOf } from '#main/base/git'
import { dataUrl } from '#shared/platform'
import { blocksText, type CanonSession, HANDOFF_MARKER, sealOpenToolCalls } from '#shared/programs/canon'
import { conversationOf, createStore, jsonLines, linesOfFile, refTo, said } from '../testing.ts'
import { claudeAdapter } from './adapter.ts'
import { projectKey } from './project-key.ts'
import { cleanClaudeTitle } from './titles.ts'

const ID = '11111111-2222-4333-8444-555555555555'
const TIME = '2026-03-05T09:07:02.000Z'

const user = (uuid: string, parentUuid: string | null, content: unknown = uuid, more = {}) => ({
  type: 'user',
  uuid,
  parentUuid,
  timestamp: TIME,
  message: { role: 'user', content },
  ...more,
})
const answer = (uuid: string, parentUuid: string, id: string, block: object = { type: 'text', text: uuid }) => ({
  type: 'assistant',
  uuid,
  parentUuid,
  timestamp: TIME,
  message: { id, model: 'opus', content: [block] },
})
const use = (id: string) => ({ type: 'tool_use', id, name: id })
const result = (id: string) => [{ type: 'tool_result', tool_use_id: id, content: `of ${id}` }]
const queued = (uuid: string, parentUuid: string, more: object) => ({
  type: 'attachment',
  uuid,
  parentUuid,
  attachment: { type: 'queued_command', ...more },
})
const queue = (operation: string, content?: string) => ({ type: 'queue-operation', operation, content })

async function read(records: unknown[], tail = '') {
  const store = createStore()
  const path = store.put(`projects/-p/${ID}.jsonl`, jsonLines(records) + tail)
  return { ...store, path, ...(await claudeAdapter.read(refTo('claude', ID), store.ctx)) }
}
const textsOf = ({ messages }: CanonSession) => messages.map(({ blocks }) => blocksText(blocks))

describe('reading', () => {
  /** `anchorUuid`: after which record "a" and "b" stay as they are */
  const compacted = (anchorUuid: string, more = {}) => {
    const compactMetadata = { preservedMessages: { anchorUuid, uuids: ['a', 'b'] } }
    return { type: 'system', subtype: 'compact_boundary', uuid: 'c', compactMetadata, ...more }
  }
  it.each([
    ['an edited prompt', [user('a', null), user('old', 'a'), user('new', 'a')], ['a', 'new'], ['unchained:1']],
    [
      'records that are only passed through',
      [
        user('a', null),
        user('m', 'a', 'm', { isMeta: true }),
        { type: 'system', uuid: 's', parentUuid: 'm' },
        user('b', 's'),
        user('side', null, 'side', { isSidechain: true }),
      ],
      ['a', 'b'],
      ['isMeta:1', 'system:1', 'sidechain-record:1'],
    ],
    [
      'commands: those that the program settles itself are nobody’s words',
      [
        user('a', null),
        user('c', 'a', '<command-name>/compact</command-name>\n<command-args></command-args>'),
        user('o', 'c', '<local-command-stdout>\x1b[2mCompacted\x1b[22m</local-command-stdout>'),
        user(
          'p',
          'o',
          '<command-message>fix</command-message>\n<command-name>/fix</command-name>\n<command-args>the login</command-args>',
        ),
      ],
      ['a', '/fix the login'],
      ['local-command:2'],
    ],
    [
      'a prompt that was taken up within the turn, a paste, and what a task in the background told',
      [
        user('a', null, 'Разбери:\n<pasted_content id="4604">\nраз\nдва\n</pasted_content id="4604">\nи почини'),
        answer('x', 'a', '1', use('t')),
        user('r', 'x', result('t')),
        queued('q', 'r', { prompt: 'и базу не трогай', commandMode: 'prompt', origin: { kind: 'human' } }),
        queued('n', 'q', { prompt: '<task-notification>', commandMode: 'task-notification' }),
        user('t', 'n', '<task-notification>\nготово'),
        answer('y', 't', '2'),
      ],
      ['Разбери:\nраз\nдва\nи почини', 't', 'of t', 'и базу не трогай', '<task-notification>\nготово', 'y'],
      ['attachment:1'],
    ],
    [
      'an answer in several records',
      [user('a', null), answer('x', 'a', '1'), answer('y', 'x', '1'), user('b', 'y'), answer('z', 'b', '1')],
      ['a', 'x\ny', 'b', 'z'],
      [],
    ],
    [
      'calls that ran side by side',
      [
        user('a', null),
        answer('u1', 'a', '1', use('t1')),
        answer('u2', 'u1', '1', use('t2')),
        answer('u3', 'u2', '1', use('t3')),
        user('r3', 'u3', result('t3')),
        user('r1', 'u1', result('t1')),
        user('r2', 'u2', result('t2')),
        answer('end', 'r2', '2'),
      ],
      ['a', 't1\nt2\nt3', 'of t1', 'of t3', 'of t2', 'end'],
      [],
    ],
    [
      'what a compaction preserved',
      [
        user('early', null),
        user('a', 'early'),
        user('b', 'a'),
        compacted('summary'),
        user('summary', 'c'),
        user('later', 'summary'),
      ],
      ['summary', 'a', 'b', 'later'],
      ['unchained:1', 'system:1'],
    ],
    [
      'a step back to among what a compaction preserved',
      [user('a', null), user('b', 'a'), compacted('summary'), user('summary', 'c'), user('later', 'a')],
      ['summary', 'a', 'later'],
      ['unchained:1', 'system:1'],
    ],
    [
      'a compaction of all that followed',
      [
        user('a', null),
        user('b', 'a'),
        user('long', 'b'),
        compacted('c'),
        user('summary', 'c'),
        user('later', 'summary'),
      ],
      ['a', 'b', 'summary', 'later'],
      ['unchained:1', 'system:1'],
    ],
    ['parents in a circle', [user('a', 'b'), user('b', 'a')], ['a', 'b'], []],
    ['no ids', [user('', null, 'a'), user('', null, 'b')], ['a', 'b'], []],
    ['nothing', [], [], []],
  ])('%s', async (_case, records, texts, dropped) => {
    const { session } = await read(records)
    expect([textsOf(session), session.report.dropped]).toEqual([texts, dropped])
  })

  const boundary = compacted('summary', { logicalParentUuid: 'early' })
  it.each([
    ['', [user('b', 'a'), boundary, user('summary', 'c'), user('later', 'summary')], ['b', 'summary', 'later']],
    [
      ' that kept a record which came after it',
      [boundary, user('summary', 'c'), user('b', 'summary'), user('later', 'b')],
      ['summary', 'b', 'later'],
    ],
  ])('tells on request also what was said before a compaction%s', async (_, records, texts) => {
    const { ctx } = await read([user('early', null), user('a', 'early'), ...records])
    const { session } = await claudeAdapter.read(refTo('claude', ID), ctx, undefined, { beforeSummary: true })
    expect(textsOf(session)).toEqual(['early', 'a', ...texts])
  })

  it('goes as far as a damaged transcript does, through a line of 20 MB, and says what it dropped', async () => {
    const huge = 'x'.repeat(20_000_000)
    const records = [user('a', null), 'не JSON', { type: 'new-kind' }, {}, user('b', 'a', huge), user('c', 'b')]
    const { session } = await read(records, JSON.stringify(user('d', 'c')).slice(0, -9))
    expect(textsOf(session).map((text) => (text === huge ? 'huge' : text))).toEqual(['a', 'huge', 'c'])
    expect(session.report.dropped).toEqual(['unparsable:2', 'new-kind:1', 'untyped:1'])
  })

  it('tells what was open, with ids that stay the same', async () => {
    const uuid = 'aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee'
    const { session, cursor, ctx, put, path } = await read([
      queue('enqueue', 'forgotten when the program was ended'),
      queue('enqueue', 'taken'),
      queue('dequeue'),
      user(uuid, null, ' Почини\n вход', { cwd: '/q' }),
      answer('u', uuid, '1', { ...use('t'), input: { command: 'ls' } }),
      queue('enqueue', 'A'),
      queue('enqueue', 'B'),
      queue('enqueue', 'C'),
      queue('remove', 'B'),
    ])
    expect(session.messages[0]?.id).toBe('m_0ef4f3f1af44d19cb9c7')
    expect(session.meta).toMatchObject({ title: 'Почини вход', cwd: '/q', model: 'opus', updatedAt: Date.parse(TIME) })
    expect(session.pending).toEqual({
      openToolCalls: [{ callId: 't', name: 't', inputPreview: '{"command":"ls"}' }],
      queuedUserMessages: ['A', 'C'],
    })
    expect(cursor).toMatchObject({ bytes: readFileSync(path).length, lines: 9, lastNativeId: 'u' })

    put(`projects/-p/${ID}/subagents/one.jsonl`, '')
    const again = (await claudeAdapter.read(refTo('claude', ID), ctx, { bytes: 1e6 }, { keepRaw: false })).session
    expect(again.messages.map(({ id, origin }) => [id, origin.raw])).toEqual(
      session.messages.map(({ id }) => [id, undefined]),
    )
    expect(again.report.dropped).toContain('sidechains:1')
    expect(again.report.warnings).toEqual(['файл транскрипта усечён с прошлого чтения — перечитан целиком'])
  })
})

describe('writing', () => {
  it('hands over pictures as the model service takes them, and names one that it never would', async () => {
    const { ctx } = createStore()
    const picture = (bytes: Buffer) =>
      ({ type: 'attachment', kind: 'image', url: dataUrl('image/png', bytes), placeholder: '[изображение]' }) as const
    const made = (width: number, height: number, noise?: 'gaussian') =>
      sharp({ create: { width, height, channels: 3, background: 'red', ...(noise && { noise: { type: noise } }) } })
    const pictures = [
      await made(20, 10).webp().toBuffer(),
      await made(30, 9000).png().toBuffer(),
      await made(1500, 1500, 'gaussian').png().toBuffer(),
      Buffer.from('BM, as another program has it'),
    ]
    const session = conversationOf([said('user', 'смотри', ...pictures.map(picture))])
    const { path, warnings } = await claudeAdapter.write({ session, ctx, mode: 'create', appendFrom: 0 })
    const [text, ...images] = linesOfFile(path)[0].message.content
    expect(text).toEqual({ type: 'text', text: 'смотри\n\n[изображение]' })
    const seen = images.map(async ({ source }: { source: { media_type: string; data: string } }) => {
      expect(source.data.length).toBeLessThan(5_242_880)
      const { format, width, height } = await sharp(Buffer.from(source.data, 'base64')).metadata()
      return [source.media_type, format, width, height]
    })
    expect(await Promise.all(seen)).toEqual([
      ['image/webp', 'webp', 20, 10],
      ['image/jpeg', 'jpeg', 7, 2000],
      ['image/jpeg', 'jpeg', 1500, 1500],
    ])
    expect(warnings).toEqual([expect.stringContaining('картинка не перенесена')])
  })

  it("makes one chain of another program's conversation, behind the hand-off text", async () => {
    const { ctx, home } = createStore()
    const call = { type: 'tool_call', callId: 'fn.bash:0', name: 'bash@mcp', inputText: 'ls' } as const
    const session = conversationOf([
      said('user', 'смотри', { type: 'attachment', kind: 'image', url: 'https://x.test/a.png', placeholder: '' }),
      said('assistant', { type: 'reasoning', text: 'думаю' }, call, {
        type: 'tool_result',
        callId: call.callId,
        text: '',
      }),
      said('assistant', 'готово', { type: 'raw', providerType: 'step', payload: { type: 'step' } }),
    ])
    const written = await claudeAdapter.write({ session, ctx, mode: 'create', appendFrom: 0, handshake: 'перенос' })
    const { sessionId } = written
    expect(written).toMatchObject({ path: join(home, 'projects/-p', `${sessionId}.jsonl`), written: 4 })
    expect(written.warnings).toEqual(['блок step не перенесён в claude'])

    const ref = { provider: 'claude', sessionId, title: '', cwd: '/p', mtime: 0, size: 0 } as const
    expect((await claudeAdapter.read(ref, ctx)).session.meta.cliVersion).toBeUndefined()
    const records = linesOfFile(written.path)
    const last = records.pop()
    expect(records.pop()).toEqual({ type: 'ai-title', aiTitle: 'Вход', sessionId })
    expect(records[0]).toMatchObject({ type: 'user', version: 'yelto', sessionId, cwd: '/p' })
    expect(records.map(({ parentUuid }) => parentUuid)).toEqual([null, ...records.slice(0, -1).map(({ uuid }) => uuid)])
    expect(last).toMatchObject({ type: 'last-prompt', lastPrompt: 'смотри', leafUuid: records.at(-1).uuid })
    const text = (words: string) => ({ type: 'text', text: words })
    expect(records.map(({ type, message }) => [type, message.content])).toEqual([
      ['user', `${HANDOFF_MARKER}\n\nперенос`],
      ['user', [text('смотри'), { type: 'image', source: { type: 'url', url: 'https://x.test/a.png' } }]],
      ['assistant', [text('думаю'), { type: 'tool_use', id: 'fn_bash_0', name: 'bash_mcp', input: { input: 'ls' } }]],
      ['user', [{ type: 'tool_result', tool_use_id: 'fn_bash_0', content: '(нет вывода)' }]],
      ['assistant', [text('готово')]],
    ])
    const back = (await claudeAdapter.read(refTo('claude', sessionId), ctx)).session
    expect([back.messages[0]?.handoff, back.meta.title]).toEqual([true, 'Вход'])
    expect(claudeAdapter.existsSync(sessionId, { ...ctx, cwd: '/elsewhere' })).toBe(true)
  })

  it('keeps calls that were made together in one answer, though only the first has got its result', async () => {
    const { ctx } = createStore()
    const call = (callId: string) => said('assistant', { type: 'tool_call', callId, name: 'bash' })
    const given = said('tool', { type: 'tool_result', callId: 'a', text: 'вывод' })
    const cutOff = conversationOf([
      call('a'),
      call('b'),
      call('c'),
      given,
      said('user', 'дальше'),
      said('assistant', 'да'),
    ])
    const session = sealOpenToolCalls(cutOff)
    const { path } = await claudeAdapter.write({ session, ctx, mode: 'create', appendFrom: 0 })
    const answers = linesOfFile(path).filter(({ type }) => type === 'assistant')
    const [together, , , next] = answers.map(({ message }) => message.id)
    expect(answers.map(({ message }) => message.id)).toEqual([together, together, together, next])
    expect([together, next]).toEqual([expect.any(String), expect.not.stringMatching(together)])
  })

  it('copies its own records, unless they were cut on the way, and leaves the source alone', async () => {
    const thinking = { type: 'thinking', thinking: 'хм', signature: 'sig' }
    const own = [user('a', null, 'a', { mine: 1 }), answer('x', 'a', '1', thinking), user('r', 'x', result('t'))]
    const { session, ctx, path } = await read(own)
    Object.assign(session.messages[2]?.blocks[0] ?? {}, { text: 'cut', truncated: true })
    const { sessionId, path: copy } = await claudeAdapter.write({ session, ctx, mode: 'create', appendFrom: 0 })
    const [a, x, r] = linesOfFile(copy)
    expect([a, x]).toEqual([
      { ...own[0], uuid: x.parentUuid, sessionId },
      { ...own[1], uuid: r.parentUuid, parentUuid: a.uuid, sessionId },
    ])
    expect([a.uuid === 'a', r.version, r.message.content[0].content]).toEqual([false, 'yelto', 'cut'])
    expect(readFileSync(path, 'utf8')).toBe(jsonLines(own))
  })

  it('goes on after the last message of the target, also beyond long service lines and a cut one', async () => {
    const service = { type: 'api-request-blob', text: 'x'.repeat(300_000) }
    const side = user('side', null, 'side', { isSidechain: true })
    const { ctx, path } = await read([user('a', null), answer('x', 'a', '1'), service, side], '{"type":"cost')
    const before = readFileSync(path, 'utf8')
    const session = conversationOf([said('user', 'a'), said('assistant', 'x'), said('user', 'new')])
    const request = { session, ctx, mode: 'append', target: { sessionId: ID, cursor: {} }, appendFrom: 2 } as const
    expect(await claudeAdapter.write(request)).toMatchObject({ sessionId: ID, written: 1, warnings: [] })
    expect(readFileSync(path, 'utf8').startsWith(`${before}\n`)).toBe(true)
    const texts = async () => textsOf((await claudeAdapter.read(refTo('claude', ID), ctx)).session)
    expect(await texts()).toEqual(['a', 'x', 'new'])

    rmSync(path)
    const warnings = ['целевой файл сессии исчез — создан заново с тем же id']
    expect(await claudeAdapter.write(request)).toMatchObject({ sessionId: ID, written: 3, warnings })
    expect(await texts()).toEqual(['a', 'x', 'new'])
  })

  it('takes no id for a path', async () => {
    const { ctx, put } = createStore()
    const outside = put('outside.jsonl', jsonLines([user('a', null)]))
    const sessionId = '../../outside'
    await expect(claudeAdapter.read(refTo('claude', sessionId), ctx)).rejects.toThrow('недопустимый id')
    const session = conversationOf([said('user', 'a')])
    const target = { sessionId, cursor: {} }
    const written = await claudeAdapter.write({ session, ctx, mode: 'append', target, appendFrom: 0 })
    expect([written.sessionId, linesOfFile(outside).length]).toEqual([expect.stringMatching(/^[\da-f-]{36}$/), 1])
  })
})

describe('listing', () => {
  it.each([
    ['<command-name>/x</command-name>\n fix   login', 'fix login'],
    ['\n<pasted_content id="1">\nдлинный\nтекст\n</pasted_content id="1">\n', 'Вставка: длинный текст'],
    ['<pasted_content id="1">a</pasted_content id="1"> разбери', 'разбери'],
    ['[Image #2]', ''],
    ['<system-reminder>cut', ''],
    [`${HANDOFF_MARKER} перенос`, ''],
  ])('the title of %j is %j', (text, title) => expect(cleanClaudeTitle(text)).toBe(title))

  it("names the project's and its worktrees' sessions, the latest first, and follows their changes", async () => {
    const { ctx, put } = createStore()
    const at = (day: number) => ({ timestamp: `2026-03-0${day}T00:00:00Z` })
    const names = [
      { type: 'custom-title', customTitle: 'Моё' },
      { type: 'ai-title', aiTitle: 'Его' },
    ]
    const named = [user('a', null, 'первый', { ...at(1), cwd: '/p', gitBranch: 'main' }), ...names]
    put('projects/-p/named.jsonl', jsonLines(named))
    // Claude Code leaves it there when the agent's worktree is gone.
    put(
      'projects/-p--claude-worktrees-login/cut.jsonl',
      jsonLines([user('a', null, 'долгий '.repeat(9000), at(2)), at(2)]),
    )
    put(
      'projects/-p-worktrees-x/headless.jsonl',
      jsonLines([user('a', null, 'фон', { ...at(3), entrypoint: 'sdk-cli' })]),
    )
    put('projects/-p/empty.jsonl', '')
    const other = put('projects/-pq/other.jsonl', jsonLines([{ type: 'mode', cwd: join(tmpdir(), 'x'), ...at(4) }]))
    const rows = async (options = {}) =>
      (await claudeAdapter.discover(ctx, options)).map((ref) => [
        ref.sessionId,
        ref.title.slice(0, 15),
        ref.preview,
        ref.background,
      ])
    expect(await rows()).toEqual([
      ['headless', 'фон', undefined, true],
      ['cut', 'долгий долгий д', undefined, undefined],
      ['named', 'Моё', 'первый', undefined],
    ])
    expect(await rows({ all: true, limit: 1 })).toEqual([['other', '(без заголовка)', undefined, true]])

    put('projects/-p/named.jsonl', jsonLines([...named, { type: 'custom-title', customTitle: 'Новое', ...at(5) }]))
    expect((await rows())[0]).toEqual(['named', 'Новое', 'первый', undefined])
    expect(await claudeAdapter.locate?.('other', ctx)).toBe(other)
    expect(await claudeAdapter.locate?.('other', createStore().ctx), "another account's store").toBeUndefined()
    const own = put('projects/-p/other.jsonl', '{}\n')
    expect(await claudeAdapter.locate?.('other', ctx), 'a copy in another folder').toBe(own)
  })

  it('names the sessions of worktrees in both places where the application makes them', async () => {
    const { ctx, put } = createStore()
    const cwd = '/site/wp-content/themes/acme'
    for (const [at, folder] of worktreesDirsOf(cwd).entries()) {
      put(`projects/${projectKey(join(folder, 'p-1'))}/${at}.jsonl`, jsonLines([user('a', null, 'привет')]))
    }
    expect((await claudeAdapter.discover({ ...ctx, cwd })).map(({ sessionId }) => sessionId).toSorted()).toEqual([
      '0',
      '1',
    ])
  })

  it('tells folders apart whose names give the same key, as long as both are there', async () => {
    const { ctx, put, home } = createStore()
    const folders = ['Магазин', 'Корзина', 'Пропажа'].map((name) => join(home, name))
    const [shop = '', cart = '', gone = ''] = folders
    const key = shop.replace(/[^A-Za-z0-9]/g, '-')
    for (const cwd of folders) {
      if (cwd !== gone) mkdirSync(cwd)
      put(`projects/${key}/${cwd.slice(home.length + 1)}.jsonl`, jsonLines([user('a', null, 'a', { cwd })]))
    }
    const listed = async (cwd: string) =>
      (await claudeAdapter.discover({ ...ctx, cwd })).map(({ sessionId }) => sessionId).sort()
    expect(await Promise.all([shop, cart].map(listed))).toEqual([
      ['Магазин', 'Пропажа'],
      ['Корзина', 'Пропажа'],
    ])
  })

  it('knows the version without starting the program', async () => {
    const { ctx, home, put } = createStore()
    expect((await claudeAdapter.probe({ ...ctx, home: join(home, 'none') })).available).toBe(false)
    expect(await claudeAdapter.probe(ctx)).toEqual({ available: true, note: 'сессий ещё нет' })
    put('projects/-p/a.jsonl', jsonLines([{ type: 'mode' }, { version: '2.1.7' }]))
    expect(await claudeAdapter.probe(ctx)).toEqual({ available: true, version: '2.1.7' })
  })
})
