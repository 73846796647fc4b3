import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PhoneDevice, PhonePoint, PhoneState } from '#shared/phone'
import type { OcrBlock } from '#shared/screenshots'
import { ListApp } from '../../../../tests/phones/android/index.ts'
import { type PhoneDriver, PhoneError } from '../driver.ts'
import { androidScreen } from '../screen/android.ts'
import { uiDump, uiNode } from '../screen/testing.ts'
import { createPhoneFamily } from './family.ts'

const SIZE = { w: 1080, h: 2400 }
const CALLER = { paneId: 'agent-1', workspaceId: 'w1' }
const OTHER_CALLER = { paneId: 'agent-2', workspaceId: 'w1' }
const UNREADABLE = 'действие выполнено, но экран прочитать не удалось — посмотри его через phone_snapshot'

/** Answers without the screen. The linter minds the name `then`, but nobody awaits arguments. */
const QUIET = Object.fromEntries([['then', 'none']])

let size: { w: number; h: number }
let typed: string
/** Letters behind the cursor: a tap into the middle of a text puts it there. */
let behind: number
let os: PhoneDriver['os']
let extra: string[]
/** Stands only in the picture. */
let drawn: OcrBlock[]
/** Another app has opened, with these buttons. */
let other: string[]
/** This app is in front. */
let list: ListApp | undefined
/** What reached the phone. */
let log: string[]
/** The app in front; empty where the phone doesn't tell. */
let front: string
let canRead: boolean
/** The field takes no deletions. */
let stuck: boolean
/** The field tells that the letters go there. */
let focused: boolean
let released: boolean
/** When the human last did something on the phone. */
let humanAt: number
/** The pictures that the phone has shown, the last one now; nobody sees them while `isSeen` is false. */
let pictures: string[]
let isSeen: boolean
/** The phones that were asked for. */
let asked: unknown[]
let state: PhoneState
let abort: AbortController
let family: ReturnType<typeof createPhoneFamily>
const endCall = vi.fn()
const callHuman = vi.fn((..._call: unknown[]) => endCall)
const askHuman = vi.fn<(...asked: unknown[]) => Promise<boolean | undefined>>()
const noted =
  (name: string) =>
  async (...what: unknown[]) => {
    log.push([name, ...what.map((each) => (typeof each === 'object' ? JSON.stringify(each) : each))].join(' '))
  }

/** A new row, above all others. */
function addBread() {
  if (list) list.rows = ['Хлеб', ...list.rows]
}

function deleteOne() {
  const at = typed.length - behind
  if (at > 0 && !stuck) typed = typed.slice(0, at - 1) + typed.slice(at)
}

function screenNow() {
  if (list) return androidScreen(list.dump(), size)
  const buttons = other.map((text, row) => uiNode('Button', [0, row * 200, 500, row * 200 + 100], { text }))
  if (other.length > 0)
    return androidScreen(uiDump(uiNode('FrameLayout', [0, 0, 1080, 2400], { package: 'org.files' }, ...buttons)))
  const field = { text: typed || 'Сообщение', hint: 'Сообщение', 'resource-id': 'org.demo.app:id/input', focused }
  return androidScreen(
    uiDump(
      uiNode('FrameLayout', [0, 0, 1080, 2400], { package: 'org.demo.app' }),
      uiNode('TextView', [40, 100, 300, 180], { text: 'Чат' }),
      ...extra,
      uiNode('EditText', [40, 2200, 880, 2320], field),
      uiNode('Button', [900, 2200, 1060, 2320], { text: 'Отправить', clickable: true }),
    ),
  )
}

const driver = {
  get os() {
    return os
  },
  size: () => size,
  async screen() {
    if (!canRead) throw new PhoneError('ui_dump', 'экран движется, попробуй ещё раз')
    return screenNow()
  },
  // The header of a PNG, as far as its width.
  screenshot: async () => ({ png: Buffer.from('000000000000000000000000000000000000043800000960', 'hex'), scale: 1 }),
  async tap(x: number, y: number) {
    await noted('tap')(x, y)
    // Only a tap beyond the text's end puts the cursor there.
    if (x > 870) behind = 0
    list?.tap(x, y)
  },
  doubleTap: noted('double'),
  longPress: noted('long'),
  async gesture(points: PhonePoint[]) {
    await noted('gesture')(points)
    list?.scroll(points[0]!.y - points.at(-1)!.y)
  },
  async key(name: string) {
    await noted('key')(name)
    if (name === 'delete') deleteOne()
  },
  launch: noted('launch'),
  terminate: noted('terminate'),
  openUrl: noted('url'),
  async text(text: string) {
    await noted('text')(JSON.stringify(text))
    for (const letter of text) {
      if (letter === '\b') deleteOne()
      else typed = typed.slice(0, typed.length - behind) + letter + typed.slice(typed.length - behind)
    }
  },
  currentApp: async () => front,
  apps: async () => [
    { id: 'org.telegram.messenger', name: 'Telegram' },
    { id: 'com.notes', name: 'Чёрный список' },
    { id: 'com.booking', name: 'Booking.com: отели' },
  ],
} as unknown as PhoneDriver

