import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PhoneHumanRequest, PhoneInputEvent, PhoneLink, PhoneState } from '#shared/phone'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { ABSENT, PhoneStepError } from '../driver.ts'
import { createFakeDriver } from '../testing.ts'
import type { AdbRow } from './adb-phones.ts'
import { createPhoneManager, type PhoneManager } from './manager.ts'
import { createPhonePrefs, type PhonePrefs } from './prefs.ts'

type Drivers = Map<string, ReturnType<typeof createFakeDriver<'android'>>>

let folder: string
let manager: PhoneManager
let drivers: Drivers
let iphones: Map<string, ReturnType<typeof createFakeDriver<'ios'>>>
/** What adb lists, and what the system's service lists. */
let rows: AdbRow[]
let listed: { udid: string; link: PhoneLink }[]
let adbCalls: string[]
let adbFault: string
let installed: boolean
let ensure: ReturnType<typeof vi.fn<() => Promise<string>>>
let states: PhoneState[]
let prefs: PhonePrefs

const row = (serial: string, state = 'device', tcp = serial.includes(':')): AdbRow => ({ serial, state, tcp })
const phone = (id: string) => manager.list().devices.find((device) => device.id === id)
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

const openPrefs = () => createPhonePrefs(join(folder, 'prefs.json'))

function begin() {
  manager = createPhoneManager({
    prefs,
    adb: {
      find: async () => (installed ? '/adb' : null),
      ensure,
      async run(_path, args) {
        adbCalls.push(args.join(' '))
        // No phone is at that address.
        if (args[0] === 'connect') await new Promise((resolve) => setTimeout(resolve, 4000))
        // Both ways to one phone answer the same serial number.
        return { stdout: args.includes('getprop') ? 'R58\n' : '', stderr: adbFault }
      },
      rows: () => rows,
    },
    usbmux: { alive: async () => true, start: async () => {}, devices: async () => listed, hint: '' },
    createAndroid(id) {
      const driver = createFakeDriver('android', id)
      drivers.set(id, driver)
      return driver
    },
    createIphone(udid) {
      const driver = createFakeDriver('ios', udid)
      iphones.set(udid, driver)
      return driver
    },
  })
}

beforeEach(() => {
  vi.useFakeTimers()
  folder = mkdtempSync(join(tmpdir(), 'phones-'))
  drivers = new Map()
  iphones = new Map()
  rows = []
  listed = []
  adbCalls = []
  adbFault = ''
  installed = true
  ensure = vi.fn(async () => '/adb')
  states = []
  prefs = openPrefs()
  begin()
  manager.on('state', (state) => states.push(state))
})

afterEach(async () => {
  await manager.dispose()
  vi.useRealTimers()
  await prefs.saved()
  removeFolder(folder)
})

test('a phone on cable and Wi-Fi is one phone', async () => {
  rows = [{ ...row('192.168.1.5:5555'), model: 'Pixel_7' }, row('usb1')]
  await manager.scan()
  expect(manager.list().devices).toMatchObject([{ id: 'R58', name: 'Pixel 7', links: ['usb', 'wifi'], state: 'off' }])
  expect(drivers.get('R58')?.serials).toEqual({ usb: 'usb1', tcp: '192.168.1.5:5555' })
})

test('two emulators are two phones, though they tell one serial number', async () => {
  rows = [row('emulator-5554'), row('emulator-5556')]
  await manager.scan()
  expect([...drivers].map(([id, { serials }]) => [id, serials.usb])).toEqual([
    ['emulator-5554', 'emulator-5554'],
    ['emulator-5556', 'emulator-5556'],
  ])
})

test('a phone on the cable is shown at once, though the address of another one is silent', async () => {
  prefs.set('android', 'R60', { wireless: true, ip: '10.0.0.9' })
  rows = [row('usb1')]
  manager.watch(true)
  await pass(100)
  expect(states.at(-1)?.devices).toMatchObject([{ id: 'R58', links: ['usb'] }])
  await pass(3000)
  expect(adbCalls.filter((call) => call.startsWith('connect'))).toEqual(['connect 10.0.0.9:5555'])
})

