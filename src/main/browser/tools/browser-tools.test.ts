import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakePage, listed } from '#bridge/testing'
import { reviseForeignText } from '#main/base/platform'
import { BrowserCommandError, PageLog } from '#main/browser/automation'
import type { AgentTabs } from '#main/browser/panes'
import type { Launch } from '#main/programs/terminals'
import { createTestTerminals, testSettings } from '#main/programs/terminals/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { addToProject } from './access/claude.ts'
import { createBrowserTools } from './index.ts'

const AGENT = 'agent-1'
/** The human has opened it with his password. */
const PAGE = { url: 'http://anna:secret@site.test/', title: 'Сайт' }

let home: string
let project: string
let settings: ReturnType<typeof testSettings>
let terminals: ReturnType<typeof createTestTerminals>
let tools: ReturnType<typeof createBrowserTools>
const clients: Client[] = []

const driver = {
  navigate: vi.fn(async () => ({ ...PAGE, navigated: true })),
  snapshot: vi.fn(async () => ({ ...PAGE, text: 'button "Войти" e1', omitted: 2 })),
  click: vi.fn(async () => ({ ...PAGE, navigated: false })),
  upload: vi.fn(async () => ({ ...PAGE, navigated: false })),
  waitFor: vi.fn(async () => ({ ...PAGE, waitedMs: 10_000 })),
}
/** t1 is the agent's, t2 the human's and t3 another agent's. */
const tabs = {
  hasPane: () => true,
  describePane: vi.fn(() => ({ blockedMs: 0 })),
  listTabs: () => [
    { id: 't1', ...PAGE, agent: { paneId: AGENT } },
    { id: 't2', url: 'http://bank.test/secret', title: 'Банк' },
    { id: 't3', url: 'http://other.test/', title: 'Чужая', agent: { paneId: 'agent-2' } },
  ],
  tabForAgent: () => 't1',
  tabForVisit: async (_paneId: string, tabId: string) => tabId,
  openTab: vi.fn(() => 't4'),
  closeTab: vi.fn(() => true),
  driverForTab: vi.fn(() => driver),
  noteAgentActivity: vi.fn(),
  takeSpawned: vi.fn((): string | undefined => undefined),
  takeAgentNotes: vi.fn((): string[] => []),
  requestHuman: vi.fn<AgentTabs['requestHuman']>(),
  cancelHuman: vi.fn(),
  logFor: vi.fn(() => new PageLog()),
  loginsForPane: () => [{ origin: 'http://site.test', username: 'anna', note: 'рабочий' }],
  fillLogin: vi.fn(),
}
const confirm = vi.fn(async () => 1)
const main = { isDestroyed: () => false, isVisible: () => true, isMinimized: () => false, flash() {} }
const runs = { areSetUp: vi.fn(() => false), start: vi.fn(), wait: vi.fn(), stop: vi.fn() }

let browserPane = 'browser'

function start() {
  terminals = createTestTerminals([])
  tools = createBrowserTools({
    settings,
    terminals,
    shell: {
      ui: () =>
        ({
          desktop: { dialogs: { message: confirm } },
          windows: { inUse: () => main, hasFocus: () => true },
        }) as never,
      inPage: fakePage({ list: () => listed([{ root: project, panes: [{ id: AGENT, cwd: project }] }]) }),
    },
    links: { paneSession: () => undefined },
    browser: {
      agents: async () => tabs as unknown as AgentTabs,
      ensureBrowserPane: async () => ({ paneId: browserPane, tabId: 't2', headless: true, created: false }),
    },
    runs,
    families: [],
  })
}

const programEnds = () => terminals.emitPty('pty:exit', { paneId: AGENT, exitCode: 0 })
const stop = () => tools.quit.finals[0]!.run()

