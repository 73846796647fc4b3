import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChatManager, profileChatStorage } from '#main/programs/chats'
import { createTeammates } from '#main/team/teammates'
import { createEvents } from '#shared/base'
import { CHAT_ENGINES, type ChatEvent, type ChatMeta, type TurnSource } from '#shared/programs/chats'
import { createRealTools } from './app-tools.ts'
import { type RealPanes, startPanes } from './panes.ts'
import { configure } from './turns.ts'

let place: RealPanes
let team: ReturnType<typeof startTeam>
beforeEach(async () => {
  place = await startPanes()
  configure(place)
  team = startTeam()
})
afterEach(async () => {
  await team.manager.dispose(5000)
  for (const { run } of team.tools.quit.kills) await run()
  await place.close()
})

/** Teammates as the application has them, without its windows. A question to the human fails the turn. */
function startTeam() {
  const settings = { current: () => place.settings, on: () => () => {} }
  const shell = { broadcast() {}, ui: () => expect.fail('There are no windows here') }
  const agents = createTeammates({
    userData: place.home,
    settings,
    shell,
    network: { envForProvider: async () => ({}) },
    removeDependents: async () => {},
  })
  const connection = {
    env: {
      YELTO_OPENCODE_PROVIDER: 'compatible',
      YELTO_OPENCODE_MODEL: 'own',
      YELTO_OPENCODE_BASE_URL: place.model.url,
    },
    model: 'compatible/own',
  }
  const ends: ChatEvent<'turn.end'>[] = []
  const events = createEvents<{ turnEnded: [chat: ChatMeta, end: ChatEvent<'turn.end'>] }>('threads')
  const manager = new ChatManager({
    storage: profileChatStorage,
    settings: settings.current,
    netPlan: async ({ engine }) => (engine === 'opencode' ? connection : { env: {} }),
    handoff: () => expect.fail('No chat changes its program'),
    broadcast(...[channel, event]) {
      if (channel !== 'chat:event' || event.type !== 'permission.request') return
      console.error(event)
      setImmediate(() => manager.permission(event.chatId, event.requestId, { behavior: 'deny' }))
    },
    attention() {},
    attentionDrop() {},
    agentContext: (id) => agents.registry.context(id),
    agentSession: (...chat) => tools.agentSession(...chat),
    onTurnEnd(chat, end) {
      ends.push(end)
      events.emit('turnEnded', chat, end)
    },
  })
  const chats = async () => manager
  const tools = createRealTools(place, { agents, threads: { chats, on: events.on, sendToTask: async () => undefined } })

  async function turnIn(chatId: string, text: string, source?: TurnSource) {
    const before = ends.length
    expect(await manager.send({ chatId, text }, source)).toMatchObject({ ok: true })
    return place.until(() => ends.slice(before).find((end) => end.chatId === chatId))
  }
  const newChat = async (agentId: string) => (await manager.create({ kind: 'agent', agentId })).id
  const turn = async (agentId: string, text: string) => turnIn(await newChat(agentId), text)
  const create = (spec: object = {}) => agents.requests['agent:create']({ name: 'Аня', ...spec })
  return { agents, manager, tools, newChat, turnIn, turn, create }
}

test.each(['claude', 'codex'] as const)('%s drafts a card from one sentence', async (engine) => {
  place.settings.yeltEngine = engine
  const card = { name: 'Тася', brief: 'Ты пишешь тесты.', face: { shape: 'hex', color: '#ff8800', eyes: 'wide' } }
  const draft = team.agents.requests['agent:draft'](`Тестировщица, ответь ${JSON.stringify(card)}`)
  expect(await draft).toEqual(card)
  expect(place.model.bodies.at(-1)).toContain('Ты придумываешь карточку')
})

test('a teammate on Claude Code writes a note in one chat and gets it in the next', async () => {
  const { id, home } = await team.create()
  expect(await team.turn(id, `запиши ${join(home, 'memory', 'сборка.md')}`)).toMatchObject({ status: 'ok' })
  expect(await team.agents.requests['agent:memory-read'](id, 'сборка')).toBe('новое\n')
  await team.turn(id, 'привет')
  expect(place.model.bodies.at(-1)).toMatch(/# Память.{0,9}## сборка.{0,9}новое/)
  // The program would have told of a memory of its own there.
  expect(place.model.bodies.at(-1)).not.toContain('.claude/projects')
})

test.each(CHAT_ENGINES)('a chat with a teammate on %s that goes on follows the changed card', async (engine) => {
  const { id } = await team.create({ engine, brief: 'Ты пишешь тесты.' })
  const chat = await team.newChat(id)
  await team.turnIn(chat, 'привет')
  await team.manager.endProgram(chat, 'idle')
  await team.agents.requests['agent:update'](id, { brief: 'Ты рисуешь значки.' })
  for (const text of ['ответь раз', 'ответь два']) expect(await team.turnIn(chat, text)).toMatchObject({ status: 'ok' })
  const body = place.model.bodies.at(-1) ?? ''
  expect(body.lastIndexOf('Ты рисуешь значки.')).toBeGreaterThan(body.lastIndexOf('Ты пишешь тесты.'))
})

test.each(CHAT_ENGINES)('a teammate on %s writes to another one, and nobody is asked', async (engine) => {
  // For his own work the user has an agent that can only read.
  place.write('.claude/settings.json', JSON.stringify({ agent: 'reviewer' }))
  place.write('.claude/agents/reviewer.md', '---\nname: reviewer\ndescription: Reviews\ntools: Read\n---\nReview.')
  const ann = await team.create({ engine, access: 'edits' })
  const bob = await team.create({ name: 'Боря' })
  const args = JSON.stringify({ toAgentId: bob.id, text: 'Проверь сборку' })
  expect(await team.turn(ann.id, `вызови agent_message ${args}`)).toMatchObject({ status: 'ok' })
  expect(team.manager.list({ agentId: bob.id })).toMatchObject([{ title: 'От Аня' }])
  await place.until(() => place.model.bodies.some((body) => body.includes('Ответ агента «Боря»')))
})

test.each(CHAT_ENGINES)('a teammate on %s with full access runs a command, and nobody is asked', async (engine) => {
  // Without this variable Claude Code gives the superuser no full access.
  vi.stubEnv('IS_SANDBOX', '1')
  const { id } = await team.create({ engine, access: 'full' })
  // To Codex "спроси" means that the command needs an approval, which nobody can give here.
  const word = engine === 'codex' ? 'открой' : 'спроси'
  expect(await team.turn(id, `${word} echo готово > memory/done.md`)).toMatchObject({ status: 'ok' })
  // Codex may end its turn before the terminal that it has opened is done.
  const note = () => team.agents.requests['agent:memory-read'](id, 'done')
  await vi.waitFor(async () => expect(await note()).toBe('готово\n'), 10_000)
})

test('a teammate on Claude Code who may only read ends the run of a routine in words, and asks for no approval', async () => {
  const { id: agentId } = await team.create({ access: 'read' })
  const { id } = await team.manager.create({ kind: 'agent', agentId, routineRunId: 'run' })
  expect(await team.turnIn(id, 'план Сводка; ответь сводка', 'routine')).toMatchObject({ status: 'ok', text: 'сводка' })
  const { events } = await team.manager.load(id)
  expect(events.filter(({ type }) => type === 'permission.request')).toEqual([])
})
