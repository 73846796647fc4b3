// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { PhoneDevice, PhoneState } from '#shared/phone'
import { PhonePane } from './phone-pane.tsx'
import { pickDevice } from './phones.ts'

// The phone's screen draws in a thread, which there is none of here.
const pressed = vi.hoisted(() => vi.fn())
vi.mock('./picture/phone-screen.tsx', () => ({
  PhoneScreen: ({ phone, takesLetters }: { phone: PhoneDevice; takesLetters: boolean }) => (
    <div className="phone-touch" onPointerDown={() => pressed(phone.id)}>
      {takesLetters && <i className="typed-on">{phone.id}</i>}
    </div>
  ),
}))

const device = (id: string, state: PhoneDevice['state'], more: Partial<PhoneDevice> = {}): PhoneDevice => ({
  id,
  state,
  os: 'android',
  name: `Телефон ${id}`,
  links: ['usb'],
  via: null,
  wireless: false,
  ...more,
})

test.each([
  ['the chosen one', 'b', [device('a', 'ready'), device('b', 'off')], 'b'],
  ['a connected one while the chosen one is away', 'x', [device('a', 'off'), device('b', 'ready')], 'b'],
  ['the one on which an agent works', null, [device('a', 'ready'), device('b', 'off', { agent: true })], 'b'],
  ['one that needs nothing of the user', null, [device('a', 'human'), device('b', 'off')], 'b'],
  ['any', null, [device('a', 'human')], 'a'],
  ['none', 'a', [], undefined],
])('shows %s', (_name, saved, devices, shown) => expect(pickDevice(devices, saved)?.id).toBe(shown))

let bridge: FakeBridge
const phoneWatch = vi.fn()
const phoneConnect = vi.fn(async () => ({ ok: true as const }))
const phonePair = vi.fn(async (_address: string, code: string, _port: string) =>
  code.length < 6
    ? { ok: false as const, error: 'нужно 6 цифр кода' }
    : { ok: true as const, message: 'Телефон сопряжён' },
)
const phoneHumanResolve = vi.fn()
const phoneRename = vi.fn()
const list = vi.fn(async (): Promise<PhoneState> => ({ devices: [], notes: [], download: null }))

beforeEach(async () => {
  // The window's list outlives a pane, and goes on with the events of the first bridge.
  bridge ??= fakeBridge({ phoneList: list, phoneWatch, phoneConnect, phonePair, phoneHumanResolve, phoneRename })
  await renderPage(
    <PhonePane
      pane={{ id: 'p', agent: 'phone', title: 'Телефон' }}
      workspaceId="w"
      root="/w"
      active={false}
      onFocus={() => {}}
    />,
  )
})
afterEach(() => vi.clearAllMocks())

const show = (state: Partial<PhoneState>) =>
  act(async () => bridge.emit('onPhoneState', { devices: [], notes: [], download: null, ...state }))
const text = () => document.querySelector('.phone-setup')?.textContent ?? ''
const button = (name: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === name)
const press = (name: string) => act(async () => button(name)?.click())

const type = (label: string, value: string) =>
  act(async () => {
    const input = document.querySelector<HTMLInputElement>(`input[aria-label="${label}"]`)!
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(input, value)
    input.dispatchEvent(new Event('input', { bubbles: true }))
  })

test('connects a phone by itself, once', async () => {
  expect(phoneWatch).toHaveBeenCalledWith(true)
  await show({ devices: [device('a', 'off')] })
  await show({ devices: [device('a', 'connecting', { stage: 'готовлю adb' })] })
  expect(text()).toContain('готовлю adb')
  expect(button('Подключить')).toBeUndefined()
  // He has cancelled it.
  await show({ devices: [device('a', 'off', { released: true })] })
  expect(phoneConnect).toHaveBeenCalledTimes(1)
  await press('Подключить')
  expect(phoneConnect).toHaveBeenCalledTimes(2)
  await renderPage(null)
  expect(phoneWatch).toHaveBeenLastCalledWith(false)
})

test('leaves alone a phone that the user lets go of, also where another view of the pane opens later', async () => {
  await show({ devices: [device('c', 'off', { released: true })] })
  expect(phoneConnect).not.toHaveBeenCalledWith('c')
})

test('a phone that slept while another one was shown is connected again, each time', async () => {
  await show({ devices: [device('a', 'ready')] })
  phoneConnect.mockClear()
  for (let time = 1; time < 4; time++) {
    await show({ devices: [device('a', 'ready')] })
    await show({ devices: [device('a', 'off')] })
    expect(phoneConnect).toHaveBeenCalledTimes(time)
  }
})

test('a window that is minimised looks at no phone, which may then sleep', async () => {
  const hide = (hidden: boolean) =>
    act(async () => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    })
  await hide(true)
  expect(phoneWatch).toHaveBeenLastCalledWith(false)
  await hide(false)
  expect(phoneWatch).toHaveBeenLastCalledWith(true)
})

