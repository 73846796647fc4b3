import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { pidAlive } from '#shared/platform'
import { startIphone } from '../../../../tests/phones/iphone/index.ts'
import type { IosPrefs } from '../driver.ts'
import { IosPhone } from './iphone.ts'

type Stand = Awaited<ReturnType<typeof startIphone>>

let dataDir: string
let phone: Stand
let driver: IosPhone
let prefs: IosPrefs
let stages: string[]
let losses: string[]

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'iphone-data-'))
})
afterEach(async () => {
  await driver.disconnect()
  await phone.stop()
  await rm(dataDir, { recursive: true })
})

function createDriver() {
  const deps = {
    usbmux: phone.address,
    tools: { ensure: async () => phone.goIos },
    dataDir,
    prefs: () => prefs,
    savePrefs: (changed: IosPrefs) => {
      prefs = changed
    },
    stage: (text: string) => stages.push(text),
    lost: (reason: string) => losses.push(reason),
  }
  // The phone is quick here, but a program that was started takes the time that it needs on this computer.
  const pause = async (ms: number, signal: AbortSignal) => {
    const isHeard = () => phone.commands.filter(isLasting).length >= stages.filter(startsProgram).length
    const end = Date.now() + 30_000
    do await sleep(ms / 50, undefined, { signal }).catch(() => signal.throwIfAborted())
    while (!isHeard() && Date.now() < end)
  }
  return new IosPhone(phone.udid, deps, { pause, tunnelPort: phone.tunnelPort })
}

async function begin(options?: Parameters<typeof startIphone>[0]) {
  phone = await startIphone(options)
  prefs = {}
  stages = []
  losses = []
  driver = createDriver()
}

const startsProgram = (stage: string) => /^(?:поднимаю туннель|запускаю WebDriverAgent)/.test(stage)
const isLasting = ([name = '']: string[]) => ['tunnel', 'runwda'].includes(name)

const runState = async () => JSON.parse(await readFile(join(dataDir, `ios-${phone.udid}.json`), 'utf8'))
const commands = () => phone.commands.map((args) => args.filter((arg) => !arg.startsWith('--')).join(' '))
const last = (end: string) => phone.calls.findLast(({ path }) => path.endsWith(end))?.body

describe('a phone whose WebDriverAgent runs', () => {
  beforeEach(() => begin())

  test('is ready without any set-up, and gets exactly what the wheel, keys and fingers do', async () => {
    await driver.connect()
    expect(commands()).toEqual(['info'])
    expect(phone.requests.find(({ MessageType }) => MessageType === 'Connect')).toMatchObject({ PortNumber: 42_015 })
    expect(driver.info()).toEqual({ name: 'Айфон Анны', model: 'iPhone14,5', osVersion: '17.5.1' })
    expect([driver.ready(), driver.link(), driver.size()]).toEqual([true, 'usb', { w: 393, h: 852 }])

    await driver.scroll(196.5, 426, 0, 1)
    expect(last('/actions')).toHaveProperty('actions.0.actions', [
      { type: 'pointerMove', duration: 0, x: 196.5, y: 426 },
      { type: 'pointerDown', button: 0 },
      { type: 'pause', duration: 0 },
      { type: 'pointerMove', duration: 80, x: 196.5, y: 545.3 },
      { type: 'pointerMove', duration: 80, x: 196.5, y: 545.3 },
      { type: 'pointerUp', button: 0 },
    ])

    await driver.text('привет')
    await driver.key('delete')
    phone.locked = true
    await driver.key('power')
    expect(phone.locked).toBe(false)
    await expect(driver.key('escape')).rejects.toThrow('на iPhone нет клавиши «escape»')

    for (const exact of [false, true]) {
      const { app, nodes } = await driver.screen({ exact })
      expect(app).toBe('org.demo.app')
      expect(nodes.map(({ role, label, value }) => [role, label, value])).toEqual([
        ['text', 'Чат', undefined],
        ['field', 'Сообщение', 'приве'],
        ['btn', 'Отправить', undefined],
      ])
    }
    expect((await driver.screenshot()).scale).toBe(3)
  })

  test('comes back by itself after every fault of its picture and tells when the cable is gone', async () => {
    await driver.connect()
    const frames: Uint8Array[] = []
    const stop = await driver.stream((frame) => frames.push(frame.data), { fps: 24 })
    const next = async () => {
      const seen = frames.length
      await vi.waitFor(() => expect(frames.length).toBeGreaterThan(seen + 1), 30_000)
    }
    await next()
    expect(phone.settings).toMatchObject({
      mjpegServerFramerate: 24,
      mjpegServerScreenshotQuality: 35,
      mjpegScalingFactor: 50,
    })
    expect(Buffer.from(frames[0]!.subarray(0, 2)).toString('hex')).toBe('ffd8')
    for (const fault of ['garbage', 'huge'] as const) {
      phone.stream = fault
      await sleep(50)
      phone.stream = 'sound'
      await next()
    }

    phone.unplug()
    await vi.waitFor(() => expect(losses).toEqual(['Связь с iPhone потеряна']), 30_000)
    expect(driver.ready()).toBe(false)
    phone.plugIn()
    await driver.connect()
    await next()
    stop()
    const seen = frames.length
    await sleep(100)
    expect(frames).toHaveLength(seen)
  })

  test('takes each touch where it is meant, whichever way it is held', async () => {
    await driver.connect()
    const stop = await driver.stream(() => {}, { fps: 24 })
    for (const size of [
      { w: 852, h: 393 },
      { w: 393, h: 852 },
    ]) {
      phone.app.turn()
      await vi.waitFor(() => expect(driver.size()).toEqual(size), 30_000)
    }
    stop()
    phone.app.turn()
    expect((await driver.screenshot()).scale).toBe(3)
    expect(driver.size()).toEqual({ w: 852, h: 393 })
  })

  test('that is lost during a command has to connect again', async () => {
    await driver.connect()
    phone.unplug()
    await expect(driver.tap(1, 1)).rejects.toThrow('связь с iPhone потеряна — переподключаю при следующей команде')
    expect([driver.ready(), losses.length]).toEqual([false, 1])
  })

  test('lists its apps once in a while, and again after a failure', async () => {
    const { goIos } = phone
    Object.assign(phone, { goIos: '/nowhere' })
    expect(await driver.apps()).toEqual([])
    Object.assign(phone, { goIos })
    const apps = await driver.apps()
    expect(apps).toContainEqual({ id: 'org.demo.app', name: 'Мой чат' })
    expect(await driver.apps()).toBe(apps)
    await driver.launch('Настройки')
    expect(commands()).toEqual(['apps', 'launch com.apple.Preferences'])
  })
})