beforeEach(() => {
  vi.useFakeTimers()
  endCall.mockClear()
  size = SIZE
  typed = ''
  behind = 0
  stuck = false
  focused = false
  released = false
  humanAt = 0
  pictures = []
  isSeen = true
  asked = []
  os = 'android'
  extra = []
  drawn = []
  other = []
  list = undefined
  log = []
  canRead = true
  front = ''
  state = { devices: [], notes: [], download: null }
  abort = new AbortController()
  family = createPhoneFamily({
    manager: async () => ({
      scan: async () => {},
      list: () => state,
      nameOf: () => 'Рабочий',
      async ensureReady(device) {
        asked.push(device)
        if (device === 'нет') throw new PhoneError('no_device', 'нет телефона «нет»')
        return { id: device === 'p2' ? 'p2' : 'p1', driver }
      },
      isReleased: () => released,
      humanAt: () => humanAt,
      agentWatch: () => {},
      settle: async () => {},
      picture() {
        const now = JSON.stringify(screenNow())
        if (pictures.at(-1) !== now) pictures.push(now)
        return isSeen ? pictures.length : undefined
      },
      noteApp: () => {},
      agentTouch: ({ deviceId: _, ...mark }) => void log.push(`mark ${JSON.stringify(mark)}`),
      askHuman,
    }),
    enabled: () => true,
    ensurePane: () => Promise.reject(new Error('панель не открылась')),
    callHuman,
    toJpeg: async () => Buffer.from('jpeg'),
    ocr: async () => drawn,
  })
})
afterEach(() => vi.useRealTimers())

async function use(name: string, args: Record<string, unknown> = {}, caller = CALLER) {
  const answer = family
    .call(`phone_${name}`, args, caller, abort.signal)
    .catch(({ code, message }) => `${code}: ${message}`)
  await vi.runAllTimersAsync()
  return answer
}
/** Without the marks for the human. */
const acts = () => log.filter((line) => !line.startsWith('mark'))

test('an agent reads the screen, types, taps, and is told what has changed', async () => {
  const screen = ['app: org.demo.app · 1080×2400', 'e1 text "Чат"', 'e2 field "Сообщение"', 'e3 btn "Отправить"'].join(
    '\n',
  )
  expect(await use('snapshot')).toBe(screen)
  expect(await use('type', { ref: 'e2', text: 'привет😀', submit: true, ...QUIET })).toBe('ввёл 7 симв. в e2 + Enter')
  expect(await use('tap', { ref: 'e3' })).toBe(
    'нажал e3 «Отправить»\napp: org.demo.app · изменения\n~ e2 field "Сообщение" ="привет😀"',
  )
  expect(acts()).toEqual(['tap 460 2260', 'text "привет😀"', 'key enter', 'tap 980 2260'])
  expect(log[0]).toBe(`mark ${JSON.stringify({ kind: 'tap', x: 460 / 1080, y: 2260 / 2400 })}`)
  expect(await use('snapshot', { find: 'чат', coords: true })).toBe(
    'app: org.demo.app · 1080×2400\ne1 text "Чат" @170,140',
  )
})

test('a password does not stand over the picture', async () => {
  extra = [uiNode('EditText', [40, 300, 1040, 400], { hint: 'Пароль', password: true })]
  await use('snapshot')
  expect(await use('type', { ref: 'e2', text: 'секрет', ...QUIET })).toBe('ввёл 6 симв. в e2')
  expect(log.at(-2)).toBe('mark {"kind":"type","label":"••••••"}')
})

test('an action that succeeded is never reported as failed', async () => {
  await use('snapshot')
  canRead = false
  expect(await use('tap', { ref: 'e3' })).toBe(`нажал e3 «Отправить»\n${UNREADABLE}`)
  expect(acts()).toEqual(['tap 980 2260'])
})

