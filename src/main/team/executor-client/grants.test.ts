import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createProgramStart } from '#main/library/extension-sessions/testing'
import { inspectWorkspace } from '#main/team/tasks'
import { taskInput, taskProject, taskService } from '#main/team/tasks/testing'
import type { ChatEngineId } from '#shared/programs/chats'
import type { NetPolicy } from '#shared/programs/network'
import type { TaskRecord } from '#shared/team/tasks'
import { approvedVariables, assertOpen, type GrantedTask, grantFor, variablesOf } from './grants.ts'
import { executorEnvironment } from './process.ts'

const ID = crypto.randomUUID()
const WORKSPACE = { '.yelto/workspace.json': JSON.stringify({ version: 1, env: ['API_TOKEN', 'UNSET'] }) }

function guard({ mode = 'system', requireVpn = false, env = {}, block, extension }: Record<string, unknown> = {}) {
  const planSpawn = vi.fn(async (_pane: { paneId: string }) => ({ env, settingsEnv: {}, block }))
  const planProgram = createProgramStart({
    network: { planSpawn },
    prepare: async (plan: object) => (extension ? { ...plan, ...extension } : plan),
    harness: {
      openCodeConnection: { openCodeConnectionEnvReady: async () => ({ env: { KEY: 'ключ' }, model: 'openai/m' }) },
    },
    keys: { storedSecretEnv: () => ({ LIBRARY: 'ключ сервера' }) },
    keysOpened: async () => {},
  } as unknown as Parameters<typeof createProgramStart>[0])
  const network = { getPolicy: () => ({ mode, requireVpn }) as NetPolicy }
  const deps = { network, extensionSessions: { planProgram }, choices: () => 'выбор' }
  const grant = (task: GrantedTask, ...engines: ChatEngineId[]) => grantFor({ id: ID, ...task }, engines, deps)
  const grantAgain = (task: TaskRecord) => grantFor(task, [], deps, variablesOf(task))
  return { grant, grantAgain, planSpawn }
}

test.each([
  ['a plain network', {}, true],
  ['a required VPN', { requireVpn: true }, false],
  ['a proxy', { mode: 'proxy' }, false],
  ['a service of the application', { env: { ANTHROPIC_BASE_URL: 'http://127.0.0.1:5000' } }, false],
  ['a service elsewhere', { env: { ANTHROPIC_BASE_URL: 'https://example.invalid' } }, true],
  [
    'the tools of an extension',
    { extension: { mcpServers: { yelto_extensions: { url: 'http://127.0.0.1' } } } },
    false,
  ],
])('with %s a task goes on without the application: %s → %s', async (_name, network, background) => {
  const { root } = taskProject()
  const needsVpn = 'requireVpn' in network
  expect(await guard(network).grant({ root }, 'claude')).toMatchObject({ background, needsVpn, root })
})

test('each program is planned once, with the proxies and certificates of this process, and what is forbidden is not granted', async () => {
  const { root } = taskProject()
  const outward = { Https_Proxy: 'http://proxy.invalid', REQUESTS_CA_BUNDLE: '/etc/corp.pem' }
  for (const [name, value] of Object.entries(outward)) vi.stubEnv(name, value)
  const { grant, planSpawn } = guard({ env: { A: '1' } })
  const { plans } = await grant({ root }, 'claude', 'claude', 'opencode')
  expect(planSpawn.mock.calls.map(([{ paneId }]) => paneId)).toEqual([
    `executor:${ID}:claude`,
    `executor:${ID}:opencode`,
  ])
  expect(plans).toMatchObject({
    claude: { env: { ...outward, A: '1', LIBRARY: 'ключ сервера' } },
    opencode: { env: { A: '1', KEY: 'ключ' }, model: 'openai/m' },
  })
  const closed = await guard({ block: 'Нет VPN' }).grant({ root }, 'claude')
  expect(() => assertOpen(closed)).toThrow('Нет VPN')
})

