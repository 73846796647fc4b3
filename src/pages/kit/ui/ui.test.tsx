// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act, useState } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { watchKeyboard } from '#pages/kit/keyboard'
import {
  areaCovers,
  askUser,
  Button,
  Dialog,
  EditableLabel,
  explainInvalidFields,
  FIRST_CLICK_ONLY,
  IconButton,
  ListItem,
  ListPopover,
  MenuButton,
  modalDepth,
  occluderArea,
  Picker,
  Popover,
  pushOccluder,
  TextArea,
  TextEntry,
  useOverlayStore,
} from './index.ts'
import { isDisabled, renderPage } from './testing.ts'

beforeEach(() => {
  document.body.innerHTML = '<button id="before">до</button>'
  document.getElementById('before')?.focus()
})

afterEach(() => {
  vi.restoreAllMocks()
})

const press = (key: string, options: KeyboardEventInit = {}) =>
  act(async () => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
    document.activeElement?.dispatchEvent(event)
  })
const focused = () => document.activeElement?.textContent || document.activeElement?.getAttribute('aria-label')
const button = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => (one.getAttribute('aria-label') ?? one.textContent) === name)!

function Dialogs({ closeLower }: { closeLower(): void }) {
  const [upper, setUpper] = useState(false)
  return (
    <Dialog title="Нижний" onClose={closeLower}>
      <button type="button" onClick={() => setUpper(true)}>
        открыть
      </button>
      {upper && (
        <Dialog title="Верхний" onClose={() => setUpper(false)} footer={<button type="button">конец</button>}>
          <fieldset disabled>
            <input />
          </fieldset>
        </Dialog>
      )}
    </Dialog>
  )
}

test('only the upper dialog has the keyboard, and the focus goes back where it was', async () => {
  const closeLower = vi.fn()
  const pageKeys = vi.fn()
  addEventListener('keydown', pageKeys)
  await renderPage(<Dialogs closeLower={closeLower} />)
  expect([modalDepth(), useOverlayStore.getState().count]).toEqual([1, 1])
  button('открыть').focus()
  await act(async () => button('открыть').click())
  expect([modalDepth(), useOverlayStore.getState().count]).toEqual([2, 2])

  await press('Tab', { shiftKey: true })
  expect(focused()).toBe('конец')
  await press('Tab')
  expect(focused()).toBe('Закрыть')
  await press('Tab', { shiftKey: true })
  expect(focused()).toBe('конец')

  pageKeys.mockClear()
  await press('Escape')
  expect([modalDepth(), focused()]).toEqual([1, 'открыть'])
  expect(closeLower).not.toHaveBeenCalled()
  await press('Escape')
  expect(closeLower).toHaveBeenCalledOnce()
  // The dialog declined to close, and still nobody else sees the key.
  expect(pageKeys).not.toHaveBeenCalled()
  removeEventListener('keydown', pageKeys)

  await renderPage(null)
  expect([modalDepth(), useOverlayStore.getState().count, focused()]).toEqual([0, 0, 'до'])
})

test('a terminal that takes the focus while the field of a dialog is disabled does not keep it', async () => {
  await renderPage(
    <>
      <textarea />
      <Dialog title="Вход" onClose={() => {}}>
        <input autoFocus />
      </Dialog>
    </>,
  )
  const field = document.querySelector('input')
  expect(document.activeElement).toBe(field)
  field?.addEventListener('blur', () => field.setAttribute('disabled', ''), { once: true })
  for (let time = 0; time < 2; time++) {
    document.querySelector('textarea')?.focus()
    expect(document.activeElement?.role).toBe('dialog')
  }
  field?.removeAttribute('disabled')
  await vi.waitFor(() => expect(document.activeElement).toBe(field))
})

test('what is typed after a press between the controls of a popover goes on in its field', async () => {
  await renderPage(
    <Popover at={{ x: 0, y: 0 }} label="Вид" onClose={() => {}}>
      <input />
      <input type="range" />
      <button type="button">дальше</button>
    </Popover>,
  )
  const [field, next] = [document.querySelector('input'), button('дальше')]
  const range = document.querySelector<HTMLElement>('[type=range]')!
  // The press leads to the popover itself when that had the keyboard before.
  for (const leave of [() => field?.blur(), () => document.querySelector<HTMLElement>('[role=dialog]')?.focus()]) {
    field?.focus()
    leave()
    await press('a')
    expect(document.activeElement).toBe(field)
  }
  const end = watchKeyboard()
  // As browsers do it, which take the focus from what is disabled.
  const disable = () => {
    next.addEventListener('blur', () => next.setAttribute('disabled', ''), { once: true })
    next.blur()
  }
  // A blank in the text would press a button that gets it.
  for (const [control, leave] of [
    [range, () => range.blur()],
    [next, () => next.blur()],
    [next, disable],
    [next, () => next.remove()],
  ] as const) {
    control.focus()
    leave()
    await press('a')
    next.removeAttribute('disabled')
    await act(async () => {})
    expect(document.activeElement?.role).toBe('dialog')
  }
  end()
})

