// All that the application can do, under way at once: what a quit and a crash leave of it.

import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { installScrcpy } from '../phones/android/index.ts'
import { createAgentUser, isRunning, statusOf } from './support/agents.ts'
import { createAndroid } from './support/android.ts'
import { until } from './support/application.ts'
import { installExtension, NOTES } from './support/extensions.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

/** Far more than it takes, for a machine that is busy. */
const LIMIT_MS = 15_000
const AGENTS = [{ agent: 'claude' }, { agent: 'claude' }, { agent: 'codex' }, { agent: 'custom', command: 'opencode' }]
/** Longer than any test. */
const WORK = 'думай 3600'

let site = ''
/** The cookies with which the page was asked for. */
const visits: (string | undefined)[] = []
/** The newest that its script has seen. */
let cookie = ''
const server = createServer(({ url = '', headers }, response) => {
  if (url.startsWith('/seen?')) cookie = url.slice('/seen?'.length)
  if (url === '/page') {
    visits.push(headers.cookie)
    response.setHeader('set-cookie', `visits=${visits.length}; max-age=86400`)
  }
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html><title>Сайт</title><script>
    fetch('/seen?' + document.cookie)
    setInterval(() => { document.title += '.' }, 300)
  </script>`)
})

beforeAll(async () => {
  site = `http://localhost:${await listenOn(server)}`
})
afterAll(() => closeServer(server))
const android = createAndroid()
const user = createAgentUser()

/** Every process that was started in the user's home, and so by the application or one of its own. */
function running(): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const isOurs = readFileSync(`/proc/${pid}/environ`, 'utf8').includes(user.agents.home)
      return isOurs ? [`${pid} ${readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')}`] : []
    } catch {
      return [] // no process, or one that has just ended
    }
  })
}

const state = () => user.read('.config/YeltoCode/state.json').workspaces[0]
const journal = (chatId: string) => readFileSync(user.path(`.yeltocode/threads/${chatId}/events.jsonl`), 'utf8')
/** Where the program in a pane finds the tools of extensions. */
const toolsOf = (paneId: string): string =>
  user.read(`.yeltocode/pane-servers/${paneId}.json`).mcpServers.yelto_extensions.env.YELTO_MCP_URL
const phoneShows = (page: Page) => page.locator('[data-pane-id="phone"] .phone-picture:not([data-empty])').waitFor()
const taskOf = (page: Page, id: string) =>
  page.evaluate(async (id) => (await yelto.tasksList()).find((task) => task.id === id), id)

/** A program in place of ssh that tells of its start and never ends. */
function installEndlessSsh() {
  const bin = user.path('bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'ssh'), `#!/bin/sh\necho $$ > '${user.path('ssh.pid')}'\nexec sleep 3600\n`, { mode: 0o755 })
  appendFileSync(user.path('.bash_profile'), `export PATH='${bin}':"$PATH"\n`)
}

async function startEverything() {
  user.makeRepository()
  installEndlessSsh()
  installScrcpy(user.path('.yeltocode'))
  await android.adb.plug(android.phone)
  const browser = { scope: 'workspace', tabs: [{ url: `${site}/start` }], activeIndex: 0 }
  const panes = [
    shellPane('shell'),
    { id: 'site', agent: 'browser', title: 'Браузер', browser },
    { id: 'phone', agent: 'phone', title: 'Телефон' },
  ]
  user.write('.config/YeltoCode/settings.json', SETTLED)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, panes)))
  const page = await user.start(android.adb.env)
  await installExtension({ page, pageWith: user.pageWith }, NOTES, user.agents.project)

  const agents: string[] = []
  for (const agent of AGENTS) {
    const { paneId } = (await user.call('POST', '/panes', { ...agent, workspaceId: 'w1' })).value
    agents.push(paneId)
  }
  for (const paneId of agents) await user.call('POST', '/panes/submit', { paneId, text: WORK })
  for (const paneId of agents) {
    await until(`the agent in ${paneId} works`, async () => (await statusOf(page, paneId)) === 'working')
  }

  const cwd = user.agents.project
  const chatId = await page.evaluate(async (cwd) => (await yelto.threadCreate({ cwd })).id, cwd)
  await page.evaluate(([chatId, text]) => yelto.chatSend({ chatId, text }), [chatId, `скажи Начинаю; ${WORK}`] as const)
  await until('the chat works', () => existsSync(user.path(`.yeltocode/threads/${chatId}/events.jsonl`)))
  await until('the chat has answered', () => journal(chatId).includes('Начинаю'))

  const task = {
    id: crypto.randomUUID(),
    root: cwd,
    title: 'Долгая',
    instruction: `начни; ${WORK}; ответь сделано`,
    engine: 'claude' as const,
    quality: { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 1 },
    autoMerge: false,
    confirmedQuality: true,
  }
  await page.evaluate((task) => yelto.taskCreate(task), task)
  await page.evaluate((id) => void yelto.taskStart(id), task.id)
  await until('the task runs', async () => (await taskOf(page, task.id))?.status === 'running')

  await page.evaluate(() => void yelto.hostingAddServer({ host: '10.0.0.1' }).catch(() => {}))
  await until('ssh', () => existsSync(user.path('ssh.pid')))
  await page.evaluate((url) => yelto.browserNavigate('site', url), `${site}/page`)
  await until('the page', () => cookie === `visits=${visits.length}`)
  await typeLine(page, 'shell', 'setsid sleep 3600 & echo sa"id"; sleep 3600')
  await screenShows(page, 'shell', /^said$/m)
  await phoneShows(page)
  return { page, agents, chatId, taskId: task.id }
}