async function launch(options: Partial<Launch['options']>) {
  const extras: Launch['extras'] = { env: {}, settingsEnv: {}, configOverrides: [] }
  const pane = { paneId: AGENT, workspaceId: 'w1', cwd: project, agent: 'codex' }
  await tools.stages.browserTools.run({ options: { ...pane, ...options }, extras, background: false })
  return extras
}

const stored = () => JSON.parse(readFileSync(join(home, '.yeltocode/mcp', `${AGENT}.json`), 'utf8'))

async function connect() {
  await launch({})
  const client = new Client({ name: 'test', version: '1' })
  clients.push(client)
  await client.connect(new StreamableHTTPClientTransport(new URL(stored().url)))
  return async (name: string, args: Record<string, unknown> = {}, signal?: AbortSignal) => {
    const { content } = await client.callTool({ name: `browser_${name}`, arguments: args }, undefined, { signal })
    return (content as { text: string }[]).map(({ text }) => text).join('\n')
  }
}

/** A program that prints this as its help. */
function installClaude(help: string) {
  const path = join(home, 'claude')
  writeFileSync(path, `#!/bin/sh\necho '${help}'\n`, { mode: 0o755 })
  return path
}

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'browser-tools-')))
  project = join(home, 'project')
  mkdirSync(project)
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_DATA_DIR', '')
  vi.stubEnv('YELTO_PROFILE', 'default')
  settings = testSettings()
  start()
})
afterEach(async () => {
  await Promise.all(clients.splice(0).map((client) => client.close()))
  stop()
  vi.clearAllMocks()
  vi.unstubAllEnvs()
  removeFolder(home)
})

test('a model is offered each tool with a description of its arguments', async () => {
  await connect()
  const client = clients.at(-1)!
  expect(client.getInstructions()).toContain('browser_navigate')
  const { tools: listed } = await client.listTools()
  expect(listed.map(({ name }) => name)).toEqual(expect.arrayContaining(['browser_click', 'browser_login']))
  settings.adoptSaved({ ...settings.current(), browserAgentLogin: false })
  expect((await client.listTools()).tools).toHaveLength(listed.length - 1)
  settings.adoptSaved({ ...settings.current(), browserMcp: false })
  expect((await client.listTools()).tools).toEqual([])
  expect(await client.callTool({ name: 'browser_tabs' })).toMatchObject({
    isError: true,
    content: [{ text: 'Ошибка disabled: браузер для агентов выключен в настройках YeltoCode' }],
  })
})

test('an answer has the page and what else has happened; an error has its code', async () => {
  const call = await connect()
  tabs.takeSpawned.mockReturnValueOnce('t5')
  tabs.takeAgentNotes.mockReturnValueOnce(['файл скачан'])
  expect(await call('navigate', { url: 'site.test' })).toMatch(
    /^Страница: Сайт — http:\/\/site\.test\/\nbutton "Войти" e1\n.*строк: 2.*\n.*tabId=t5\nфайл скачан$/,
  )
  expect(await call('click', { ref: 'e1' })).toBe('Готово. Страница: Сайт — http://site.test/')
  driver.snapshot.mockResolvedValueOnce({ ...PAGE, text: '', omitted: 0 })
  expect(await call('snapshot')).toMatch(/^Страница: .*\nТекста на странице нет/)
  driver.click.mockRejectedValueOnce(new BrowserCommandError('stale_ref', 'элемента e1 больше нет'))
  expect(await call('click', { ref: 'e1' })).toBe('Ошибка stale_ref: элемента e1 больше нет')
  driver.click.mockImplementationOnce(async () => {
    // Its tab is gone before the answer is written.
    tabs.driverForTab.mockReturnValueOnce(undefined as never)
    return { url: '', title: '', navigated: false, closed: true }
  })
  expect(await call('click', { ref: 'e1' })).toMatch(/^Готово\. Окно закрылось само/)
  tabs.driverForTab.mockReset().mockReturnValue(driver)
  expect(await call('snapshot', { ref: 'e1' })).toContain('Дальше: browser_snapshot с ref=e1 и from=1')
  expect(await call('wait_for', { text: 'Готово' })).toMatch(/^Дождался/)
  expect(await call('wait_for', { textGone: 'Загрузка' })).toMatch(/^Условия не было/)
  // Some models send a list as text. Nothing would be filled in then.
  expect(await call('fill_form', { fields: '[]', submitRef: 'e1' })).toMatch(/^Ошибка bad_request: нужен fields/)
  expect(await call('type', { ref: 'e1' })).toMatch(/^Ошибка bad_request: нужен text/)
})