test('from a heading that has the focus, Tab goes on to what follows it', async () => {
  await renderPage(
    <Dialog title="Раздел" onClose={() => {}}>
      <button type="button">раньше</button>
      <h3 tabIndex={-1}>заголовок</h3>
      <button type="button">позже</button>
    </Dialog>,
  )
  const heading = document.querySelector('h3')
  heading?.focus()
  await press('Tab')
  expect(focused()).toBe('позже')
  heading?.focus()
  await press('Tab', { shiftKey: true })
  expect(focused()).toBe('раньше')
  await renderPage(null)
})

test('a field that takes the focus keeps it, and gives it back', async () => {
  await renderPage(
    <Dialog title="Имя" onClose={() => {}}>
      <input autoFocus aria-label="имя" />
    </Dialog>,
  )
  expect(focused()).toBe('имя')
  await renderPage(null)
  expect(focused()).toBe('до')
})

test('what the page wants to focus under a dialog gets the focus after it', async () => {
  const below = document.body.appendChild(
    Object.assign(document.createElement('button'), { textContent: 'новая панель' }),
  )
  await renderPage(
    <Dialog title="Вопрос" onClose={() => {}}>
      <button type="button">ответ</button>
    </Dialog>,
  )
  button('ответ').focus()
  below.focus()
  expect(focused()).toBe('ответ')
  await renderPage(null)
  expect(focused()).toBe('новая панель')
  below.remove()
})

test('a double click does not take the next item out as well', async () => {
  const closed: string[] = []
  const close = (name: string) => (
    <IconButton icon="check" label={name} onClick={() => closed.push(name)} {...FIRST_CLICK_ONLY} />
  )
  await renderPage([close('первая'), close('вторая')])
  const click = (name: string, detail: number) =>
    act(async () => button(name).dispatchEvent(new MouseEvent('click', { bubbles: true, detail })))
  await click('первая', 1)
  await click('вторая', 2)
  expect(closed).toEqual(['первая'])
  await click('вторая', 1)
  expect(closed).toEqual(['первая', 'вторая'])
})

test('a menu is run with the keyboard, and what it opens gives the focus back to its button', async () => {
  let answer: Promise<boolean> | undefined
  const entries = () => [
    { label: 'Переименовать', run: () => {} },
    { label: 'Недоступно', disabled: true, run: () => {} },
    'separator' as const,
    {
      label: 'Удалить',
      run: () => {
        answer = askUser({ text: 'Удалить воркспейс?', confirm: 'Удалить', danger: true })
      },
    },
  ]
  await renderPage(<MenuButton icon="more" label="Действия" entries={entries} />)
  button('Действия').focus()
  await act(async () => button('Действия').click())
  await press('Home')
  expect(focused()).toBe('Переименовать')
  await press('ArrowDown')
  expect(focused()).toBe('Удалить')
  await press('ArrowDown')
  await press('у')
  expect(focused()).toBe('Удалить')
  await act(async () => (document.activeElement as HTMLElement).click())
  expect(document.querySelector('[role=menu]')).toBeNull()
  expect(focused()).toBe('Отмена')
  await press('Escape')
  expect(await answer).toBe(false)
  expect(focused()).toBe('Действия')
})

function ListWithDialog() {
  const [open, setOpen] = useState<'list' | 'dialog'>()
  const close = () => setOpen(undefined)
  return (
    <>
      <button type="button" onClick={() => setOpen('list')}>
        ещё
      </button>
      {open === 'list' && (
        <ListPopover at={document.body} label="Ещё" onClose={close}>
          <ListItem label="Проверки" onClick={() => setOpen('dialog')} />
        </ListPopover>
      )}
      {open === 'dialog' && (
        <Dialog title="Проверки" onClose={close}>
          текст
        </Dialog>
      )}
    </>
  )
}