test('what an agent asks on another phone is shown too, with the name of that phone', async () => {
  await show({ devices: [device('a', 'off'), device('b', 'ready')] })
  const request = { id: 'h2', deviceId: 'a', reason: 'введи код из SMS' }
  await act(async () => bridge.emit('onPhoneHuman', request))
  const asks = () => document.querySelector('.phone-asks')?.textContent
  expect(asks()).toContain('Агент просит на телефоне «Телефон a»: введи код из SMS')
  await press('Показать этот телефон')
  expect(asks()).toContain('Агент просит: введи код из SMS')
  await act(async () => bridge.emit('onPhoneHuman', { ...request, done: true }))
  localStorage.clear()
})

test('the phone that the user has touched stays when an agent begins on another one', async () => {
  const two = (more = {}) => show({ devices: [device('a', 'ready'), device('b', 'ready', more)] })
  await two()
  const touch = () =>
    act(async () => {
      document.querySelector('.phone-touch')!.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    })
  await touch()
  await two({ agent: true })
  expect(document.querySelector<HTMLSelectElement>('.phone-bar select')?.value).toBe('a')
  const typedOn = () => document.querySelector('.typed-on')?.textContent
  expect(typedOn()).toBe('a')
  // Its cable is loose: the rest of a message is not for the other one, nor the next tap, which turns to that one.
  await show({ devices: [device('b', 'ready')] })
  expect(typedOn()).toBeUndefined()
  await touch()
  expect(typedOn()).toBe('b')
  expect(pressed.mock.calls).toEqual([['a']])
  await touch()
  expect(pressed).toHaveBeenLastCalledWith('b')
  localStorage.clear()
})

test('an agent can be answered while its phone is away', async () => {
  const request = { id: 'h1', deviceId: 'c', reason: 'введи код' }
  await show({})
  await act(async () => bridge.emit('onPhoneHuman', request))
  await press('Готово')
  expect(phoneHumanResolve).toHaveBeenCalledWith('h1', true)
  await act(async () => bridge.emit('onPhoneHuman', { ...request, done: true }))
  expect(button('Готово')).toBeUndefined()
})

test('says what is missing, and how to get it', async () => {
  await show({ notes: ['Android: включите отладку'], download: { tool: 'adb', pct: 0 } })
  expect(text()).toMatch(/Подключите телефон.*Скачиваю adb… 0%.*Android: включите отладку/)
  const step = 'Установите WebDriverAgent через Sideloadly'
  await show({ devices: [device('a', 'human', { os: 'ios', step })] })
  expect(text()).toContain(step)
  expect(button('Повторить')).toBeDefined()
  await press('Как установить WebDriverAgent')
  expect(document.querySelector('[role="dialog"]')?.textContent).toContain('«Устройства Apple»')
})

test('pairs by the code that the phone shows, and keeps what was typed when that fails', async () => {
  await show({})
  await press('Android без провода — ввести код сопряжения')
  await type('IP-адрес и порт', ' 192.168.1.5:37123 ')
  await type('Код из 6 цифр', '123')
  await press('Сопрячь')
  expect(document.querySelector('[role="alert"]')?.textContent).toBe('нужно 6 цифр кода')
  await type('Код из 6 цифр', '123456')
  await press('Сопрячь')
  expect(phonePair).toHaveBeenLastCalledWith('192.168.1.5:37123', '123456', '')
  expect(document.querySelector('[role="dialog"]')).toBeNull()
  expect(document.querySelector('.phone-toast')?.textContent).toBe('Телефон сопряжён')
})

test('why an input failed stands on the picture until one succeeds, and long enough to be read', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const notice = () => document.querySelector('.phone-toast')?.textContent
  const fail = () => show({ devices: [device('a', 'ready', { error: 'Телефон не ответил' })] })
  const succeed = () => show({ devices: [device('a', 'ready')] })
  const pass = (ms: number) => act(async () => void vi.advanceTimersByTime(ms))
  await fail()
  await pass(60_000)
  expect(notice()).toBe('Телефон не ответил')
  await succeed()
  expect(notice()).toBeUndefined()

  await fail()
  await succeed()
  expect(notice()).toBe('Телефон не ответил')
  await pass(5000)
  expect(notice()).toBeUndefined()
})

test('the phone for which the name was asked gets it, also when another one is shown by then', async () => {
  await show({ devices: [device('a', 'ready')] })
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Ещё"]')!.click())
  await press('Переименовать')
  await show({ devices: [device('b', 'ready')] })
  expect(document.activeElement).toMatchObject({ value: 'Телефон a', selectionStart: 0, selectionEnd: 9 })
  await type('Название телефона', 'Рабочий')
  await press('Переименовать')
  expect(phoneRename.mock.calls).toEqual([['a', 'Рабочий']])
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})

test('a double click answers one of two requests', async () => {
  const requests = ['h1', 'h2'].map((id) => ({ id, deviceId: 'a', reason: 'введите код' }))
  for (const request of requests) await act(async () => bridge.emit('onPhoneHuman', request))
  const click = (detail: number) =>
    act(async () => button('Готово')!.dispatchEvent(new MouseEvent('click', { detail, bubbles: true })))
  await click(1)
  await act(async () => bridge.emit('onPhoneHuman', { ...requests[0]!, done: true }))
  await click(2)
  expect(phoneHumanResolve.mock.calls).toEqual([['h1', true]])
  await act(async () => bridge.emit('onPhoneHuman', { ...requests[1]!, done: true }))
})
