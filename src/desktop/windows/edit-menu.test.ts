// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { offerEditing } from './edit-menu.in-page.ts'
import { openMenu } from './menu.in-page.ts'

vi.useFakeTimers()
const edit = vi.fn()
offerEditing(openMenu, edit)

const rows = () => [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
const usable = () => rows().flatMap(({ ariaDisabled, textContent }) => (ariaDisabled === 'true' ? [] : textContent))
const choose = (label: string) =>
  rows()
    .find(({ textContent }) => textContent === label)
    ?.click()

/** Presses the right button on the element that the text makes. */
function press(html: string): HTMLInputElement {
  document.body.innerHTML = html
  const target = document.body.firstElementChild as HTMLInputElement
  if (target.matches('[data-selected]')) target.select()
  target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, composed: true }))
  vi.runAllTimers()
  return target
}

beforeEach(() => edit.mockClear())

test.each([
  ['<input value="а" data-selected>', ['Вырезать', 'Копировать', 'Вставить']],
  ['<textarea></textarea>', ['Вставить']],
  ['<input value="а" readonly data-selected>', ['Копировать']],
  ['<input type="password" value="а" data-selected>', ['Вставить']],
  ['<a href="https://a.ru">а</a>', ['Копировать адрес ссылки']],
  ['<input type="checkbox">', []],
  ['<p>а</p>', []],
])('%s offers %j', (html, labels) => {
  press(html)
  expect(usable()).toEqual(labels)
})

test('a choice reaches the field that was pressed and no other, and the keyboard stays there', () => {
  const field = press('<input><input id="other">')
  expect(document.activeElement).toBe(field)
  choose('Вставить')
  expect([edit.mock.calls, rows()]).toEqual([[['paste']], []])

  press('<input><input id="other">')
  document.getElementById('other')?.focus()
  choose('Вставить')
  expect(edit).toHaveBeenCalledTimes(1)
})

test.each([
  ['a view with a menu of its own keeps this one away', (event: Event) => event.preventDefault(), 0],
  ['a dialog, which keeps its events to itself, has this one too', (event: Event) => event.stopPropagation(), 3],
])('%s', (_, listen, count) => {
  document.body.addEventListener('contextmenu', listen)
  press('<input>')
  document.body.removeEventListener('contextmenu', listen)
  expect(rows()).toHaveLength(count)
})