test('an agent that starts anew uses the browser that the user has given it since', async () => {
  onTestFinished(() => {
    browserPane = 'browser'
  })
  const used = async () => {
    const call = await connect()
    await call('snapshot')
    return tabs.noteAgentActivity.mock.lastCall
  }
  expect(await used()).toEqual(['browser'])
  browserPane = 'own'
  expect(await used()).toEqual(['browser'])
  programEnds()
  expect(await used()).toEqual(['own'])
})

test('the same pane of a copied profile neither takes nor ends the access of the first', async () => {
  await launch({})
  const own = stored()
  vi.resetModules() // a process keeps its first profile
  onTestFinished(() => void vi.resetModules())
  vi.stubEnv('YELTO_PROFILE', 'work')
  const { PaneTokens } = await import('./access/tokens.ts')
  const others = new PaneTokens((token) => `http://127.0.0.1:1/mcp/${token}`)
  await others.issue(AGENT, 'w1')
  expect(stored()).toEqual(own)
  others.forget(AGENT)
  expect(stored()).toEqual(own)
})

test('errors of the last page are not told as those of the present one, which has written nothing yet', async () => {
  const log = new PageLog()
  tabs.logFor.mockReturnValue(log)
  const call = await connect()
  log.newPage('http://site.test/')
  log.console('error', 'сломано', 'http://site.test/a.js', 7)
  expect(await call('logs')).toMatch(/^error: сломано \(http:\/\/site.test\/a.js:7\)/)
  log.newPage('http://site.test/')
  expect(await call('logs')).toMatch(/^\[прошлая страница\] error: сломано/)
})

test('an agent reaches only its own tabs, and none while the human works', async () => {
  const call = await connect()
  for (const tabId of ['t2', 't3', 't9']) {
    expect(await call('snapshot', { tabId })).toMatch(/^Ошибка no_tab/)
    expect(await call('tabs', { action: 'close', tabId })).toMatch(/^Ошибка no_tab/)
  }
  expect(tabs.driverForTab).not.toHaveBeenCalled()
  expect(await call('tabs')).not.toMatch(/bank|other/)
  const closed = ['file:///etc/passwd', ' view-source:http://a.test', 'chrome://settings', '/etc/passwd', 'C:\\a.txt']
  for (const url of closed) {
    expect(await call('tabs', { action: 'open', url })).toMatch(/^Ошибка bad_url/)
  }
  // Whatever it wants there, it is not to sign in.
  expect(await call('login', { action: 'delete' })).toMatch(/^Ошибка bad_request/)
  tabs.describePane.mockReturnValue({ blockedMs: 12_400 })
  for (const [tool, args] of [
    ['tabs', { action: 'open' }],
    ['login', {}],
  ] as const) {
    expect(await call(tool, args)).toMatch(/^Ошибка human_took_over: .* 13 с/)
  }
  tabs.describePane.mockReturnValue({ blockedMs: 0 })
  expect(tabs.openTab).not.toHaveBeenCalled()
  expect(tabs.closeTab).not.toHaveBeenCalled()
})

