import { spawn } from 'node:child_process'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startAdb } from '../phones/android/index.ts'
import { startIphone } from '../phones/iphone/index.ts'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { savedState, workspace } from './support/terminal.ts'

let phone: Awaited<ReturnType<typeof startIphone>>
/** The application looks for Android phones as well. */
let adb: Awaited<ReturnType<typeof startAdb>>

beforeEach(async () => {
  adb = await startAdb()
})
// Before those of the user, and so after the end of his application.
afterEach(async () => {
  await phone.stop()
  await adb.stop()
})
const user = createAgentUser()

async function start(): Promise<Page> {
  const pane = { id: 'p1', agent: 'phone', title: 'Телефон' }
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [pane])))
  return user.start({ ...phone.env, ...adb.env })
}

const picture = (page: Page) => page.locator('.phone-picture canvas')

/** The blue of the phone's app fills most of the pane's picture. */
const showsPicture = (page: Page) =>
  until('the picture', async () => {
    const clip = await picture(page).boundingBox()
    if (!clip?.height) return false
    const [red, , blue] = (await sharp(await page.screenshot({ clip })).stats()).channels
    return blue!.mean - red!.mean > 60
  })

const bodies = (end: string) => phone.calls.filter(({ path }) => path.endsWith(end)).map(({ body }) => body)

test('an iPhone shows its picture, does what hand and keyboard do, and comes back after its cable', async () => {
  phone = await startIphone()
  const page = await start()
  await showsPicture(page)
  const { x, y, width, height } = (await picture(page).boundingBox())!
  const at = (left: number, top: number) => [x + (width * left) / 393, y + (height * top) / 852] as const

  await page.mouse.move(...at(196.5, 426))
  await page.mouse.wheel(0, -100)
  await until('the drag', () => bodies('/actions').length > 0)
  const [{ actions }] = bodies('/actions')[0]!.actions as [{ actions: { type: string; x: number; y: number }[] }]
  const [from, to] = actions.filter(({ type }) => type === 'pointerMove')
  expect(from!.x).toBeCloseTo(196.5, -1)
  expect(to!.y - from!.y).toBeCloseTo(119.3, 0)

  await page.mouse.click(...at(100, 800))
  await page.keyboard.type('hello')
  await until('the text', () => phone.app.typed === 'hello')
  const { length } = bodies('/wda/keys')
  let rest = () => {}
  phone.delays['/wda/keys'] = new Promise<void>((done) => {
    rest = done
  })
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Backspace')
  // By its answer the main process has all three.
  await page.evaluate(() => yelto.agentStatuses())
  rest()
  await until('the deletions', () => phone.app.typed === 'he')
  const erased = bodies('/wda/keys').slice(length)
  expect(erased.flatMap((body) => body?.value)).toEqual(['\b', '\b', '\b'])
  // What is pressed while the phone is busy travels together.
  expect(erased.length).toBeLessThan(3)
  await page.mouse.click(...at(340, 800))
  await until('the message', () => phone.app.sent[0] === 'he')

  phone.unplug()
  await page.getByText(/связь (пропала|.*потеряна)/i).waitFor()
  phone.plugIn()
  await showsPicture(page)
})

test('a remembered iPhone without a cable gets the time that it needs, and keeps its runner', async () => {
  phone = await startIphone({ wda: 'installed' })
  phone.unplug()
  phone.wifi = true
  phone.delays['/session'] = 8000
  const runner = spawn(phone.goIos, ['runwda', `--udid=${phone.udid}`], { stdio: 'ignore' })
  await until('WebDriverAgent', () => phone.wdaRuns)
  user.write('.yeltocode/phone/prefs.json', { ios: { [phone.udid]: { wireless: true, ip: phone.ip } } })
  user.write(`.yeltocode/phone/ios-${phone.udid}.json`, { wdaPid: runner.pid, bind: 'all' })

  const page = await start()
  await page.getByText('на связи · без провода').waitFor()
  await showsPicture(page)
  expect(bodies('/session')).toHaveLength(1)

  phone.wifi = false
  await page.getByText(/связь пропала/).waitFor()
  phone.wifi = true
  await showsPicture(page)
  expect(runner.exitCode ?? runner.signalCode).toBe(null)
})