test.each([
  ['that takes commands has one line in adb’s list, so that the user’s own adb commands find it', 'device', false],
  ['that takes none is sought in the network', 'no', true],
])('a phone on the cable %s', async (_name, state, isSought) => {
  prefs.set('android', 'R58', { wireless: true, ip: '10.0.0.9' })
  rows = [row('R58', state)]
  manager.watch(true)
  await pass(100)
  expect(adbCalls.includes('connect 10.0.0.9:5555')).toBe(isSought)
})

test('an agent’s phone whose cable is pulled is found in the network, though nobody looks at it', async () => {
  prefs.set('android', 'R58', { wireless: true, ip: '10.0.0.9' })
  rows = [row('usb1')]
  await manager.ensureReady()
  drivers.get('R58')!.drop()
  drivers.get('R58')!.connecting = () => Promise.reject(new PhoneStepError('проверьте кабель', ABSENT))
  expect(adbCalls).not.toContain('connect 10.0.0.9:5555')
  rows = []
  await expect(manager.ensureReady('R58')).rejects.toThrow('проверьте кабель')
  expect(adbCalls).toContain('connect 10.0.0.9:5555')
  rows = [row('10.0.0.9:5555')]
  await expect(manager.ensureReady('R58')).resolves.toMatchObject({ id: 'R58' })
})

test('an iPhone that was used without a cable is not shown before it answers', async () => {
  prefs.set('ios', 'ip', { wireless: true, ip: '10.0.0.9' })
  manager.watch(true)
  await pass(1000)
  expect([iphones.has('ip'), phone('ip')]).toEqual([true, undefined])
})

test('looks for phones only while somebody watches', async () => {
  await pass(10_000)
  expect(adbCalls).toEqual([])
  manager.watch(true)
  manager.watch(true)
  await pass(3000)
  manager.watch(false)
  const before = adbCalls.length
  expect(before).toBeGreaterThan(1)
  await pass(3000)
  expect(adbCalls.length).toBeGreaterThan(before)
  manager.watch(false)
  const last = adbCalls.length
  await pass(30_000)
  expect(adbCalls).toHaveLength(last)
})

test('a download that failed is not tried again at every look', async () => {
  installed = false
  ensure.mockRejectedValue(new Error('контрольная сумма adb не совпала — файл повреждён или подменён'))
  manager.watch(true)
  await pass(59_000)
  expect(ensure).toHaveBeenCalledTimes(1)
  expect(manager.list().notes).toEqual(['Android: контрольная сумма adb не совпала — файл повреждён или подменён'])
  await pass(3000)
  expect(ensure).toHaveBeenCalledTimes(2)
})

test('what adb says of a phone becomes a step or an error, and goes with its cause', async () => {
  const look = async (state: string) => {
    rows = [row('usb1', state)]
    await manager.scan()
    const { state: shown, step, error } = manager.list().devices[0]!
    return [shown, (step ?? error ?? '').slice(0, 17)]
  }
  expect(await look('unauthorized')).toEqual(['human', 'Разрешите отладку'])
  expect(await look('authorizing')).toEqual(['off', ''])
  expect(await look('offline')).toEqual(['error', 'adb видит телефон'])
})

test('a pulled cable is told, and the phone connects by itself when it is back', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  await manager.connect('R58')
  expect(phone('R58')).toMatchObject({ state: 'ready', app: 'org.demo.app' })
  rows = []
  await pass(3000)
  expect(manager.list()).toMatchObject({ devices: [], lost: ['Телефон R58'] })
  rows = [row('usb1')]
  await pass(3000)
  expect(phone('R58')?.state).toBe('ready')
  expect(manager.list().lost).toEqual([])

  // Only its own connection ended.
  drivers.get('R58')?.drop()
  await pass(3000)
  expect(phone('R58')?.state).toBe('ready')

  await manager.disconnect('R58')
  await pass(10_000)
  expect(phone('R58')?.state).toBe('off')
})

test('an adb that fails is told, and costs no phone its connection', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  await manager.connect('R58')
  adbFault = 'error: cannot connect to daemon\n'
  await pass(3000)
  expect(manager.list().notes).toEqual(['Android: adb не отвечает: error: cannot connect to daemon'])
  expect(phone('R58')?.state).toBe('ready')
  expect(drivers.get('R58')?.calls).toEqual(['connect usb'])
})