test('a dialog that opens in the place of a list gives the focus back to the button of that list', async () => {
  await renderPage(<ListWithDialog />)
  button('ещё').focus()
  await act(async () => button('ещё').click())
  const item = button('Проверки')
  item.focus()
  await act(async () => item.click())
  await press('Escape')
  expect(focused()).toBe('ещё')
  await renderPage(null)
})

test('a question that comes while the user writes waits until he rests', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const end = watchKeyboard()
  await renderPage(<input aria-label="Поле" />)
  const field = document.querySelector('input')!
  field.focus()
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'а', bubbles: true }))
  const shown = () => document.querySelector('[role=alertdialog]') !== null
  await act(async () => void askUser({ text: 'Перезапустить?' }))
  expect([shown(), document.activeElement]).toEqual([false, field])
  await act(async () => void vi.advanceTimersByTime(3001))
  expect(shown()).toBe(true)
  await press('Escape')
  expect(document.activeElement).toBe(field)
  end()
  vi.useRealTimers()
})

test('Escape closes a menu in a dialog before the dialog', async () => {
  const close = vi.fn()
  await renderPage(
    <Dialog title="Диалог" onClose={close}>
      <MenuButton icon="more" label="Действия" entries={() => [{ label: 'Копировать', run: () => {} }]} />
    </Dialog>,
  )
  await act(async () => button('Действия').click())
  expect(document.querySelector('[role=dialog] [role=menu]')).not.toBeNull()
  await press('Escape')
  expect(document.querySelector('[role=menu]')).toBeNull()
  expect(close).not.toHaveBeenCalled()
})

test('a press beside a popover closes it, one within the menu that it opened does not', async () => {
  const close = vi.fn()
  const run = vi.fn()
  await renderPage(
    <Popover at={document.body.firstElementChild!} label="Панель" onClose={close}>
      <MenuButton icon="more" label="Действия" entries={() => [{ label: 'Копировать', run }]} />
    </Popover>,
  )
  const pressOn = (element: Element) =>
    act(async () => element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })))
  await act(async () => button('Действия').click())
  await pressOn(button('Копировать'))
  await act(async () => button('Копировать').click())
  expect(run).toHaveBeenCalledOnce()
  expect(close).not.toHaveBeenCalled()
  await pressOn(button('до'))
  expect(close).not.toHaveBeenCalled()
  await pressOn(document.body)
  expect(close).toHaveBeenCalledOnce()
})

test('a release that runs twice uncovers nothing that another one covers', () => {
  const first = pushOccluder()
  const second = pushOccluder()
  first()
  first()
  expect(useOverlayStore.getState().count).toBe(1)
  second()
  expect(useOverlayStore.getState().count).toBe(0)
})

test.each([
  ['Enter', ' новое ', ['новое']],
  ['Enter', '  ', []],
  ['Enter', 'старое', []],
  ['Escape', 'новое', []],
])('a label edited with %s after "%s" is submitted as %j', async (key, typed, submitted) => {
  const onSubmit = vi.fn()
  await renderPage(<EditableLabel value="старое" onSubmit={onSubmit} />)
  const label = document.querySelector('.ui-label')!
  await act(async () => label.dispatchEvent(new MouseEvent('dblclick', { bubbles: true })))
  const field = document.querySelector('input')!
  field.value = typed
  await press(key)
  expect(onSubmit.mock.calls.flat()).toEqual(submitted)
  expect(document.querySelector('input')).toBeNull()
})

test('a name that has changed by itself is not put back by leaving the field as it is', async () => {
  const onSubmit = vi.fn()
  await renderPage(<EditableLabel value="старое" onSubmit={onSubmit} />)
  const label = document.querySelector('.ui-label')!
  await act(async () => label.dispatchEvent(new MouseEvent('dblclick', { bubbles: true })))
  await renderPage(<EditableLabel value="новое" onSubmit={onSubmit} />)
  await press('Enter')
  expect(document.querySelector('.ui-label')?.textContent).toBe('новое')
  expect(onSubmit).not.toHaveBeenCalled()
})

test('a floating element covers what lies under it or close beside it, until it goes', () => {
  const toast = document.createElement('div')
  toast.getBoundingClientRect = () => new DOMRect(100, 100, 50, 50)
  const release = occluderArea(toast)
  const covers = (left: number) => areaCovers({ left, right: left + 100, top: 0, bottom: 400 })
  expect([120, 170, 180].map(covers)).toEqual([true, true, false])
  release()
  expect(covers(120)).toBe(false)
})