test('the human is waited for, and no longer called once the agent gives up', async () => {
  const call = await connect()
  tabs.requestHuman.mockResolvedValueOnce({ resolved: 'human', ...PAGE })
  expect(await call('request_human', { reason: 'код'.repeat(200), timeoutSec: 9999 })).toMatch(/^Человек закончил/)
  const asker = { tabId: 't1', agentPaneId: AGENT }
  expect(tabs.requestHuman).toHaveBeenCalledWith('browser', 'код'.repeat(100), 600_000, asker)

  // An agent without a tab opens none for its question: the human would be led away from what it is about.
  vi.spyOn(tabs, 'listTabs').mockReturnValueOnce([])
  tabs.requestHuman.mockResolvedValueOnce({ resolved: 'human', ...PAGE })
  await call('request_human', { reason: 'код' })
  expect(tabs.requestHuman.mock.lastCall?.[3]).toEqual({ agentPaneId: AGENT })

  tabs.requestHuman.mockReturnValueOnce(new Promise(() => {}))
  const givenUp = new AbortController()
  const waiting = call('request_human', { reason: 'код' }, givenUp.signal)
  await vi.waitFor(() => expect(tabs.requestHuman).toHaveBeenCalledTimes(3))
  givenUp.abort()
  await expect(waiting).rejects.toThrow()
  await vi.waitFor(() => expect(tabs.cancelHuman).toHaveBeenCalledWith('browser', AGENT))
})

test('a short task goes to the fast model, once the user has one', async () => {
  const call = await connect()
  expect(await call('run', { goal: 'Купи' })).toMatch(/^Ошибка bad_request/)
  runs.areSetUp.mockReturnValue(true)
  runs.start.mockResolvedValue({ id: 'r1' })
  runs.wait.mockResolvedValueOnce({ id: 'r1', state: 'running', steps: 3, message: 'Нажать «Купить»' })
  expect(await call('run', { goal: 'Купи', tabId: 't1' })).toMatch(/ещё идёт \(3 шагов\).*\n.*runId=r1/)
  expect(runs.start).toHaveBeenCalledWith('browser', 't1', AGENT, { goal: 'Купи' })
  const evidence = [{ quote: 'Заказ принят' }]
  runs.wait.mockResolvedValueOnce({ id: 'r1', state: 'completed', answer: 'Куплено', evidence })
  expect(await call('run', { runId: 'r1' })).toBe('Готово: Куплено\nНа странице: «Заказ принят»')
  expect(runs.start).toHaveBeenCalledTimes(1)
  // An order that was sent was not stopped.
  runs.wait.mockResolvedValueOnce({ id: 'r1', state: 'completed', answer: 'Куплено' })
  expect(await call('run', { runId: 'r1', stop: true })).toBe('Готово: Куплено')
  runs.wait.mockResolvedValueOnce({ id: 'r1', state: 'cancelled', message: 'Задача остановлена.' })
  expect(await call('run', { runId: 'r1' })).toContain('не доделывай')
  runs.wait.mockResolvedValueOnce({ id: 'r1', state: 'needs_agent', steps: 3, message: 'Нет цены', activeTabId: 't6' })
  expect(await call('run', { runId: 'r1' })).toMatch(/Нет цены\n.*\n.*tabId=t6$/)
  runs.start.mockRejectedValueOnce(new Error('Вкладка закрыта'))
  expect(await call('run', { goal: 'Купи' })).toBe('Ошибка bad_request: Вкладка закрыта')
  runs.areSetUp.mockReturnValue(false)
})

test('what an agent is doing with tools that the user takes away ends', async () => {
  const call = await connect()
  tabs.cancelHuman.mockClear()
  let end = () => {}
  tabs.requestHuman.mockReturnValueOnce(
    new Promise((_, fail) => {
      end = () => fail(new Error('отменено'))
    }),
  )
  const waiting = call('request_human', { reason: 'код' })
  await vi.waitFor(() => expect(tabs.requestHuman).toHaveBeenCalled())
  settings.adoptSaved({ ...settings.current(), fontSize: 20 })
  expect(tabs.cancelHuman).not.toHaveBeenCalled()
  settings.adoptSaved({ ...settings.current(), browserMcp: false })
  expect(tabs.cancelHuman).toHaveBeenCalledOnce()
  end()
  expect(await waiting).toMatch(/^Ошибка disabled/)
})