test('a phone that connects slowly is not thrown out because the list lacks it', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  manager.watch(true)
  await pass(10)
  const iphone = iphones.get('ip')!
  iphone.connecting = () => new Promise((resolve) => setTimeout(resolve, 8000))
  const connected = manager.connect('ip')
  const shared = manager.connect('ip')
  listed = []
  await pass(8000)
  await Promise.all([connected, shared])
  expect(phone('ip')?.state).toBe('ready')
  expect(iphone.calls).toEqual(['connect usb'])
})

test('an iPhone that the user has let go of stays so, though its helper still answers', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  manager.watch(true)
  await pass(10)
  const iphone = iphones.get('ip')!
  iphone.wdaAlive = async () => true
  iphone.wirelessInfo = () => ({ ready: prefs.of('ios', 'ip').wireless === true })
  prefs.set('ios', 'ip', { wireless: true, ip: '10.0.0.9' })
  await pass(3000)
  expect(phone('ip')).toMatchObject({ state: 'ready', wireless: true })
  await manager.disconnect('ip')
  await pass(10_000)
  // No one on the phone's network can reach it from now on, not even after the next connection by cable.
  expect(phone('ip')).toMatchObject({ state: 'off', wireless: false })
  await manager.connect('ip')
  expect(phone('ip')?.state).toBe('ready')
})

test('a connection that the user cancels is no error', async () => {
  rows = [row('usb1')]
  await manager.scan()
  const android = drivers.get('R58')!
  let cancel = (_reason: Error) => {}
  android.connecting = () =>
    new Promise((_, reject) => {
      cancel = reject
    })
  const connected = manager.connect('R58').catch(() => 'cancelled')
  await pass(0)
  android.disconnect = async () => cancel(new Error('подключение остановлено'))
  await manager.disconnect('R58')
  expect(await connected).toBe('cancelled')
  expect(phone('R58')).toMatchObject({ state: 'off' })
  expect(phone('R58')).not.toHaveProperty('error')
})

test('whoever connects again right after cancelling gets a new connection', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  await manager.scan()
  const iphone = iphones.get('ip')!
  // The phone notices the end only after a while.
  iphone.connecting = () => new Promise((_, reject) => setTimeout(reject, 2000, new Error('подключение отменено')))
  const cancelled = manager.connect('ip').catch(() => 'cancelled')
  await manager.disconnect('ip')
  iphone.connecting = async () => {}
  const again = manager.connect('ip')
  await pass(2000)
  expect(await cancelled).toBe('cancelled')
  await again
  expect(phone('ip')?.state).toBe('ready')
})

test('whoever cancels once more while the new connection waits for the old one stays disconnected', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  await manager.scan()
  const iphone = iphones.get('ip')!
  iphone.connecting = () => new Promise((_, reject) => setTimeout(reject, 2000, new Error('подключение отменено')))
  const first = manager.connect('ip').catch(() => 'cancelled')
  await manager.disconnect('ip')
  iphone.connecting = async () => {}
  const second = manager.connect('ip').catch(() => 'cancelled')
  await manager.disconnect('ip')
  await pass(2000)
  expect(await Promise.all([first, second])).toEqual(['cancelled', 'cancelled'])
  expect(phone('ip')?.state).toBe('off')
})

test('whoever wants the phone back while its switch to wireless use is being cancelled gets it', async () => {
  const { iphone } = await connectIphone()
  iphone.enableWireless = () => new Promise((resolve) => setTimeout(resolve, 1000, 'готово'))
  iphone.connecting = () => new Promise((resolve) => setTimeout(resolve, 2000))
  const switched = manager.enableWireless('ip')
  iphone.drop()
  const first = manager.connect('ip').catch(() => 'cancelled')
  await manager.disconnect('ip')
  const again = manager.connect('ip')
  await pass(5000)
  expect(await Promise.all([switched, first])).toEqual(['готово', 'cancelled'])
  await again
  expect(phone('ip')?.state).toBe('ready')
})

