// The real programs work while the user is in another one. Each occasion calls him once, and a click on the notice leads to
// the pane, whichever window shows it.
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { startNoticeServer } from '../../journeys/support/notice-server.ts'
import { showTrueFocus } from '../../journeys/support/screen.ts'
import { savedState, screenOf, shellPane, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser } from './application.ts'
import { programOf } from './programs.ts'
import { OPENCODE } from './turns.ts'

/** A dozen occasions in two panes, on a busy machine. */
vi.setConfig({ testTimeout: 1_200_000 })

const SETTINGS = '.config/YeltoCode/settings.json'
const ENV = { OPENCODE_DISABLE_MODELS_FETCH: '1', CLAUDE_CODE_MAX_RETRIES: '4', npm_config_offline: 'true' }
const SHIFT_LEFT = '\x1b[1;2D'
const SHIFT_TAB = '\x1b[Z'
/** A second call for the same occasion would come within this time. */
const AFTERWARDS_MS = 5000

const opencode = (major: 1 | 2) => (digit: number) => ({
  agent: 'custom',
  engineId: 'opencode',
  customCommand: OPENCODE[major],
  agentSessionId: `ses_d4edd229effeUpCpmlBlFeP6h${digit}`,
})
const PROGRAMS = {
  claude: (digit: number) => ({ agent: 'claude', agentSessionId: `a1b2c3d4-0000-4000-8000-00000000000${digit}` }),
  codex: () => ({ agent: 'codex' }),
  opencode1: opencode(1),
  opencode2: opencode(2),
}
type Program = keyof typeof PROGRAMS

/** These parts of their windows make the panes 64 and 40 columns wide. The second is in a window of its own. */
const SHARES = { wide: 0.5, narrow: 0.32 }
type PaneId = keyof typeof SHARES
const PANES = Object.keys(SHARES) as PaneId[]
const besideOf = (id: PaneId) => `beside-${id}`

const { user, prepare } = createRealUser()

