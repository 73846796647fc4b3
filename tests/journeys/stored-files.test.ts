import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test, vi } from 'vitest'
import { openKeychain } from '#desktop'
import { createKeyStore } from '#main/base/platform'
import { createAgentHome } from '../agents/home.ts'
import { reloadAtWork, until, windowGone } from './support/application.ts'
import { filesIn } from './support/files.ts'
import { createJourney } from './support/journey.ts'
import { startKeyring } from './support/keyring.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney({ screen: '1920x1200' })

beforeEach(() => {
  journey.place.write('app/settings.json', SETTLED)
})

const start = async (env = {}) => {
  await journey.start({ env })
  return journey.application.page
}
const stop = () => journey.application.quit()
const text = (file: string) => readFileSync(join(journey.place.data, file), 'utf8')
const settings = () => JSON.parse(text('app/settings.json'))

/** Waits for a message box and closes it. */
async function closeBox(message: string) {
  const showing = async (page: Page) => (await page.getByText(message).count()) > 0
  const box = await until(`the box "${message}"`, async () => {
    for (const page of journey.application.pages()) if (await showing(page).catch(() => false)) return page
  })
  await box.getByRole('button', { name: 'Закрыть' }).click().catch(windowGone)
}

test('damaged files: the user is told, the good copies serve, and nothing is thrown away', async () => {
  const state = (id: string) => savedState(workspace(id, journey.place.home, [shellPane(`${id}-pane`)]))
  journey.place.write('app/settings.json', '[]')
  journey.place.write('app/settings.json.bak', { ...SETTLED, fontSize: 17 })
  journey.place.write('app/state.json', '{"workspaces": [')
  journey.place.write('app/state.json.bak', state('kept'))
  const page = await start()
  await closeBox('Настройки восстановлены из резервной копии')
  await closeBox('Проекты восстановлены из резервной копии')
  expect(await page.evaluate(() => yelto.settingsLoad())).toMatchObject({ fontSize: 17 })
  expect(await page.evaluate(() => yelto.loadState())).toMatchObject({ version: 2, workspaces: [{ id: 'kept' }] })
  expect(text('app/settings.json')).toBe('[]')

  await page.evaluate((next) => yelto.saveState(next as never), state('next'))
  expect(await stop()).toBe(0)
  expect(text('app/state.json')).toContain('next')
  const kept = readdirSync(join(journey.place.data, 'app')).filter((name) => /\.json\.broken-\d{13}$/.test(name))
  expect(new Set(kept.map((name) => text(`app/${name}`)))).toEqual(new Set(['[]', '{"workspaces": [']))
})

test('keys are sealed with the key ring of the desktop, and reach the programs', async () => {
  const keyring = await startKeyring()
  const agents = createAgentHome()
  try {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', keyring.env.DBUS_SESSION_BUS_ADDRESS)
    createKeyStore({ folder: journey.place.data, keychain: await openKeychain() }).rememberSecrets('lib', {
      LIB: 'lib-67890',
    })
    journey.place.write('app/state.json', savedState(workspace('w1', agents.project, [])))
    const env = { ...agents.env, ...keyring.env }
    const first = await start(env)
    await first.evaluate(() => yelto.settingsSave({ yeltVoiceKey: 'sek-12345' }))
    // The last change before quitting is kept too.
    const style = () => first.locator('html').getAttribute('style')
    const before = await style()
    await first.getByRole('button', { name: 'Переключить тему' }).click()
    await until('the other theme', async () => (await style()) !== before)
    expect(await stop()).toBe(0)
    expect(settings().themeId).not.toBe('default')

    const next = await start(env)
    expect(await next.evaluate(() => yelto.settingsLoad())).toMatchObject({ yeltVoiceKey: 'sek-12345' })
    await next
      .locator('.launch')
      .getByRole('button', { name: /Claude/ })
      .first()
      .click()
    const run = await until('the program', () => agents.runs('claude')[0])
    expect(run.env).toMatchObject({ LIB: 'lib-67890' })
  } finally {
    vi.unstubAllEnvs()
    await stop()
    agents.remove()
    await keyring.close()
  }
  const secrets = ['sek-12345', 'lib-67890'].flatMap((key) => [key, Buffer.from(key).toString('base64')])
  const telling = filesIn(journey.place.data).filter(([, content]) =>
    secrets.some((secret) => content.includes(secret)),
  )
  expect(telling.map(([path]) => path)).toEqual([])
  expect(statSync(join(journey.place.data, 'secrets.bin')).mode & 0o777).toBe(0o600)
})

