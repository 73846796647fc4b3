// @vitest-environment happy-dom
import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { ConfirmButton, List, ListItem, MenuButton, nextIndex, Segmented, TextInput } from './index.ts'

const press = (key: string, init = {}) => fireEvent.keyDown(document.activeElement!, { key, ...init })

test.each([
  ['ArrowDown', -1, {}, 0],
  ['ArrowUp', -1, {}, 4],
  ['ArrowDown', 4, {}, 4],
  ['ArrowDown', 4, { wrap: true }, 0],
  ['ArrowUp', 0, { wrap: true }, 4],
  ['ArrowRight', 1, {}, undefined],
  ['ArrowRight', 2, { columns: 3 }, 3],
  ['ArrowDown', 1, { columns: 3 }, 4],
  ['ArrowDown', 2, { columns: 3 }, 2],
  ['End', 0, {}, 4],
])('among five items %s leads from %i, in a list %j, to %s', (key, here, shape, next) => {
  expect(nextIndex(key, here, 5, shape)).toBe(next)
})

test('a list passes over disabled rows, and leaves hotkeys and the caret of a field alone', () => {
  render(
    <List label="Список">
      <TextInput label="Поиск" value="" onChange={() => {}} />
      <ListItem label="первый" autoFocus />
      <ListItem label="закрытый" disabled />
      <ListItem label="третий" />
    </List>,
  )
  press('ArrowDown')
  press('ArrowUp', { altKey: true })
  expect(document.activeElement?.textContent).toBe('третий')
  screen.getByRole('textbox').focus()
  expect(press('Home')).toBe(true)
  expect(document.activeElement).toBe(screen.getByRole('textbox'))
})

function Tabs() {
  const [value, setValue] = useState('а')
  const options = ['а', 'б', 'в'].map((name) => ({ value: name, label: name }))
  return <Segmented label="Вкладки" value={value} options={options} onChange={setValue} />
}

test('the arrow keys choose a tab and take the focus along, round the ends', () => {
  render(<Tabs />)
  screen.getByRole('radio', { checked: true }).focus()
  press('ArrowLeft')
  expect(document.activeElement).toBe(screen.getByRole('radio', { name: 'в', checked: true }))
  expect(screen.getAllByRole('radio').map(({ tabIndex }) => tabIndex)).toEqual([-1, -1, 0])
})

test('a marked menu entry shows its icon and the tick', () => {
  const entries = () => [{ label: 'Холст', icon: 'canvas' as const, checked: true, run() {} }]
  render(<MenuButton icon="more" label="Действия" entries={entries} />)
  fireEvent.click(screen.getByRole('button'))
  expect(screen.getByRole('menuitemcheckbox').querySelectorAll('svg:not(:empty)')).toHaveLength(2)
})

test('Enter that ends a composition, or comes with Shift, sends nothing', () => {
  const onEnter = vi.fn()
  render(<TextInput label="Имя" value="" autoFocus onChange={() => {}} onEnter={onEnter} />)
  press('Enter', { isComposing: true })
  press('Enter', { shiftKey: true })
  expect(onEnter).not.toHaveBeenCalled()
  press('Enter')
  expect(onEnter).toHaveBeenCalledOnce()
})

test('a double click does not answer the question that its first click has raised', () => {
  const run = vi.fn()
  const entries = () => [{ label: 'Удалить чат', confirm: 'Точно удалить чат?', run }]
  render(
    <>
      <MenuButton icon="more" label="Действия" entries={entries} />
      <ConfirmButton label="Удалить агента" confirmLabel="Точно удалить агента?" onConfirm={run} />
    </>,
  )
  const click = (name: string, detail: number) => fireEvent.click(screen.getByText(name), { detail })
  fireEvent.click(screen.getByRole('button', { name: 'Действия' }))
  for (const what of ['чат', 'агента']) {
    run.mockClear()
    click(`Удалить ${what}`, 1)
    click(`Точно удалить ${what}?`, 2)
    expect(run).not.toHaveBeenCalled()
    click(`Точно удалить ${what}?`, 1)
    expect(run).toHaveBeenCalledTimes(1)
  }
})