test('whoever lets go of a phone during its switch to wireless use gets neither an error nor a connection', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  rows = [row('usb1')]
  await manager.scan()
  const [iphone, android] = [iphones.get('ip')!, drivers.get('R58')!]
  iphone.wirelessInfo = () => ({ ready: prefs.of('ios', 'ip').wireless === true })
  iphone.enableWireless = () => {
    prefs.set('ios', 'ip', { wireless: true })
    return new Promise((_, reject) => setTimeout(reject, 1000, new Error('подключение отменено')))
  }
  android.enableWireless = async () => {
    android.drop()
    await new Promise((resolve) => setTimeout(resolve, 1500))
    return 'готово'
  }
  const switched = Promise.all([
    manager.enableWireless('ip').catch(() => 'отменено'),
    manager.connect('R58').then(() => manager.enableWireless('R58')),
  ])
  await pass(100)
  await Promise.all([manager.disconnect('ip'), manager.disconnect('R58')])
  await pass(2000)
  expect(await switched).toEqual(['отменено', 'готово'])
  for (const id of ['ip', 'R58']) expect([phone(id)?.state, phone(id)?.error]).toEqual(['off', undefined])
  expect(android.ready()).toBe(false)
  // The next connection by cable would open it to everybody on its network.
  expect(phone('ip')?.wireless).toBe(false)
})

test('an Android phone that nobody looks at may sleep, and is connected for whoever comes back', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  await manager.connect('R58')
  manager.subscribe('R58', () => {})()
  await pass(60_000)
  manager.subscribe('R58', () => {})()
  manager.watch(false)
  await pass(299_000)
  expect(phone('R58')?.state).toBe('ready')
  await pass(1000)
  expect(phone('R58')?.state).toBe('off')
  rows = []
  await manager.scan()
  expect(manager.list()).toMatchObject({ devices: [], lost: [] })
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  expect(phone('R58')?.state).toBe('ready')
})

test('a phone may sleep also while somebody looks at another one', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  await manager.connect('R58')
  await pass(299_000)
  expect(phone('R58')?.state).toBe('ready')
  await pass(10_000)
  expect(phone('R58')?.state).toBe('off')
})

test('a phone that sleeps is there for whoever looks again, and one that the user let go of says so', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  await manager.connect('R58')
  manager.subscribe('R58', () => {})()
  await pass(300_000)
  expect(phone('R58')).toMatchObject({ state: 'off' })
  expect(phone('R58')).not.toHaveProperty('released')
  await manager.connect('R58')
  await manager.disconnect('R58')
  expect(phone('R58')).toMatchObject({ state: 'off', released: true })
  await manager.connect('R58')
  expect(phone('R58')).not.toHaveProperty('released')
})

test('an agent names a phone as it is shown, and a whole name goes before a part of another', async () => {
  const named = (serial: string, model: string) => ({ ...row(serial), model })
  rows = [named('usb1', 'Pixel_7_Pro'), { ...named('emu', 'Pixel_7'), state: 'offline' }]
  await manager.scan()
  expect([manager.pick('Pixel 7'), manager.pick('pixel 7 p')]).toEqual(['emu', 'R58'])
  manager.rename('emu', 'Зелёный')
  expect([manager.pick('зеленый'), manager.pick('Телефон emu')]).toEqual(['emu', 'emu'])
})

test('an agent that names no phone gets the one that the user has looked at last, and not another that is connected', async () => {
  const { iphone } = await connectIphone()
  rows = [row('usb1')]
  await manager.scan()
  await manager.connect('R58')
  expect([iphone.ready(), manager.pick()]).toEqual([true, 'ip'])
  const leaveIphone = manager.subscribe('ip', () => {})
  await pass(1000)
  leaveIphone()
  const leave = manager.subscribe('R58', () => {})
  await pass(1000)
  expect(manager.pick()).toBe('R58')
  leave()
  // By then it has been put to sleep, and only has to be woken.
  await pass(400_000)
  expect([phone('R58')?.state, manager.pick()]).toEqual(['off', 'R58'])
  manager.agentWatch('ip')
  expect(manager.pick()).toBe('R58')
  await manager.disconnect('R58')
  expect(manager.pick()).toBe('ip')
})