test.each(Object.keys(PROGRAMS) as Program[])('%s calls once for each occasion', async (program) => {
  const server = await startNoticeServer()
  onTestFinished(server.close)
  const { model, main, start } = await prepare()
  const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: model.url, apiKey: 'none' } }
  const provider = { local: { ...local, models: { first: {}, second: {} } } }
  const config = { autoupdate: false, model: 'local/first', permission: { bash: 'ask' }, provider }
  user.write('.config/opencode/opencode.json', config)
  const calls = { soundOnFinish: true, notifyOnFinish: true, notifySystem: true, autoNameTerminal: false }
  // It would cover the menus of a user who was away for long, as on a busy machine.
  user.write(SETTINGS, { ...user.read(SETTINGS), ...calls, returnScreen: false })
  const workspaces = PANES.map((id, at) => {
    const panes = [{ id, title: id, ...PROGRAMS[program](at + 1) }, shellPane(besideOf(id))]
    const children = panes.map((pane) => ({ type: 'pane', paneId: pane.id }))
    const layout = { type: 'split', id: `s${at}`, direction: 'row', children, sizes: [SHARES[id], 1 - SHARES[id]] }
    return { ...workspace(`w${at}`, main.root, panes), layout, layoutAuto: false }
  })
  user.write('.config/YeltoCode/state.json', savedState(...workspaces))

  const page = await start({ ...ENV, ...server.env })
  await page.evaluate(() => yelto.popoutWorkspace('w1'))
  const pages: Record<PaneId, Page> = { wide: page, narrow: await user.pageWith('popout=w1') }
  for (const each of Object.values(pages)) await showTrueFocus(each)

  const comes = (id: PaneId, what: string, isTrue: () => unknown, limit?: number) =>
    until(`${id}: ${what}`, isTrue, limit).catch(async (cause) => {
      throw new Error(await screenOf(page, id), { cause })
    })
  const submit = (id: PaneId, text: string) =>
    comes(
      id,
      `"${text}" taken`,
      async () => (await user.call('POST', '/panes/submit', { paneId: id, text, waitReady: true })).value.ok === true,
      120_000,
    )
  const ask = (text: string) => (id: PaneId) => submit(id, `${text}; панель ${id}`)
  async function press(id: PaneId, ...keys: string[]) {
    for (const key of keys) {
      await page.evaluate(([pane = '', data = '']) => yelto.ptyInput(pane, data), [id, key])
      await page.waitForTimeout(1000)
    }
  }
  const allow = (id: PaneId) => press(id, '\r')
  const asked = (id: PaneId) => model.requests.filter(({ prompts }) => prompts.at(-1)?.endsWith(`панель ${id}`))

  async function beginLongTurn(id: PaneId) {
    const before = asked(id).length
    await ask('думай 600')(id)
    await comes(id, 'a request', () => asked(id).length > before)
    await comes(id, 'work', () =>
      page.evaluate(async (pane) => {
        const statuses = await yelto.agentStatuses()
        return statuses.some(({ paneId, status }) => paneId === pane && status === 'working')
      }, id),
    )
  }
  async function endInTurn(id: PaneId, signal: NodeJS.Signals) {
    await beginLongTurn(id)
    process.kill(programOf(id, user.path('')), signal)
  }
  async function restart(id: PaneId) {
    await pages[id].bringToFront()
    await pages[id].locator(`[data-pane-id="${id}"]`).getByRole('button', { name: 'Действия панели' }).click()
    await pages[id].getByRole('menuitem', { name: /^(?:Модель и усилия|Агент и права)/ }).click()
    await pages[id].getByRole('button', { name: /^↻ Перезапустить/ }).click()
  }
  async function restartInTurn(id: PaneId) {
    await beginLongTurn(id)
    await restart(id)
    await pages[id].getByRole('button', { name: 'Перезапустить', exact: true }).click()
  }
  async function leave() {
    for (const each of Object.values(pages)) {
      const session = await each.context().newCDPSession(each)
      const { windowId } = await session.send('Browser.getWindowForTarget')
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
      await until('a window without focus', () => each.evaluate(() => !document.hasFocus()))
    }
  }

  const told: string[] = []
  const due: string[] = []
  /** `news`: how the user is told of what begins in both panes; without it nobody calls him. */
  async function occasion(name: string, begin: (id: PaneId) => unknown, news = 'nothing') {
    for (const id of PANES) await pages[id].locator(`[data-pane-id="${besideOf(id)}"] .xterm-helper-textarea`).focus()
    await leave()
    server.shown.length = 0
    const begun = { wide: 0, narrow: 0 }
    for (const id of PANES) {
      await begin(id)
      begun[id] = Date.now()
    }
    await leave()
    const shownOf = (id: PaneId) => server.shown.filter(({ title }) => title.startsWith(`${id} — `))
    if (news !== 'nothing') for (const id of PANES) await comes(id, `${name}: ${news}`, () => shownOf(id).length > 0)
    await page.waitForTimeout(AFTERWARDS_MS)
    for (const id of PANES) {
      const titles = shownOf(id).map(({ title }) => title.replace(/^.* — /, ''))
      told.push(`${name}, ${id}: ${titles.join(', ') || 'nothing'}`)
      due.push(`${name}, ${id}: ${news}`)
      const [notice] = shownOf(id)
      if (!notice) continue
      const since = Math.max(begun[id], asked(id).at(-1)?.at ?? 0)
      console.log(`${program}, ${told.at(-1)} after ${notice.at - since} ms: ${notice.body}`)
      notice.click()
      await comes(id, 'the keyboard', () =>
        pages[id].evaluate(
          (pane) => document.hasFocus() && document.activeElement?.closest(`[data-pane-id="${pane}"]`) !== null,
          id,
        ),
      )
    }
  }

  await occasion('asks for permission', ask('спроси touch a1.txt; ответь 42'), 'ждёт вас')
  await occasion('has finished', allow, 'готово')
  if (program === 'codex') {
    // Only while it plans it waits for the answer to a question.
    await occasion('asks beside its work', ask('уточни Да или нет?; думай 25; ответь 45'), 'ждёт вас')
    await occasion('goes on with the answer', (id) => press(id, SHIFT_LEFT, '\r'), 'готово')
    for (const id of PANES) await press(id, '/plan', '\r')
  }
  await occasion('asks a question', ask('уточни Да или нет?; ответь 43'), 'ждёт вас')
  await occasion('has its answer', allow, 'готово')
  if (program === 'codex') for (const id of PANES) await press(id, SHIFT_TAB)
  await occasion('is refused by its model', ask('откажи 1'), 'ошибка')
  await occasion('tries again, and succeeds', ask('споткнись 2; ответь 44'), 'готово')
  await occasion('has compacted', (id) => submit(id, '/compact'), 'готово')
  await occasion('is restarted', restart)
  await occasion('is restarted at work', restartInTurn)
  await occasion('ends at work', (id) => endInTurn(id, 'SIGTERM'), 'ошибка')
  for (const id of PANES) await restart(id)
  await occasion('is killed at work', (id) => endInTurn(id, 'SIGKILL'), 'ошибка')
  expect(told).toEqual(due)
})