test('the first field that keeps a form from being sent is focused, and says in Russian what it lacks', async () => {
  const end = explainInvalidFields()
  const fault = () => document.querySelector('[role=alert]')?.textContent
  try {
    await renderPage(
      <form>
        <input aria-label="имя" required />
        <input aria-label="почта" type="email" required />
      </form>,
    )
    const [name, mail] = document.querySelectorAll('input')
    const check = () => document.querySelector('form')!.reportValidity()
    expect(check()).toBe(false)
    expect([focused(), fault()]).toEqual(['имя', 'Заполните это поле'])
    name!.value = 'Анна'
    name!.dispatchEvent(new Event('input', { bubbles: true }))
    expect(fault()).toBeUndefined()
    await new Promise((done) => setTimeout(done))
    mail!.value = 'anna'
    check()
    expect([focused(), fault()]).toEqual(['почта', 'Введите адрес почты целиком'])
  } finally {
    end()
  }
})

test.each([
  ['a text', 'ключ', false, 1],
  ['nothing but blanks', '  ', false, 0],
  ['a text while the last one is on its way', 'ключ', true, 0],
])('Enter sends %s exactly when the button would', async (_, value, busy, sent) => {
  const send = vi.fn()
  await renderPage(
    <TextEntry
      autoFocus
      label="Ключ"
      value={value}
      onChange={() => {}}
      action="Сохранить"
      busy={busy}
      onSubmit={send}
    />,
  )
  await press('Enter')
  expect(send).toHaveBeenCalledTimes(sent)
  expect(isDisabled(button('Сохранить'))).toBe(sent === 0)
})

test('a button that waits for the user says why to the pointer, the keyboard and screen readers, and does nothing', async () => {
  const [save, outer] = [vi.fn(), vi.fn()]
  const show = (disabled: string | false) =>
    renderPage(
      <form onSubmit={outer}>
        <Button type="submit" disabled={disabled} onClick={save}>
          Сохранить
        </Button>
      </form>,
    )
  await show('Сначала введите имя')
  const waiting = button('Сохранить')
  waiting.focus()
  expect([document.activeElement === waiting, waiting.getAttribute('aria-description')]).toEqual([
    true,
    'Сначала введите имя',
  ])
  await act(async () => waiting.click())
  expect(document.querySelector('[role="tooltip"]')?.textContent).toBe('Сначала введите имя')
  expect([save.mock.calls.length, outer.mock.calls.length]).toEqual([0, 0])

  await show(false)
  await act(async () => waiting.click())
  expect(save).toHaveBeenCalledOnce()
})

test.each([
  ['вместо выделенного', false],
  ['больше, чем вместо выделенного', true],
])('a paste that does not fit is told of: %s', async (pasted, isCut) => {
  await renderPage(<TextArea label="Бриф" value="роль и правила" maxLength={28} onChange={() => {}} />)
  const field = screen.getByRole<HTMLTextAreaElement>('textbox')
  field.setSelectionRange(5, 14)
  fireEvent.paste(field, { clipboardData: { getData: () => pasted } })
  await act(() => new Promise((resolve) => setTimeout(resolve)))
  const told = screen.queryByRole('alertdialog')?.textContent
  expect(told).toBe(isCut ? 'Вставлено не всё: здесь помещается до 28 символов.Закрыть' : undefined)
  if (isCut) await act(async () => button('Закрыть').click())
})

test('in a scaled window the list of a picker opens when the button is let go, and not again after a choice', async () => {
  const showPicker = vi.fn()
  const options = [{ value: 'ask', label: 'спрашивать' }]
  await renderPage(<Picker label="Права" value="ask" options={options} onChange={() => {}} />)
  const list = screen.getByLabelText('Права')
  Object.assign(list, { showPicker })

  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal('outerWidth', window.innerWidth)
  expect(fireEvent.mouseDown(list)).toBe(true)
  fireEvent.click(list)
  vi.stubGlobal('outerWidth', window.innerWidth / 2)
  const isLeftToBrowser = fireEvent.mouseDown(list)
  expect([isLeftToBrowser, document.activeElement, showPicker.mock.calls.length]).toEqual([false, list, 0])
  fireEvent.click(list)
  expect(showPicker).toHaveBeenCalledTimes(1)

  // So the browser tells of a choice in the open list.
  fireEvent.click(list)
  fireEvent.mouseDown(list)
  fireEvent.mouseLeave(list)
  fireEvent.click(list)
  expect(showPicker).toHaveBeenCalledTimes(1)
})