test("only the variables that the project names and the user approved go to the executor, and none of the application's", async () => {
  const { root } = taskProject(WORKSPACE)
  vi.stubEnv('API_TOKEN', 'секрет')
  vi.stubEnv('OTHER_TOKEN', 'другой')
  const { grant } = guard()
  const { digest } = await inspectWorkspace(root)
  const refusal = 'Подтвердите передачу перечисленных переменных исполнителю'
  await expect(grant({ root })).rejects.toThrow(refusal)
  await expect(grant({ root, workspaceConsent: { digest, privateData: false } })).rejects.toThrow(refusal)
  await expect(grant({ root, workspaceConsent: { digest: 'другой', privateData: true } })).rejects.toThrow(refusal)
  const consented = await grant({ root, workspaceConsent: { digest, privateData: true } })
  expect(consented.environment).toEqual({ API_TOKEN: 'секрет' })
  expect((await grant({ root, mode: 'plan' })).environment).toEqual({})

  const own = executorEnvironment({ ...process.env, Path: '/bin' }, 'work')
  expect(own).toMatchObject({ Path: '/bin', HOME: process.env.HOME, YELTO_PROFILE: 'work' })
  expect(JSON.stringify(own)).not.toMatch(/секрет|другой/)
})

test('a task keeps its variables when the project has moved on since', async () => {
  const project = taskProject(WORKSPACE)
  vi.stubEnv('API_TOKEN', 'секрет')
  const { digest } = await inspectWorkspace(project.root)
  const { service } = taskService(project, () => undefined)
  const task = await service.create(taskInput(project.root, { workspaceConsent: { digest, privateData: true } }))
  project.commit({ '.yelto/workspace.json': JSON.stringify({ version: 1, env: ['OTHER_TOKEN'] }) })
  vi.stubEnv('OTHER_TOKEN', 'другой')
  expect((await guard().grantAgain(task)).environment).toEqual({ API_TOKEN: 'секрет' })
})

test('a plan that becomes an implementation gets the variables, though its copy has no private files', async () => {
  const config = JSON.stringify({ version: 1, env: ['API_TOKEN'], copyFiles: ['.env.local'] })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env.local\n' })
  project.write({ '.env.local': 'ключ' })
  const { service } = taskService(project, () => undefined)
  const { id, workspace } = await service.create(taskInput(project.root, { mode: 'plan' }))
  const { digest } = await service.modeProfile(id, 'agent')
  const consent = { mode: 'agent', workspaceConsent: { digest, privateData: true } } as const
  expect(await approvedVariables(workspace!.worktree, consent, project.root)).toEqual(['API_TOKEN'])
})

test.each<[ChatEngineId, own: string[], files?: Record<string, string>]>([
  ['claude', ['ANTHROPIC_API_KEY', 'CLAUDE_CONFIG_DIR']],
  [
    'claude',
    ['ANTHROPIC_API_KEY', 'CLAUDE_CONFIG_DIR', 'AWS_SECRET_ACCESS_KEY'],
    { 'settings.json': '{"env":{"CLAUDE_CODE_USE_BEDROCK":"1"}}' },
  ],
  ['codex', ['OPENAI_API_KEY', 'CODEX_HOME']],
  [
    'codex',
    ['OPENAI_API_KEY', 'CODEX_HOME', 'MISTRAL_API_KEY'],
    { 'config.toml': '[model_providers.mistral]\nenv_key = "MISTRAL_API_KEY"' },
  ],
  // In every chat it pays by the connection that is set up in the application.
  ['opencode', []],
])('%s is signed in in the background by %j, and gets no key of another service', async (engine, own, files = {}) => {
  const { root, home } = taskProject()
  const names = [
    ['ANTHROPIC_API_KEY', 'OPENAI_API_KEY', 'MISTRAL_API_KEY', 'STRIPE_API_KEY'],
    ['AWS_SECRET_ACCESS_KEY', 'GOOGLE_APPLICATION_CREDENTIALS', 'OTHER_TOKEN'],
  ].flat()
  for (const name of names) vi.stubEnv(name, 'ключ')
  for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, home)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(home, name), text)
  const { env } = (await guard().grant({ root, mode: 'plan' }, engine)).plans[engine]!
  const given = Object.keys(env).filter((name) => [...names, 'CLAUDE_CONFIG_DIR', 'CODEX_HOME'].includes(name))
  expect(given.sort()).toEqual([...own].sort())
})

test('a task whose model connection was removed is refused with the reason, and does not wait for another plan', async () => {
  const { root } = taskProject()
  const openCodeConnectionEnvReady = () => Promise.reject(new Error('Подключите API'))
  const planProgram = createProgramStart({
    harness: { openCodeConnection: { openCodeConnectionEnvReady } },
  } as unknown as Parameters<typeof createProgramStart>[0])
  const network = { getPolicy: () => ({ mode: 'system' }) as NetPolicy }
  const grant = await grantFor({ id: ID, root }, ['opencode'], {
    network,
    extensionSessions: { planProgram },
    choices: () => '',
  })
  expect(() => assertOpen(grant)).toThrow('Подключите API')
})