test.each<[string, Record<string, unknown>, string, string[]]>([
  ['tap', { text: 'отправить' }, 'нажал e3 «Отправить»', ['tap 980 2260']],
  ['tap', { x: '5000', y: 10, double: true }, 'двойное нажатие (5000,10)', ['double 1080 10']],
  ['tap', { ref: '3', text: 'Чат', hold_ms: 900 }, 'долгое нажатие e3 «Отправить»', ['long 980 2260 900']],
  ['tap', { ref: 'e9' }, 'stale: ref e9 не найден на последнем снимке — сделай phone_snapshot', []],
  ['tap', { text: 'Купить' }, 'not_found: на экране нет «Купить». Есть: e1 «Чат», e2 «Сообщение», e3 «Отправить»', []],
  ['tap', { x: 5 }, 'bad_args: укажи ref, text или x+y', []],
  ['tap', { ref: 'e3', device: 'нет' }, 'no_device: нет телефона «нет»', []],
  ['type', { text: 'да', into: 'сообщение' }, 'ввёл 2 симв. в e2', ['tap 460 2260', 'text "да"']],
  ['type', { text: 'да', into: 'e7' }, 'stale: ref e7 не найден на последнем снимке — сделай phone_snapshot', []],
  ['swipe', { scroll: 'вниз' }, 'bad_args: scroll: up, down, left или right, а не «вниз»', []],
  ['swipe', {}, 'прокрутил down', ['gesture [{"x":540,"y":1660.8,"ms":0},{"x":540,"y":739.2,"ms":300}]']],
  [
    'swipe',
    { ref: 'e2', scroll: 'right', amount: 2, ms: 50 },
    'прокрутил right',
    ['gesture [{"x":859,"y":2260,"ms":0},{"x":61,"y":2260,"ms":50}]'],
  ],
  [
    'swipe',
    { from: [1, 2], to: ['3', -4] },
    'жест (1,2)→(3,-4)',
    ['gesture [{"x":1,"y":2,"ms":0},{"x":3,"y":0,"ms":300}]'],
  ],
  ['press', { key: 'volume_up', times: 2 }, 'volume_up ×2', ['key volume_up', 'key volume_up']],
  ['press', { key: 'Home' }, 'bad_args: нет кнопки «Home»', []],
  ['app', { action: 'open', name: 'черный' }, 'открыл com.notes', ['launch com.notes']],
  ['app', { action: 'open', name: 'Booking.com' }, 'открыл com.booking', ['launch com.booking']],
  ['app', { action: 'open', name: 'org.some-app.x' }, 'открыл org.some-app.x', ['launch org.some-app.x']],
  ['app', { action: 'close', name: 'Такого нет' }, 'закрыл Такого нет', ['terminate Такого нет']],
  ['app', { action: 'open', name: ' ' }, 'bad_args: укажи name', []],
  ['app', { action: 'url', url: 'tg://resolve' }, 'открыл ссылку', ['url tg://resolve']],
  ['app', { action: 'list', name: 'TELE' }, '1 прил.\nTelegram — org.telegram.messenger', []],
  ['app', { action: 'current' }, 'на экране: ?', []],
  ['app', {}, 'bad_args: action: open | close | list | current | url', []],
  ['do', { steps: [] }, 'bad_args: steps пуст', []],
])('phone_%s %o', async (name, args, answer, reached) => {
  await use('snapshot')
  expect(await use(name, { ...args, ...QUIET })).toBe(answer)
  expect(acts()).toEqual(reached)
})

const draft = 'Здравствуйте, Ирина! '.repeat(12)

test.each<[PhoneDriver['os'], held: string, behind: number]>([
  ['android', 'я'.repeat(90), 0],
  ['android', draft, 0],
  ['android', draft, 100],
  ['ios', draft, 100],
])('a field of %s is empty before the new text comes, whatever it held: %s, %i behind the cursor', async (...is) => {
  ;[os, typed, behind] = is
  await use('snapshot')
  expect(await use('type', { ref: 'e2', text: 'Добрый день!', clear: true, submit: true })).toContain(
    'ввёл 12 симв. в e2 + Enter\napp: org.demo.app · изменения\n~ e2 field "Сообщение" ="Добрый день!"',
  )
  expect(typed).toBe('Добрый день!')
})

