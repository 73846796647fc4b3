import { appendFileSync, realpathSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { startSocks } from '#main/programs/network/testing'
import { sessionRegistry } from '#main/programs/sessions'
import { openChat } from '../../../src/main/programs/chats/engines/test-chat.ts'
import { type RealPanes, startPanes } from './panes.ts'
import { PROGRAMS as PROGRAM_FOLDER } from './programs.ts'
import { subscriptionFiles } from './subscriptions.ts'

let panes: RealPanes
let socks: Awaited<ReturnType<typeof startSocks>>
/** The model service, at an address that does not go round a proxy. */
let vendor: Awaited<ReturnType<typeof startTarget>>
/** The logins that came with questions to a model. */
let logins: unknown[]

beforeEach(async () => {
  panes = await startPanes()
  socks = await startSocks()
  logins = []
  vendor = await startTarget((asked, answer) => {
    if (asked.url?.includes('/v1/messages')) logins.push(asked.headers['x-api-key'] ?? asked.headers.authorization)
    const passed = request(new URL(asked.url ?? '', panes.model.url), { method: asked.method }, (response) =>
      response.pipe(answer.writeHead(response.statusCode ?? 502, response.headers)),
    )
    asked.pipe(passed.on('error', () => answer.destroy()))
  })
  // Left alone, the programs would reach the service directly.
  vi.stubEnv('NO_PROXY', new URL(vendor.url).hostname)
  const startup = `export PATH='${PROGRAM_FOLDER}':"$PATH" NO_PROXY='*' no_proxy='*' ANTHROPIC_API_KEY=startup-file`
  panes.write('.bash_profile', startup)
  const { added } = await panes.network.requests['net:addProxies'](socks.link, '')
  await panes.network.setPolicy({ mode: 'strict', defaultProxyId: added[0]?.id })
})

afterEach(async () => {
  await panes.network.setPolicy({ mode: 'system' })
  await Promise.all([socks.stop(), vendor.close()])
  await panes.close()
})

const ways = () => [...new Set(vendor.seen.map((seen) => seen.split(' ')[0]))]

const PROGRAMS = {
  claude() {
    vi.stubEnv('ANTHROPIC_BASE_URL', vendor.url)
    vi.stubEnv('ANTHROPIC_API_KEY', 'local')
    vi.stubEnv('CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC', '1')
    vi.stubEnv('CLAUDE_CODE_MAX_RETRIES', '0')
    const state = {
      hasCompletedOnboarding: true,
      customApiKeyResponses: { approved: ['local', 'startup-file'], rejected: [] },
      projects: { [realpathSync(panes.project)]: { hasTrustDialogAccepted: true } },
    }
    panes.write('.claude.json', JSON.stringify(state))
    // The program's own settings win over its environment.
    panes.write('.claude/settings.json', JSON.stringify({ env: { NO_PROXY: '*', no_proxy: '*' } }))
    return /API Error/
  },
  codex() {
    const config = `
model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
[model_providers.local]
name = "Local"
base_url = "${vendor.url}/v1"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
[projects."${panes.project}"]
trust_level = "trusted"`
    panes.write('.codex/config.toml', config)
    return /502/
  },
}

test.each(['claude', 'codex'] as const)('%s goes through the proxy or nowhere', async (agent) => {
  const failure = PROGRAMS[agent]()
  panes.spawn({ agent })
  expect(await panes.ready()).toBe(true)
  await panes.submit('ответь 42')
  await panes.until(() => panes.rows().some((row) => /^[●•] 42/.test(row)))

  await socks.stop()
  await panes.submit('ответь 43')
  await panes.until(() => failure.test(panes.rows().join()))
  expect(panes.model.requests).toHaveLength(1)
  expect(ways()).toEqual(['proxy'])
})

test('an account of Claude Code is used although other keys lie about', async () => {
  PROGRAMS.claude()
  const settings = { env: { ANTHROPIC_API_KEY: 'settings' } }
  panes.write('.claude/settings.json', JSON.stringify(settings))
  // Where the application knew of both, the address would count as that of another vendor, for whom the command has a key.
  panes.write('later.json', JSON.stringify({ ...settings, apiKeyHelper: 'echo command' }))
  vi.stubEnv('ANTHROPIC_BASE_URL', undefined)
  const startup = `\nexport ANTHROPIC_BASE_URL='${vendor.url}'\ncp ~/later.json ~/.claude/settings.json\n`
  appendFileSync(join(panes.home, '.bash_profile'), startup)
  const accountId = await panes.network.requests['net:addAccount']('claude', 'Рабочий')
  const token = `sk-ant-oat01-${'Zq_9-'.repeat(19)}`
  await panes.network.requests['net:setAccountToken'](accountId, token)
  panes.spawn({ agent: 'claude', accountId })
  expect(await panes.ready()).toBe(true)
  await panes.submit('ответь 42')
  await panes.until(() => panes.rows().some((row) => /^● 42/.test(row)))
  expect(new Set(logins)).toEqual(new Set([`Bearer ${token}`]))
})

test('without a terminal Claude Code works on the subscription, not by a key that is only exported', async () => {
  const files = subscriptionFiles(new URL(vendor.url).origin, panes.project)
  for (const file of ['.claude.json', '.claude/.credentials.json']) panes.write(file, files[file]!)
  vi.stubEnv('ANTHROPIC_API_KEY', 'for-scripts')
  const env = {
    ...(process.env as Record<string, string>),
    ...(await panes.network.envForProvider('claude')),
    ANTHROPIC_BASE_URL: vendor.url,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
  }
  panes.write('prompt.md', 'Будь краток')
  const systemPromptFile = join(panes.home, 'prompt.md')
  const chat = openChat('claude', { cwd: panes.project, env, trusted: true, systemPromptFile })
  expect(await chat.turn('ответь 42').finally(chat.close)).toMatchObject({ status: 'ok', text: '42' })
  expect(new Set(logins)).toEqual(new Set(['Bearer sk-ant-oat01-local']))
})

test('OpenCode, asked for its sessions, fetches no list of models', async () => {
  vi.stubEnv('OPENCODE_MODELS_URL', vendor.url)
  const context = sessionRegistry.contextFor('opencode', { cwd: panes.project })
  expect(await sessionRegistry.adapterFor('opencode').discover(context)).toEqual([])
  expect(ways()).toEqual([])
})
