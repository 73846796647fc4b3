// Whatever becomes of the programs' own sessions, and at whatever moment the application goes: the next message meets an
// agent that knows the conversation.
import { spawn } from 'node:child_process'
import { cpSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { learnShellHomes } from '#main/base/platform'
import { CHAT_ENGINES, type ChatEngineId, INTERRUPTED } from '#shared/programs/chats'
import { startChats } from './managed-chats.ts'
import { startPanes } from './panes.ts'
import { configure, stepsIn } from './turns.ts'

/** What a program keeps of its conversations. */
const SESSIONS: Record<ChatEngineId, string[]> = {
  claude: ['.claude/projects', '.claude/sessions'],
  codex: ['.codex/sessions', '.codex/state_5.sqlite'],
  opencode: ['.yeltocode/managed/opencode/data'],
}

async function prepare(engine: ChatEngineId) {
  const panes = await startPanes()
  configure(panes)
  const place = { home: panes.home, settings: panes.settings, modelUrl: panes.model.url }
  let chats = startChats(place)
  onTestFinished(async () => {
    await chats.close()
    await panes.close()
  })
  const { id: chatId } = await chats.manager.create({ cwd: panes.project, engine })
  async function turn(text: string) {
    const before = chats.ends().length
    expect(await chats.manager.send({ chatId, text })).toMatchObject({ ok: true })
    // The turn that was cut off is closed first.
    const ended = () =>
      chats
        .ends()
        .slice(before)
        .find(({ error }) => error !== INTERRUPTED)
    expect(await panes.until(ended)).toMatchObject({ status: 'ok' })
    return panes.model.bodies.at(-1) ?? ''
  }
  return {
    panes,
    place,
    chatId,
    turn,
    chats: () => chats,
    async restart(graceMs?: number) {
      await chats.close(graceMs)
      chats = startChats(place)
      await chats.manager.init()
    },
    forgetSessions() {
      for (const name of SESSIONS[engine]) rmSync(join(panes.home, name), { recursive: true, force: true })
    },
  }
}

/** Each call is one more turn, for which the program must know all the former ones, and a restart. */
function counting({ turn, restart }: Awaited<ReturnType<typeof prepare>>) {
  const steps: string[] = []
  return async () => {
    const n = steps.length / 2 + 1
    steps.push(`prompt-${n}`)
    expect(stepsIn(await turn(`prompt-${n}: ; ответь answer-${n}`))).toEqual(steps)
    steps.push(`answer-${n}`)
    await restart()
  }
}

/** A process that stands for the application, and sends one message. */
const APPLICATION = `
const [place, chatId, text] = JSON.parse(process.argv[1])
const vite = await import('vite')
const server = await vite.createServer({ configFile: false, server: { middlewareMode: true, watch: null, ws: false } })
const { startChats } = await server.ssrLoadModule('./tests/agents/real/managed-chats.ts')
const { manager } = startChats(place)
await manager.init()
console.log('ready')
await manager.send({ chatId, text })
`

describe.each(CHAT_ENGINES)('%s', (engine) => {
  test('after a month, when the program has deleted its session', async () => {
    const { panes, turn, restart, forgetSessions, chats } = await prepare(engine)
    panes.write('project/call-1', 'result-1\n')
    await turn('prompt-1: спроси cat call-1; ответь answer-1')
    await turn('prompt-2: ; ответь answer-2')
    await restart()
    forgetSessions()
    expect(stepsIn(await turn('prompt-3: ; ответь answer-3'))).toEqual([
      ...['prompt-1', 'call-1', 'result-1', 'answer-1'],
      ...['prompt-2', 'answer-2', 'prompt-3'],
    ])
    expect(chats().events).toContainEqual(expect.objectContaining({ detail: expect.stringContaining('записям чата') }))
    // The new session is an ordinary one.
    await restart()
    expect(stepsIn(await turn('prompt-4: ; ответь answer-4')).slice(-3)).toEqual(['prompt-3', 'answer-3', 'prompt-4'])
  })

  test('after a quit in the middle of an answer', async () => {
    const { panes, turn, restart, chats, chatId } = await prepare(engine)
    await turn('ответь раз')
    await chats().manager.send({ chatId, text: 'пиши ответ' })
    await panes.until(
      () => chats().events.findLast(({ type }) => type === 'text.delta' || type === 'turn.end')?.type === 'text.delta',
    )
    await restart(300)
    const { events } = await chats().manager.load(chatId)
    expect(events.at(-1)).toMatchObject({ type: 'turn.end', status: 'stopped', error: INTERRUPTED })
    expect(await chats().manager.readText(chatId)).toContain('Скидка считается дважды')
    const told = await turn('ответь два')
    expect(told).toContain('пиши ответ')
    expect(told).toContain('Скидка считается дважды')
  })

  test.each(['sent', 'asked', 'answering'])('after a crash while its message was %s', async (moment) => {
    const { panes, place, turn, restart, chats, chatId } = await prepare(engine)
    await turn('ответь раз')
    await chats().close()
    const args = ['--input-type=module', '-e', APPLICATION, JSON.stringify([place, chatId, 'пиши ответ'])]
    const application = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void application.kill('SIGKILL'))
    await new Promise((resolve) => application.stdout.once('data', resolve))
    const journal = () => readFileSync(join(panes.home, '.yeltocode/threads', chatId, 'events.jsonl'), 'utf8')
    if (moment === 'asked') await panes.until(() => panes.model.bodies.at(-1)?.includes('пиши ответ'))
    if (moment === 'answering') await panes.until(() => journal().includes('дважды'))
    const gone = new Promise((resolve) => application.once('exit', resolve))
    application.kill('SIGKILL')
    await gone
    await restart()
    const wasBegun = journal().includes('пиши ответ')
    const told = await turn('ответь два')
    expect(told).toContain('ответь раз')
    if (wasBegun || moment !== 'sent') expect(told).toContain('пиши ответ')
    if (moment === 'answering') expect(told).toContain('Скидка считается дважды')
  })
})