beforeEach(() => {
  visits.length = 0
  cookie = ''
})

test('a quit saves it all in time and leaves no process', { timeout: 300_000 }, async () => {
  const { agents, chatId } = await startEverything()
  expect(running().length).toBeGreaterThan(20)

  const asked = performance.now()
  expect(await user.quit()).toBe(0)
  expect(performance.now() - asked).toBeLessThan(LIMIT_MS)
  await until('the end of all processes', () => running().length === 0)
  expect((await android.adb.run('forward', '--list')).trim()).toBe('')

  expect(state().panes.map(({ id }: { id: string }) => id)).toEqual(['shell', 'site', 'phone', ...agents])
  expect(state().panes[1].browser.tabs).toMatchObject([{ url: `${site}/page` }])
  for (const paneId of agents) {
    expect(readFileSync(user.path(`.yeltocode/scrollback/${paneId}.ans`), 'utf8')).toContain(WORK)
  }
  expect(journal(chatId)).toContain('Начинаю')
})

test('after a crash the next start brings it all back', { timeout: 300_000 }, async () => {
  const before = await startEverything()
  const runs = user.sessions('claude')
  await until('the tabs are saved', () => state().panes[1].browser.tabs[0].url === `${site}/page`)
  const tools = toolsOf(before.agents[0]!)
  const { length } = visits
  await before.page.evaluate(() => yelto.browserReload('site'))
  // The browser writes its cookies only every half a minute.
  await until('a new cookie', () => cookie === `visits=${length + 1}`)
  await user.crashMain()
  visits.length = 0

  const page = await user.start(android.adb.env)
  for (const paneId of before.agents) {
    await until(`the status of ${paneId}`, async () => (await statusOf(page, paneId)) === 'working')
    await screenShows(page, paneId, WORK)
  }
  await screenShows(page, 'shell', /^said$/m)
  await until('the end of the chat and the task', () => runs.filter(isRunning).length === 2)
  await until('the page', () => visits.length > 0)
  expect(visits[0]).toBe(`visits=${length + 1}`)
  await phoneShows(page)
  await until('the tools of the extension', () => fetch(tools).then(Boolean, () => false))
  expect((await page.evaluate((id) => yelto.chatLoad(id), before.chatId)).events).toMatchObject([
    { type: 'turn.start' },
    { type: 'session.init' },
    { type: 'text.final', text: 'Начинаю' },
    { type: 'turn.end', status: 'stopped', error: 'Прервано перезапуском' },
  ])
  expect((await taskOf(page, before.taskId))?.status).toBe('paused')
  expect(await user.quit()).toBe(0)
  await until('the end of all processes', () => running().length === 0)
})
