// The whole application with each real program: it finds the browser tools by itself and signs up on a site with them.
import { spawnSync } from 'node:child_process'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createAgentUser } from '../../journeys/support/agents.ts'
import { until } from '../../journeys/support/application.ts'
import { givePrompt } from './application.ts'
import { startModelService } from './model-service.ts'
import { PROGRAMS } from './programs.ts'

const SETTINGS = '.config/YeltoCode/settings.json'
const NO_NETWORK = 'http://127.0.0.1:9'
const KEY = 'local'
const OPENCODE_2 = resolve('node_modules/.cache/agents-opencode2/node_modules/.bin/opencode')

const FORM = `<!doctype html><title>Регистрация</title>
  <form method="post" action="/welcome">
    <label>Почта <input name="mail" type="email" required></label>
    <label>Тариф <select name="plan"><option>Малый<option>Большой</select></label>
    <label><input name="terms" type="checkbox" required> Согласен с условиями</label>
    <button>Создать аккаунт</button>
  </form>`

const user = createAgentUser()
let model: Awaited<ReturnType<typeof startModelService>>
let site = ''
let signedUp: string[] = []

const server = createServer(async (request, response) => {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  if (request.method !== 'POST') return response.end(FORM)
  signedUp.push(Buffer.concat(await request.toArray()).toString())
  return response.end('<!doctype html><title>Готово</title><h1>Добро пожаловать</h1>')
})

function writeText(file: string, text: string) {
  mkdirSync(dirname(user.path(file)), { recursive: true })
  writeFileSync(user.path(file), text)
}

/** The files with this text that other users of the machine can read where they may enter the home folder, as on a Mac. */
function openFilesWith(text: string): string {
  const closed = ['-type', 'd', '!', '-perm', '-001', '-prune']
  const open = ['-type', 'f', '-perm', '-004', '-exec', 'grep', '-l', text, '{}', '+']
  return spawnSync('find', [user.path(''), '-mindepth', '1', ...closed, '-o', ...open], { encoding: 'utf8' }).stdout
}

beforeEach(async () => {
  signedUp = []
  site = `http://localhost:${await listenOn(server)}`
  model = await startModelService()
  writeText('.bash_profile', `export PATH='${PROGRAMS}':"$PATH"\nPS1='$ '\n`)
  const project = realpathSync(user.agents.project)
  // What each user of the program has: a login, a trusted project. The tools' questions are answered beforehand.
  user.write('.claude.json', {
    hasCompletedOnboarding: true,
    customApiKeyResponses: { approved: [KEY], rejected: [] },
    projects: { [project]: { hasTrustDialogAccepted: true } },
  })
  user.write('.claude/settings.json', { permissions: { allow: ['mcp__yelto-browser'] } })
  writeText(
    '.codex/config.toml',
    `model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
[model_providers.local]
name = "Local"
base_url = "${model.url.replace('127.0.0.1', 'localhost')}"
wire_api = "responses"
[projects."${project}"]
trust_level = "trusted"
`,
  )
  const local = {
    npm: '@ai-sdk/openai-compatible',
    options: { baseURL: model.url, apiKey: 'none' },
    models: { first: {} },
  }
  user.write('.config/opencode/opencode.json', { autoupdate: false, model: 'local/first', provider: { local } })
  user.write(SETTINGS, {
    ...user.read(SETTINGS),
    browserMcp: true,
    claudeCmd: 'claude --permission-mode default',
    codexCmd: 'codex --dangerously-bypass-approvals-and-sandbox',
  })
})
afterEach(async () => {
  model.close()
  await closeServer(server)
})

test.each<[name: string, pane: { agent: string; command?: string; engineId?: string }, ownProxy?: string]>([
  ['Claude Code', { agent: 'claude' }],
  ['Codex', { agent: 'codex' }],
  ['Codex with a proxy of its own', { agent: 'codex' }, `HTTP_PROXY=${NO_NETWORK}\nNO_PROXY=localhost`],
  ['OpenCode 1', { agent: 'custom', command: 'opencode', engineId: 'opencode' }],
  ['OpenCode 2', { agent: 'custom', command: OPENCODE_2, engineId: 'opencode' }],
])('%s signs up on a site', async (_name, pane, ownProxy = '') => {
  writeText('.codex/.env', ownProxy)
  user.write(SETTINGS, { ...user.read(SETTINGS), opencodeCmd: pane.command })
  const page = await user.start({
    PATH: `${PROGRAMS}:${process.env.PATH}`,
    HTTP_PROXY: NO_NETWORK,
    HTTPS_PROXY: NO_NETWORK,
    NO_PROXY: '127.0.0.1,localhost',
    YELTO_CLAUDE_SERVICE: model.url,
    YELTO_CODEX_SERVICE: model.url,
    ANTHROPIC_BASE_URL: new URL(model.url).origin,
    ANTHROPIC_API_KEY: KEY,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
  })
  // A pane waits for the version of OpenCode, but on a busy machine not long enough. This question waits for it.
  if (pane.command) await page.evaluate(() => yelto.sessionProviders())
  const { paneId } = (await user.call('POST', '/panes', { ...pane, workspaceId: 'w1' })).value
  const fields = [
    { ref: '<Почта>', value: 'anna@example.org' },
    { ref: '<Тариф>', value: 'Большой' },
    { ref: '<Согласен>', value: true },
  ]
  const text = [
    `вызови browser_navigate ${JSON.stringify({ url: site })}`,
    `вызови browser_fill_form ${JSON.stringify({ fields, submitRef: '<Создать>' })}`,
    'ответь готово',
  ].join('; ')
  await givePrompt(user, paneId, text)
  await until('the account', () => signedUp.length > 0, 60_000)
  expect(Object.fromEntries(new URLSearchParams(signedUp[0]))).toEqual({
    mail: 'anna@example.org',
    plan: 'Большой',
    terms: 'on',
  })
  // The model is told where that has led.
  await until('the last answer', () => model.bodies.at(-1)?.includes('Добро пожаловать'))
  // Whoever has the token has the user's browser with all his logins.
  expect(openFilesWith(user.read(`.yeltocode/mcp/${paneId}.json`).token)).toBe('')
})
