import { runInNewContext } from 'node:vm'
import { Window } from 'happy-dom'
import { expect, test } from 'vitest'
import { autofillScript } from './autofill.ts'
import type { Autofill, AutofillMessage } from './messages.ts'

const ORIGIN = 'https://shop.example'
const REQUEST = { origin: ORIGIN, username: 'anna', password: 'secret', submit: true }
const password = (more = '') => `<input type=password ${more}>`

/** The script as it is sent, in a page where all that is not `hidden` has a size. */
function pageWith(html: string, url = ORIGIN) {
  const window = new Window({ url })
  const { document, location, Node, Element, HTMLElement, Event, KeyboardEvent } = window
  document.body.innerHTML = html
  for (const element of document.querySelectorAll('body *:not([hidden])'))
    element.getBoundingClientRect = () => new window.DOMRect(0, 0, 100, 20)
  const sent: AutofillMessage[] = []
  const pressed: string[] = []
  document.addEventListener('submit', (event) => event.preventDefault())
  document.addEventListener('click', ({ target }) => pressed.push((target as unknown as Element).textContent))
  runInNewContext(autofillScript.source, {
    window,
    document,
    location,
    Node,
    Element,
    HTMLElement,
    Event,
    KeyboardEvent,
    getComputedStyle: window.getComputedStyle.bind(window),
    yeltoPost: (text: string) => sent.push(JSON.parse(text)),
  })
  const inputs = [...document.querySelectorAll('input')]
  return {
    sent,
    pressed,
    autofill: (window as unknown as { yeltoAutofill: Autofill }).yeltoAutofill,
    values: () => inputs.map(({ value }) => value),
    enter: () => inputs[0]!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })),
  }
}

test.each([
  ['<input name=login>', 'username'],
  ['<label>Электронная почта <input></label>', 'username'],
  ['<input type=email name=address>', 'username'],
  ['<input name=user_search autocomplete=username>', 'none'],
  ['<input name=city class=login-page>', 'none'],
  ['<input name=login readonly><input name=email hidden>', 'none'],
  [`<input name=login>${password('hidden')}`, 'username'],
  [password('name=confirm autocomplete=current-password'), 'password'],
  [`<input name=login>${password('autocomplete=new-password')}`, 'none'],
  [password('autocomplete=one-time-code'), 'none'],
  [password('name=card_cvc'), 'none'],
  [password('name=cardCvc'), 'none'],
  [password('placeholder="Код подтверждения"'), 'none'],
  [`${password()}${password('id=otpCode')}`, 'password'],
])('%s is the stage %s', (html, stage) => expect(pageWith(html).autofill.scan().stage).toBe(stage))

test.each([
  ['a login', `<input name=login value=" anna ">${password('value=pw')}`, [{ username: 'anna', kind: 'login' }]],
  ['a first step', '<input name=login value=anna>', [{ type: 'username', username: 'anna' }]],
  [
    'a second step',
    `${password('value=pw')}<input type=hidden autocomplete=username value=anna>`,
    [{ username: 'anna' }],
  ],
  ['a registration', password('value=pw').repeat(2), [{ password: 'pw', kind: 'new' }]],
  ['a change', password('value=old') + password('name=new_password value=pw'), [{ password: 'pw', kind: 'change' }]],
  ['a mistyped repetition', password('name=newpassword value=pw') + password('name=again value=wp'), []],
  ['three unmarked passwords', password('value=pw').repeat(3), []],
  ['a code from a message', password('name=sms_code value=123456'), []],
  ['a masked name', `<input name=login value="****">${password('value=pw')}`, []],
])('Enter, pressed twice in %s', (_, html, wanted) => {
  const { enter, sent } = pageWith(html)
  enter()
  enter()
  expect(sent).toMatchObject(wanted)
})

test.each([
  ['<form>%<button>Войти с Яндекс ID</button><button>Дальше</button></form>', 'button', ['Дальше']],
  ['<a href="#">Войти</a><div>%<p role=button>Sign in</p></div>', 'button', ['Sign in']],
  ['<form>%<button>Google</button></form><button>Войти</button>', 'form', []],
  ['%<button>Отмена</button>', 'enter', []],
])('%s is sent by %s', (html, submitVia, buttons) => {
  const { autofill, values, pressed } = pageWith(html.replace('%', `<input name=search><input name=user>${password()}`))
  expect(autofill.fill(REQUEST)).toEqual({ ok: true, filled: ['username', 'password'], submitted: true, submitVia })
  expect([values(), pressed]).toEqual([['', 'anna', 'secret'], buttons])
})

test.each([
  [password(), 'https://shop.example:8443', 'страница сменилась'],
  [password('autocomplete=new-password'), ORIGIN, 'форма регистрации'],
  [password('hidden'), ORIGIN, 'нет формы входа'],
])('%s on %s gets nothing', (html, url, reason) => {
  const { autofill, values } = pageWith(html, url)
  expect(autofill.fill(REQUEST)).toMatchObject({ ok: false, error: expect.stringContaining(reason) })
  expect(values()).toEqual([''])
})

test('a local page has no script', () => expect(pageWith(password(), 'file:///a.html').autofill).toBeUndefined())
