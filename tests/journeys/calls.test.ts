// The user works in another program. Each agent that needs him calls him once, and a click leads to it.

import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { createAgentUser } from './support/agents.ts'
import { until, windowGone } from './support/application.ts'
import { startNoticeServer } from './support/notice-server.ts'
import { showTrueFocus } from './support/screen.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const user = createAgentUser()
let server: Awaited<ReturnType<typeof startNoticeServer>>
beforeAll(async () => {
  server = await startNoticeServer()
})
afterAll(() => server?.close())
beforeEach(() => {
  server.shown.length = 0
  const calls = { soundOnFinish: true, notifyOnFinish: true, notifySystem: true, autoNameTerminal: false }
  const tools = { browserMcp: false, hostingMcp: false, phoneMcp: false }
  user.write('.config/YeltoCode/settings.json', { ...SETTLED, ...tools, ...calls })
})

const start = async (...workspaces: object[][]) => {
  const all = workspaces.map((panes, at) => workspace(`w${at + 1}`, user.agents.project, panes))
  user.write('.config/YeltoCode/state.json', savedState(...all))
  const page = await user.start(server.env)
  await showTrueFocus(page)
  await until('the focus of the window', () => page.evaluate(() => document.hasFocus()))
  return page
}
const PROGRAMS = {
  claude: { agent: 'claude', agentSessionId: '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d' },
  codex: { agent: 'codex' },
}
const agentPane = (program: keyof typeof PROGRAMS) => ({ id: 'agent', title: 'Агент', ...PROGRAMS[program] })

/** The user turns to another program. */
async function leave(...pages: Page[]) {
  for (const page of pages) {
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    await until('a window without focus', () => page.evaluate(() => !document.hasFocus()))
  }
}
const type = (page: Page, data: string, paneId = 'agent') =>
  page.evaluate(([id, text]) => yelto.ptyInput?.(id!, text!), [paneId, data])
const titles = () => server.shown.map(({ title }) => title)
const called = (title: string) => until(title, () => titles().includes(title))
async function leadsTo(page: Page, paneId: string) {
  await until(`${paneId} with the keyboard`, () =>
    page.evaluate(
      (id) => document.hasFocus() && document.activeElement?.closest(`[data-pane-id="${id}"]`) !== null,
      paneId,
    ),
  )
  // By its answer the main process has done all that brings the window back: nothing undoes the next `leave`.
  await page.evaluate(() => yelto.agentStatuses())
}

test.each(['claude', 'codex'] as const)('%s asks, answers and dies: three calls', async (program) => {
  const page = await start([agentPane(program), shellPane('shell')])
  await screenShows(page, 'agent', /[›❯]|ctrl\+p/)
  await page.locator('[data-pane-id="shell"] .xterm-helper-textarea').focus()
  await leave(page)

  await type(page, 'спроси ls\r')
  await called('Агент — ждёт вас')
  server.shown[0]?.click()
  await leadsTo(page, 'agent')
  await leave(page)
  await type(page, '\r')
  await called('Агент — готово')

  await type(page, 'думай 600\r')
  await until('work', async () =>
    (await page.evaluate(() => yelto.agentStatuses?.()))?.some(({ status }) => status === 'working'),
  )
  process.kill(user.sessions(program)[0]!.pid, 'SIGKILL')
  await called('Агент — ошибка')
  expect(titles()).toEqual(['Агент — ждёт вас', 'Агент — готово', 'Агент — ошибка'])
})

test('who saw a question and leaves without an answer is called once he is gone', async () => {
  const page = await start([agentPane('claude')])
  await screenShows(page, 'agent', '❯')
  await page.locator('[data-pane-id="agent"] .xterm-helper-textarea').focus()
  const hint = page.evaluate(() => new Promise<number>((hear) => yelto.onNotifySound(({ volume }) => hear(volume))))
  await type(page, 'спроси ls\r')
  expect(await hint).toBeCloseTo(0.21)
  expect(titles()).toEqual([])
  await leave(page)
  await called('Агент — ждёт вас')
})

test('a background agent that asks calls the user too, and once more when the application has died meanwhile', async () => {
  user.makeRepository()
  let page = await start([])
  await leave(page)
  const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 0 }
  const wanted = {
    title: 'Задача',
    instruction: 'начни; спроси ls',
    engine: 'claude',
    execution: 'background',
  } as const
  const input = { id: crypto.randomUUID(), root: user.agents.project, quality, confirmedQuality: true, ...wanted }
  await page.evaluate(async (input) => {
    await yelto.taskCreate(input)
    await yelto.taskStart(input.id)
  }, input)
  await called('Задача — ждёт вас')

  server.shown.length = 0
  await user.crashMain()
  page = await user.start(server.env)
  const waiting = () => page.evaluate(async () => (await yelto.attentionList()).map(({ reason }) => reason))
  await until('the question', async () => (await waiting()).includes('permission'))

  // The driver would answer in the place of the application.
  page.on('dialog', () => {})
  await page.locator('body').click()
  const objects = () => page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })))
  await until('a page that knows of the task', objects)
  const ended = user.ended()
  await user.closeWindow()
  const question = await user.pageWith('/dialog')
  await question.getByText('Задача ещё в работе.').waitFor()
  await question.getByRole('button', { name: 'Выйти' }).click().catch(windowGone)
  expect(await ended).toEqual([0, null])
})
