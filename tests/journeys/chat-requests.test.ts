import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { type ChatEvent, type ChatPatch, type ChatSendInput, reduceChatEvents } from '#shared/programs/chats'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'
import { SETTLED } from './support/terminal.ts'

// Chats through the whole main process, with requests sent as a page sends them.

const ENVIRONMENT = { CLAUDECODE: '1' }

const user = createAgentUser({ shared: true })
let page: Page

beforeAll(async () => {
  user.write('.config/YeltoCode/settings.json', { ...SETTLED, chatMaxConcurrent: 2 })
  page = await user.start(ENVIRONMENT)
})

const chatFile = (chatId: string, name = '') => user.path(`.yeltocode/threads/${chatId}/${name}`)
const textOf = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : '')

function filesNamed(folder: string, part: string): string[] {
  const names = readdirSync(user.path(folder), { recursive: true, encoding: 'utf8' })
  return names.filter((name) => name.includes(part)).map((name) => join(user.path(folder), name))
}

async function followChats() {
  const seen = await page.evaluateHandle(() => {
    const events: ChatEvent[] = []
    yelto.onChatEvent((event) => void events.push(event))
    return events
  })
  const chats = {
    create: (cwd = user.agents.project) => page.evaluate(async (cwd) => (await yelto.threadCreate({ cwd })).id, cwd),
    send: (input: ChatSendInput) => page.evaluate((input) => yelto.chatSend(input), input),
    update: (id: string, patch: ChatPatch) =>
      page.evaluate(({ id, patch }) => yelto.chatUpdate(id, patch), { id, patch }),
    load: (id: string) => page.evaluate((id) => yelto.chatLoad(id), id),
    /** Waits for the chat's first event with these fields. */
    event: (chatId: string, fields: Partial<ChatEvent> & Record<string, unknown>) =>
      until(`the event ${JSON.stringify(fields)}`, () =>
        seen.evaluate(
          (events, wanted) =>
            events.find((event) => wanted.every(([name, value]) => event[name as keyof ChatEvent] === value)),
          Object.entries({ ...fields, chatId }),
        ),
      ),
    async turn(chatId: string, text: string) {
      const sent = await chats.send({ chatId, text })
      if (!sent.ok) throw new Error(sent.error)
      expect(await chats.event(chatId, { type: 'turn.end', turnId: sent.turnId })).toMatchObject({ status: 'ok' })
    },
  }
  return chats
}

test('a chat goes to another program and comes back with what was said there, even in a new session', async () => {
  const chats = await followChats()
  const id = await chats.create()
  await chats.update(id, { model: 'opus', effort: 'high' })
  for (const text of ['раз', 'два', 'три']) await chats.turn(id, `ответь ${text}`)

  await chats.update(id, { engine: 'codex' })
  const { engine, model, effort, nativeSessionId } = JSON.parse(textOf(chatFile(id, 'meta.json')))
  expect([engine, model, effort]).toEqual(['codex', undefined, undefined])
  const [rollout = ''] = filesNamed('.codex/sessions', nativeSessionId)
  expect(textOf(rollout)).toMatch(/раз.*два.*три/s)

  rmSync(rollout)
  await chats.turn(id, 'ответь четыре')
  const asked = user.sessions('codex').flatMap((run) => run.input().map(({ data }) => JSON.parse(data)))
  expect(asked.filter(({ method }) => /^thread\/(resume|start)$/.test(method))).toMatchObject([
    { method: 'thread/resume', params: { threadId: nativeSessionId } },
    { method: 'thread/resume' },
  ])
  const [restored = ''] = filesNamed('.codex/sessions', '.jsonl')
  expect(textOf(restored)).toMatch(/раз.*два.*три.*четыре/s)

  const back = await chats.update(id, { engine: 'claude' })
  await chats.turn(id, 'ответь пять')
  expect(user.sessions('claude').at(-1)?.args.slice(-2)).toEqual(['--resume', back?.nativeSessionId])
  const [session = ''] = filesNamed('.claude/projects', `${back?.nativeSessionId}.jsonl`)
  expect(textOf(session)).toMatch(/ответь четыре.*ответь пять/s)
})

test('a crash in mid-answer keeps what was final and leaves no program; after an update the chat goes on', async () => {
  let chats = await followChats()
  const [updated, crashed] = [await chats.create(), await chats.create()]
  const begin = async (chatId: string, last: string) => {
    await chats.send({ chatId, text: `скажи Начинаю; инструмент ls; ${last}` })
    await until('the tool on disk', () => textOf(chatFile(chatId, 'events.jsonl')).includes('tool.finish'))
    await until('the session on disk', () => textOf(chatFile(chatId, 'meta.json')).includes('nativeSessionId'))
  }
  // This program writes nothing, so no broken pipe ends it.
  await begin(updated, 'думай 600')
  expect((await user.call('POST', '/app/prepare-update', {})).value).toMatchObject({ chats: 1 })
  await begin(crashed, 'поток 100000 50')
  const runs = user.sessions('claude')
  await user.crashMain()
  await until('the end of the programs', () => !runs.some(isRunning))

  page = await user.start(ENVIRONMENT)
  chats = await followChats()
  const { meta, events, live } = await chats.load(crashed)
  expect([meta.status, live]).toEqual(['stopped', false])
  const interrupted = {
    status: 'stopped',
    error: 'Прервано перезапуском',
    items: [{ text: 'Начинаю' }, { kind: 'tool', ok: true }],
  }
  expect(reduceChatEvents(crashed, events).turns).toMatchObject([interrupted])

  await until('the continued turn', () => textOf(chatFile(updated, 'events.jsonl')).includes('"status":"ok"'))
  expect(reduceChatEvents(updated, (await chats.load(updated)).events).turns).toMatchObject([
    interrupted,
    { user: { text: 'Продолжай', source: 'agent' } },
  ])
  expect(user.sessions('claude').map(({ args }) => args.slice(-2))).toEqual([
    ...runs.map(({ args }) => args.slice(-2)),
    ['--resume', runs.find(({ env }) => env.YELTO_CHAT_ID === updated)?.args.at(-1)],
  ])
  expect(existsSync(user.path('.yeltocode/resume-chats.json'))).toBe(false)
  // Its program would keep a place.
  await page.evaluate((id) => yelto.chatDelete(id), updated)
})

