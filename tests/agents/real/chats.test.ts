import { execFileSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { CHAT_ENGINES, type ChatEngineId } from '#shared/programs/chats'
import type { ChatEngineConfig } from '../../../src/main/programs/chats/engine.ts'
import {
  OPENCODE_CONNECTION,
  openChat,
  type TestChat,
  until,
} from '../../../src/main/programs/chats/engines/test-chat.ts'
import { HOOK_REFUSED, HOOK_STOPPED } from '../../../src/main/programs/chats/failures.ts'
import { buildSystemPrompt } from '../../../src/main/programs/chats/system-prompt.ts'
import { settingsForReading } from '../../../src/main/programs/chats/users-own.ts'
import { startChats } from './managed-chats.ts'
import { type RealPanes, startPanes } from './panes.ts'
import { PIXEL, subscriptionFiles } from './subscriptions.ts'
import { configure, createTurns } from './turns.ts'

let place: RealPanes
const chats: TestChat[] = []

beforeEach(async () => {
  place = await startPanes()
  place.write('prompt.md', 'Пароль: ландыш')
  place.write('project/notes.txt', 'сирень')
  configure(place)
})
afterEach(async () => {
  await Promise.all(chats.splice(0).map((chat) => chat.close()))
  await place.close()
})

const configOf = (id: ChatEngineId) => ({
  cwd: place.project,
  env: { ...(process.env as Record<string, string>), ...OPENCODE_CONNECTION, YELTO_OPENCODE_BASE_URL: place.model.url },
  systemPromptFile: join(place.home, 'prompt.md'),
  model: id === 'opencode' ? 'compatible/first' : undefined,
})

function open(id: ChatEngineId, { trusted = true, ...config }: Partial<ChatEngineConfig> = {}) {
  const chat = openChat(id, { ...configOf(id), trusted, ...config })
  chats.push(chat)
  return chat
}

const inProject = (name: string) => join(place.project, name)
const toolOf = (chat: TestChat) => chat.items().find((item) => item.kind === 'tool')
const textsOf = (chat: TestChat) => chat.items().flatMap((item) => (item.kind === 'text' ? [item.text] : []))
const commandLines = () => execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' }).split('\n')

/** What runs in the project's folder: the agent program and its tools. */
const workingInProject = () =>
  readdirSync('/proc').filter((pid) => {
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === place.project
    } catch {
      return false // no process, or one that has ended
    }
  })

/** A process that stands for the application: it runs one turn, allows everything and prints the session's id. */
const APPLICATION = `
const [id, config, text] = JSON.parse(process.argv[1])
const { module } = await (await import('vite')).runnerImport('./src/main/programs/chats/engines/index.ts')
const engine = module.createChatEngine(id, { ...config, chatId: 'c1', onEvent({ type, requestId, sessionId }) {
  if (type === 'session.init') console.log(sessionId)
  if (type === 'permission.request') engine.respond(requestId, { behavior: 'allow' })
} })
await engine.send({ turnId: 't1', text })
`

