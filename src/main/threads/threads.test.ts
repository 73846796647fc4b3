import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDataFolder } from '#main/chats/testing'
import { createSettingsInForce } from '#main/platform'
import { createEvents } from '#shared/events'
import { createAgentHome } from '../../../tests/agents/home.ts'
import { takeResumeChats } from './resume-chats.ts'
import { createThreads, type ThreadsDeps } from './subsystem.ts'

const MINUTE = 60_000

test.each([
  { age: 59 * MINUTE, taken: ['a', 'b'] },
  { age: 61 * MINUTE, taken: [] },
  { age: -2 * MINUTE, taken: [] },
  { age: Number.NaN, taken: [] },
])('a list of chats to continue that is $age ms old gives $taken, once', async ({ age, taken }) => {
  const file = join(createDataFolder(), 'resume-chats.json')
  writeFileSync(file, JSON.stringify({ at: Date.now() - age, chats: ['a', '', 7, 'b', 'a'] }))
  expect([await takeResumeChats(), existsSync(file)]).toEqual([taken, false])
})

test('the connection of OpenCode cannot change under a turn, and a turn after a change of it or the route has the new one', async () => {
  createDataFolder()
  const agents = createAgentHome()
  for (const [name, value] of Object.entries({ ...agents.env, AGENT_OPENCODE_VERSION: '1.19.5' })) {
    vi.stubEnv(name, value)
  }
  let key = 'first'
  const connection = {
    openCodeConnectionEnvReady: async () => ({
      env: { YELTO_OPENCODE_API_KEY: key, YELTO_OPENCODE_PROVIDER: 'openai', YELTO_OPENCODE_MODEL: 'm' },
      model: 'openai/m',
    }),
    saveOpenCodeConnection: async (next: string) => (key = next),
  }
  const network = createEvents<{ choicesChanged: [] }>('network')
  const planSpawn = vi.fn(async () => ({ env: { ROUTE: 'tunnel' } }))
  const { requests, quit } = createThreads({
    settings: createSettingsInForce(),
    life: { quitting: () => false },
    shell: { broadcast() {} },
    network: { planSpawn, on: network.on },
    extensionSessions: { prepare: async (plan: object) => plan },
    conversations: {},
    harness: { attention: { attentionPush() {}, attentionDropWaiting() {} }, openCodeConnection: connection },
    agents: { registry: { get() {} } },
    skills: {},
    keys: { storedSecretEnv: () => ({ LIBRARY: 'ключ сервера' }) },
    executorChats: () => ({ list: () => [] }),
  } as unknown as ThreadsDeps)
  onTestFinished(async () => {
    await quit.saves[0]?.run()
    agents.remove()
  })
  const { id: chatId } = await requests['thread:create']({ engine: 'opencode', cwd: agents.project })
  const reach = (status: string) =>
    expect.poll(async () => (await requests['chats:list']())[0]?.status, { timeout: 30_000 }).toBe(status)

  await requests['chat:send']({ chatId, text: 'спроси ls' })
  await reach('needs_you')
  expect(planSpawn).toHaveBeenCalledWith(expect.objectContaining({ paneId: `chat:${chatId}`, agent: 'custom' }))
  await expect(requests['opencode:saveConnection']('second')).rejects.toThrow('перед сменой подключения')
  await expect(requests['opencode:removeConnection']()).rejects.toThrow('перед удалением подключения')
  await requests['chat:stop'](chatId)
  await reach('stopped')

  await requests['opencode:saveConnection']('second')
  await requests['chat:send']({ chatId, text: 'привет' })
  await reach('idle')

  planSpawn.mockResolvedValue({ env: { ROUTE: 'another' } })
  network.emit('choicesChanged')
  await requests['chat:send']({ chatId, text: 'ещё' })
  await reach('idle')
  expect(agents.runs('opencode').filter(({ args }) => args.includes('serve'))).toMatchObject([
    { env: { YELTO_OPENCODE_API_KEY: 'first', ROUTE: 'tunnel' } },
    { env: { YELTO_OPENCODE_API_KEY: 'second', ROUTE: 'tunnel' } },
    { env: { ROUTE: 'another' } },
  ])

  const { id } = await requests['thread:create']({ engine: 'claude', cwd: agents.project })
  await requests['chat:send']({ chatId: id, text: 'привет' })
  await expect
    .poll(() => agents.runs('claude'), { timeout: 30_000 })
    .toMatchObject([{ env: { ROUTE: 'another', LIBRARY: 'ключ сервера' } }])
}, 90_000)
