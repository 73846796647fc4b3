import { mkdtempSync, readFileSync, statSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { configuration } from '#main/base/platform'
import type { SubmitOptions } from '#main/programs/pane-hands'
import { createSubAgents } from '#main/programs/sub-agents'
import type { Terminals } from '#main/programs/terminals'
import { createTestTerminals, testSettings } from '#main/programs/terminals/testing'
import type { AgentPlan } from '#shared/assistant'
import { createEvents, type Events } from '#shared/base'
import { freePort } from '../../../../tests/free-port.ts'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { ControlService } from './control-service.ts'
import type { ControlDeps } from './types.ts'

type Ui = ReturnType<ControlDeps['shell']['ui']>
type Tabs = Awaited<ReturnType<ControlDeps['browser']['agents']>>

type Command = { cmd: string; payload: Record<string, unknown> }

let folder: string
let service: ControlService
let given: [paneId: string, ...unknown[]][]
let refusal: { ok: false; reason: string; asksForTrust?: true } | undefined
let notes: string[]
let commands: Command[]
let answers: Record<string, (payload: Record<string, unknown>) => object>
let deps: ControlDeps
let paneEvents: Events<{ gone: [paneId: string] }>
let change: Mock<() => Promise<boolean>>
let tellEnded: Mock<() => void>

const unused = () => expect.fail('This test has no use for it')

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'control-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  service = new ControlService()
  given = []
  refusal = undefined
  notes = []
  commands = []
  let panes = 0
  answers = {
    list: () => ({ activeWorkspaceId: 'w1', workspaces: [{ id: 'w1', panes: [{ id: 'x' }] }] }),
    createPane: () => ({ paneId: `p${++panes}` }),
    createPaneBackground: () => ({ paneId: `p${++panes}`, background: true }),
    renamePane: (payload) => ({ ok: true, ...payload }),
    closePane: () => {
      throw new Error('панель не найдена: x')
    },
  }
  const give = async (paneId: string, ...what: unknown[]) => {
    given.push([paneId, ...what])
    return refusal ?? { ok: true as const }
  }
  change = vi.fn(async () => true)
  tellEnded = vi.fn()
  paneEvents = createEvents('panes')
  deps = {
    settings: testSettings({ controlPort: await freePort() }),
    shell: {
      inPage: fakePage().mockImplementation(async (cmd, payload) => {
        commands.push({ cmd, payload: { ...payload } })
        return answers[cmd]?.({ ...payload }) ?? {}
      }),
      ui: () => ({ pages: { reloadAll: () => 2 }, hotfix: { folder: () => undefined } }) as unknown as Ui,
    },
    terminals: {
      has: () => true,
      isLaunching: () => false,
      getBuffer: () => 'output',
      notePane: (_paneId, text) => void notes.push(text),
      on: paneEvents.on as Terminals['on'],
    },
    harness: { hooks: { claude() {}, codex() {}, opencode() {} }, prompts: { waitForReady: async () => true } },
    paneHands: { submit: give, press: give, change, ending: async () => tellEnded },
    browser: { agents: unused, ensureBrowserPane: unused },
    copies: { parallelHandle: unused },
    ownAgent: { submit: unused },
    subAgents: createSubAgents(createTestTerminals([])),
    prepareUpdate: async () => ({ panes: 0, chats: 0 }),
  }
  await service.startControlServer(deps)
})
afterEach(() => {
  service.stop()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const controlFile = () => JSON.parse(readFileSync(join(folder, 'control.json'), 'utf8'))

function call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
  const { port, token } = controlFile()
  return new Promise<{ status?: number; value: unknown }>((resolve, reject) => {
    const asked = request({ port, method, path, headers: { 'x-yelto-token': token, ...headers } }, async (answer) => {
      const text = Buffer.concat(await answer.toArray()).toString()
      resolve({ status: answer.statusCode, value: JSON.parse(text) })
    })
    asked.on('error', reject)
    asked.end(typeof body === 'string' ? body : body && JSON.stringify(body))
  })
}

test('the control file leads to the service, and only its owner may read it', async () => {
  expect(controlFile()).toMatchObject({
    port: deps.settings.current().controlPort,
    token: expect.stringMatching(/^[0-9a-f]{48}$/),
    profile: 'default',
    version: configuration.version,
    pid: process.pid,
  })
  expect(statSync(join(folder, 'control.json')).mode & 0o777).toBe(0o600)
  const pong = { ok: true, app: 'yeltocode', pid: process.pid, version: configuration.version }
  expect(await call('GET', '/ping')).toEqual({ status: 200, value: pong })
})

test('a second service finds its port taken and listens on another', async () => {
  const other = new ControlService()
  await other.startControlServer(deps)
  expect(other.controlBoundPort()).not.toBe(deps.settings.current().controlPort)
  expect(controlFile().port).toBe(other.controlBoundPort())
  expect((await call('GET', '/ping')).status).toBe(200)
  other.stop()
  other.cleanupControlFile()
  expect(controlFile).toThrow()
})

test.each<{
  name: string
  method?: string
  path?: string
  body?: string
  headers?: Record<string, string>
  status: number
  error: string
}>([
  {
    name: 'a foreign host',
    headers: { host: 'evil.test', 'x-yelto-token': '' },
    status: 403,
    error: 'недопустимый Host',
  },
  { name: 'a wrong token', headers: { 'x-yelto-token': 'f'.repeat(48) }, status: 401, error: 'неверный токен' },
  { name: 'an unknown route', path: '/panes', status: 404, error: 'не найдено: GET /panes' },
  { name: 'damaged JSON', method: 'POST', path: '/nowhere', body: '{', status: 500, error: 'невалидный JSON' },
  {
    name: 'a refusing page',
    method: 'POST',
    path: '/panes/close',
    body: '{"paneId":"x"}',
    status: 500,
    error: 'панель не найдена: x',
  },
])('$name is answered with $status', async ({ method = 'GET', path = '/ping', body, headers, status, error }) => {
  expect(await call(method, path, body, headers)).toMatchObject({ status, value: { error } })
})

test.each([
  ['/workspaces', { root: '/a', name: 5 }, 400, 'поле name: ожидается текст'],
  ['/workspaces', { root: '/a', panes: [{}, { title: {} }] }, 400, 'поле panes[1].title: ожидается текст'],
  ['/workspaces', { root: '/a', panes: [null] }, 400, 'поле panes[0]: ожидается объект'],
  ['/workspaces', { root: '/нет такой' }, 400, 'папки не существует'],
  ['/workspaces', { root: '~/a' }, 400, 'путь папки не абсолютный'],
  ['/panes', { workspaceId: 'w1', command: ['ls'] }, 400, 'поле command: ожидается текст'],
  ['/panes', { workspaceId: 'w1', agent: 'bash' }, 400, 'поле agent: ожидается одно из: shell, claude'],
  ['/agents/spawn', { workspaceId: 'w1', prompt: 'x', agent: 'bash' }, 400, 'поле agent'],
  ['/panes/agent', { paneId: 'x', patch: { agent: 'files' } }, 400, 'поле patch.agent'],
  ['/workspaces/active', { workspaceId: 'w9' }, 404, 'воркспейс не найден: w9'],
  ['/panes/close', { paneId: 'p9' }, 404, 'панель не найдена: p9'],
])('%s with %j changes nothing and says why', async (path, body, status, reason) => {
  expect(await call('POST', path, body)).toEqual({ status, value: { error: expect.stringContaining(reason) } })
  expect(commands.filter(({ cmd }) => cmd !== 'list')).toEqual([])
})

test('a field that is null counts as missing', async () => {
  expect((await call('POST', '/panes', { workspaceId: 'w1', agent: null })).status).toBe(200)
  expect(commands.at(-1)?.payload).toEqual({ workspaceId: 'w1' })
})

test.each([
  ['/panes', { workspaceId: 'w1', mode: 'beside', background: 'no', activate: 1 }],
  ['/agents/spawn', { workspaceId: 'w1', prompt: 'x', agent: '', title: '' }],
])('%s takes %j, where each odd value has a meaning', async (path, body) => {
  expect((await call('POST', path, body)).status).toBe(200)
})

test('a pane that no window shows gets its new program too, and the user hears what has ended with the old one', async () => {
  const switched = async (respawned: boolean, more = {}) => {
    answers.switchPaneAgent = () => ({ ok: true, respawned })
    return (await call('POST', '/panes/agent', { paneId: 'x', agent: 'codex', ...more })).value
  }
  expect(await switched(false, { bindOnly: true })).toEqual({ ok: true, respawned: false })
  expect(tellEnded).not.toHaveBeenCalled()
  expect(await switched(true)).toEqual({ ok: true, respawned: true })
  expect(tellEnded).toHaveBeenCalledOnce()
  expect(change).not.toHaveBeenCalled()
  expect(await switched(false)).toEqual({ ok: true, respawned: true })
  expect(change).toHaveBeenCalledWith('respawnPane', { paneId: 'x' })
  // The launch that is still being prepared would start the old program.
  Object.assign(deps.terminals, { has: () => false, isLaunching: () => true })
  expect(await switched(false)).toEqual({ ok: true, respawned: true })
})

test('an empty result does not hide the error from the orchestrator', async () => {
  await call('POST', '/agents/spawn', { prompt: 'x', workspaceId: 'w1' }, { 'x-yelto-pane': 'boss' })
  await call('POST', '/agents/done', { status: 'error', result: '', error: 'нет сети' }, { 'x-yelto-pane': 'p1' })
  expect(given[0]?.[1]).toContain('ОШИБКА: нет сети.')
})

test('an outcome waits for the user as long as the pane that asked for it is there', async () => {
  let options: SubmitOptions = {}
  deps.paneHands.submit = (_paneId, _text, given = {}) => {
    options = given
    return new Promise(() => {})
  }
  await call('POST', '/agents/spawn', { prompt: 'x', workspaceId: 'w1' }, { 'x-yelto-pane': 'boss' })
  await call('POST', '/agents/done', { result: 'ok' }, { 'x-yelto-pane': 'p1' })
  expect(options.wait).toBe(Number.POSITIVE_INFINITY)
  paneEvents.emit('gone', 'p1')
  expect(options.signal?.aborted).toBe(false)
  paneEvents.emit('gone', 'boss')
  expect(options.signal?.aborted).toBe(true)
})

test('a body of more than a million bytes is refused', async () => {
  const fits = JSON.stringify({ text: 'x'.repeat(999_989) })
  expect(fits).toHaveLength(1_000_000)
  expect((await call('POST', '/hook/claude', fits)).status).toBe(200)
  // the connection may break before the answer is through
  const refused = await call('POST', '/hook/claude', `${fits} `).catch(() => undefined)
  expect(refused?.status).not.toBe(200)
})

test('an agent starts another in the background and is told its outcome', async () => {
  const caller = { 'x-yelto-pane': 'boss', 'x-yelto-workspace': 'w2' }
  expect(await call('POST', '/agents/spawn', { prompt: 'x' })).toMatchObject({ status: 400 })
  const spawned = await call('POST', '/agents/spawn', { prompt: 'проверь', title: 'Тесты' }, caller)
  expect(spawned.value).toEqual({ agentId: 'a1', paneId: 'p1', workspaceId: 'w2', background: true, submitted: false })
  await call('POST', '/agents/spawn', { prompt: 'x', background: false, loop: true }, caller)
  expect(commands.at(-1)).toMatchObject({ cmd: 'createPane', payload: { agent: 'claude', activate: true } })

  const worker = { 'x-yelto-pane': 'p1' }
  expect(await call('POST', '/agents/report', { status: 'progress' }, worker)).toMatchObject({ status: 200 })
  expect((await call('POST', '/agents/done', { result: 'всё\n зелёное' }, worker)).value).toMatchObject({
    status: 'done',
  })
  const line = '[YeltoCode] Сабагент Тесты#a1 — готово: всё зелёное. Статусы: Тесты#a1:done, a2#a2:loop.'
  // The agent's own questions and the user's draft only delay it, and a shell must not run it.
  expect(given).toEqual([['boss', line, expect.objectContaining({ behindDraft: true, forAgent: true })]])
  expect(await call('POST', '/agents/done', {}, { 'x-yelto-pane': 'stranger' })).toMatchObject({ status: 404 })

  for (const paneId of ['p1', 'p2']) deps.subAgents.unregisterPane(paneId)
  const { agents } = (await call('GET', '/agents?workspace=w2')).value as { agents: object[] }
  expect(agents).toMatchObject([{ status: 'done' }, { status: 'closed', finishedAt: expect.any(Number) }])
  expect(agents[0]).not.toHaveProperty('prompt')
})

test('a pane is renamed with one clean line', async () => {
  const title = `раз\nдва ${'x'.repeat(100)}`
  const { value } = await call('POST', '/panes/title', { title }, { 'x-yelto-pane': 'p' })
  expect(value).toEqual({ ok: true, paneId: 'p', title: `раз два ${'x'.repeat(72)}` })
})

test('text goes raw, a prompt with its Enter apart', async () => {
  expect((await call('POST', '/panes/send', { paneId: 'p', text: '\x1b' })).value).toEqual({ ok: true, alive: true })
  const submit = { paneId: 'p', text: 'раз\nдва', waitReady: false }
  expect((await call('POST', '/panes/submit', submit)).value).toEqual({ ok: true, paneId: 'p' })
  expect(given).toEqual([
    ['p', { text: '\x1b', enter: true }],
    ['p', 'раз\nдва', { skipWait: true }],
  ])
  refusal = { ok: false, reason: 'терминал уже закрыт' }
  expect((await call('POST', '/panes/submit', submit)).value).toEqual({ ...refusal, paneId: 'p' })
  const raw = () => call('POST', '/panes/send', { paneId: 'p', text: '1' })
  expect(await raw()).toEqual({ status: 200, value: { ok: true, alive: false, reason: refusal.reason } })
  refusal = { ok: false, reason: 'ответить может только он сам', asksForTrust: true }
  expect(await raw()).toEqual({ status: 409, value: { error: refusal.reason } })
})

test('a task that a new agent does not get is told in its pane, and to the one that gave it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  refusal = { ok: false, reason: 'программа в терминале не запустилась' }
  const task = { prompt: 'проверь', workspaceId: 'w1', submit: true }
  await call('POST', '/agents/spawn', task, { 'x-yelto-pane': 'boss' })
  await vi.waitFor(() => expect(given).toHaveLength(2))
  // The user may come back to a question of the new agent only in the morning.
  expect(given[0]?.[2]).toMatchObject({ wait: Number.POSITIVE_INFINITY })
  expect(notes[0]).toBe('Не отправлено агенту: программа в терминале не запустилась')
  expect(given[1]?.slice(0, 2)).toEqual(['boss', expect.stringContaining('ОШИБКА: задача не передана: программа в')])
  expect((await call('GET', '/agents')).value).toMatchObject({ agents: [{ status: 'error' }] })
})

