// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { holdsChoices, holdsText } from './choices.in-page.ts'

test('a page holds what was chosen there, not what it came with', () => {
  document.body.innerHTML = `<input type=checkbox checked><input type=radio><input value=a>
    <select><option>а</option><option selected>б</option><option>в</option></select>`
  const [box, choice] = document.querySelectorAll('input')
  const list = document.querySelector('select')!
  expect(holdsChoices()).toBe(false)
  box!.checked = false
  expect(holdsChoices()).toBe(true)
  box!.checked = true
  choice!.checked = true
  expect(holdsChoices()).toBe(true)
  choice!.checked = false
  list.selectedIndex = 2
  expect(holdsChoices()).toBe(true)
  list.selectedIndex = 1
  expect(holdsChoices()).toBe(false)
})

test.each([
  [
    '<input type=submit value=Войти><input type=checkbox value=on><textarea></textarea><div contenteditable> </div>',
    false,
  ],
  ['<input type=email value=anna>', true],
  ['<textarea>Заявление</textarea>', true],
  ['<div contenteditable><p>Письмо</p></div>', true],
  ['<form style="display:none"><input value=anna></form>', false],
])('whether text stands in %s', (html, expected) => {
  document.body.innerHTML = html
  expect(holdsText()).toBe(expected)
})

test('text also stands in the field of a component and in an editor that is a frame', () => {
  document.body.innerHTML = '<my-field></my-field><my-editor></my-editor>'
  const contentDocument = document.implementation.createHTMLDocument()
  Object.assign(document.querySelector('my-editor')!, { contentDocument })
  const inner = document.querySelector('my-field')!.attachShadow({ mode: 'open' })
  inner.innerHTML = '<input>'
  expect(holdsText()).toBe(false)
  inner.innerHTML = '<input value=anna>'
  expect(holdsText()).toBe(true)
  inner.innerHTML = ''
  contentDocument.body.innerHTML = '<div contenteditable>Письмо</div>'
  expect(holdsText()).toBe(true)
})
