// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { holdsChoices } from './choices.in-page.ts'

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
