// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { placeList } from './place-list.ts'
import { RichPicker } from './rich-picker.tsx'
import { clickNewcomer, renderPage } from './testing.ts'

const view = { width: 1000, height: 800 }

test.each([
  ['40 px above the edge', { left: 10, top: 732, bottom: 760, width: 120 }, { left: 10, bottom: 74, maxHeight: 716 }],
  ['with enough room below', { left: 10, top: 470, bottom: 500, width: 120 }, { left: 10, top: 506, maxHeight: 284 }],
  ['near the right edge', { left: 950, top: 0, bottom: 28, width: 40 }, { left: 792, top: 34, maxHeight: 756 }],
])('the list of a button %s', (_, button, place) =>
  expect(placeList(button, view)).toEqual({ ...place, minWidth: 200, maxWidth: 320 }),
)

const options = ['a', 'b', 'c'].map((value) => ({ value, label: `Чат ${value}`, badge: value === 'b' ? 3 : 0 }))
const button = () => screen.getByRole('combobox', { name: 'Чат' })
const lit = () => document.getElementById(button().getAttribute('aria-activedescendant') ?? '')?.textContent
const press = (...keys: string[]) => keys.map((key) => fireEvent.keyDown(button(), { key }))

test('the keyboard opens the list, moves within it and chooses', async () => {
  const onChange = vi.fn()
  await renderPage(<RichPicker ariaLabel="Чат" value="x" options={options} onChange={onChange} empty="Йелткодеры" />)
  expect(button().textContent).toBe('Йелткодеры')
  press('ArrowDown')
  expect(lit()).toBe('Чат a')
  press('ArrowUp', 'ArrowDown')
  expect(lit()).toBe('Чат b3')
  press('End', 'ArrowDown', 'Enter')
  expect(onChange.mock.calls).toEqual([['c']])
  expect(screen.queryByRole('listbox')).toBeNull()
  expect(document.activeElement).toBe(button())
  // Tab has to move the focus on.
  press('Enter')
  expect(press('Tab')).toEqual([true])
  expect(screen.queryByRole('listbox')).toBeNull()
  // Only the next Escape is for what lies around.
  press('Enter')
  expect(press('Escape', 'Escape')).toEqual([false, true])
})

test('Enter chooses what the user has come to, also when a new message has moved it', async () => {
  const onChange = vi.fn()
  const show = (sorted: typeof options) =>
    renderPage(<RichPicker ariaLabel="Чат" value="a" options={sorted} onChange={onChange} />)
  await show(options)
  press('Enter', 'ArrowDown')
  await show(options.toReversed())
  press('ArrowUp', 'ArrowDown', 'Enter')
  expect(onChange.mock.calls).toEqual([['b']])
})

test('a click chooses nothing that a new message has just moved under the pointer', async () => {
  const onChange = vi.fn()
  await renderPage(<RichPicker ariaLabel="Чат" value="a" options={options} onChange={onChange} />)
  press('Enter')
  const option = screen.getByRole('option', { name: 'Чат c' })
  await clickNewcomer(option)
  expect(onChange).not.toHaveBeenCalled()
  fireEvent.click(option)
  expect(onChange).toHaveBeenCalledExactlyOnceWith('c')
})

test('whatever happens beside the list closes it', async () => {
  await renderPage(<RichPicker ariaLabel="Чат" value="b" options={options} onChange={() => {}} />)
  for (const event of [new Event('pointerdown'), new Event('resize'), new Event('blur')]) {
    fireEvent.click(button())
    expect(screen.getByRole('option', { selected: true }).textContent).toBe('Чат b3')
    act(() => void window.dispatchEvent(event))
    expect(screen.queryByRole('listbox')).toBeNull()
  }
})