test.each<[PhoneDriver['os'], tells: boolean]>([
  ['android', true],
  ['ios', true],
  ['ios', false],
])('without a name, the field in use of %s is emptied too; the phone tells which one it is: %s', async (is, tells) => {
  os = is
  typed = draft
  focused = tells
  extra = [uiNode('FrameLayout', [0, 1500, 1080, 2100], { package: 'com.android.inputmethod.latin' })]
  await use('snapshot')
  const steps = [{ tap: 'e2' }, { type: 'Добрый день!', clear: true, submit: true }]
  expect(await use('do', { steps, ...QUIET })).toContain('ввёл 12 симв. + Enter')
  expect(typed).toBe('Добрый день!')
})

test('where no field is seen to be in use, as much is deleted as usual texts are long, and nothing is sent', async () => {
  typed = draft
  expect(await use('type', { text: 'да', clear: true, submit: true, ...QUIET })).toMatch(/Enter не нажат$/)
  expect(acts()).toEqual([...Array(24).fill('key delete'), 'text "да"'])
})

test('a name that the agent knows from one app means nothing in the next, which it has not been shown', async () => {
  await use('snapshot')
  other = ['Фото', 'Видео', 'Удалить всё']
  const steps = [{ tap: { text: 'Фото' } }, { tap: 'e3' }]
  // A failure tells what is there now.
  expect(await use('do', { steps })).toMatch(/^stale: .*ref e3 не найден(.|\n)*e3 btn "Удалить всё"/)
  expect(await use('tap', { ref: 'e3', ...QUIET })).toBe('нажал e3 «Удалить всё»')

  // And back: the names have begun anew there too.
  other = []
  await use('tap', { text: 'Чат', ...QUIET })
  expect(await use('tap', { ref: 'e3', ...QUIET })).toMatch(/^stale/)
  expect(await use('tap', { text: 'Чат' })).toContain('e3 btn "Отправить"')
})

test('of the same buttons in a list, each keeps its name or loses it, whatever moves', async () => {
  const goods = ['Хлеб', 'Молоко', 'Сыр', 'Рыба', 'Мёд', 'Чай', 'Соль', 'Рис']
  list = new ListApp(goods)
  expect(await use('snapshot')).toContain('e4 text "Молоко"\ne5 btn "Удалить"\ne6 text "Сыр"\ne7 btn "Удалить"')
  await use('tap', { ref: 'e3' })
  await use('tap', { ref: 'e5', ...QUIET })
  expect(list.rows).toEqual(goods.slice(2))
  await use('swipe', { amount: 0.1 })
  await use('tap', { ref: 'e9' })
  expect(list.rows).toEqual(['Сыр', 'Мёд', 'Чай', 'Соль', 'Рис'])
  expect(await use('tap', { ref: 'e5' })).toMatch(/^stale/)
})

test('each step finds its element where the steps before have moved it', async () => {
  list = new ListApp(['Хлеб', 'Молоко', 'Сыр', 'Рыба'])
  await use('snapshot')
  expect(await use('do', { steps: [{ tap: 'e3' }, { tap: 'e5' }] })).toContain('- ушли 4: e2 e3 e4 e5')
  expect(list.rows).toEqual(['Сыр', 'Рыба'])
  expect(await use('do', { steps: [{ tap: 'e7' }, { tap: 'e7' }] })).toMatch(/^stale: шаг 2 не выполнен/)
  expect(list.rows).toEqual(['Рыба'])
})

test.each<[string, move: () => unknown]>([
  ['while the agent was thinking', () => addBread()],
  [
    'while nobody saw the phone',
    () => {
      isSeen = false
      addBread()
    },
  ],
  [
    'while the human was asked',
    () => {
      askHuman.mockImplementationOnce(async () => {
        addBread()
        return false
      })
      return use('ask_human')
    },
  ],
  ['by another agent', () => use('tap', { text: 'Удалить' }, OTHER_CALLER)],
])('a row that has moved %s is touched where it is now', async (_, move) => {
  list = new ListApp(['Чай', 'Молоко', 'Сыр'])
  await use('snapshot')
  await move()
  const left = list.rows.filter((row) => row !== 'Молоко')
  expect(await use('tap', { ref: 'e5', ...QUIET })).toBe('нажал e5 «Удалить»')
  expect(list.rows).toEqual(left)
})

test('a row that moves between two steps is touched where it is now, and one that has gone not at all', async () => {
  list = new ListApp(['Молоко', 'Сыр'])
  await use('snapshot')
  setTimeout(addBread, 1000)
  await use('do', { steps: [{ wait: 'Хлеб' }, { tap: 'e3' }] })
  expect(list.rows).toEqual(['Хлеб', 'Сыр'])
  list.rows = ['Хлеб', 'Чай']
  expect(await use('tap', { ref: 'e5' })).toMatch(/^stale/)
  expect(list.rows).toEqual(['Хлеб', 'Чай'])
})

