import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { pidAlive } from '#shared/platform'
import { CHAT_ENGINES, NOT_NEEDED } from '#shared/programs/chats'
import { until, withStandIns } from './test-chat.ts'

const standIns = withStandIns()

test.each([
  ['claude', 'can_use_tool {"tool_name":"Bash","input":{"command":"ls"}}'],
  ['codex', 'item/commandExecution/requestApproval {}'],
] as const)('a question that %s withdraws in a turn of its own does not put the chat at rest', async (id, question) => {
  const chat = standIns.open(id)
  await chat.turn(`фон отзови ${question}`)
  await until(() => chat.all('turn.end')[1])
  const told = chat.events.flatMap((event) =>
    event.type === 'permission.resolved' ? event.by : event.type === 'status' ? event.status : [],
  )
  expect(told).toEqual(['stop', 'working'])
})

test('a question that Claude Code withdraws is none that was refused, unless the user has stopped the turn', async () => {
  const chat = standIns.open('claude')
  await chat.turn('отзови can_use_tool {"tool_name":"Bash","input":{"command":"ls"}}; ответь 42')
  expect(chat.all('permission.resolved')).toMatchObject([{ decision: { message: NOT_NEEDED } }])
  await chat.card('спроси ls')
  await chat.engine.stop()
  await chat.ended()
  expect(chat.all('permission.resolved')[1]?.decision.message).not.toBe(NOT_NEEDED)
})

const QUESTIONS = [{ id: 'a', question: 'Делать?', options: [{ label: 'Да' }, { label: 'Нет' }] }]

