// The real programs work while the user is in another one: each calls him once when it asks, has finished, fails or dies.
import { readdirSync, readFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { startNoticeServer } from '../../journeys/support/notice-server.ts'
import { showTrueFocus } from '../../journeys/support/screen.ts'
import { savedState, screenOf, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser } from './application.ts'
import { OPENCODE } from './turns.ts'

vi.setConfig({ testTimeout: 600_000 })

const SETTINGS = '.config/YeltoCode/settings.json'
const ENV = { OPENCODE_DISABLE_MODELS_FETCH: '1', CLAUDE_CODE_MAX_RETRIES: '0' }
const opencode = { agent: 'custom', engineId: 'opencode' }
const PANES = {
  claude: { agent: 'claude', agentSessionId: 'a1b2c3d4-0000-4000-8000-000000000001' },
  codex: { agent: 'codex' },
  opencode1: { ...opencode, customCommand: OPENCODE[1], agentSessionId: 'ses_d4edd229effeUpCpmlBlFeP6hS' },
  opencode2: { ...opencode, customCommand: OPENCODE[2], agentSessionId: 'ses_d4edd229effeUpCpmlBlFeP6hT' },
}
const { user, prepare } = createRealUser()

test.each(['claude'] as const)('%s calls once for each occasion', async (id) => {
  const server = await startNoticeServer()
  onTestFinished(server.close)
  const { model, main, start } = await prepare()
  const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: model.url, apiKey: 'none' } }
  const provider = { local: { ...local, models: { first: {}, second: {} } } }
  const config = { autoupdate: false, model: 'local/first', permission: { bash: 'ask' }, provider }
  user.write('.config/opencode/opencode.json', config)
  user.write(SETTINGS, {
    ...user.read(SETTINGS),
    soundOnFinish: true,
    notifyOnFinish: true,
    notifySystem: true,
    autoNameTerminal: false,
  })
  const beside = { id: 'shell', agent: 'shell', title: 'Терминал' }
  user.write(
    '.config/YeltoCode/state.json',
    savedState(workspace('w1', main.root, [{ id, title: id, ...PANES[id] }, beside])),
  )
  const page = await start({ ...ENV, ...server.env })
  await showTrueFocus(page)

  const submit = (text: string) =>
    until(
      `${id} takes "${text}"`,
      async () => (await user.call('POST', '/panes/submit', { paneId: id, text, waitReady: true })).value.ok === true,
      120_000,
    ).catch(async (cause) => {
      throw new Error(await screenOf(page, id), { cause })
    })
  const leave = async () => {
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    await until('a window without focus', () => page.evaluate(() => !document.hasFocus()))
  }
  const told: string[] = []
  const called = async (title: string) => {
    told.push(`${id} — ${title}`)
    await until(`"${title}"`, () => server.shown.length >= told.length, 60_000).catch(async (cause) => {
      throw new Error(`${server.shown.map((one) => one.title)}\n${await screenOf(page, id)}`, { cause })
    })
    await page.waitForTimeout(4000)
    expect(server.shown.map((one) => one.title)).toEqual(told)
  }

  await page.locator('[data-pane-id="shell"] .xterm-helper-textarea').focus()
  await leave()
  await submit('спроси touch a1.txt; ответь 42')
  await called('ждёт вас')
  server.shown.at(-1)?.click()
  await until('the pane in front', () =>
    page.evaluate((pane) => document.activeElement?.closest(`[data-pane-id="${pane}"]`) !== null, id),
  )
  await leave()
  await page.evaluate((pane) => yelto.ptyInput(pane, '\r'), id)
  await called('готово')
  expect(server.shown.at(-1)?.body).toContain('42')

  await submit('откажи 1')
  await called('ошибка')
  await submit('размышляй 1')
  await until('the request', () => model.requests.at(-1)?.prompts.at(-1)?.includes('размышляй'))
  await page.waitForTimeout(2000)
  process.kill(programOf(id) ?? expect.fail('no program'), 'SIGKILL')
  await called('ошибка')
})

/** The agent program whose environment names the pane, apart from its shell. */
function programOf(paneId: string): number | undefined {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .find((pid) => {
      try {
        const env = readFileSync(`/proc/${pid}/environ`, 'latin1')
        const [program = ''] = readFileSync(`/proc/${pid}/cmdline`, 'latin1').split('\0')
        return env.includes(`YELTO_PANE_ID=${paneId}\0`) && /claude|codex|opencode/.test(program)
      } catch {
        return false
      }
    })
}