test('a phone that comes back without its cable still has its name', async () => {
  const { iphone } = await connectIphone()
  iphone.info = () => ({ name: 'Айфон Анны', model: 'iPhone14,5' })
  await manager.connect('ip', 'usb')
  iphone.drop()
  listed = []
  await manager.scan()
  expect(manager.list()).toMatchObject({ devices: [], lost: ['Айфон Анны'] })
  listed = [{ udid: 'ip', link: 'wifi' }]
  await manager.scan()
  expect([phone('ip')?.name, manager.pick('анны')]).toEqual(['Айфон Анны', 'ip'])
})

test('an iPhone that is set up for wireless use shows how far it is, and why it failed', async () => {
  const { iphone } = await connectIphone()
  iphone.enableWireless = async () => {
    expect(phone('ip')?.state).toBe('connecting')
    throw new PhoneStepError('подключите кабель')
  }
  await expect(manager.enableWireless('ip')).rejects.toThrow('подключите кабель')
  // The phone's connection has not ended.
  expect(phone('ip')).toMatchObject({ state: 'ready' })
  iphone.drop()
  await expect(manager.enableWireless('ip')).rejects.toThrow('подключите кабель')
  expect(phone('ip')).toMatchObject({ state: 'human', step: 'подключите кабель' })
})

test('a step for the human reaches the pane, and an agent as the reason', async () => {
  rows = [row('usb1')]
  await manager.scan()
  drivers.get('R58')!.connecting = () => Promise.reject(new PhoneStepError('разблокируйте экран'))
  await expect(manager.ensureReady()).rejects.toMatchObject({
    code: 'human_step',
    message: 'нужен человек: разблокируйте экран',
  })
  expect(phone('R58')).toMatchObject({ state: 'human', step: 'разблокируйте экран' })
  await expect(manager.ensureReady('сосед')).rejects.toThrow('нет телефона «сосед»')
})

test('a phone that the user has disconnected is no agent’s until he connects it again', async () => {
  rows = [row('usb1')]
  await manager.scan()
  await manager.ensureReady()
  await manager.disconnect('R58')
  await expect(manager.ensureReady()).rejects.toMatchObject({ code: 'released' })
  expect(phone('R58')?.state).toBe('off')
  await manager.connect('R58')
  await expect(manager.ensureReady()).resolves.toMatchObject({ id: 'R58' })
})

test('a phone that the user has disconnected stays so after a restart', async () => {
  listed = [{ udid: 'ip', link: 'usb' }]
  rows = [row('usb1')]
  await manager.scan()
  for (const id of ['ip', 'R58']) {
    await manager.connect(id)
    await manager.disconnect(id)
  }
  await manager.connect('R58')
  await manager.dispose()
  vi.useRealTimers()
  await prefs.saved()
  prefs = openPrefs()
  await prefs.load()
  vi.useFakeTimers()
  begin()
  await manager.scan()
  expect([phone('ip')?.released, phone('R58')?.released]).toEqual([true, undefined])
  await expect(manager.ensureReady('ip')).rejects.toMatchObject({ code: 'released' })
})

test('an agent gets the phone that is there now, though nobody has looked since another one was', async () => {
  rows = [row('emulator-5554')]
  await manager.scan()
  drivers.get('emulator-5554')!.connecting = () => Promise.reject(new PhoneStepError('включите отладку'))
  rows = [row('usb1')]
  await expect(manager.ensureReady()).resolves.toMatchObject({ id: 'R58' })
})

test('an agent finds the emulator that it has just started, though nobody looks for phones', async () => {
  rows = [row('usb1')]
  await manager.scan()
  rows.push(row('emulator-5554'))
  await expect(manager.ensureReady('emulator-5554')).resolves.toMatchObject({ id: 'emulator-5554' })
  rows.push(row('emulator-5556'))
  await expect(manager.ensureReady()).resolves.toMatchObject({ id: 'emulator-5554' })
  expect(manager.list().devices).toHaveLength(3)
})

test('an agent names a phone as adb does', async () => {
  rows = [row('emulator-5554'), row('192.168.1.5:5555')]
  await manager.scan()
  expect(manager.pick('192.168.1.5:5555')).toBe('R58')
})