test('a text that was read from the picture is touched where it is now, also after other elements', async () => {
  drawn = [{ text: 'Играть', x: 100, y: 1000, w: 200, h: 80 }]
  expect(await use('snapshot', { ocr: true })).toContain('e2 ocr "Играть"')
  extra = [uiNode('TextView', [40, 300, 300, 380], { text: 'Новость' })]
  drawn = [{ text: 'Играть', x: 100, y: 1400, w: 200, h: 80 }]
  for (const target of [{ ref: 'e4' }, { text: 'Отправить' }, { ref: 'e2' }]) await use('tap', { ...target, ...QUIET })
  expect(acts()).toEqual(['tap 980 2260', 'tap 980 2260', 'tap 200 1440'])
  const change = 'app: org.demo.app · изменения\n+ e5 text "Новость"'
  expect(await use('wait', { text: 'Чат' })).toBe(`появилось «Чат» за 0.0 с\n${change}`)
})

test('the picture is no longer read once the screen that needed it has gone', async () => {
  const picture = vi.spyOn(driver, 'screenshot')
  drawn = [{ text: '12:30', x: 40, y: 20, w: 100, h: 40 }]
  other = ['Загрузка']
  expect(await use('snapshot')).toContain('ocr "12:30"')
  other = ['Входящие', 'Отправленные', 'Черновики', 'Корзина']
  expect(await use('tap', { text: 'Входящие' })).toContain('- ушли 2: e1 e2')
  expect(picture).toHaveBeenCalledTimes(1)

  await use('snapshot', { ocr: true })
  list = new ListApp(['Молоко', 'Сыр'])
  expect(await use('press', { key: 'home' })).not.toContain('12:30')
  expect(picture).toHaveBeenCalledTimes(2)
})

test('a step that needs to see a moving screen waits for it only once', async () => {
  await use('snapshot')
  canRead = false
  const read = vi.spyOn(driver, 'screen')
  const steps = [{ tap: 'e3' }, { tap: 'e3' }]
  expect(await use('do', { steps })).toMatch(/^ui_dump: шаг 2 не выполнен: .*\nсделано: нажал e3 «Отправить»$/)
  expect(read).toHaveBeenCalledOnce()
})

test('the changes of all steps are told, also when later ones look for a text', async () => {
  list = new ListApp(['Хлеб', 'Молоко', 'Сыр'])
  await use('snapshot')
  const gone = 'app: org.demo.list · изменения\n- ушли 2: e2 e3'
  const steps = [{ tap: { text: 'Удалить' } }, { tap: { text: 'Сыр' } }]
  expect(await use('do', { steps })).toBe(`выполнено 2: нажал e3 «Удалить»; нажал e6 «Сыр»\n${gone}`)

  await use('do', { steps, ...QUIET })
  expect(await use('snapshot', { diff: true })).toContain('- ушли 2: e4 e5')
  expect(await use('do', { steps: [...steps.slice(0, 1), { tap: { text: 'Чай' } }] })).toContain('- ушли 2: e6 e7')

  list.rows = ['Кофе']
  expect(await use('tap', { text: 'Покупки' })).toContain('"Кофе"')
})

test('nothing is typed into a field that keeps its text', async () => {
  typed = draft
  stuck = true
  await use('snapshot')
  expect(await use('type', { ref: 'e2', text: 'да', clear: true, submit: true })).toMatch(
    /^not_cleared: поле не очистилось, в нём осталось «Здравствуйте.*; новый текст не введён$/,
  )
  expect(acts()).not.toContain('key enter')
})

test('where the phone lets nobody see whether the old text is gone, nothing is sent', async () => {
  typed = draft
  await use('snapshot')
  canRead = false
  const answer = await use('type', { ref: 'e2', text: 'да', clear: true, submit: true, ...QUIET })
  expect(answer).toMatch(/^ввёл 2 симв\. в e2; по экрану не видно.*Enter не нажат$/)
  expect(acts().at(-1)).toBe('text "да"')
})

test('text behind the first line of a long one is seen as a change, and found', async () => {
  typed = draft.trim()
  await use('snapshot')
  expect(await use('type', { ref: 'e2', text: ' До завтра' })).toContain('~ e2 field')
  expect(await use('wait', { text: 'до завтра', ...QUIET })).toContain('появилось')
})