describe('a phone that has to be set up', () => {
  test('gets there in the order that iOS 17 wants, listening for this computer alone', async () => {
    await begin({ wda: 'installed' })
    phone.imageMounted = false
    await driver.connect()
    expect(stages).toEqual([
      'ищу WebDriverAgent на телефоне',
      'готовлю go-ios',
      'проверяю доверие к компьютеру',
      'поднимаю туннель iOS 17+',
      'монтирую образ разработчика (нужен интернет)',
      'ищу WebDriverAgent',
      'запускаю WebDriverAgent (до минуты)',
    ])
    const bundle = 'com.anna.WebDriverAgentRunner.xctrunner'
    expect(phone.commands.at(-1)).toEqual([
      'runwda',
      `--bundleid=${bundle}`,
      `--testrunnerbundleid=${bundle}`,
      '--xctestconfig=WebDriverAgentRunner.xctest',
      '--env=USE_IP=127.0.0.1',
      `--udid=${phone.udid}`,
    ])
    expect(prefs.bundle).toBe(bundle)
    expect((await stat(join(dataDir, 'pair-records'))).mode & 0o777).toBe(0o700)

    // A later run of the application finds it running.
    const { wdaPid, tunnelPid } = await runState()
    const later = createDriver()
    await later.connect()
    expect([later.ready(), pidAlive(wdaPid)]).toEqual([true, true])
    await driver.disconnect()
    await vi.waitFor(() => expect([pidAlive(wdaPid), phone.wdaRuns]).toEqual([false, false]), 10_000)
    expect(pidAlive(tunnelPid)).toBe(true)
  })

  test.each([
    ['15.8', ['info', 'image list', 'apps', 'runwda']],
    ['16.7', ['info', 'devmode get', 'image list', 'apps', 'runwda']],
  ])('needs less with iOS %s', async (iosVersion, expected) => {
    await begin({ wda: 'installed', iosVersion })
    await driver.connect()
    expect(commands()).toEqual(expected)
  })

  test.each<[string, Partial<Stand>, string, string]>([
    ['untrusted', { trusted: false }, 'нажмите «Доверять этому компьютеру»', 'human_step'],
    ['developer mode off', { developerMode: false }, 'Включите на iPhone «Режим разработчика»', 'human_step'],
    ['a signature that expired', { runnerFails: 'error 0xe800801c' }, 'Подпись WebDriverAgent истекла', 'need_wda'],
  ])('asks the human: %s', async (_, state, step, code) => {
    await begin({ wda: 'installed', iosVersion: '16.0' })
    Object.assign(phone, state)
    await expect(driver.connect()).rejects.toMatchObject({ step: expect.stringContaining(step), code })
    expect(driver.ready()).toBe(false)
  })

  test('a remembered WebDriverAgent that was removed is not started', async () => {
    await begin({ wda: 'absent', iosVersion: '15.0' })
    prefs = { bundle: 'com.anna.old.xctrunner' }
    await expect(driver.connect()).rejects.toMatchObject({ code: 'need_wda' })
  })

  test('one that can only be reached on all its networks waits for the user to choose that', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.loopbackWorks = false
    await expect(driver.connect()).rejects.toThrow('выберите «Без провода»')
    expect(commands().filter((command) => command === 'runwda')).toHaveLength(1)
    // The user need not wait for another try to fail.
    const again = expect(driver.connect()).rejects.toThrow('подключение отменено')
    await vi.waitFor(() => expect(commands().filter((command) => command === 'runwda')).toHaveLength(2), 30_000)
    await driver.enableWireless()
    await again
    expect(driver.ready()).toBe(true)
  })

  test('disconnecting ends a connect that is under way, and its runner', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.startMs = 60_000
    const connecting = expect(driver.connect()).rejects.toThrow('подключение отменено')
    await vi.waitFor(async () => expect((await runState()).wdaPid).toBeGreaterThan(0), 30_000)
    const { wdaPid } = await runState()
    await driver.disconnect()
    await connecting
    await vi.waitFor(() => expect(pidAlive(wdaPid)).toBe(false), 10_000)
    expect(driver.ready()).toBe(false)
  })

  test('who ends a connect while the phone is asked whether it trusts this computer is told nothing of trust', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    const connecting = expect(driver.connect()).rejects.toThrow('подключение отменено')
    await vi.waitFor(() => expect(stages).toContain('проверяю доверие к компьютеру'), 30_000)
    await driver.disconnect()
    await connecting
  })

  test('"without a cable" opens it to the network, where a later run finds it', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.wifi = true
    await driver.connect()
    expect((await runState()).bind).toBe('loopback')
    expect(await driver.enableWireless()).toMatch(`доступен по Wi-Fi (${phone.ip})`)
    const { wdaPid, bind } = await runState()
    expect([bind, prefs.wireless, prefs.ip]).toEqual(['all', true, phone.ip])
    expect(phone.commands.at(-1)).not.toContain('--env=USE_IP=127.0.0.1')

    phone.unplug()
    const later = createDriver()
    await later.connect('wifi')
    expect([later.ready(), later.link(), pidAlive(wdaPid)]).toEqual([true, 'wifi', true])
  })

  test('"without a cable" does not send the user away from the cable while the phone is in no network of the computer', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.wifi = true
    await driver.connect()
    phone.wifi = false
    expect(await driver.enableWireless()).toMatch(`по Wi-Fi (${phone.ip}) компьютер до телефона не достаёт`)
  })

  test('disconnecting closes it to the network, though what has started it went with the cable', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.wifi = true
    await driver.enableWireless()
    const { wdaPid } = await runState()
    phone.unplug()
    phone.loseRunner()
    await vi.waitFor(() => expect(pidAlive(wdaPid)).toBe(false), 10_000)
    const later = createDriver()
    await later.connect('wifi')
    await later.disconnect()
    expect(phone.wdaRuns).toBe(false)
  })

  test('"without a cable" says nothing of success when the phone has restarted and its signature has expired', async () => {
    await begin({ wda: 'installed', iosVersion: '15.0' })
    phone.wifi = true
    await driver.enableWireless()
    phone.restart()
    phone.runnerFails = 'error 0xe800801c'
    await expect(driver.enableWireless()).rejects.toThrow('Подпись WebDriverAgent истекла')
  })

  test('without a cable no other iPhone is taken for it, though that one has its address now', async () => {
    await begin({ iosVersion: '15.0' })
    const other = await startIphone()
    try {
      for (const each of [phone, other]) each.wifi = true
      prefs = { wireless: true }
      await driver.connect()
      phone.unplug()

      prefs = { ...prefs, ip: other.ip }
      const later = createDriver()
      await expect(later.connect('wifi')).rejects.toThrow('по кабелю его не видно')
      expect([later.ready(), other.sessionId]).toEqual([false, null])

      // The wrong phone at one address keeps nobody from the right one at the next.
      prefs = { ...prefs, ip: phone.ip }
      await later.connect('wifi')
      await later.text('привет')
      expect([phone.app.typed, other.app.typed]).toEqual(['привет', ''])
    } finally {
      await other.stop()
    }
  })

  test("never ends a process that only has the runner's old number", async () => {
    await begin({ iosVersion: '15.0' })
    const { writeFile } = await import('node:fs/promises')
    await writeFile(join(dataDir, `ios-${phone.udid}.json`), JSON.stringify({ wdaPid: process.ppid }))
    await driver.disconnect()
    expect(pidAlive(process.ppid)).toBe(true)
    expect(existsSync(join(dataDir, 'logs'))).toBe(false)
  })
})