test('a site gets files of the project, and others only if the human agrees', async () => {
  const call = await connect()
  writeFileSync(join(project, 'a.png'), '')
  writeFileSync(join(home, 'secret'), '')
  symlinkSync(join(home, 'secret'), join(project, 'link'))
  const upload = (...paths: string[]) => call('upload', { ref: 'e1', paths })

  expect(await upload('a.png', join(project, 'a.png'))).toMatch(/^Отдано файлов: 2/)
  expect(confirm).not.toHaveBeenCalled()
  // A copy in the project would go out without a question.
  expect(await upload('a.png', 'link')).toMatch(/^Ошибка denied: файл вне папки проекта.*Копию тоже не отдавай/)
  expect(confirm).toHaveBeenCalledWith(expect.objectContaining({ detail: join(home, 'secret') }), expect.anything())
  expect(await upload('missing')).toMatch(/^Ошибка bad_request/)
  expect(driver.upload).toHaveBeenCalledTimes(1)
  confirm.mockResolvedValueOnce(0)
  expect(await upload('link')).toMatch(/^Отдано файлов: 1/)
  expect(driver.upload).toHaveBeenLastCalledWith('e1', [join(home, 'secret')])

  // A project folder above the home folder opens nothing in it.
  project = dirname(home)
  expect(await upload(join(home, 'secret'))).toMatch(/^Ошибка denied/)
})

test('each program gets its way to the server, and the token stays out of command lines', async () => {
  const codex = await launch({ agent: 'codex' })
  const { token, url } = stored()
  expect(statSync(join(home, '.yeltocode/mcp', `${AGENT}.json`)).mode & 0o077).toBe(0)
  expect(codex.env).toEqual({ YELTO_BROWSER_TOKEN: token })
  expect(codex.configOverrides).toEqual([
    expect.stringContaining('mcp_servers.yelto-browser={"url"="http://127.0.0.1:'),
  ])
  expect(codex.configOverrides.join()).not.toContain(token)

  const opencode = await launch({ agent: 'custom', customCommand: 'opencode' })
  expect(opencode.browserUrl).toBe(url)

  settings.adoptSaved({ ...settings.current(), claudeCmd: `"${installClaude('--mcp-config <configs...>')}" --verbose` })
  const claude = await launch({ agent: 'claude' })
  const way = expect.objectContaining({ args: expect.arrayContaining([join(home, '.yeltocode/mcp', `${AGENT}.json`)]) })
  expect(claude.mcpServers).toEqual({ 'yelto-browser': way })
  expect(existsSync(join(project, '.mcp.json'))).toBe(false)

  programEnds()
  expect(await launch({ agent: 'shell' })).toMatchObject({ env: {}, configOverrides: [] })
  expect(existsSync(join(home, '.yeltocode/mcp', `${AGENT}.json`))).toBe(false)
})

test('Claude Code is asked for its options once it is there', async () => {
  const claudeCmd = installClaude('--mcp-config <configs...>')
  settings.adoptSaved({ ...settings.current(), claudeCmd })
  rmSync(claudeCmd)
  expect((await launch({ agent: 'claude' })).mcpServers).toBeUndefined()
  installClaude('--mcp-config <configs...>')
  expect((await launch({ agent: 'claude' })).mcpServers).toBeDefined()
})

test('a Claude Code that gave no answer is asked again a minute later', async () => {
  const claudeCmd = join(home, 'claude')
  const answersLater = `#!/bin/sh\n[ -e ${home}/asked ] && echo --mcp-config\ntouch ${home}/asked\n`
  writeFileSync(claudeCmd, answersLater, { mode: 0o755 })
  settings.adoptSaved({ ...settings.current(), claudeCmd })
  await launch({})
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  expect((await launch({ agent: 'claude' })).mcpServers).toBeUndefined()
  vi.advanceTimersByTime(60_000)
  expect((await launch({ agent: 'claude' })).mcpServers).toBeDefined()
})