test.each(['claude', 'codex'] as const)(
  'a chat with %s knows what its session lacks after a power cut, also when it moves to another program',
  async (engine) => {
    const chat = await prepare(engine)
    const { panes, chats, chatId } = chat
    const root = join(panes.home, engine === 'claude' ? '.claude/projects' : '.codex/sessions')
    const session = () =>
      readdirSync(root, { recursive: true, encoding: 'utf8' })
        .filter((name) => name.endsWith('.jsonl'))
        .map((name) => join(root, name))
        .toSorted((one, other) => statSync(one).mtimeMs - statSync(other).mtimeMs)
        .at(-1) ?? ''
    // No prompt holds the whole answer.
    panes.model.script.say = (body) => `Это "${body.match(/answer-\d+/g)?.at(-1)}"`
    const goOn = counting(chat)
    async function goOnAndLose() {
      const [file, before] = [session(), readFileSync(session())]
      await goOn()
      writeFileSync(file, before)
    }
    await goOn()
    await goOnAndLose()
    await goOn()
    await goOnAndLose()
    await chats().manager.update(chatId, { engine: engine === 'claude' ? 'codex' : 'claude' })
    await goOn()
  },
)

test('a chat goes on after a restart though Codex began its session on a full disk, which cut off the first line', async () => {
  const { panes, turn, restart } = await prepare('codex')
  await turn('prompt-1: ; ответь answer-1')
  await restart()
  const sessions = join(panes.home, '.codex/sessions')
  const file =
    readdirSync(sessions, { recursive: true, encoding: 'utf8' }).find((name) => name.endsWith('.jsonl')) ?? ''
  const written = readFileSync(join(sessions, file), 'utf8')
  // Once there is room, it writes the line again behind that.
  writeFileSync(join(sessions, file), `${written.slice(0, 4000)}\n${written}`)
  expect(stepsIn(await turn('prompt-2: ; ответь answer-2'))).toEqual(['prompt-1', 'answer-1', 'prompt-2'])
})

test('a Codex chat goes on with another model provider, whether its user or an extension has set that up', async () => {
  const chat = await prepare('codex')
  const { panes, place, restart } = chat
  const goOn = counting(chat)
  await goOn()
  const config = join(panes.home, '.codex/config.toml')
  writeFileSync(config, readFileSync(config, 'utf8').replace(/\blocal\b/g, 'gateway'))
  await goOn()
  const service = { name: 'Служба', base_url: panes.model.url, wire_api: 'responses' }
  const providerConfig = { model_provider: 'yelto_extension', model_providers: { yelto_extension: service } }
  Object.assign(place, { netPlan: async () => ({ env: {}, providerConfig }) })
  await restart()
  await goOn()
  Object.assign(place, { netPlan: undefined })
  await restart()
  await goOn()
  await goOn()
}, 400_000)

test.each(['claude', 'codex'] as const)(
  'a chat goes on once its user has given %s another folder, and the first one again',
  async (engine) => {
    const { panes, turn, restart, chats } = await prepare(engine)
    const at = (name: string) => join(panes.home, name)
    onTestFinished(() => learnShellHomes({}))
    panes.write('project/call-1', 'result-1\n')
    await turn('prompt-1: спроси cat call-1; ответь answer-1')
    cpSync(at('.claude.json'), at('other/.claude.json'))
    cpSync(at('.codex/config.toml'), at('other/config.toml'))
    const steps = ['prompt-1', 'call-1', 'result-1', 'answer-1']
    for (const [number, home] of [[2, at('other')] as const, [3, undefined] as const]) {
      await restart()
      learnShellHomes({ CLAUDE_CONFIG_DIR: home, CODEX_HOME: home })
      steps.push(`prompt-${number}`)
      expect(stepsIn(await turn(`prompt-${number}: ; ответь answer-${number}`))).toEqual(steps)
      steps.push(`answer-${number}`)
      expect(JSON.stringify(chats().events)).not.toContain('Прежней сессии больше нет')
    }
  },
)

test.each(['claude', 'codex'] as const)(
  'a chat loses nothing that was said after its user had copied the folder of %s, and before he names the copy',
  async (engine) => {
    const { panes, turn, restart } = await prepare(engine)
    const at = (name: string) => join(panes.home, name)
    onTestFinished(() => learnShellHomes({}))
    await turn('prompt-1: ; ответь answer-1')
    cpSync(at(`.${engine}`), at('copy'), { recursive: true })
    cpSync(at('.claude.json'), at('copy/.claude.json'))
    await turn('prompt-2: ; ответь answer-2')
    await restart()
    learnShellHomes({ CLAUDE_CONFIG_DIR: at('copy'), CODEX_HOME: at('copy') })
    const steps = ['prompt-1', 'answer-1', 'prompt-2', 'answer-2', 'prompt-3']
    expect(stepsIn(await turn('prompt-3: ; ответь answer-3'))).toEqual(steps)
  },
)