describe.each(CHAT_ENGINES)('%s', (id) => {
  test('asks before a command, which runs when it is allowed and not when it is denied', async () => {
    const chat = open(id)
    const allowed = await chat.card('объяви Сейчас создам; спроси touch made; ответь 42')
    expect(allowed.detail).toContain('touch made')
    chat.engine.respond(allowed.requestId, { behavior: 'allow' })
    expect(await chat.ended()).toMatchObject({ status: 'ok', text: '42', usage: { turns: expect.any(Number) } })
    expect(toolOf(chat)).toMatchObject({ arg: expect.stringContaining('touch made'), ok: true })
    expect(textsOf(chat)).toEqual(['Сейчас создам', '42'])
    expect(chat.view().turns[0]?.finalText).toBeUndefined()
    expect(place.model.bodies[0]).toContain('ландыш')

    chat.engine.respond((await chat.card('спроси touch other')).requestId, { behavior: 'deny' })
    expect(await chat.ended()).toMatchObject({ status: 'ok' })
    expect(toolOf(chat)).toMatchObject({ ok: false })
    expect(['made', 'other'].map((name) => existsSync(inProject(name)))).toEqual([true, false])
    expect(chat.all('permission.resolved').map(({ by }) => by)).toEqual(['human', 'human'])
  })

  test('runs commands on the Node.js of the project, which may be too old for the program itself', async () => {
    place.write('old/node', '#!/bin/sh\necho v0.10\n')
    chmodSync(join(place.home, 'old/node'), 0o755)
    const commandPath = `${join(place.home, 'old')}:${process.env.PATH}`
    const chat = open(id, { commandPath })
    chat.engine.respond((await chat.card('спроси node --version > made')).requestId, { behavior: 'allow' })
    expect(await chat.ended()).toMatchObject({ status: 'ok' })
    // Codex runs commands in login shells, and those of some systems make their PATH anew.
    const possible = id === 'codex' ? ['v0.10', process.version] : ['v0.10']
    expect(possible).toContain(readFileSync(inProject('made'), 'utf8').trim())
  })

  test('a bot that is started as the agent of a routine is told goes on when the program has ended', async () => {
    // Only so Claude Code takes all rights from the system's administrator.
    const env = { ...configOf(id).env, IS_SANDBOX: '1' }
    const chat = open(id, { env, permissionMode: 'bypassPermissions' })
    const prompt = buildSystemPrompt({ kind: 'agent', engine: id, cwd: place.project, keepsServices: true })
    const [start] = /setsid nohup/.exec(prompt) ?? ['nohup']
    const bot = `sleep 700.${process.pid}`
    onTestFinished(() => void spawn('pkill', ['-xf', bot]))
    expect(await chat.turn(`выполни ${start} ${bot} > bot.log 2>&1 &`)).toMatchObject({ status: 'ok' })
    await chat.close()
    expect(commandLines()).toContain(bot)
  })

  test('tells the agent why a command was denied, and the agent goes on', async () => {
    const chat = open(id)
    const { requestId } = await chat.card('спроси touch made')
    chat.engine.respond(requestId, { behavior: 'deny', message: 'Сначала напиши тест' })
    expect(await chat.ended()).toMatchObject({ status: 'ok', text: 'Готово' })
    expect(place.model.bodies.at(-1)).toContain('Сначала напиши тест')
    expect(chat.all('error')).toEqual([])
  })

  test('allows for the session the command that was shown, and no other', async () => {
    const chat = open(id)
    chat.engine.respond((await chat.card('спроси touch made')).requestId, { behavior: 'allow', forSession: true })
    await chat.ended()
    expect(await chat.turn('спроси touch made')).toMatchObject({ status: 'ok' })
    expect(toolOf(chat)).toMatchObject({ ok: true })
    chat.engine.respond((await chat.card('спроси touch other')).requestId, { behavior: 'deny' })
    await chat.ended()
    expect(existsSync(inProject('.claude'))).toBe(false)

    // Whoever changes the rights is asked anew.
    for (const permissionMode of ['acceptEdits', 'default']) await chat.engine.setOptions({ permissionMode })
    expect((await chat.card('спроси touch made')).detail).toContain('touch made')
  })

  test('stops at a card and inside a tool, whose process ends, and goes on', async () => {
    const chat = open(id)
    await chat.card('спроси touch made')
    await chat.engine.stop()
    expect(await chat.ended()).toMatchObject({ status: 'stopped' })

    const sleep = `sleep 600.${process.pid}`
    // By then Codex has made a background terminal of it, which an interrupt does not end.
    const { requestId } = await chat.card(`спроси touch begun && sleep 2 && ${sleep}`)
    chat.engine.respond(requestId, { behavior: 'allow' })
    await until(() => commandLines().includes(sleep))
    await chat.engine.stop()
    expect(await chat.ended()).toMatchObject({ status: 'stopped' })
    await until(() => !commandLines().includes(sleep))
    expect(await chat.turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
    expect(chat.all('error')).toEqual([])
  })

  test('takes a quit at a card for no answer: the model hears nothing more of the turn', async () => {
    const chat = open(id)
    await chat.card('спроси touch made')
    const { length } = place.model.requests
    chat.engine.kill('shutdown')
    await chat.engine.waitForExit()
    expect(chat.all('turn.end')).toMatchObject([{ status: 'stopped' }])
    expect(place.model.requests).toHaveLength(length)
  })

  test('stops a turn that was only just sent', async () => {
    const chat = open(id)
    await chat.send('думай 600')
    await chat.engine.stop()
    expect(await chat.ended()).toMatchObject({ status: 'stopped' })
    expect(await chat.turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  })

  test('goes on after a restart, and each turn has its own usage', async () => {
    const before = open(id)
    const ends = [await before.turn('раз'), await before.turn('два')]
    before.engine.kill('shutdown')
    await before.engine.waitForExit()
    const after = open(id, { sessionId: before.engine.sessionId })
    ends.push(await after.turn('три'))
    expect(place.model.requests.at(-1)?.prompts).toEqual(['раз', 'два', 'три'])
    expect(after.engine.sessionId).toBe(before.engine.sessionId)
    const { inputTokens, costUsd = 0 } = ends[0]?.usage ?? {}
    for (const { usage } of ends) expect(usage).toMatchObject({ inputTokens, costUsd: expect.closeTo(costUsd, 9) })
  })

  test.runIf(process.platform === 'linux')(
    'leaves no process when the application is killed, and goes on',
    async () => {
      const sleep = `sleep 601.${process.pid}`
      const prompt = `спроси touch begun && ${sleep}`
      const args = [
        '--input-type=module',
        '-e',
        APPLICATION,
        JSON.stringify([id, { ...configOf(id), trusted: true }, prompt]),
      ]
      const application = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
      onTestFinished(() => void application.kill('SIGKILL'))
      // On a busy machine it takes long until that application has loaded its code and started the program.
      await place.until(() => commandLines().includes(sleep) && application.stdout.readableLength > 0)
      const sessionId = String(application.stdout.read()).trim()
      expect(workingInProject().length).toBeGreaterThan(1)
      application.kill('SIGKILL')
      await until(() => workingInProject().length === 0)

      expect(await open(id, { sessionId }).turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
      expect(place.model.requests.at(-1)?.prompts[0]).toBe(prompt)
    },
  )

  test('makes the conversation shorter when asked to, says so and goes on', async () => {
    const chat = open(id)
    await chat.turn('ответь раз')
    await chat.turn('ответь два')
    expect(await chat.turn('/compact')).toMatchObject({ status: 'ok' })
    expect(toolOf(chat)).toMatchObject({ verb: 'Беседа сжата', ok: true })
    expect(textsOf(chat)).toEqual([])
    expect(await chat.turn('ответь три')).toMatchObject({ status: 'ok', text: 'три' })
  })

  test('reads in a read-only chat, and cannot write', async () => {
    const chat = open(id, { readOnly: true })
    expect(await chat.turn(`прочитай ${inProject('notes.txt')}`)).toMatchObject({ status: 'ok' })
    expect(toolOf(chat)).toMatchObject({ ok: true, output: expect.stringContaining('сирень') })
    await chat.turn('спроси touch made')
    if (id === 'codex') await chat.turn('прочитай notes.txt > made')
    expect([existsSync(inProject('made')), chat.all('permission.request')]).toEqual([false, []])
  })

  test('sends an attached text and a picture to the model', async () => {
    place.model.served.push({ id: 'first', type: 'vlm' })
    const picture = join(process.cwd(), 'docs/window.png')
    const source = { type: 'base64', media_type: 'image/png', data: readFileSync(picture, 'base64') } as const
    const texts = ['смотри', 'в заметке: пион'].map((text) => ({ type: 'text', text }) as const)
    const end = await open(id).turn('смотри', { blocks: [...texts, { type: 'image', source }], imagePaths: [picture] })
    expect(end).toMatchObject({ status: 'ok' })
    expect(place.model.bodies.at(-1)).toContain('в заметке: пион')
    expect(place.model.bodies.at(-1)).toContain('image/png')
  })
})

test.each(['claude', 'opencode'] as const)(
  '%s reads a picture that its user has sent without a question',
  async (id) => {
    place.write('.yeltocode/pasted/a.txt', '')
    const chat = open(id)
    const sent = join(place.home, '.yeltocode/pasted/a.txt')
    expect(await chat.turn(`прочитай ${sent}; ответь 42`)).toMatchObject({ status: 'ok', text: '42' })
    expect([chat.all('permission.request'), toolOf(chat)]).toMatchObject([[], { ok: true }])
  },
)

test('claude reads what its user has attached without a question, and nothing else beside it', async () => {
  for (const name of ['sent.pdf', 'other.pdf', 'folder/a.txt']) place.write(`docs/${name}`, '')
  const docs = join(place.home, 'docs')
  const chat = open('claude', { sent: new Set([join(docs, 'sent.pdf'), join(docs, 'folder')]) })
  for (const name of ['sent.pdf', 'folder/a.txt']) {
    expect(await chat.turn(`прочитай ${join(docs, name)}; ответь 42`)).toMatchObject({ status: 'ok', text: '42' })
  }
  expect(chat.all('permission.request')).toEqual([])
  expect(await chat.card(`прочитай ${join(docs, 'other.pdf')}; ответь 42`)).toMatchObject({ toolName: 'Read' })
})

// The texts of the pages say so.
test.each([
  ['claude', 'acceptEdits', 'спроси rm notes.txt', 'deletes'],
  ['codex', 'acceptEdits', 'прочитай notes.txt && rm notes.txt', 'deletes'],
  ['claude', 'dontAsk', 'спроси rm notes.txt', 'keeps'],
] as const)(
  '%s with the rights "%s" is told "%s", and %s the file unasked',
  async (id, permissionMode, prompt, does) => {
    const chat = open(id, { permissionMode })
    expect(await chat.turn(prompt)).toMatchObject({ status: 'ok' })
    expect([existsSync(inProject('notes.txt')), chat.all('permission.request')]).toEqual([does === 'keeps', []])
  },
)

test('Claude Code reads only the file outside the project that was allowed for the session, and asks anew with other rights', async () => {
  const [one, other] = ['one', 'other'].map((name) => join(place.home, 'outside', name)) as [string, string]
  for (const name of ['one', 'other']) place.write(`outside/${name}`, 'секрет')
  const chat = open('claude')
  chat.engine.respond((await chat.card(`прочитай ${one}`)).requestId, { behavior: 'allow', forSession: true })
  await chat.ended()
  expect(await chat.turn(`прочитай ${one}`)).toMatchObject({ status: 'ok' })
  const { requestId, detail } = await chat.card(`прочитай ${other}`)
  expect(detail).toBe(other)
  chat.engine.respond(requestId, { behavior: 'deny' })
  await chat.ended()
  for (const permissionMode of ['acceptEdits', 'default']) await chat.engine.setOptions({ permissionMode })
  expect(await chat.card(`прочитай ${one}`)).toMatchObject({ detail: one })
})

test.each(['default', 'acceptEdits'])(
  'Claude Code with the rights "%s" asks before it searches the web, and only once when that is allowed for the session',
  async (permissionMode) => {
    const chat = open('claude', { permissionMode })
    const { requestId } = await chat.card('найди кофе в Казани')
    chat.engine.respond(requestId, { behavior: 'allow', forSession: true })
    await chat.ended()
    expect(await chat.turn('найди чай в Казани')).toMatchObject({ status: 'ok' })
    expect([toolOf(chat), chat.all('permission.request').length]).toMatchObject([{ ok: true }, 1])
  },
)

test('Codex has no tool for questions that it would soon answer itself, also in a thread from elsewhere', async () => {
  const { sessionId } = await createTurns(place, 1)('codex')
  const chat = open('codex', { sessionId })
  await chat.turn('уточни Делать?; ответь 42')
  expect(place.model.bodies.at(-1)).toContain('unsupported call: request_user_input_async')
  expect(textsOf(chat)).toEqual(['42'])
})

test.each([
  ['works', '.codex', { permissionMode: 'acceptEdits' }],
  ['only reads', '.codex', { readOnly: true }],
  ['works', 'project/.codex', { permissionMode: 'acceptEdits' }],
  ['only reads', 'project/.codex', { readOnly: true }],
])('Codex in a chat that %s reads no file that %s keeps from it by now', async (_, folder, rights) => {
  place.write('vault/key', 'из сейфа')
  const before = open('codex', rights)
  await before.turn('ответь раз')
  await before.close()
  const settings = readFileSync(join(place.home, '.codex/config.toml'), 'utf8')
  const profile = `[permissions.own.filesystem]\n":root" = "write"\n"${place.home}/vault" = "deny"`
  place.write('.codex/config.toml', settings.replace(/^sandbox_mode.*/m, ''))
  const others = folder === '.codex' ? readFileSync(join(place.home, '.codex/config.toml'), 'utf8') : ''
  place.write(join(folder, 'config.toml'), `default_permissions = "own"\n${others}\n${profile}\n`)
  await open('codex', { ...rights, sessionId: before.engine.sessionId }).turn('выполни cat ~/vault/key || touch made')
  expect(place.model.bodies.at(-1)).toContain('Permission denied')
  expect([place.model.bodies.at(-1)?.includes('из сейфа'), existsSync(inProject('made'))]).toEqual([
    false,
    !('readOnly' in rights),
  ])
})

test('a Codex chat names the rules and hooks of its user that are left out, for a mistake or until he confirms them', async () => {
  const guard = { matcher: '.*', hooks: [{ type: 'command', command: 'exit 2' }] }
  place.write('.codex/hooks.json', JSON.stringify({ hooks: { PreToolUse: [guard] } }))
  place.write('.codex/rules/default.rules', 'prefix_rule(pattern=["rm"] decision="forbidden")')
  const chat = open('codex')
  for (const text of ['раз', 'два']) expect(await chat.turn(`ответь ${text}`)).toMatchObject({ status: 'ok', text })
  const named = (file: string) => ({ message: expect.stringContaining(join(place.home, '.codex', file)) })
  expect(chat.all('error')).toMatchObject([named('rules/default.rules'), named('hooks.json')])
  place.write('.codex/rules/default.rules', '')
  place.write('.codex/hooks.json', '{ "hooks": {}, }')
  const next = open('codex')
  await next.turn('ответь три')
  expect(next.all('error')).toMatchObject([named('hooks.json')])
})

test('Codex ends a turn whose words a hook of the user has refused, and no model hears of them', async () => {
  place.write('hook.sh', 'grep -q секрет && echo пароль >&2 && exit 2; exit 0')
  const path = join(place.home, '.codex/config.toml')
  const hook = { async: false, command: `sh ${place.home}/hook.sh`, timeout: 600, type: 'command' }
  const trusted = createHash('sha256').update(JSON.stringify({ event_name: 'user_prompt_submit', hooks: [hook] }))
  const settings = [
    `hooks.UserPromptSubmit = [{ hooks = [{ type = "command", command = "${hook.command}" }] }]`,
    `hooks.state."${path}:user_prompt_submit:0:0".trusted_hash = "sha256:${trusted.digest('hex')}"`,
    readFileSync(path, 'utf8'),
  ]
  place.write('.codex/config.toml', settings.join('\n'))
  const chat = open('codex')
  expect(await chat.turn('секрет')).toMatchObject({ status: 'error', error: HOOK_REFUSED, text: 'пароль' })
  const { requestId } = await chat.card('спроси touch made; ответь 42')
  chat.engine.respond(requestId, { behavior: 'deny', message: 'секрет' })
  expect(await chat.ended()).toMatchObject({ status: 'error', error: HOOK_STOPPED, text: 'пароль' })
  expect(await chat.turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  expect(place.model.bodies.join()).not.toContain('секрет')
})

test('Claude Code asks its questions, and changes model and mode without a restart', async () => {
  const chat = open('claude')
  const { requestId, kind } = await chat.card('уточни Делать?')
  chat.engine.respond(requestId, { behavior: 'allow', answers: { 'Делать?': ['Нет'] } })
  await chat.ended()
  expect([kind, toolOf(chat)]).toMatchObject(['question', { output: expect.stringContaining('Нет') }])

  await chat.engine.setOptions({ model: 'sonnet', permissionMode: 'acceptEdits' })
  expect(chat.engine.alive).toBe(true)
  await chat.turn(`запиши ${inProject('new.txt')}`)
  expect(toolOf(chat)).toMatchObject({ ok: true, diffStat: { add: 2 } })
  expect(place.model.requests.at(-1)?.model).toContain('sonnet')
})

test.each<[string, { model?: string }]>([
  ['', {}],
  ['', { model: 'sonnet' }],
  ['project/', { model: 'sonnet' }],
])(
  'Claude Code with the settings "%s" %j goes back to its own model when none is chosen any more',
  async (folder, settings) => {
    place.write(`${folder}.claude/settings.json`, JSON.stringify(settings))
    const chat = open('claude')
    for (const model of ['', 'haiku', '']) {
      await chat.engine.setOptions({ model })
      await chat.turn('дальше')
    }
    const [own, chosen, last] = place.model.requests.map(({ model }) => model)
    expect([chosen, last]).toEqual([expect.stringContaining('haiku'), own])
    expect(own).toContain(settings.model ?? 'opus')
  },
)

test('Claude Code leaves the plan mode once its plan is approved, and can be taken back into it', async () => {
  const modes: string[] = []
  const chat = open('claude', { permissionMode: 'plan', onModeChange: (mode) => modes.push(mode) })
  const { requestId, plan } = await chat.card('план Сначала тесты')
  expect(plan).toContain('Сначала тесты')
  chat.engine.respond(requestId, { behavior: 'allow' })
  await chat.ended()
  await chat.engine.setOptions({ permissionMode: 'plan' })
  await chat.turn('дальше')
  expect([modes, chat.view().permissionMode]).toEqual([['default'], 'plan'])
})

test('Claude Code says what a review has found, and does not leave that to a list which chats lack', async () => {
  // As where its vendor has switched that list on.
  vi.stubEnv('CLAUDE_CODE_REPORT_FINDINGS', '1')
  const { manager, ends, close } = startChats({ ...place, modelUrl: place.model.url })
  const { id: chatId } = await manager.create({ cwd: place.project, engine: 'claude' })
  await manager.send({ chatId, text: '/code-review' })
  await until(() => ends()[0]).finally(() => close())
  expect(place.model.bodies[0]).toContain('Return findings as')
  expect(place.model.bodies[0]).not.toContain('"name":"ReportFindings"')
})

test.each(['default', 'plan'])('Claude Code may do everything by now, in a turn that began as "%s"', async (mode) => {
  const chat = open('claude', { permissionMode: mode })
  const { requestId } = await chat.card('уточни Делать?; спроси touch made')
  await chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
  chat.engine.respond(requestId, { behavior: 'allow', answers: { 'Делать?': ['Да'] } })
  expect(await chat.ended()).toMatchObject({ status: 'ok' })
  expect([existsSync(inProject('made')), chat.all('permission.request').length]).toEqual([true, 1])
})

test.each([
  ['nothing', [], true],
  ['what a rule of the user is about', ['Bash(git push:*)'], false],
])('Claude Code with a plan that was approved with all rights asks about %s', async (_, ask, made) => {
  place.write('.claude/settings.json', JSON.stringify({ permissions: { ask } }))
  const onModeChange = () => void chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
  const chat = open('claude', { permissionMode: 'plan', onModeChange })
  // For so many commands it suggests no rules, as for one that falls under a rule.
  const { requestId } = await chat.card(
    'план Тесты; спроси touch made && mkdir a && cp notes.txt a && rm a/notes.txt && rmdir a && npm -v && git push',
  )
  chat.engine.respond(requestId, { behavior: 'allow' })
  await until(() => chat.all('turn.end').length > 0 || chat.all('permission.request').length > 1)
  expect([existsSync(inProject('made')), chat.all('permission.request').length]).toEqual([made, made ? 1 : 2])
})

test.each(['git push', 'rm -rf /no-such-folder'])(
  'Claude Code may do everything by now, but asks before "%s" in a pipe',
  async (command) => {
    place.write('.claude/settings.json', JSON.stringify({ permissions: { ask: ['Bash(git push:*)'] } }))
    const chat = open('claude')
    const { requestId } = await chat.card(`уточни Делать?; спроси touch made | ${command}`)
    await chat.engine.setOptions({ permissionMode: 'bypassPermissions' })
    chat.engine.respond(requestId, { behavior: 'allow', answers: { 'Делать?': ['Да'] } })
    await until(() => chat.all('turn.end').length > 0 || chat.all('permission.request').length > 1)
    expect([existsSync(inProject('made')), chat.all('permission.request').length]).toEqual([false, 2])
  },
)

test('Claude Code works in a read-only chat, too, when only the settings of the user sign it in', async () => {
  const { ANTHROPIC_API_KEY, ANTHROPIC_BASE_URL, ...env } = process.env as Record<string, string>
  const settings = { apiKeyHelper: 'echo KEY', env: { ANTHROPIC_BASE_URL }, model: 'claude-by-settings' }
  place.write('.claude/settings.json', JSON.stringify(settings))
  place.write('sign-in.json', JSON.stringify(await settingsForReading(join(place.home, '.claude'))))
  const chat = open('claude', { readOnly: true, env, settingsFile: join(place.home, 'sign-in.json') })
  expect(await chat.turn('ответь 42')).toMatchObject({ status: 'ok', text: '42' })
  expect(place.model.requests.at(-1)?.model).toBe('claude-by-settings')
})

test('what the user or project forbids Claude Code to read stays so in a chat that only reads', async () => {
  const files = ['own.txt', 'secret/key.txt', 'notes.txt'].map(inProject)
  for (const name of ['own.txt', 'secret/key.txt']) place.write(`project/${name}`, 'ландыш-2')
  place.write('.claude/settings.json', '{ "permissions": { "deny": ["Read(./own.txt)"] }, } // with a comment')
  place.write('project/.claude/settings.json', JSON.stringify({ permissions: { deny: ['Read(/secret/**)'] } }))
  place.write('reading.json', JSON.stringify(await settingsForReading(join(place.home, '.claude'), place.project)))
  const chat = open('claude', { readOnly: true, settingsFile: join(place.home, 'reading.json') })
  for (const file of files) await chat.turn(`прочитай ${file}; ответь 42`)
  expect(place.model.bodies.join()).toContain('сирень')
  expect(place.model.bodies.join()).not.toContain('ландыш-2')
})

test('OpenCode hears why one of two commands was refused, and goes on, though it drops the other', async () => {
  const chat = open('opencode')
  await chat.send('спроси touch made; рядом touch other; ответь 42')
  await until(() => chat.all('permission.request').length === 2)
  const [refused = '', dropped = ''] = chat.all('permission.request').map(({ requestId }) => requestId)
  chat.engine.respond(refused, { behavior: 'deny', message: 'Возьми другое имя' })
  chat.engine.respond(dropped, { behavior: 'allow' })
  expect(await chat.ended()).toMatchObject({ status: 'ok', text: '42' })
  expect(place.model.bodies.at(-1)).toContain('Возьми другое имя')
  expect(chat.all('error')).toEqual([])
})

test('OpenCode says why it repeats a request', async () => {
  const chat = open('opencode')
  await chat.send('лимит 1')
  expect((await until(() => chat.all('error')[0])).message).toMatch(/лимит.*повторяет запрос/)
})

test.each([true, false])(
  "OpenCode knows the user's instructions, and those of a project that is trusted: %s",
  async (trusted) => {
    place.write('.config/opencode/AGENTS.md', 'отвечай кратко')
    place.write('project/AGENTS.md', 'только pnpm')
    place.write('project/part/AGENTS.md', 'тесты без базы')
    place.write('project/.git/HEAD', 'ref: refs/heads/main')
    await open('opencode', { trusted, cwd: inProject('part') }).turn('привет')
    const known = (words: string) => place.model.bodies[0]?.includes(words)
    expect(['отвечай кратко', 'только pnpm', 'тесты без базы'].map(known)).toEqual([true, trusted, trusted])
  },
)

test("OpenCode with full access does not do what the user's own settings forbid", async () => {
  place.write(
    '.config/opencode/opencode.json',
    JSON.stringify({ permission: { bash: { '*': 'allow', 'touch a*': 'deny' } } }),
  )
  place.write('project/opencode.jsonc', '{ "permission": { "bash": { "touch b*": "deny" } }, } // наши правила')
  const chat = open('opencode', { permissionMode: 'bypassPermissions' })
  for (const name of ['a', 'b', 'c']) await chat.turn(`выполни touch ${name}`)
  expect(['a', 'b', 'c'].map((name) => existsSync(inProject(name)))).toEqual([false, false, true])
})

test('OpenCode may do again what the user no longer forbids, and a read-only chat reads what he lets it', async () => {
  const settings = (permission: object) => place.write('.config/opencode/opencode.json', JSON.stringify({ permission }))
  settings({ '*': 'deny', read: 'allow' })
  const full = { permissionMode: 'bypassPermissions' } as const
  const first = open('opencode', full)
  await first.turn('выполни touch a')
  const reading = open('opencode', { readOnly: true })
  await reading.turn(`прочитай ${inProject('notes.txt')}`)
  expect(toolOf(reading)).toMatchObject({ ok: true, output: expect.stringContaining('сирень') })

  settings({})
  await first.close()
  await open('opencode', { ...full, sessionId: first.engine.sessionId }).turn('выполни touch b')
  expect(['a', 'b'].map((name) => existsSync(inProject(name)))).toEqual([false, true])
})

test('OpenCode makes a conversation shorter before a model on this machine forgets its beginning', async () => {
  place.model.served.push({ id: 'first', loaded_context_length: 32_768 })
  const chat = open('opencode')
  await chat.turn('ответь раз; потрать 30000 100')
  expect(toolOf(chat)).toMatchObject({ verb: 'Беседа сжата', ok: true })
})

test.each(['stopped', 'closed'])(
  'what was %s while OpenCode shortened the conversation is not done after all',
  async (how) => {
    const { room, script, bodies } = place.model
    const first = open('opencode')
    await first.turn('ответь раз')
    place.write('project/long.txt', 'Договор поставки\n'.repeat(1500))
    room.characters = (bodies.at(-1) ?? '').length + 10_000
    let isShortening = false
    script.say = (body) => {
      isShortening ||= body.includes('<conversation>')
      return isShortening ? new Promise(() => {}) : undefined
    }
    await first.send(`прочитай ${inProject('long.txt')}; ответь два`)
    await until(() => isShortening)
    await (how === 'stopped' ? first.engine.stop() : first.close())
    room.characters = Number.POSITIVE_INFINITY
    script.say = undefined
    const chat = how === 'stopped' ? first : open('opencode', { sessionId: first.engine.sessionId })
    expect(await chat.turn('ответь три')).toMatchObject({ status: 'ok', text: 'три' })
  },
)

test('a message that is too long also for a shortened conversation fails once, and the chat goes on', async () => {
  const chat = open('opencode')
  await chat.turn('ответь раз')
  place.model.room.characters = (place.model.bodies.at(-1) ?? '').length + 50_000
  await chat.turn(`${'а'.repeat(30_000)}; ответь два`)
  const failed = { status: 'error', failure: { kind: 'context' } }
  // Alone it would fit, but OpenCode sends it twice.
  expect(await chat.turn(`${'б'.repeat(30_000)}; ответь три`)).toMatchObject(failed)
  expect(await chat.turn(`${'в'.repeat(60_000)}; ответь три`)).toMatchObject(failed)
  expect(await chat.turn('ответь четыре')).toMatchObject({ status: 'ok', text: 'четыре' })
})

test('OpenCode does not pass off an answer that was cut off as a finished one', async () => {
  const end = await open('opencode').turn('ответь Во-первых; обрежь length')
  expect(end).toMatchObject({ status: 'error', error: expect.stringContaining('оборвался'), text: 'Во-первых' })
})

test('Codex with a subscription draws a picture, and its answer leads to the file', async () => {
  const files = subscriptionFiles(new URL(place.model.url).origin, place.project)
  for (const [name, content] of Object.entries(files)) place.write(name, content)
  const chat = open('codex')
  expect(await chat.turn('нарисуй кота; ответь Такой?')).toMatchObject({ text: 'Такой?' })
  const [, file = ''] = /\(<(.+)>\)/.exec(textsOf(chat)[0] ?? '') ?? []
  expect(readFileSync(file, 'base64')).toBe(PIXEL)
})

test.each(['claude', 'codex'] as const)('%s says within seconds that nobody is signed in', async (id) => {
  place.write('.codex/config.toml', `model = "gpt-6-sol"\n[projects."${place.project}"]\ntrust_level = "trusted"\n`)
  const env = { ...configOf(id).env, ANTHROPIC_API_KEY: '' }
  expect(await open(id, { env }).turn('ответь 42')).toMatchObject({ status: 'error', failure: { kind: 'login' } })
})

test('no message reaches the model while Claude Code refuses settings, and what they forbid holds once they are mended', async () => {
  const turn = (chat: TestChat) => chat.turn('Посмотри @notes.txt; ответь 42')
  expect(await turn(open('claude'))).toMatchObject({ status: 'ok' })
  expect(place.model.bodies.splice(0).join()).toContain('сирень')

  const settings = JSON.stringify({ permissions: { deny: ['Read(./notes.txt)'] } })
  place.write('.claude/settings.json', `${settings} // a comment`)
  const chat = open('claude')
  const error = expect.stringContaining(join(place.home, '.claude/settings.json'))
  for (const _ of ['first', 'again']) expect(await turn(chat)).toMatchObject({ status: 'error', error })
  expect(place.model.bodies).toEqual([])
  place.write('.claude/settings.json', settings)
  expect(await turn(chat)).toMatchObject({ status: 'ok', text: '42' })
  expect(place.model.bodies.join()).not.toContain('сирень')
})

test('Claude Code answers the first message after a restart, also when it had left a command running', async () => {
  const before = open('claude')
  await before.turn('открой sleep 600; ответь раз')
  expect(await before.engine.backgroundWork?.()).toHaveLength(1)
  before.engine.kill('shutdown')
  await before.engine.waitForExit()
  const after = open('claude', { sessionId: before.engine.sessionId })
  for (const text of ['два', 'три']) expect(await after.turn(`ответь ${text}`)).toMatchObject({ status: 'ok', text })
})

test('Claude Code tells of the turns that it begins by itself, and of the timers that will begin one', async () => {
  const chat = open('claude')
  await chat.turn('открой sleep 3; ответь раз')
  const own = await until(() => chat.all('turn.start')[1])
  expect(own).toMatchObject({ source: 'self', text: '' })
  expect(await until(() => chat.all('turn.end')[1])).toMatchObject({ turnId: own?.turnId, status: 'ok', text: 'раз' })
  expect(chat.engine.goesOnLater).toBe(false)
  await chat.turn('вернись 3000')
  expect(chat.engine.goesOnLater).toBe(true)
})

test('a job for every day, which Claude Code saves and tells nobody of, is known too', async () => {
  const chat = open('claude')
  await chat.turn('вызови CronCreate {"cron":"0 9 * * *","prompt":"проверь сервер","durable":true}')
  await until(() => chat.engine.goesOnLater)
})
