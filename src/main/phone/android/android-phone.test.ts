import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PhoneFrame } from '#shared/phone'
import { platform } from '#shared/platform'
import { installScrcpy, makeFilm, startAdb, TestPhone, uiDump } from '../../../../tests/phones/android/index.ts'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { type AndroidPrefs, PhoneError } from '../driver.ts'
import { PhoneTools } from '../tools/index.ts'
import { AndroidPhone } from './index.ts'

const missing = ['adb', 'ffmpeg'].some((program) => !platform.findExecutable(program, process.env))

describe.skipIf(missing)('with the real adb', () => {
  let folder: string
  let adb: Awaited<ReturnType<typeof startAdb>>
  let phone: TestPhone
  let driver: AndroidPhone
  let prefs: AndroidPrefs
  const lost = vi.fn()

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'phone-'))
    installScrcpy(folder)
    adb = await startAdb()
    vi.stubEnv('ANDROID_ADB_SERVER_PORT', adb.env.ANDROID_ADB_SERVER_PORT)
  })
  afterAll(async () => {
    await adb.stop()
    vi.unstubAllEnvs()
    removeFolder(folder)
  })

  beforeEach(async () => {
    phone = await new TestPhone().start()
    prefs = {}
    driver = new AndroidPhone('TEST0001', {
      tools: new PhoneTools(join(folder, 'tools')),
      prefs: () => prefs,
      savePrefs: (record) => {
        prefs = record
      },
      stage: () => {},
      lost,
    })
    driver.serials = { usb: await adb.plug(phone) }
  })
  afterEach(async () => {
    await driver.disconnect()
    await adb.unplug(phone)
    await phone.stop()
    lost.mockClear()
  })

  const forwards = async () => (await adb.run('forward', '--list')).trim()
  const programs = async () =>
    ((await platform.processTable()) ?? []).filter(({ ppid, cmd }) => ppid === process.pid && cmd.includes('adb -s'))
  const nothingLeft = async () => {
    expect(await forwards()).toBe('')
    await vi.waitFor(async () => expect(await programs()).toEqual([]))
  }

  test('the film arrives, and input reaches the phone as the exact bytes', async () => {
    await driver.connect()
    expect(driver.info()).toEqual({ name: 'Тестовый телефон', model: 'Phone 1', osVersion: '14' })
    expect([driver.link(), driver.size()]).toEqual(['usb', { w: 1080, h: 2400 }])
    expect(await forwards()).toBe('')

    const [first, second]: PhoneFrame[][] = [[], []]
    const stop = await driver.stream((frame) => first!.push(frame))
    await vi.waitFor(() => expect(first!.length).toBeGreaterThan(3))
    await driver.stream((frame) => second!.push(frame))
    await vi.waitFor(() => expect(second!.length).toBeGreaterThan(3))
    for (const frames of [first, second])
      expect(frames![0]).toMatchObject({ config: new Uint8Array(phone.film.config) })
    stop()

    // Whoever begins to watch asks the phone for a whole picture.
    await vi.waitFor(() => expect(phone.control).toHaveLength(2))
    phone.control.length = 0
    await driver.touch('down', 540, 1200)
    await driver.scroll(540, 1200, 0, -3)
    await driver.touch('up', 540, 1200)
    await driver.text('ok\nпривет')
    await driver.launch('Мой чат')
    await driver.launch('org.demo.app')
    await driver.launch('Booking.com')
    const place = '000001200000028002400500'
    const zeros = '00'.repeat(8)
    await vi.waitFor(() => expect(phone.control).toHaveLength(10))
    expect(phone.control).toEqual([
      `0200${zeros}${place}ffff${zeros}`,
      `03${place}0000e80000000000`,
      `0201${zeros}${place}0000${zeros}`,
      '01000000026f6b',
      '0000000000420000000000000000',
      '0001000000420000000000000000',
      `09${zeros}010000000cd0bfd180d0b8d0b2d0b5d182`,
      '100e3fd09cd0bed0b920d187d0b0d182',
      '100c6f72672e64656d6f2e617070',
      '100c3f426f6f6b696e672e636f6d',
    ])
  })

  test('a phone that is turned keeps its touches in place', async () => {
    await driver.connect()
    phone.film = makeFilm({ w: 1280, h: 576, colour: '#336699' })
    await vi.waitFor(() => expect(driver.size()).toEqual({ w: 2400, h: 1080 }))
    await driver.gesture([
      { x: 1200, y: 540, ms: 0 },
      { x: 1200, y: 0, ms: 32 },
    ])
    await vi.waitFor(() => expect(phone.control).toHaveLength(4))
    expect(phone.control.map((message) => [message.slice(2, 4), message.slice(20, 36)])).toEqual([
      ['00', '0000028000000120'],
      ['02', '0000028000000090'],
      ['02', '0000028000000000'],
      ['01', '0000028000000000'],
    ])
  })

  test('what the phone did not do is told', async () => {
    await expect(driver.openUrl('nobody://knows')).rejects.toThrow('unable to resolve Intent')
    await driver.terminate('org.demo.app')
    await expect(driver.terminate('org.gone')).rejects.toThrow('нет пакета «org.gone»')
  })

  test('the phone’s shell runs no word from outside', async () => {
    const words = ["it's", '$(id) `id` $HOME', 'a; reboot && id | id > x', 'two\nlines', '"quoted" \\ *', "' ; id '"]
    for (const word of words) {
      await expect(driver.terminate(word)).rejects.toThrow('нет пакета')
      await driver.openUrl(word)
      await driver.text(word)
      await expect(driver.launch(word)).rejects.toThrow('только по имени пакета')
    }
    expect(phone.commands).toEqual(
      words.flatMap((word) => [
        ['am', 'start', '-a', 'android.intent.action.VIEW', '-d', word],
        ['input', 'text', word.replaceAll(' ', '%s')],
      ]),
    )
  })

  test.each([
    [
      'a server that ends',
      { server: 'Error: no memory' },
      /не запустилась: scrcpy-server не ответил \(Error: no memory\)/,
    ],
    ['garbage instead of a film', { video: 'garbage' }, /не запустилась: телефон прислал повреждённое видео/],
  ] as const)('%s is told, and nothing is left', async (_name, faults, message) => {
    phone.faults = faults
    await expect(driver.connect()).rejects.toThrow(message)
    expect(driver.ready()).toBe(false)
    await nothingLeft()
    phone.faults = {}
    await driver.connect()
  })

  test.each(['getprop', 'sync:', 'app_process', 'localabstract:'])('the cable is pulled at %s', async (step) => {
    phone.onService = (service) => {
      if (service.includes(step)) phone.cut()
    }
    await expect(driver.connect()).rejects.toBeInstanceOf(PhoneError)
    await nothingLeft()
    phone.onService = () => {}
    await adb.plug(phone)
    await driver.connect()
    expect(lost).not.toHaveBeenCalled()
  })

  test.each([
    ['a pulled cable', () => phone.cut(), 'связь с экраном телефона прервалась'],
    ['a packet of two gigabytes', () => (phone.faults.video = 'huge'), 'телефон прислал повреждённое видео'],
  ])('%s ends a running connection, and the driver says so', async (_name, harm, reason) => {
    await driver.connect()
    harm()
    await vi.waitFor(() => expect(lost.mock.calls).toEqual([[reason]]))
    expect([driver.ready(), driver.link()]).toEqual([false, null])
    await nothingLeft()
  })

  test('a phone that is given up while it connects is left alone', async () => {
    phone.onService = (service) => {
      if (service.includes('app_process')) void driver.disconnect()
    }
    await expect(driver.connect()).rejects.toThrow('подключение остановлено')
    await nothingLeft()
    expect([driver.ready(), lost.mock.calls]).toEqual([false, []])
  })

  test('whoever gives up does not wait for a download', async () => {
    const { ensure } = PhoneTools.prototype
    const asked = vi.spyOn(PhoneTools.prototype, 'ensure').mockImplementation(function (this: PhoneTools, id) {
      return id === 'scrcpy' ? new Promise(() => {}) : ensure.call(this, id)
    })
    const connected = expect(driver.connect()).rejects.toThrow('подключение остановлено')
    await vi.waitFor(() => expect(asked).toHaveBeenCalledWith('scrcpy'))
    await driver.disconnect()
    await connected
    asked.mockRestore()
  })

  test('no finger stays on a phone that is disconnected in the middle of a gesture', async () => {
    await driver.connect()
    const gesture = expect(driver.longPress(540, 1200, 60_000)).rejects.toMatchObject({ code: 'not_ready' })
    await vi.waitFor(() => expect(phone.touched).toBe(true))
    await driver.disconnect()
    await gesture
    await vi.waitFor(() => expect(phone.touched).toBe(false))
  })

  test('a phone that shows its screen but takes no touch says what to allow', async () => {
    phone.faults.input = 'refused'
    await driver.connect()
    // The refusal comes back later than the first touch.
    await vi.waitFor(() => expect(driver.tap(540, 1200)).rejects.toThrow('настройки безопасности'))
    await expect(driver.key('home')).rejects.toMatchObject({ code: 'refused' })
    await driver.launch('org.demo.app')
    expect(driver.ready()).toBe(true)
  })

  test('a phone that asks its user first', async () => {
    await adb.unplug(phone)
    phone.forbid()
    await adb.plug(phone)
    await expect(driver.connect()).rejects.toMatchObject({ code: 'human_step', step: /^Разрешите отладку/ })
    phone.allow()
    await vi.waitFor(() => driver.connect())
  })

  test('a phone that Linux keeps from adb says what to install', async () => {
    const program = join(folder, 'adb-without-rights')
    const answer = 'error: insufficient permissions for device: user in plugdev group; are your udev rules wrong?'
    writeFileSync(program, `#!/bin/sh\necho '${answer}' >&2\nexit 1\n`, { mode: 0o755 })
    const asked = vi.spyOn(PhoneTools.prototype, 'ensure').mockResolvedValue(program)
    await expect(driver.connect())
      .rejects.toMatchObject({ step: /правил udev/ })
      .finally(() => asked.mockRestore())
  })

  test('the screen as text, never an older one', async () => {
    phone.dump = uiDump('org.demo.app', [{ kind: 'Button', at: [900, 2200, 1060, 2320], text: 'Отправить' }])
    phone.faults.dump = 'file'
    expect(await driver.screen()).toMatchObject({ app: 'org.demo.app', nodes: [{ role: 'btn', label: 'Отправить' }] })
    expect([...phone.files.keys()]).toEqual([])
    phone.dump = undefined
    await expect(driver.screen()).rejects.toMatchObject({ code: 'ui_dump' })
  })

  test('apps and pictures', async () => {
    phone.packages = ['org.demo.b', 'org.demo.a']
    expect((await driver.apps()).map(({ id }) => id)).toEqual(['org.demo.a', 'org.demo.b'])
    expect(await driver.currentApp()).toBe('org.demo.app')
    await expect(driver.screenshot()).rejects.toThrow('снимок экрана не получен')
    const png = await sharp({ create: { width: 1080, height: 2400, channels: 3, background: '#336699' } })
      .png()
      .toBuffer()
    await driver.connect()
    for (const before of ['', '[Warning] Multiple displays were found, but no display id was specified!\n']) {
      phone.png = Buffer.concat([Buffer.from(before), png])
      expect(await driver.screenshot()).toEqual({ png, scale: 1 })
    }
  })

  test('the way from the cable to Wi-Fi', async () => {
    await expect(driver.enableWireless()).rejects.toThrow(/^Телефон не в Wi-Fi/)
    // An address of this test alone: the port is the same on every phone.
    phone.address = `127.${process.pid % 250}.${(process.pid >> 8) % 250}.7`
    await driver.connect()
    const shown: boolean[] = []
    phone.onService = (service) => {
      if (service.startsWith('tcpip:')) shown.push(phone.isShown)
    }
    expect(await driver.enableWireless()).toContain(`по Wi-Fi (${phone.address}:5555)`)
    // Else the phone would stay awake on every charger from then on.
    expect(shown).toEqual([false])
    expect(prefs).toEqual({ wireless: true, ip: phone.address, port: 5555 })
    await driver.connect('wifi')
    expect([driver.link(), driver.wirelessInfo()]).toEqual(['wifi', { ip: phone.address, ready: true }])
    expect(phone.commands.at(-1)).toContain('max_size=1024')
    await adb.run('disconnect')
  })
})