test('an agent that names no phone gets one that the user has not let go of', async () => {
  rows = [row('emulator-5554'), row('emulator-5556')]
  await manager.scan()
  await manager.disconnect('emulator-5554')
  await expect(manager.ensureReady()).resolves.toMatchObject({ id: 'emulator-5556' })
})

test('a phone that was away while it was connected is tried again as soon as a scan sees it', async () => {
  rows = [row('usb1')]
  manager.watch(true)
  await pass(10)
  const driver = drivers.get('R58')!
  driver.connecting = () => Promise.reject(new PhoneStepError('проверьте кабель', ABSENT))
  await expect(manager.connect('R58')).rejects.toThrow('проверьте кабель')
  expect(phone('R58')).toMatchObject({ state: 'human', step: 'проверьте кабель' })
  driver.connecting = async () => {}
  // Linux without a rule for the phone.
  rows = [row('usb1', 'no')]
  await pass(6000)
  expect(phone('R58')?.state).toBe('human')
  rows = [row('usb1')]
  await pass(3000)
  expect(phone('R58')?.state).toBe('ready')
})

test('a burst of changes is one event', async () => {
  rows = [row('usb1')]
  await manager.scan()
  await manager.connect('R58')
  manager.rename('R58', `  ${'имя'.repeat(20)}`)
  await pass(60)
  expect(states).toHaveLength(1)
  expect(states[0]?.devices[0]).toMatchObject({ state: 'ready', name: 'имя'.repeat(20).slice(0, 40) })
  manager.rename('R58', '  ')
  expect(phone('R58')?.name).toBe('Телефон R58')
})

test('names and the first use are kept', async () => {
  manager.rename('R58', 'Рабочий')
  manager.watch(true)
  vi.useRealTimers()
  await prefs.saved()
  const later = openPrefs()
  await later.load()
  expect([later.nameOf('R58'), later.used()]).toEqual(['Рабочий', true])
})

async function connectIphone() {
  listed = [{ udid: 'ip', link: 'usb' }]
  await manager.scan()
  await manager.connect('ip')
  const iphone = iphones.get('ip')!
  let finish = () => {}
  iphone.tap = async () => {
    iphone.calls.push('tap')
    await new Promise<void>((resolve) => {
      finish = resolve
    })
  }
  iphone.calls.length = 0
  const busy: number[] = []
  manager.on('busy', ({ pending }) => busy.push(pending))
  return { iphone, busy, finish: () => finish() }
}
const tap: PhoneInputEvent = { t: 'tap', x: 0.5, y: 0.5 }

test('what comes while an iPhone is busy is joined, and old turns of the wheel are forgotten', async () => {
  const { iphone, busy, finish } = await connectIphone()
  manager.input('ip', tap)
  for (let press = 0; press < 5; press++) manager.input('ip', { t: 'key', key: 'delete' })
  for (let turn = 0; turn < 30; turn++) manager.input('ip', { t: 'scroll', x: 0.5, y: 2, dx: 0, dy: -1 })
  expect(busy.at(-1)).toBe(3)
  finish()
  await pass(0)
  expect(iphone.calls).toEqual(['tap', 'text \b\b\b\b\b', 'scroll 540 2399 0 -30'])
  expect(busy.at(-1)).toBe(0)

  manager.input('ip', tap)
  manager.input('ip', { t: 'scroll', x: 0, y: 0, dx: 0, dy: 1 })
  manager.input('ip', { t: 'key', key: 'home' })
  await pass(3001)
  finish()
  await pass(0)
  expect(iphone.calls.slice(3)).toEqual(['tap', 'key home'])
})

test('of many taps that wait the newest count; a failed one is told and stops no other', async () => {
  const { iphone, finish } = await connectIphone()
  manager.input('ip', tap)
  for (let each = 0; each < 30; each++) manager.input('ip', { t: 'long', x: 0, y: 0, ms: each })
  iphone.longPress = async (_x, _y, ms) => {
    iphone.calls.push(`long ${ms}`)
    if (ms === 29) throw new Error('экран заблокирован')
  }
  finish()
  await pass(0)
  expect(iphone.calls).toHaveLength(25)
  expect(iphone.calls[1]).toBe('long 6')
  expect(phone('ip')).toMatchObject({ state: 'ready', error: 'экран заблокирован' })
})