test.each([
  ['Telegram', 'org.telegram.messenger', 'открыл org.telegram.messenger'],
  ['Telegram', 'com.android.permissioncontroller', 'запустил org.telegram.messenger, на экране com.android.perm'],
  ['Камера', 'com.android.camera2', 'открыл com.android.camera2'],
  ['Avito.ru', 'launcher', 'not_opened: «Avito.ru» не открылось, на экране по-прежнему launcher'],
])('whether %s was opened is seen on the phone: %s', async (name, after, answer) => {
  front = 'launcher'
  setTimeout(() => {
    front = after
  }, 2000)
  expect(await use('app', { action: 'open', name, ...QUIET })).toContain(answer)
})

test.each<[PhoneDriver['os'], answer: string]>([
  ['ios', 'app: iPhone не дал список приложений'],
  ['android', '0 прил.'],
])('an empty list of apps is one that the phone has kept to itself, or the truth: %s', async (system, answer) => {
  os = system
  vi.spyOn(driver, 'apps').mockResolvedValueOnce([])
  expect(await use('app', { action: 'list' })).toContain(answer)
})

test.each<[tool: string, args: Record<string, unknown>, does: keyof PhoneDriver, code: string]>([
  ['snapshot', {}, 'screen', 'ui_dump'],
  ['tap', { ref: 'e3' }, 'tap', 'unreachable'],
  ['tap', { ref: 'e3', hold_ms: 900 }, 'longPress', 'unreachable'],
  ['type', { ref: 'e2', text: 'да' }, 'text', 'unreachable'],
  ['type', { text: 'да', submit: true }, 'key', 'unreachable'],
  ['swipe', {}, 'gesture', 'unreachable'],
  ['press', { key: 'escape' }, 'key', 'unsupported'],
  ['app', { action: 'open', name: 'Telegram' }, 'launch', 'app'],
  ['app', { action: 'close', name: 'Telegram' }, 'terminate', 'app'],
  ['app', { action: 'url', url: 'tg://x' }, 'openUrl', 'refused'],
  ['app', { action: 'list' }, 'apps', 'unreachable'],
  ['screenshot', {}, 'screenshot', 'screencap'],
  ['wait', { text: 'Готово' }, 'screen', 'unreachable'],
  ['do', { steps: [{ app: 'Telegram' }] }, 'launch', 'app'],
])('phone_%s %o never tells of success when the phone did not %s', async (name, args, does, code) => {
  await use('snapshot')
  vi.spyOn(driver, does as 'tap').mockRejectedValueOnce(new PhoneError(code, 'телефон этого не сделал'))
  expect(await use(name, args)).toMatch(new RegExp(`^${code}: (шаг 1 не выполнен: )?телефон этого не сделал`))
})

test('an act whose answer got lost is not called undone: the agent looks before it repeats it', async () => {
  await use('snapshot')
  const lost = (does: keyof PhoneDriver) =>
    vi.spyOn(driver, does as 'tap').mockRejectedValueOnce(new PhoneError('unreachable', 'связь потеряна'))
  const hint = 'Возможно, действие всё же выполнено'
  lost('tap')
  expect(await use('tap', { ref: 'e3' })).toContain(hint)
  lost('tap')
  expect(await use('do', { steps: [{ tap: 'e3' }] })).toContain(hint)
  lost('screen')
  expect(await use('snapshot')).not.toContain(hint)
  expect(await use('do', { steps: [{ wait: 'Нет такого', timeout_ms: 300 }] })).not.toContain(hint)
})

test('steps run up to the first that fails', async () => {
  await use('snapshot')
  expect(await use('do', { steps: [{ type: 'да', into: 'e2' }, { press: 'NOPE' }, { tap: 'e3' }] })).toBe(
    'bad_args: шаг 2 не выполнен: нет кнопки «NOPE»\nсделано: ввёл 2 симв. в e2\napp: org.demo.app · изменения\n~ e2 field "Сообщение" ="да"',
  )
  const steps = [{ tap: 'e3', hold_ms: 300 }, { tap: { text: 'чат' } }, { swipe: 'up' }, { app: 'telegram' }]
  expect(await use('do', { steps: [...steps, { wait: 'Чат' }, { sleep: 20_000 }], ...QUIET })).toBe(
    'выполнено 6: долгое нажатие e3 «Отправить»; нажал e1 «Чат»; прокрутил up; открыл org.telegram.messenger; появилось «Чат» за 0.0 с; пауза 10000 мс',
  )
  expect(await use('do', { steps: [{ dance: 1 }], ...QUIET })).toContain('непонятный шаг: {"dance":1}\nсделано: ничего')
})