test.each([
  { path: '/browser/click', body: {}, status: 400, code: 'bad_request' },
  { path: '/browser/nothing', body: {}, status: 400, code: 'bad_request' },
  { path: '/browser/nothing', body: { paneId: 'b' }, status: 404, code: 'no_route' },
  { path: '/browser/click', body: { paneId: 'x' }, status: 404, code: 'no_tab' },
  { path: '/browser/wait', body: { paneId: 'b' }, status: 504, code: 'wait_timeout' },
  { path: '/browser/snapshot', body: { paneId: 'b' }, status: 500, code: 'internal' },
  { path: '/browser/takeover', body: { paneId: 'x' }, status: 404, code: 'no_tab' },
])('$path answers $status with the code $code', async ({ path, body, status, code }) => {
  const driver = {
    waitFor: async () => Promise.reject(Object.assign(new Error('не дождались'), { code: 'wait_timeout' })),
    snapshot: async () => Promise.reject(new Error('сломано')),
  }
  const tabs = {
    driverFor: (paneId: string) => (paneId === 'b' ? driver : undefined),
    takeOver: (paneId: string) => paneId === 'b',
  }
  deps.browser.agents = async () => tabs as unknown as Tabs
  expect(await call('POST', path, body)).toMatchObject({ status, value: { code } })
})

test('the release queue and the own agent answer in their own ways', async () => {
  deps.copies.parallelHandle = async (command, _body, paneId) => {
    if (command === 'status') throw new Error('нет')
    return { text: `${command} ${paneId}`, code: 0 }
  }
  const caller = { 'x-yelto-pane': 'p' }
  expect((await call('POST', '/parallel/release', {}, caller)).value).toEqual({ text: 'release p', code: 0 })
  const failed = { text: 'Ошибка очереди выпуска: нет', code: 1 }
  expect(await call('POST', '/parallel/status')).toEqual({ status: 200, value: failed })

  const plan = {} as AgentPlan
  deps.ownAgent.submit = async ({ text }) => (text === 'план' ? { plan } : { error: 'часто', code: 'rate-limit' })
  expect(await call('POST', '/commander', { text: ' план ' })).toEqual({ status: 200, value: { plan } })
  expect((await call('POST', '/yelt', { text: 'ещё' })).status).toBe(429)
})
