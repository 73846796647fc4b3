import { expect, test } from 'vitest'
import { androidScreen } from './android.ts'
import { seen, uiDump, uiNode } from './testing.ts'

const APP = { package: 'org.demo.app' }
const CLICK = { clickable: true }
const NOTHING = '(на экране нет элементов с текстом — нужен phone_screenshot или ocr:true)'

const screenOf = (...nodes: string[]) =>
  seen(androidScreen(uiDump(uiNode('FrameLayout', [0, 0, 1080, 2400], APP, ...nodes))))

test.each<[string, string[], string[]]>([
  [
    'a chat',
    [
      uiNode('TextView', [40, 100, 300, 180], { text: 'Чат' }),
      uiNode('EditText', [40, 2200, 880, 2320], {
        text: 'Сообщение',
        hint: 'Сообщение',
        'resource-id': 'org.demo.app:id/input',
      }),
      uiNode('Button', [900, 2200, 1060, 2320], { text: 'Отправить', ...CLICK }),
    ],
    ['e1 text "Чат"', 'e2 field "Сообщение"', 'e3 btn "Отправить"'],
  ],
  [
    'what is typed into fields, but not into one for passwords',
    [
      uiNode('EditText', [0, 0, 100, 50], { text: 'привет', hint: 'Сообщение' }),
      uiNode('EditText', [0, 100, 100, 150], { text: 'котики', 'resource-id': 'a:id/search_box' }),
      uiNode('EditText', [0, 200, 100, 250], { text: '•••', password: true, focused: true }),
    ],
    ['e1 field "Сообщение" ="привет"', 'e2 search "search_box" ="котики"', 'e3 secure "•••" [focused]'],
  ],
  [
    'a row without a text of its own, called by the texts in it',
    [
      uiNode(
        'LinearLayout',
        [0, 0, 1080, 200],
        CLICK,
        uiNode('TextView', [0, 0, 500, 50], { text: 'Мама' }),
        uiNode('TextView', [0, 50, 500, 100], { text: 'Позвони' }),
        uiNode('ImageView', [900, 0, 1000, 100], { 'content-desc': 'Меню', ...CLICK }),
        uiNode('TextView', [0, 100, 500, 150], { text: '12:40' }),
        uiNode('TextView', [0, 150, 500, 200], { text: 'четвёртый' }),
      ),
    ],
    ['e1 btn "Мама · Позвони · 12:40"', 'e2 btn "Меню"'],
  ],
  [
    'the row of a setting with the state of its switch',
    [
      uiNode(
        'LinearLayout',
        [0, 0, 1080, 200],
        CLICK,
        uiNode('TextView', [0, 0, 500, 50], { text: 'Wi-Fi' }),
        uiNode('FrameLayout', [900, 0, 1080, 200], {}, uiNode('Switch', [900, 50, 1000, 150], { checkable: true })),
      ),
    ],
    ['e1 btn "Wi-Fi" [off]'],
  ],
  [
    'states, and a list that scrolls',
    [
      uiNode(
        'ListView',
        [0, 0, 1080, 900],
        { scrollable: true, 'resource-id': 'a:id/rows' },
        uiNode('Switch', [0, 0, 100, 50], { text: 'Wi-Fi', checkable: true, checked: true, enabled: false }),
        uiNode('CheckBox', [0, 100, 100, 150], { text: 'Звук', checkable: true }),
      ),
    ],
    ['e1 switch "Wi-Fi" [on,disabled]', 'e2 check "Звук" [off]', 'e3 list #rows'],
  ],
  [
    'neither what is hidden, empty, repeated nor without size',
    [
      uiNode('TextView', [0, 0, 100, 50], { text: 'Раз' }),
      uiNode('TextView', [0, 0, 100, 50], { text: 'Раз' }),
      uiNode('TextView', [0, 60, 100, 90], { text: 'Скрыт', 'visible-to-user': false }),
      uiNode('TextView', [0, 100, 0, 150], { text: 'Узкий' }),
      uiNode('View', [0, 200, 100, 250]),
    ],
    ['e1 text "Раз"'],
  ],
  [
    'characters as they were, in one line',
    [
      uiNode('TextView', [0, 0, 100, 50], {
        text: '&lt;a&gt; &amp;amp; &quot;б&quot;&#10; &#55357;&#56832; &#x1F600;',
      }),
    ],
    ['e1 text "<a> &amp; "б" 😀 😀"'],
  ],
])('lists %s', (_, nodes, lines) => expect(screenOf(...nodes).slice(1)).toEqual(lines))

test('tells the app in front from the bars and the keyboard around it, whose keys are not listed', () => {
  const keyboard = uiNode(
    'FrameLayout',
    [0, 1500, 1080, 2400],
    { package: 'com.google.android.inputmethod.latin' },
    [uiNode('Button', [0, 1500, 100, 1600], { text: 'й', ...CLICK })].join(''),
  )
  const bar = uiNode('TextView', [0, 0, 1080, 60], { package: 'com.android.systemui', text: '12:40' })
  const app = uiNode('Button', [0, 100, 200, 200], { ...APP, text: 'Да', ...CLICK })
  expect(seen(androidScreen(uiDump(keyboard, bar, app), { w: 1080, h: 2400 }))).toEqual([
    'app: org.demo.app · 1080×2400 · клавиатура открыта',
    'e1 text "12:40"',
    'e2 btn "Да"',
  ])
})

test.each([
  ['nothing', '', ['app: ? · 10×20', NOTHING]],
  ['an error of the phone', 'ERROR: could not get idle state.', ['app: ? · 10×20', NOTHING]],
  [
    'a dump that breaks off',
    `${uiDump(uiNode('Button', [0, 0, 9, 9], { text: 'Да' })).replace('</hierarchy>', '')}<node text="Не`,
    ['app: ? · 10×20', 'e1 btn "Да"'],
  ],
  [
    'closing tags without opening ones',
    `</node></node>${uiNode('Button', [0, 0, 9, 9], { text: 'Да' })}`,
    ['app: ? · 10×20', 'e1 btn "Да"'],
  ],
])('reads %s', (_, xml, lines) => expect(seen(androidScreen(xml, { w: 10, h: 20 }))).toEqual(lines))