test('profiles are made, opened side by side and deleted; programs of the login shell are found', async () => {
  const tools = join(journey.place.home, 'tools')
  mkdirSync(tools)
  writeFileSync(join(tools, 'claude'), '#!/bin/sh\necho "2.1.3 (Claude Code)"\n')
  chmodSync(join(tools, 'claude'), 0o755)
  writeFileSync(join(journey.place.home, '.bash_profile'), `echo Привет\nexport PATH="$HOME/tools:$PATH"\n`)
  const page = await start({ PATH: '/usr/bin:/bin' })
  // Each look gives up on a login shell or a program that takes long, as on a busy machine.
  await expect
    .poll(() => page.evaluate(async () => (await yelto.depsCheck())?.[0]))
    .toEqual({ name: 'claude', label: 'Claude Code', found: true, required: true, version: '2.1.3' })

  await page.getByRole('button', { name: /Аккаунт/ }).click()
  await page.getByRole('menuitem', { name: /Профили/ }).click()
  const dialog = page.getByRole('dialog', { name: /профил/i })
  await dialog.getByRole('button', { name: 'Новый профиль' }).click()
  await dialog.getByLabel('Название профиля').fill('Для видео')
  await dialog.getByLabel('Скопировать из профиля').selectOption('default')
  await dialog.getByLabel(/Настройки приложения/).check()
  await dialog.getByRole('button', { name: 'Создать и войти' }).click()
  await dialog.getByText('Профиль открыт в отдельном окне.').waitFor()
  const { pid } = JSON.parse(text('instances/dlya-video/instance.json'))
  expect(pid).not.toBe(journey.application.process.pid)
  expect(JSON.parse(text('profiles/dlya-video/app/settings.json'))).toMatchObject(SETTLED)

  const card = dialog.getByRole('region', { name: 'Для видео' })
  await card.getByRole('button', { name: 'Показать окно' }).waitFor()
  process.kill(pid)
  await card.getByRole('button', { name: 'Удалить' }).click()
  await dialog.getByRole('button', { name: 'Удалить навсегда' }).click()
  await dialog.getByText('Профиль «Для видео» удалён вместе с данными.').waitFor()
  expect(existsSync(join(journey.place.data, 'profiles/dlya-video'))).toBe(false)
  expect(existsSync(join(journey.place.data, 'app/settings.json'))).toBe(true)
})

test('a smaller window shows the same page reduced, also after a reload', async () => {
  journey.place.write('app/window-state.json', { x: 0, y: 0, width: 1600, height: 1000 })
  const page = await start()
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const change = (wanted: object) => session.send('Browser.setWindowBounds', { windowId, bounds: wanted })
  const size = async () => {
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId })
    return `${bounds.width} × ${bounds.height}`
  }
  const scaled = (wanted: object) =>
    until(`the scale ${JSON.stringify(wanted)}`, async () => {
      const record = await page.evaluate(() => yelto.uiScale())
      return JSON.stringify(record) === JSON.stringify(wanted)
    })
  await until('the reference size', () => existsSync(join(journey.place.data, 'app/window-scale.json')))
  expect(JSON.parse(text('app/window-scale.json'))).toEqual({ ref: { width: 1600, height: 1000 } })

  await change({ width: 800, height: 500 })
  await scaled({ on: true, scale: 0.5, dsf: 1 })
  await reloadAtWork(page)
  expect(await page.evaluate(() => yelto.uiScaleInitial)).toEqual({ on: true, scale: 0.5, dsf: 1 })
  await change({ width: 1000, height: 900 })
  await until('the old proportions', async () => (await size()) === '1000 × 625')

  await change({ windowState: 'maximized' })
  await scaled({ on: true, scale: 1, dsf: 1 })
  await until('the maximised window', async () => (await size()).startsWith('1920 × 11'))
  await page.evaluate(() => yelto.settingsSave({ scaleOnShrink: false }))
  await scaled({ on: false, scale: 1, dsf: 1 })
  // The application learns of it a moment after the screen shows it.
  await page.evaluate(async () => {
    const entered = new Promise((resolve) => yelto.onWindowFullscreenChanged(resolve))
    await yelto.toggleFullscreen()
    await entered
  })
  await until('the full screen', async () => (await size()) === '1920 × 1200')
  expect(await stop()).toBe(0)
  expect(JSON.parse(text('app/window-state.json'))).toMatchObject({ fullScreen: true })
})