test('one stream feeds all who watch, at the pace that they need', async () => {
  const { iphone } = await connectIphone()
  const fps = () => iphone.streams.map((stream) => stream.fps)
  manager.agentWatch('ip')
  await pass(0)
  expect(fps()).toEqual([8])
  const frames: string[] = []
  const leave = manager.subscribe('ip', () => frames.push('a'))
  manager.subscribe('ip', () => frames.push('b'))()
  await pass(0)
  expect(fps()).toEqual([24])
  iphone.show({ kind: 'jpeg', data: new Uint8Array(10) })
  expect(frames).toEqual(['a'])
  leave()
  leave()
  await pass(0)
  expect(fps()).toEqual([8])
  await pass(66_000)
  expect(fps()).toEqual([])
})

test.each([
  ['still', [1000, 1010], 360],
  ['moving', [1000, 1013], 600],
])('waits until the picture is %s', async (_name, sizes, latest) => {
  const { iphone } = await connectIphone()
  manager.subscribe('ip', () => {})
  await pass(0)
  iphone.show({ kind: 'jpeg', data: new Uint8Array(sizes[0]!) })
  let settled = false
  void manager.settle('ip').then(() => {
    settled = true
  })
  await pass(200)
  iphone.show({ kind: 'jpeg', data: new Uint8Array(sizes[1]!) })
  await pass(latest - 200 - 61)
  expect(settled).toBe(false)
  await pass(61)
  expect(settled).toBe(true)
})

test('a picture keeps its number while the phone shows the same, and has none while nobody sees it', async () => {
  const { iphone } = await connectIphone()
  const picture = () => manager.picture('ip')
  const show = (...data: number[]) => {
    iphone.show({ kind: 'jpeg', data: Uint8Array.from(data) })
    return picture()
  }
  const leave = manager.subscribe('ip', () => {})
  await pass(0)
  expect(picture()).toBeUndefined()
  const first = show(1, 2, 3)
  expect(first).toBeDefined()
  expect(show(1, 2, 3)).toBe(first)
  // Two rows have changed places.
  const second = show(1, 3, 2)
  expect(second).not.toBe(first)

  leave()
  await pass(0)
  expect(picture()).toBeUndefined()
  manager.subscribe('ip', () => {})
  await pass(0)
  expect(picture()).toBeUndefined()
  // Meanwhile it may have shown something else.
  expect([undefined, first, second]).not.toContain(show(1, 3, 2))
  iphone.drop()
  expect(picture()).toBeUndefined()
})

test('a request to the human ends once, by an answer, by time or with the agent', async () => {
  const told: PhoneHumanRequest[] = []
  manager.on('human', (request) => told.push(request))
  const agent = new AbortController()
  const answers = Promise.all([
    manager.askHuman('R58', 'введи код', 10_000, agent.signal),
    manager.askHuman('R58', 'приложи палец', 10_000, agent.signal),
    manager.askHuman('R58', 'оплати', 20_000, agent.signal),
  ])
  const [first] = manager.pendingHumans()
  manager.resolveHuman(first!.id, true)
  manager.resolveHuman(first!.id, false)
  await pass(10_000)
  expect(manager.pendingHumans().map(({ reason }) => reason)).toEqual(['оплати'])
  agent.abort()
  expect(await answers).toEqual([true, undefined, undefined])
  expect(told.filter(({ done }) => done)).toHaveLength(3)
})

test('who is at work on the phone when the time for his help is over gets more of it', async () => {
  const { finish } = await connectIphone()
  const asked = manager.askHuman('ip', 'введи код', 10_000)
  await pass(9000)
  manager.input('ip', tap)
  await pass(900)
  expect(manager.humanAt('ip')).toBe(Date.now())
  finish()
  await pass(59_000)
  expect(manager.pendingHumans()).toHaveLength(1)
  await pass(1000)
  expect(await asked).toBeUndefined()
})