test('steps end when the user lets go of the phone', async () => {
  await use('snapshot')
  setTimeout(() => {
    released = true
  }, 1000)
  expect(await use('do', { steps: [{ tap: 'e3' }, { sleep: 2000 }, { tap: 'e1' }] })).toBe(
    'released: человек отключил управление телефоном — спроси его, прежде чем продолжать. Подключить снова может только он, в панели «Телефон»\nсделано: нажал e3 «Отправить»; пауза 2000 мс',
  )
  expect(acts()).toHaveLength(1)
})

test.each([
  [
    'the user has let go of the phone',
    () => {
      released = true
    },
    /^released: /,
  ],
  ['the agent was stopped', () => abort.abort(), /^cancelled: /],
  [
    'the human has done something there himself',
    () => {
      humanAt = Date.now()
    },
    /^human_took_over: /,
  ],
])('nothing more is typed once %s', async (_, end, answer) => {
  vi.spyOn(driver, 'tap').mockImplementationOnce(async () => end())
  expect(await use('type', { into: 'Сообщение', text: 'привет', submit: true })).toMatch(answer)
  expect(acts()).toEqual([])
})

test('an agent does nothing on the phone while the human is at work there, or his next letters would go to its field', async () => {
  await use('snapshot')
  const works = () => {
    humanAt = Date.now()
  }
  works()
  setTimeout(works, 2000)
  const typing = family.call('phone_type', { ref: 'e2', text: 'да', ...QUIET }, CALLER, abort.signal)
  await vi.advanceTimersByTimeAsync(4900)
  expect(acts()).toEqual([])
  await vi.runAllTimersAsync()
  expect(await typing).toBe('ввёл 2 симв. в e2')
})

test('of two agents on one phone, one has typed its text before the other touches a field', async () => {
  const callers = [CALLER, OTHER_CALLER]
  for (const caller of callers) await use('snapshot', {}, caller)
  await Promise.all(callers.map((caller) => use('type', { ref: 'e2', text: caller.paneId, ...QUIET }, caller)))
  expect(acts()).toEqual(['tap 460 2260', 'text "agent-1"', 'tap 460 2260', 'text "agent-2"'])
})

test('without a name an agent means the phone that it works on', async () => {
  for (const device of [undefined, undefined, 'p2', undefined]) await use('press', { key: 'home', device, ...QUIET })
  expect(asked).toEqual([undefined, 'p1', 'p2', 'p2'])
  family.forget?.(CALLER.paneId)
  await use('press', { key: 'home', ...QUIET })
  expect(asked.at(-1)).toBeUndefined()
})

test('waits for a text, also while the phone cannot be read', async () => {
  canRead = false
  setTimeout(() => {
    canRead = true
    extra = [uiNode('TextView', [0, 300, 90, 380], { text: 'Готово' })]
  }, 3000)
  expect(await use('wait', { text: 'готово', ...QUIET })).toBe('появилось «готово» за 3.2 с')
  expect(await use('wait', { text: 'Готово', gone: true, timeout_ms: 2000 })).toBe(
    'timeout: за 2 с «Готово» не пропало',
  )
  abort.abort()
  expect(await use('wait', { text: 'Чат' })).toBe('cancelled: отменено')
})

test('a long screen is cut, a search is not', async () => {
  extra = Array.from({ length: 197 }, (_, row) =>
    uiNode('TextView', [0, 200 + row * 9, 90, 208 + row * 9], { text: `ряд ${row}` }),
  )
  const lines = String(await use('snapshot')).split('\n')
  expect([lines.length, lines.at(-1)]).toEqual([122, '… ещё 80 строк — сузь через phone_snapshot find:"…"'])
  expect(String(await use('snapshot', { find: 'ряд' })).split('\n')).toHaveLength(198)
})

test('nothing is touched by its old place once the phone has been turned', async () => {
  await use('snapshot')
  size = { w: SIZE.h, h: SIZE.w }
  for (const [tool, args] of [
    ['tap', { ref: 'e3' }],
    ['type', { ref: 'e2', text: 'да' }],
    ['swipe', { ref: 'e2' }],
  ] as const)
    expect(await use(tool, args)).toMatch(/^stale: телефон повернули/)
  expect(acts()).toEqual([])
})

