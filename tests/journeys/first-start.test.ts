import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { agentsFolder } from '../agents/home.ts'
import { freePort } from '../free-port.ts'
import { attachTo, until, windowGone } from './support/application.ts'
import { choosePath } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { onScreen } from './support/screen.ts'
import { SETTLED, savedState, screenOf, workspace } from './support/terminal.ts'

// Smaller than the window would like to be.
const journey = createJourney({ screen: '1280x800' })

const { start } = journey
const instance = () => JSON.parse(readFileSync(join(journey.place.data, 'instance.json'), 'utf8'))

test('a first start writes nothing that the user did not make, a second one shows its window, and a killed one hinders nobody', async () => {
  const first = await start()
  const { page, process } = first
  expect(await page.title()).toBe('YeltoCode')
  await until('the whole window on the screen, its page at full size', () =>
    page.evaluate(
      () => outerWidth <= screen.width && screenY + outerHeight <= screen.height && innerWidth === outerWidth,
    ),
  )
  expect(instance()).toMatchObject({
    profile: 'default',
    pid: process.pid,
    version: expect.stringMatching(/^\d+\.\d+/),
  })
  expect(readdirSync(join(journey.place.data, 'app'))).not.toContain('settings.json')
  expect(readdirSync(join(journey.place.data, 'app'))).not.toContain('state.json')

  const second = journey.launch()
  expect(await once(second.child, 'exit')).toEqual([0, null])
  expect(instance().pid).toBe(process.pid)

  const other = journey.launch({ env: { YELTO_PROFILE: 'work' } })
  await until('the second profile', () => existsSync(join(journey.place.data, 'instances/work/instance.json')))
  expect(readdirSync(join(journey.place.data, 'profiles/work')).sort()).toEqual([
    'agents',
    'app',
    'claude',
    'codex',
    'yelto',
  ])
  other.child.kill()
  await once(other.child, 'exit')

  await first.crash()
  const next = await start()
  expect(instance().pid).toBe(next.process.pid)
  expect(await next.quit()).toBe(0)
  expect(existsSync(join(journey.place.data, 'instance.json'))).toBe(false)
})

test('two profiles that start at the same moment each get their window', async () => {
  for (const YELTO_PROFILE of ['one', 'two']) journey.launch({ env: { YELTO_PROFILE } })
  await until('both windows', async () => {
    const list = await onScreen(journey.display, 'xprop', '-root', '_NET_CLIENT_LIST')
    return list.match(/0x/g)?.length === 2
  })
})

test('without a place for its files the application says so and ends', async () => {
  mkdirSync(join(journey.place.data, 'app/instance.lock'), { recursive: true })
  const port = await freePort()
  const { child, log } = journey.launch({ env: { YELTO_TEST_PORT: String(port) } })
  const ended = once(child, 'exit')
  const { page: box } = await attachTo(port, 'the box', (page) => page.url().endsWith('/dialog'))
  await box.getByText('Не удаётся записать файлы в папку данных').waitFor()
  await box.getByRole('button', { name: 'Закрыть' }).click().catch(windowGone)
  expect(await ended).toEqual([1, null])
  expect(log()).toContain('[startup]')
})

const hasClaude = ['/usr/local/bin', '/usr/bin', '/opt/homebrew/bin'].some((folder) =>
  existsSync(join(folder, 'claude')),
)

test.skipIf(hasClaude)('the first steps lead to a project with an agent that is installed, once', async () => {
  const { home } = journey.place
  mkdirSync(join(home, '.local/bin'), { recursive: true })
  symlinkSync(join(agentsFolder, 'codex'), join(home, '.local/bin/codex'))
  mkdirSync(join(home, 'site'))
  const { page } = await start()
  const steps = page.getByRole('dialog', { name: 'Знакомство с YeltoCode' })
  await steps.getByRole('button', { name: '3. Первый проект' }).click()
  const programs = steps.locator('.onboarding-program')
  const missing = ['Claude Code', 'OpenCode']
  await until('the programs', async () => (await programs.count()) === 5)
  for (const row of await programs.allInnerTexts()) {
    expect(row).toContain(missing.some((name) => row.startsWith(name)) ? 'Не установлен' : 'Готово')
  }
  expect(await steps.locator('.onboarding-note').count()).toBe(0)

  await steps.getByRole('button', { name: 'Выбрать папку и начать' }).click()
  await choosePath(journey.application, join(home, 'site'), 'folder')
  await steps.waitFor({ state: 'detached' })
  await page.getByRole('region', { name: 'Codex', exact: true }).waitFor()
  const saved = (file: string) => JSON.parse(readFileSync(join(journey.place.data, 'app', file), 'utf8'))
  await until('the settings', () => existsSync(join(journey.place.data, 'app/settings.json')))
  expect(saved('settings.json').onboarded).toBe(true)
  expect(await journey.application.quit()).toBe(0)
  expect(saved('state.json').workspaces).toMatchObject([{ name: 'site', panes: [{ agent: 'codex' }] }])

  const next = await start()
  await next.page.getByRole('article', { name: 'site', exact: true }).waitFor()
  expect(await next.page.getByRole('dialog').count()).toBe(0)
})

test('the maker hears of the first pane with consent only, and until he has heard', async () => {
  const heard: unknown[] = []
  const maker = createServer(async (request, response) => {
    heard.push({ url: request.url, body: await json(request) })
    response.end(JSON.stringify({ success: heard.length > 1 }))
  })
  const port = await freePort()
  await once(maker.listen(port, '127.0.0.1'), 'listening')
  onTestFinished(() => void maker.close())
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, [])))
  const { page } = await start({ env: { YELTO_SMOKE: '', YELTO_API_BASE: `http://127.0.0.1:${port}` } })
  await page.locator('.workspace-view').waitFor()
  const panes = page.locator('.pane-frame')
  const addPane = async () => {
    const before = await panes.count()
    await page.keyboard.press('Control+Alt+KeyT')
    await until('the pane', async () => (await panes.count()) > before)
    const id = await until('its name', () => panes.last().getAttribute('data-pane-id'))
    await until('its program', () => screenOf(page, id))
  }
  await addPane()
  await addPane()
  expect(heard).toEqual([])

  await page.keyboard.press('Control+Comma')
  await page.getByRole('button', { name: 'Приватность' }).click()
  await page.getByRole('checkbox', { name: 'Отправлять анонимную телеметрию' }).check()
  await page.keyboard.press('Escape')
  await page.locator('.settings').waitFor({ state: 'detached' })
  const settings = join(journey.place.data, 'app/settings.json')
  await until('the saved consent', () => JSON.parse(readFileSync(settings, 'utf8')).telemetryOptIn)
  for (const answered of [1, 2]) {
    await addPane()
    await until(`event ${answered}`, () => heard.length === answered)
  }
  await addPane()
  const event = {
    event: 'first_pane_spawned',
    anon_id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    version: expect.any(String),
    platform: 'linux',
    ts: expect.any(Number),
  }
  expect(heard).toEqual(Array(2).fill({ url: '/?action=telemetry', body: event }))
})
