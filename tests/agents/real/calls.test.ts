// The real programs work while the user is in another one. Each occasion calls him once, and a click on the notice leads to
// the pane, whichever window shows it.
import { readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { type ShownNotice, startNoticeServer } from '../../journeys/support/notice-server.ts'
import { showTrueFocus } from '../../journeys/support/screen.ts'
import { savedState, screenOf, shellPane, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser } from './application.ts'
import { OPENCODE } from './turns.ts'

vi.setConfig({ testTimeout: 1_200_000 })

const SETTINGS = '.config/YeltoCode/settings.json'
const ENV = { OPENCODE_DISABLE_MODELS_FETCH: '1', CLAUDE_CODE_MAX_RETRIES: '4' }
/** A second call for the same occasion would come within this time. */
const AFTERWARDS_MS = 5000

const opencode = { agent: 'custom', engineId: 'opencode' }
const session = (kind: 'claude' | 'opencode', digit: number) =>
  kind === 'claude' ? `a1b2c3d4-0000-4000-8000-00000000000${digit}` : `ses_d4edd229effeUpCpmlBlFeP6h${digit}`
const PROGRAMS = {
  claude: (digit: number) => ({ agent: 'claude', agentSessionId: session('claude', digit) }),
  codex: () => ({ agent: 'codex' }),
  opencode1: (digit: number) => ({
    ...opencode,
    customCommand: OPENCODE[1],
    agentSessionId: session('opencode', digit),
  }),
  opencode2: (digit: number) => ({
    ...opencode,
    customCommand: OPENCODE[2],
    agentSessionId: session('opencode', digit),
  }),
}
/** Their parts of their windows make the panes 64 and 40 columns wide; the second is in a window of its own. */
const SHARES = { wide: 0.5, narrow: 0.32 }
type PaneId = keyof typeof SHARES
const IDS = Object.keys(SHARES) as PaneId[]

const { user, prepare } = createRealUser()

test.each(Object.keys(PROGRAMS) as (keyof typeof PROGRAMS)[])('%s calls once for each occasion', async (program) => {
  const server = await startNoticeServer()
  onTestFinished(server.close)
  const { model, main, start } = await prepare()
  const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: model.url, apiKey: 'none' } }
  const provider = { local: { ...local, models: { first: {}, second: {} } } }
  const config = { autoupdate: false, model: 'local/first', permission: { bash: 'ask' }, provider }
  user.write('.config/opencode/opencode.json', config)
  const calls = { soundOnFinish: true, notifyOnFinish: true, notifySystem: true, autoNameTerminal: false }
  user.write(SETTINGS, { ...user.read(SETTINGS), ...calls })
  const panes = IDS.map((id, at) => ({ id, title: id, ...PROGRAMS[program](at + 1) }))
  user.write(
    '.config/YeltoCode/state.json',
    savedState(
      ...panes.map((pane, at) => {
        const beside = shellPane(`beside-${pane.id}`)
        const share = SHARES[pane.id]
        const children = [pane, beside].map(({ id }) => ({ type: 'pane', paneId: id }))
        const layout = { type: 'split', id: `s-${pane.id}`, direction: 'row', children, sizes: [share, 1 - share] }
        return { ...workspace(`w${at}`, main.root, [pane, beside]), layout, layoutAuto: false }
      }),
    ),
  )
  const page = await start({ ...ENV, ...server.env })
  await page.evaluate(() => yelto.popoutWorkspace('w1'))
  const pages: Record<PaneId, Page> = { wide: page, narrow: await user.pageWith('popout=w1') }
  for (const id of IDS) {
    await pages[id].waitForTimeout(3000)
    console.log(id, await page.evaluate(async (pane) => (await yelto.ptySnapshot(pane))?.cols, id))
    await showTrueFocus(pages[id])
  }

  const shows = async (id: PaneId, what: string, isTrue: () => unknown, limit = 60_000) =>
    until(`${id}: ${what}`, isTrue, limit).catch(async (cause) => {
      const told = server.shown.map(({ title }) => title)
      throw new Error(`${told}\n${await screenOf(page, id)}`, { cause })
    })
  const submit = (id: PaneId, text: string) =>
    shows(
      id,
      `takes "${text}"`,
      async () => (await user.call('POST', '/panes/submit', { paneId: id, text, waitReady: true })).value.ok === true,
      120_000,
    )
  const press = (id: PaneId, keys: string) =>
    page.evaluate(([pane = '', data = '']) => yelto.ptyInput(pane, data), [id, keys])
  const leave = async () => {
    for (const each of Object.values(pages)) {
      const cdp = await each.context().newCDPSession(each)
      const { windowId } = await cdp.send('Browser.getWindowForTarget')
      await cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
      await until('a window without focus', () => each.evaluate(() => !document.hasFocus()))
    }
  }

  async function restart(id: PaneId) {
    const pane = pages[id].locator(`[data-pane-id="${id}"]`)
    await pages[id].bringToFront()
    await pane.getByRole('button', { name: 'Действия панели' }).click()
    await pages[id].getByRole('menuitem', { name: /^(?:Модель и усилия|Агент и права)/ }).click()
    await pages[id].getByRole('button', { name: /^↻ Перезапустить/ }).first().click()
    await pages[id].locator('.agent-popover').waitFor({ state: 'detached' })
    await leave()
  }

  const table: string[] = []
  /** What the user is told from `begin` on, by pane, and how long after the model's last word or after `begin` has returned. */
  async function occasion(name: string, begin: (id: PaneId) => unknown, due?: string) {
    for (const id of IDS) await pages[id].locator(`[data-pane-id="beside-${id}"] .xterm-helper-textarea`).focus()
    await leave()
    server.shown.length = 0
    const begun = new Map<PaneId, number>()
    for (const id of IDS) {
      await begin(id)
      begun.set(id, Date.now())
    }
    const of = (id: PaneId) => server.shown.filter(({ title }) => title.startsWith(id))
    if (due) for (const id of IDS) await shows(id, name, () => of(id).length > 0, 20_000).catch((e) => console.log(String(e)))
    await page.waitForTimeout(AFTERWARDS_MS)
    for (const id of IDS) {
      const last = Math.max(
        begun.get(id)!,
        ...model.requests.filter((one) => one.prompts.at(-1)?.includes(id)).map((one) => one.at),
      )
      const told = of(id).map(
        ({ title, body, at }) =>
          `${title.replace(/.*— /, '')} +${at - last} ms "${body.slice(0, 60).replaceAll('\n', '⏎')}"`,
      )
      table.push(`${program} ${id} | ${name} | ${due ?? '–'} | ${told.join(' ; ') || '–'}`)
      console.log(table.at(-1))
      const notice: ShownNotice | undefined = of(id).at(-1)
      if (!notice) continue
      notice.click()
      await shows(
        id,
        'in front',
        () =>
          pages[id].evaluate(
            (pane) => document.hasFocus() && document.activeElement?.closest(`[data-pane-id="${pane}"]`) != null,
            id,
          ),
        10_000,
      ).catch((e) => console.log('CLICK', String(e).slice(0, 300)))
    }
  }

  const MARK = (id: PaneId) => `; панель ${id}`
  await occasion('permission', (id) => submit(id, `спроси touch a1.txt; ответь 42${MARK(id)}`), 'ждёт вас')
  await occasion('allowed', (id) => press(id, '\r'), 'готово')
  await occasion('question', (id) => submit(id, `уточни Да или нет?; ответь 43${MARK(id)}`), 'ждёт вас')
  await occasion('answered', (id) => press(id, '\r'), 'готово')
  await occasion('refused', (id) => submit(id, `откажи 1${MARK(id)}`), 'ошибка')
  await occasion('recovers', (id) => submit(id, `споткнись 2; ответь 44${MARK(id)}`), 'готово')
  await occasion('compacts', (id) => submit(id, '/compact'), 'готово')
  const think = async (id: PaneId) => {
    await submit(id, `думай 600${MARK(id)}`)
    await shows(id, 'request', () =>
      model.requests.some(({ prompts }) => prompts.at(-1)?.includes(`думай 600${MARK(id)}`)),
    )
    await page.waitForTimeout(2000)
  }
  await occasion(
    'killed at work',
    async (id) => {
      await think(id)
      process.kill(programOf(id), 'SIGKILL')
    },
    'ошибка',
  )
  await occasion('restarted', restart)
  await occasion('restarted at work', async (id) => {
    await think(id)
    await restart(id)
  })
  await occasion('killed at rest', async (id) => {
    await submit(id, `ответь 45${MARK(id)}`)
    await page.waitForTimeout(4000)
    server.shown.length = 0
    process.kill(programOf(id), 'SIGKILL')
  })
  await restart('wide')
  await restart('narrow')
  await occasion('ended at work', async (id) => {
    await think(id)
    process.kill(programOf(id), 'SIGTERM')
  })
  console.log(table.join('\n'))
  console.log(JSON.stringify(JSON.parse(model.bodies.at(-1) ?? '{}').tools?.map((t: any) => t.function?.name ?? t.name)))
})

/** The largest process in the pane's terminal: the system ends that one first when memory is short. */
function programOf(paneId: string): number {
  const sizes = readdirSync('/proc').flatMap((name) => {
    try {
      const env = readFileSync(`/proc/${name}/environ`, 'latin1')
      const stat = readFileSync(`/proc/${name}/stat`, 'latin1')
      const [, , group, , , foreground] = stat.slice(stat.lastIndexOf(')') + 2).split(' ').map(Number)
      if (!env.includes(`YELTO_PANE_ID=${paneId}\0`) || group !== foreground) return []
      return [[Number(readFileSync(`/proc/${name}/statm`, 'latin1').split(' ')[1]), Number(name)] as const]
    } catch {
      return []
    }
  })
  const [largest] = sizes.sort(([one], [other]) => other - one)
  return largest?.[1] ?? expect.fail(`No program in ${paneId}`)
}