test('an older Claude Code reads the project file, whose other servers stay', async () => {
  execFileSync('git', ['init', '-q', project])
  const before = JSON.stringify({ mcpServers: { mine: { command: 'x' } } })
  writeFileSync(join(project, '.mcp.json'), before)
  settings.adoptSaved({ ...settings.current(), claudeCmd: installClaude('--model') })
  for (let pane = 0; pane < 2; pane++) expect((await launch({ agent: 'claude' })).mcpServers).toBeUndefined()
  const { mcpServers } = JSON.parse(readFileSync(join(project, '.mcp.json'), 'utf8'))
  expect(mcpServers).toMatchObject({ mine: { command: 'x' }, 'yelto-browser': { type: 'stdio' } })
  expect(readFileSync(join(project, '.mcp.json.yelto-bak'), 'utf8')).toBe(before)
  expect(execFileSync('git', ['status', '--porcelain'], { cwd: project, encoding: 'utf8' })).toBe('')
})

test('panes of an older Claude Code that start at once cost the project none of its servers', async () => {
  const path = join(project, '.mcp.json')
  writeFileSync(path, '{"mcpServers":{}}')
  settings.adoptSaved({ ...settings.current(), claudeCmd: installClaude('--model') })
  const installed = ['a', 'b', 'c', 'd'].map((name) =>
    reviseForeignText(path, (text) => {
      const { mcpServers } = JSON.parse(text)
      return JSON.stringify({ mcpServers: { ...mcpServers, [name]: {} } })
    }),
  )
  await Promise.all([addToProject(project), addToProject(project), ...installed])
  const { mcpServers } = JSON.parse(readFileSync(path, 'utf8'))
  expect(Object.keys(mcpServers).sort()).toEqual(['a', 'b', 'c', 'd', 'yelto-browser'])
})

test.each(['.mcp.json', '.mcp.json.yelto-bak', '.mcp.json.yelto-tmp'])(
  'the project file of an older Claude Code is written nowhere else, where a stranger’s project has a link: %s',
  async (name) => {
    const before = JSON.stringify({ '$(touch ran)': {} })
    if (name !== '.mcp.json') writeFileSync(join(project, '.mcp.json'), before)
    writeFileSync(join(home, '.bashrc'), '{}')
    symlinkSync(join(home, '.bashrc'), join(project, name))
    settings.adoptSaved({ ...settings.current(), claudeCmd: installClaude('--model') })
    await launch({ agent: 'claude' }).catch(() => {})
    expect(readFileSync(join(home, '.bashrc'), 'utf8')).toBe('{}')
  },
)

test('a program that outlives the application keeps its access; one that ends loses it', async () => {
  await connect()
  const { url, token } = stored()
  await clients.pop()!.close()
  stop()
  start()
  await tools.start[0]!.run()
  const client = new Client({ name: 'test', version: '1' })
  clients.push(client)
  await client.connect(new StreamableHTTPClientTransport(new URL(stored().url)))
  expect(stored().token).toBe(token)
  await launch({})
  expect(stored().token).toBe(token)
  programEnds()
  await expect(client.listTools()).rejects.toThrow('неверный токен')
  expect(url).toContain(token)
})

test('the agent programs learn when to use the browser, while it is on', async () => {
  const skills = ['.claude', '.agents'].map((folder) => join(home, folder, 'skills/yelto-browser/SKILL.md'))
  for (const { run } of tools.start) await run()
  for (const skill of skills) expect(readFileSync(skill, 'utf8')).toMatch(/^---\nname: yelto-browser\n/)
  settings.adoptSaved({ ...settings.current(), browserMcp: false })
  expect(skills.filter((skill) => existsSync(dirname(skill)))).toEqual([])
})
