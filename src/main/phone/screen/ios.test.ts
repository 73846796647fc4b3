import { expect, test } from 'vitest'
import { type IosElement, iosScreen, parseIosXml } from './ios.ts'
import { seen } from './testing.ts'

const PHONE = { w: 393, h: 852 }

/** `box`: left, top, width, height. */
function element(type: string, box: number[], attrs: Record<string, unknown> = {}, ...kids: string[]): string {
  const [x, y, width, height] = box
  const all = { type: `XCUIElementType${type}`, enabled: true, visible: true, x, y, width, height, ...attrs }
  const written = Object.entries(all).map(([name, value]) => ` ${name}="${value}"`)
  return `<XCUIElementType${type}${written.join('')}>${kids.join('')}</XCUIElementType${type}>`
}

const screenOf = (...kids: string[]) => {
  const app = element('Application', [0, 0, 393, 852], { bundleId: 'org.demo', name: 'Проба' }, ...kids)
  return seen(iosScreen(parseIosXml(`<?xml version="1.0"?><AppiumAUT>${app}</AppiumAUT>`)!, '', PHONE))
}

const KEYS = element(
  'Keyboard',
  [0, 500, 393, 352],
  {},
  element('Key', [0, 500, 40, 40], { label: 'й', traits: 'KeyboardKey' }),
  element('Button', [300, 800, 90, 40], { label: 'Отправить' }),
)

test.each<[string, string[], string[]]>([
  [
    'a form, with each text once',
    [
      element(
        'Button',
        [0, 100, 200, 40],
        { label: 'Войти в сеть' },
        element('StaticText', [0, 100, 90, 40], { label: 'Войти' }),
      ),
      element('TextField', [0, 200, 200, 40], { label: 'Почта', value: 'a@b.c', focused: true }),
      element('SecureTextField', [0, 300, 200, 40], { label: 'Пароль', value: 'secret' }),
      element('Switch', [0, 400, 50, 40], { label: 'Звук', value: '0' }),
      element('Image', [0, 500, 50, 40], { name: 'chevron.right' }),
      element('Button', [0, 600, 50, 40], { label: 'Все', traits: 'Button, Selected, NotEnabled' }),
    ],
    [
      'e1 btn "Войти в сеть"',
      'e2 field "Почта" ="a@b.c" [focused]',
      'e3 secure "Пароль"',
      'e4 switch "Звук" [off]',
      'e5 btn "Все" [on,disabled]',
    ],
  ],
  [
    'no clock or battery in the status bar, but the same text below it',
    [
      element('StaticText', [20, 20, 50, 20], { label: '9:41' }),
      element('Other', [300, 20, 50, 20], { label: 'Заряд аккумулятора: 80 %' }),
      element('StaticText', [20, 300, 50, 20], { label: '9:41' }),
    ],
    ['e1 text "9:41"'],
  ],
  [
    'containers only when nothing in them speaks',
    [
      element('Other', [0, 100, 90, 40], { label: 'Карта' }),
      element(
        'Other',
        [0, 200, 90, 40],
        { label: 'Шапка' },
        element('StaticText', [0, 200, 50, 40], { label: 'Новости' }),
      ),
      element('Table', [0, 300, 90, 40], { label: 'Таблица' }),
      element('Cell', [0, 400, 90, 40], {}, element('StaticText', [0, 400, 50, 40], { label: 'Строка' })),
    ],
    ['e1 el "Карта"', 'e2 text "Новости"', 'e3 text "Строка"'],
  ],
  [
    'nothing that is hidden or beside the screen',
    [
      element(
        'Button',
        [0, 100, 90, 40],
        { label: 'Скрыта', visible: false },
        element('Button', [0, 100, 90, 40], { label: 'Видна' }),
      ),
      element('Button', [393, 100, 90, 40], { label: 'Справа' }),
      element('Button', ['?' as never, 100, 90, 40], { label: 'Без места' }),
    ],
    ['e1 btn "Видна"'],
  ],
])('lists %s', (_, kids, lines) => expect(screenOf(...kids).slice(1)).toEqual(lines))

test('of a keyboard only the keys that act, and nothing behind an alert', () => {
  const page = element('Button', [0, 100, 90, 40], { label: 'Позади' })
  expect(screenOf(page, KEYS)).toEqual([
    'app: org.demo · 393×852 · клавиатура открыта',
    'e1 btn "Позади"',
    'e2 btn "Отправить"',
  ])
  const alert = element(
    'Alert',
    [50, 300, 290, 150],
    { label: 'Удалить?' },
    element('Button', [60, 400, 90, 40], { label: 'Да' }),
  )
  expect(screenOf(page, alert, KEYS).slice(1)).toEqual(['e1 alert "Удалить?"', 'e2 btn "Да"', 'e3 btn "Отправить"'])
})

test("WebDriverAgent's JSON, with its flags as texts and its gaps", () => {
  const root: IosElement = {
    type: 'Application',
    rect: { x: 0, y: 0, width: 393, height: 852 },
    children: [
      {
        type: 'XCUIElementTypeButton',
        label: null,
        name: 'Далее',
        rect: { x: 0, y: 100, width: 90, height: 40 },
        isEnabled: '0',
        isVisible: '1',
        rawIdentifier: 'next',
        children: null,
      },
      { type: 'Button', label: 'Скрыта', rect: { x: 0, y: 200, width: 90, height: 40 }, isVisible: '0' },
      { type: 'Button', label: 'Без места' },
    ],
  }
  expect(seen(iosScreen(root, 'org.demo'))).toEqual(['app: org.demo · 393×852', 'e1 btn "Далее" [disabled]'])
  expect(parseIosXml('<html>502</html>')).toBeNull()
})
