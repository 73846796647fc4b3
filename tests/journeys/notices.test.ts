import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { showTrueFocus } from './support/screen.ts'
import { SETTLED, savedState, screenShows, typeLine, workspace } from './support/terminal.ts'

const SCREEN = { width: 1400, height: 900 }
const MARGIN = 16

const journey = createJourney({ screen: `${SCREEN.width}x${SCREEN.height}`, shared: true })

beforeAll(async () => {
  // A card that waits for its answer also waits for a busy machine.
  const notices = { soundOnFinish: true, notifyOnFinish: true, notifyStickyUntilReply: true }
  journey.place.write('app/settings.json', { ...SETTLED, ...notices })
  const pane = { id: 't1', agent: 'codex', title: 'Агент' }
  journey.place.write('app/state.json', savedState(workspace('w1', journey.agents.project, [pane])))
  const { page } = await journey.start({ env: journey.agents.env })
  await showTrueFocus(page)
  await until('the focus of the main window', () => page.evaluate(() => document.hasFocus()))
})

/** The user turns to another program. */
async function leave(page: Page) {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  await until('the main window without focus', () => page.evaluate(() => !document.hasFocus()))
}

/** Listens at the page's way out to the loudspeakers. */
const listen = (page: Page) =>
  page.evaluate(() => {
    const heard = { volumes: [] as number[], loudest: 0 }
    const { connect } = AudioNode.prototype as { connect(this: AudioNode, to: AudioNode): AudioNode }
    const attach = function (this: AudioNode, to: AudioNode) {
      if (to === this.context.destination) {
        heard.volumes.push((this as GainNode).gain.value)
        // Holds the last 0.7 s: a busy page looks late.
        const ear = new AnalyserNode(this.context, { fftSize: 32_768 })
        const samples = new Float32Array(ear.fftSize)
        connect.call(this, ear)
        setInterval(() => {
          ear.getFloatTimeDomainData(samples)
          heard.loudest = Math.max(heard.loudest, ...samples)
        }, 20)
      }
      return connect.call(this, to)
    }
    Object.assign(AudioNode.prototype, { connect: attach })
    Object.assign(globalThis, { heard })
  })

const heard = (page: Page) =>
  page.evaluate(() => {
    const { volumes, loudest } = (globalThis as unknown as { heard: { volumes: number[]; loudest: number } }).heard
    return { volumes: volumes.map((volume) => Number(volume.toFixed(2))), loud: loudest > 0.01 }
  })

/** Where the cards stand on the screen. */
const corner = (page: Page) =>
  page.evaluate(() => ({ width: innerWidth, right: screenX + innerWidth, bottom: screenY + innerHeight }))

test('a finished turn reaches the user who is away, and the reply reaches the agent', async () => {
  const { page } = journey.application
  await listen(page)
  await screenShows(page, 't1', '›')
  await typeLine(page, 't1', 'ответь Тесты зелёные')
  await screenShows(page, 't1', '• Тесты зелёные')
  // Who looks at the pane hears only a hint.
  await until('the sound of the first turn', async () => (await heard(page)).loud)
  expect((await heard(page)).volumes).toEqual([0.21])
  expect(journey.application.pages().filter((page) => page.url().includes('#notify'))).toEqual([])

  // However long the window takes to go, the turn ends without it.
  await leave(page)
  await page.evaluate(() => yelto.ptyInput('t1', 'ответь Залить?\r'))
  const notice = await journey.application.pageWith('#notify')
  await showTrueFocus(notice)
  await notice.getByText('Залить?').waitFor()
  await expect.poll(async () => (await heard(page)).volumes).toEqual([0.21, 0.6])
  await until('the corner of the screen', async () => {
    const { right, bottom } = await corner(notice)
    return right === SCREEN.width - MARGIN && bottom === SCREEN.height - MARGIN
  })
  await until('a notice without focus', () => notice.evaluate(() => !document.hasFocus()))

  await notice.getByTitle('Развернуть: весь ответ и поле ответа').click()
  await until('the keyboard', () =>
    notice.evaluate(() => document.activeElement?.tagName === 'TEXTAREA' && document.hasFocus()),
  )
  await notice.keyboard.insertText('ответь Залито')
  await notice.keyboard.press('Enter')
  await screenShows(page, 't1', '• Залито')
  await until('the next notice', () => notice.getByText('Залито').isVisible())
})

test('the cards are as wide as the settings allow', async () => {
  const { page } = journey.application
  await page.evaluate(() => yelto.settingsSave({ notifyWidth: 5000 }))
  const notice = await journey.application.pageWith('#notify')
  await until('a width of 900', async () => (await corner(notice)).width === 900)
})

/** The bytes of all scripts that the page has loaded. */
const scriptBytes = (page: Page) =>
  page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name }) => name.endsWith('.js'))
      .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0),
  )

test('the notice window loads less than a third of the script of the main window', async () => {
  const notice = await scriptBytes(await journey.application.pageWith('#notify'))
  const main = await scriptBytes(journey.application.page)
  expect(notice).toBeGreaterThan(0)
  expect(notice).toBeLessThan(main / 3)
})