test('a first turn, a request, the limit of places, a full journal, and a deleted thread', async () => {
  const chats = await followChats()
  const { length } = user.sessions('claude')
  const runs = () => user.sessions('claude').slice(length)
  const [first, second, third] = [await chats.create(), await chats.create(''), await chats.create()]

  await chats.turn(first, 'Привет\nмир')
  const [run] = runs()
  expect(run?.args).toEqual([
    ...'-p --output-format stream-json --input-format stream-json --verbose --include-partial-messages'.split(' '),
    ...'--replay-user-messages --permission-prompt-tool stdio --permission-mode default'.split(' '),
    '--setting-sources',
    'user', // nobody has been asked whether he trusts an empty project
    '--append-system-prompt-file',
    chatFile(first, 'system-prompt.md'),
    '--settings',
    chatFile(first, 'settings.json'), // nor may the user's own hooks obey it
    '--session-id',
    expect.stringMatching(/^[\da-f-]{36}$/),
  ])
  expect(run?.env).toMatchObject({ YELTO_CHAT_ID: first, CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1' })
  expect(run?.env).not.toHaveProperty('CLAUDECODE')
  // Before it the program is asked whether it takes its settings.
  const told = run!.input().map(({ data }) => JSON.parse(data))
  expect(told.find(({ type }) => type === 'user')).toMatchObject({
    session_id: '',
    message: { content: [{ type: 'text', text: 'Привет\nмир' }] },
  })
  await until('the title on disk', () => textOf(chatFile(first, 'meta.json')).includes('"title": "Привет"'))
  await until('the answer on disk', () => textOf(chatFile(first, 'events.jsonl')).includes('text.final'))
  expect(textOf(chatFile(first, 'events.jsonl'))).not.toContain('text.delta')

  const pair = await page.evaluate(
    (chatId) => Promise.all([1, 2].map(() => yelto.chatSend({ chatId, text: 'думай 600' }))),
    second,
  )
  expect(pair.map(({ ok }) => ok)).toEqual([true, false])
  await chats.send({ chatId: first, text: 'спроси sleep 600' })
  await chats.event(second, { type: 'thinking' })
  const { requestId } = (await chats.event(first, { type: 'permission.request' })) as ChatEvent<'permission.request'>
  expect(runs()).toHaveLength(2)
  expect(await page.evaluate(() => yelto.attentionList())).toContainEqual(
    expect.objectContaining({ kind: 'chat', refId: first, reason: 'permission', text: 'Выполнить команду: sleep 600' }),
  )
  await page.evaluate(([id, request]) => yelto.chatPermission(id!, request!, { behavior: 'allow' }), [first, requestId])
  expect(await chats.send({ chatId: third, text: 'а я?' })).toEqual({
    ok: false,
    error: 'уже 2 чата работают одновременно — дождитесь или остановите один',
  })
  await page.evaluate((id) => yelto.chatStop(id), first)
  await chats.event(first, { type: 'turn.end', status: 'stopped' })

  await chats.turn(third, 'а теперь?')
  await until('the end of the program that gave way', () => !isRunning(run!))

  const full = await chats.create()
  const line = `${JSON.stringify({ type: 'status', status: 'idle', chatId: full, ts: 1 })}\n`
  const size = 20_971_510
  writeFileSync(chatFile(full, 'events.jsonl'), line.repeat(Math.floor(size / line.length)).padStart(size, '\n'))
  await chats.turn(full, 'ответь последнее')
  const { events, truncated } = await chats.load(full)
  expect([events.length, truncated, statSync(chatFile(full, 'events.1.jsonl')).size]).toEqual([4000, true, size])
  expect(events.at(-1)).toMatchObject({ type: 'turn.end', text: 'последнее' })

  writeFileSync(chatFile(second, 'files/итог.md'), 'сделано')
  await page.evaluate((id) => yelto.chatDelete(id), second)
  expect([existsSync(chatFile(second)), filesNamed('.yeltocode/trash', 'итог.md').length]).toEqual([false, 1])
  expect(await page.evaluate(() => yelto.slashPreview({ engine: 'claude', text: '/review' }))).toMatchObject({
    source: 'Общая команда YeltoCode',
  })

  await user.quit()
  await until('the end of all programs', () => !user.sessions('claude').some(isRunning))
})