test('an agent that names no phone is told on which of several it works, once for each choice', async () => {
  const shown = (id: string, name: string, released?: true) =>
    ({ id, name, os: 'android', links: ['usb'], via: null, state: 'ready', wireless: false, released }) as PhoneDevice
  const mine = shown('p1', 'Galaxy')
  const emulator = shown('emulator-5554', 'sdk gphone64')
  const press = async (device?: string) => String(await use('press', { key: 'home', device, ...QUIET })).split('\n')
  // The phone has gone while the agent worked on it.
  state.devices = [emulator]
  expect(await press()).toHaveLength(1)
  state.devices = [mine, shown('p3', 'Старый', true)]
  expect((await press())[0]).toBe('Телефон: Galaxy (p1)')
  expect(await press()).toHaveLength(1)
  state.devices.push(emulator)
  expect((await press())[0]).toBe(
    'Телефон: Galaxy (p1). Подключены ещё: sdk gphone64 (emulator-5554) — выбирай через device',
  )
  expect(await press()).toHaveLength(1)
  state.devices.push(shown('p2', 'Pixel'))
  expect(await press('p2')).toHaveLength(1)
  expect(await press()).toHaveLength(1)
  expect(await use('screenshot', {}, OTHER_CALLER)).toMatchObject({
    content: [{ text: expect.stringMatching(/^Телефон: Galaxy/) }, { type: 'image' }, { type: 'text' }],
  })
})

test("an agent that has started a simulator hears that it works on the user's own iPhone", async () => {
  state.devices = [
    { id: 'p1', name: 'iPhone Анны', os: 'ios', links: ['usb'], via: 'usb', state: 'ready', wireless: false },
  ]
  expect(await use('snapshot')).toMatch(/^Телефон: iPhone Анны \(p1\), настоящий: симуляторы iOS .* не видят\napp: /)
  expect(await use('snapshot')).toMatch(/^app: /)
})

test('two agents have names of their own for one screen', async () => {
  await use('snapshot')
  expect(await use('tap', { ref: 'e1' }, OTHER_CALLER)).toMatch(/^stale/)
  family.forget?.(CALLER.paneId)
  expect(await use('tap', { ref: 'e1' })).toContain('stale')
})

test('a picture comes with the way back to places on the screen', async () => {
  expect(await use('screenshot')).toEqual({
    content: [
      { type: 'image', data: Buffer.from('jpeg').toString('base64'), mimeType: 'image/jpeg' },
      { type: 'text', text: 'экран 1080×2400; x,y на картинке × 3 = координаты для phone_tap' },
    ],
  })
})

test.each<[string, boolean | undefined, number, string]>([
  ['does it', true, 0, 'человек нажал «Готово»\napp: org.demo.app · 1080×2400'],
  ['refuses', false, 2000, 'человек нажал «Не могу»'],
  ['refuses after more time than he was given', false, 20_000, 'человек нажал «Не могу»'],
  ['is away', undefined, 10_000, 'человек не ответил — посмотри экран'],
])('the human is asked and %s', async (_, done, afterMs, answer) => {
  askHuman.mockImplementation(() => new Promise((resolve) => setTimeout(() => resolve(done), afterMs)))
  expect(await use('ask_human', { reason: 'введи код', timeout_s: 5 })).toContain(answer)
  expect(askHuman).toHaveBeenLastCalledWith('p1', 'введи код', 10_000, abort.signal)
  expect(callHuman).toHaveBeenLastCalledWith(CALLER, 'Рабочий', 'введи код')
  expect(endCall).toHaveBeenCalledOnce()
})

test('tells of all phones, and of what the human has to do', async () => {
  expect(await use('status', { connect: true, device: 'нет' })).toMatch(/^Телефон не подключён\. Попроси/)
  const phone: PhoneDevice = {
    id: 'p1',
    os: 'android',
    name: 'Pixel',
    osVersion: '14',
    links: ['usb', 'wifi'],
    via: null,
    state: 'human',
    wireless: false,
  }
  const step = 'Разрешите отладку на телефоне'
  state = {
    devices: [
      { ...phone, step },
      {
        ...phone,
        id: 'i1',
        os: 'ios',
        name: 'iPhone',
        osVersion: undefined,
        via: 'wifi',
        state: 'connecting',
        stage: 'запуск',
        app: 'org.demo',
        screen: { w: 393, h: 852 },
      },
    ],
    notes: ['нет adb'],
    download: null,
  }
  expect(String(await use('status')).split('\n')).toEqual([
    'Pixel (Android 14) · id p1 · кабель+сеть · ждёт человека',
    `  → человеку: ${step}`,
    'iPhone · id i1 · без провода · подключается (запуск) · на экране org.demo · 393×852 pt',
    'примечание: нет adb',
  ])
})