describe.each(CHAT_ENGINES)('%s', (id) => {
  // The model of Codex has no tool for questions in a chat. Others may ask through Codex.
  const question =
    id === 'codex' ? `запроси item/tool/requestUserInput ${JSON.stringify({ questions: QUESTIONS })}` : 'уточни Делать?'

  test('a turn has its thought, words, tools and streamed answer once each, and garbage between them harms nothing', async () => {
    const chat = standIns.open(id)
    const end = await chat.turn('мусор; думай 0.01; скажи Смотрю; инструмент ls; мусор; сбой make; ответь раз два три')
    expect(end).toMatchObject({ status: 'ok', text: 'раз два три' })
    expect(chat.items()).toMatchObject([
      { kind: 'thinking', text: 'Размышляю', done: true },
      { kind: 'text', text: 'Смотрю', final: true },
      { kind: 'tool', verb: 'Выполняю', arg: 'ls', ok: true, output: 'ok' },
      { kind: 'tool', arg: 'make', ok: false, output: 'не вышло' },
      { kind: 'text', text: 'раз два три', final: true },
    ])
    expect(chat.all('text.delta').map(({ text }) => text)).toEqual(['Смотрю', 'раз ', 'два ', 'три'])
    expect(chat.view().turns[0]?.finalText).toBeUndefined()
    expect(chat.engine).toMatchObject({ alive: true, busy: false, sessionId: chat.view().sessionId })
  })

  test('what was said when the connection to the model broke stands until it is said anew, and not beside that', async () => {
    const chat = standIns.open(id)
    const said = () => chat.items().flatMap((item) => (item.kind === 'text' && item.text) || [])
    const { requestId } = await chat.card('начни раз два; спроси ls; ответь раз два три')
    expect(said()).toEqual(['раз два'])
    chat.engine.respond(requestId, { behavior: 'allow' })
    await chat.ended()
    expect(said()).toEqual(['раз два три'])
  })

  test('each turn counts only its own usage, also after a restart, which continues the session', async () => {
    const before = standIns.open(id)
    const ends = [await before.turn('раз'), await before.turn('два')]
    before.engine.kill('idle')
    expect(before.engine.alive).toBe(false)
    ends.push(await before.turn('три'))
    before.engine.kill('idle')
    await before.engine.waitForExit()
    const after = standIns.open(id, { sessionId: before.engine.sessionId })
    ends.push(await after.turn('четыре'))

    const usage = {
      inputTokens: 10,
      cacheReadTokens: 20,
      outputTokens: 5,
      costUsd: id === 'codex' ? 0 : 0.25,
      turns: 1,
    }
    expect(ends).toMatchObject(['раз', 'два', 'три', 'четыре'].map((text) => ({ text: `Готово: ${text}`, usage })))
    expect(standIns.runs(id)).toHaveLength(3)
    expect(
      new Set([...before.all('session.init'), ...after.all('session.init')].map((init) => init.sessionId)).size,
    ).toBe(1)
  })

  test.each([
    ['allow', true],
    ['deny', false],
  ] as const)('a card is answered with %s, once, and the turn goes on', async (behavior, ok) => {
    const chat = standIns.open(id)
    const { requestId, detail } = await chat.card('спроси npm test')
    expect([detail, chat.view().status, chat.engine.pendingRequests]).toEqual(['npm test', 'needs_you', [requestId]])
    await expect(chat.engine.send({ turnId: 'second', text: 'ещё' })).rejects.toThrow(/ещё (отвечает|выполняет)/)
    expect([chat.engine.respond(requestId, { behavior }), chat.engine.respond(requestId, { behavior })]).toEqual([
      true,
      false,
    ])
    expect(await chat.ended()).toMatchObject({ status: 'ok' })
    expect(chat.items()).toMatchObject([{ ok }, { resolved: { behavior }, resolvedBy: 'human' }, { kind: 'text' }])
    expect(chat.view().turns).toHaveLength(1)
  })

  test('what is allowed for the session is not asked again, anything else is', async () => {
    const chat = standIns.open(id)
    chat.engine.respond((await chat.card('спроси rm a')).requestId, { behavior: 'allow', forSession: true })
    await chat.ended()
    expect(await chat.card('спроси rm a; спроси rm b')).toMatchObject({ detail: 'rm b' })
  })

  test.each([
    ['a choice', 'Нет', 'Нет'],
    [
      'own words, and a choice that they add to or replace',
      ['Да', 'сначала бэкап'],
      'сначала бэкап (отмечен вариант «Да», при расхождении верно написанное)',
    ],
  ])('a question gets its answer: %s', async (_, answer, heard) => {
    const chat = standIns.open(id)
    const { requestId, kind, questions = [] } = await chat.card(question)
    expect([kind, questions]).toMatchObject([
      'question',
      [{ question: 'Делать?', options: [{ label: 'Да' }, { label: 'Нет' }] }],
    ])
    chat.engine.respond(requestId, { behavior: 'allow', answers: { [questions[0]!.id]: answer } })
    await chat.ended()
    expect(JSON.stringify(standIns.sent(id))).toContain(`"${heard}"`)
  })

  test.each([
    ['at a card', false],
    ['inside a tool', true],
  ])('a stop %s is no error, and the same process takes the next turn', async (_, allowed) => {
    const chat = standIns.open(id)
    const { requestId } = await chat.card('спроси sleep 600')
    if (allowed) chat.engine.respond(requestId, { behavior: 'allow' })
    await chat.engine.stop()
    expect(await chat.ended()).toMatchObject({ status: 'stopped' })
    expect(chat.all('permission.resolved')).toMatchObject([{ requestId, by: allowed ? 'human' : 'stop' }])
    expect(await chat.turn('думай 0.2; ответь 42')).toMatchObject({ status: 'ok', text: '42' })
    expect(standIns.runs(id)).toHaveLength(1)
  })

  test('a failed turn says why, and nothing of it ends the next one', async () => {
    const chat = standIns.open(id)
    expect(await chat.turn('упади')).toMatchObject({
      status: 'error',
      error: expect.stringContaining('нет связи с сервисом модели'),
      failure: { kind: 'network' },
    })
    expect(await chat.turn('думай 0.2; ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  })

  test('ten megabytes of tool output are cut, and the turn ends', async () => {
    const chat = standIns.open(id)
    expect(await chat.turn('вывод 5000000')).toMatchObject({ status: 'ok' })
    expect(chat.all('tool.finish')[0]?.text).toMatch(/^я{32000}/)
    expect(Math.max(...chat.events.map((event) => JSON.stringify(event).length))).toBeLessThan(65_000)
  })

  test('an exit in mid-turn fails the turn, and the next one starts the program again', async () => {
    const error = {
      claude: 'claude завершился с кодом 3',
      codex: 'Codex завершился (3)',
      opencode: 'Процесс OpenCode завершился',
    }
    const chat = standIns.open(id)
    expect(await chat.turn('выйди 3')).toMatchObject({ status: 'error', error: error[id] })
    expect(chat.engine).toMatchObject({ alive: false, busy: false })
    expect(await chat.turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  })

  test('a program that dies at once gives a readable error, although its child keeps the pipes open', async () => {
    const error = {
      claude: 'нет ключа',
      codex: 'Codex завершился (1): нет ключа',
      opencode: 'OpenCode завершился при запуске',
    }
    const why = id === 'codex' ? 'нет ключа\\n\\nStack backtrace:\\n   0: <unknown>' : 'нет ключа'
    const child = `sleep 600 & echo $! >> '${standIns.path('child')}'`
    standIns.replace(id, `${child}; echo мусор; printf '${why}\\n' >&2; exit 1`)
    const chat = standIns.open(id)
    const said = await chat.turn('привет').then(
      (end) => end.error,
      (failure: Error) => failure.message,
    )
    const children = readFileSync(standIns.path('child'), 'utf8').trim().split('\n').map(Number)
    // When a broken pipe is noticed long before the exit, the engine ends the whole group itself.
    for (const child of children.filter(pidAlive)) process.kill(child)
    expect(said).toBe(error[id])
    expect(chat.engine.busy).toBe(false)
    expect(chat.all('turn.end')).toHaveLength(chat.all('turn.start').length)
  })

  test.each(['stop', 'shutdown'])(
    'a kill (%s) at a card is no answer: the turn stops and the process ends',
    async (why) => {
      const chat = standIns.open(id)
      await chat.card('спроси ls')
      chat.engine.kill(why)
      await chat.engine.waitForExit()
      expect(chat.all('permission.resolved')).toMatchObject([{ by: 'stop' }])
      expect(chat.events.at(-1)).toMatchObject({ type: 'turn.end', status: 'stopped' })
      await until(() => !pidAlive(standIns.runs(id)[0]?.pid))
    },
  )

  test('a kill during the start leaves no program', async () => {
    const chat = standIns.open(id)
    const sending = chat.send('привет')
    expect(chat.engine.busy).toBe(true)
    chat.engine.kill('remove')
    await expect(sending).rejects.toThrow(/^Запуск .* отменён$/)
    expect(standIns.runs(id)).toEqual([])
  })

  test('a folder that is gone is named as the reason, with the way to go on', async () => {
    const cwd = standIns.path('gone')
    await expect(standIns.open(id, { cwd }).send('привет')).rejects.toThrow(
      `Рабочая папка не найдена: ${cwd}. Подключите её диск или верните её на прежнее место.`,
    )
  })

  test('a read-only chat denies tools unasked, passes questions on and keeps its mode', async () => {
    const chat = standIns.open(id, { readOnly: true, permissionMode: 'bypassPermissions' })
    await expect(chat.engine.setOptions({ permissionMode: 'acceptEdits' })).rejects.toThrow('только для чтения')
    expect(await chat.card(`спроси rm a; ${question}`)).toMatchObject({ kind: 'question' })
    expect(chat.items()[0]).toMatchObject({ arg: 'rm a', ok: false })
  })
})
