import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { freePort } from '../free-port.ts'
import { attachTo, until, windowGone } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { onScreen } from './support/screen.ts'

// Smaller than the window would like to be.
const journey = createJourney({ screen: '1280x800' })

const { start } = journey
const instance = () => JSON.parse(readFileSync(join(journey.place.data, 'instance.json'), 'utf8'))

test('a first start marks the profile as running and writes nothing that the user did not make', async () => {
  const { page, process } = await start()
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

  expect(await journey.application.quit()).toBe(0)
  expect(existsSync(join(journey.place.data, 'instance.json'))).toBe(false)
})

test('a second start shows the first window and ends by itself; a killed process hinders nobody', async () => {
  const first = await start()
  const { pid } = instance()
  const second = journey.launch()
  expect(await once(second.child, 'exit')).toEqual([0, null])
  expect(instance().pid).toBe(pid)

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
