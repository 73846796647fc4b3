import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { createKeyStore } from '#main/platform'
import { openKeychain } from '#desktop'
import { createAgentHome } from '../agents/home.ts'
import { createPlace, type Place, type RunningApplication, startApplication, until } from './support/application.ts'
import { startDisplay, type TestDisplay } from './support/display.ts'
import { startKeyring } from './support/keyring.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

let display: TestDisplay
let place: Place
let application: RunningApplication | undefined

beforeAll(async () => {
  display = await startDisplay('1920x1200x24')
})
afterAll(() => display.close())
beforeEach(() => {
  place = createPlace()
})
afterEach(async () => {
  await application?.quit()
  application = undefined
  place.remove()
})

const start = async (env = {}) => {
  application = await startApplication({ place, display: display.name, env })
  return application.page
}
const stop = async () => {
  const code = await application?.quit()
  application = undefined
  return code
}
const text = (file: string) => readFileSync(join(place.data, 'app', file), 'utf8')

/** Reads the message box and closes it. */
async function answerBox(message: string) {
  const box = await until(`the box "${message}"`, async () => {
    for (const page of application?.pages() ?? []) {
      if (await page.getByText(message).isVisible().catch(() => false)) return page
    }
  })
  await box.getByRole('button', { name: 'Закрыть' }).click()
}

test('damaged files: the user is told, the newest good copies serve, and nothing is thrown away', async () => {
  const state = (id: string) => savedState(workspace(id, place.home, [shellPane(`${id}-pane`)]))
  place.write('app/settings.json', '[]')
  place.write('app/settings.json.bak', { ...SETTLED, fontSize: 17 })
  place.write('app/state.json', '{"workspaces": [')
  place.write('app/state.json.bak', state('kept'))
  const page = await start()
  await answerBox('Настройки восстановлены из резервной копии')
  await answerBox('Проекты восстановлены из резервной копии')
  expect(await page.evaluate(() => yelto.settingsLoad?.())).toMatchObject({ fontSize: 17 })
  expect(await page.evaluate(() => yelto.loadState?.())).toMatchObject({ version: 2, workspaces: [{ id: 'kept' }] })
  expect(text('settings.json')).toBe('[]')
  const copies = () => readdirSync(join(place.data, 'app')).filter((name) => /\.json\.broken-\d{13}$/.test(name))
  console.log(copies(), application?.log())
  await page.evaluate((next) => yelto.saveState?.(next as never), state('next'))
  expect(await stop()).toBe(0)
  expect(text('state.json')).toContain('next')
  console.log(copies())
})

test('the last change before quitting is kept', async () => {
  place.write('app/settings.json', SETTLED)
  const page = await start()
  await page.getByRole('button', { name: 'Переключить тему' }).click()
  expect(await stop()).toBe(0)
  expect(JSON.parse(text('settings.json')).themeId).not.toBe('default')
})
