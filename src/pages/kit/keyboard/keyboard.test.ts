// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  afterWriting,
  endWriting,
  enterHome,
  expectHome,
  giveBack,
  isTyping,
  isWriting,
  KEEPS_PRESS,
  leadHome,
  runCommand,
  TAKES_LETTERS,
  takeEarlyText,
  watchKeyboard,
  YIELDS_KEYBOARD,
} from './index.ts'

const REST_MS = 3000

let end: () => void
beforeEach(() => {
  vi.useFakeTimers()
  end = watchKeyboard()
  document.body.innerHTML = ['one', 'two']
    .map((id) => `<section id="${id}"><button>…</button><textarea></textarea></section>`)
    .join('')
  for (const pane of document.querySelectorAll('section')) pane.setAttribute(Object.keys(YIELDS_KEYBOARD)[0]!, '')
})
afterEach(() => {
  end()
  endWriting()
  vi.useRealTimers()
})

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const focused = () => document.activeElement?.closest('section')?.id
const press = (key: string, options?: KeyboardEventInit) =>
  (document.activeElement ?? document.body).dispatchEvent(
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }),
  )
const pressInPage = (key: string) => dispatchEvent(new KeyboardEvent('webkey', { key }))
const changeLayout = () => press('Alt', { altKey: true }) && press('Shift', { altKey: true, shiftKey: true })
const leaveWindow = () => {
  vi.spyOn(document, 'hasFocus').mockReturnValueOnce(false)
  dispatchEvent(new Event('blur'))
}
const enter = (paneId: string) => enterHome({ paneId, focus: () => find(`#${paneId} textarea`).focus() })

test.each([
  ['a letter in a field', 'textarea', () => press('a'), true],
  ['a letter on a button, which may be its key', 'button', () => press('a'), false],
  ['the end of a line', 'textarea', () => press('a') && press('Enter'), false],
  ['a correction', 'textarea', () => press('a') && press('Backspace'), true],
  ['a combination', 'textarea', () => press('a') && press('s', { ctrlKey: true }), false],
  ['a change of the layout', 'textarea', () => press('a') && changeLayout(), true],
  ['a press elsewhere', 'textarea', () => press('a') && find('button').click(), false],
  ['a change to another window', 'textarea', () => press('a') && leaveWindow(), false],
  ['a key in a web page', 'button', () => pressInPage('*'), true],
])('after %s', (_name, place, act, writes) => {
  find(place).focus()
  act()
  expect(isWriting()).toBe(writes)
  const then = vi.fn()
  afterWriting(then)
  vi.advanceTimersByTime(1)
  expect(then).toHaveBeenCalledTimes(writes ? 0 : 1)
  vi.advanceTimersByTime(REST_MS)
  expect(then).toHaveBeenCalledTimes(1)
})

const write = (text: string) => [...text].map((letter) => press(letter))
const pressOn = (selector: string) => find(selector).dispatchEvent(new Event('pointerdown', { bubbles: true }))
const writeInPage = () => [pressInPage('*'), pressInPage('*')]
const select = () => press('a', { code: 'KeyA', ctrlKey: true })
const empty = () => find('#two textarea').dispatchEvent(new Event('input', { bubbles: true }))

test.each([
  ['half a sentence', 'one', () => write('fix'), true],
  ['letters of an input method', 'one', () => [press('Process'), press('Process')], true],
  ['a pasted text', 'one', () => press('v', { code: 'KeyV', ctrlKey: true }), true],
  ['a new line', 'one', () => [write('fix'), press('Enter', { shiftKey: true })], true],
  ['a correction', 'one', () => [write('fix'), press('Backspace'), press('ArrowLeft')], true],
  ['the interruption of an agent', 'one', () => [write('fix'), press('Escape')], true],
  ['a press in the same terminal', 'one', () => [write('fix'), pressOn('#one p')], true],
  ['half a sentence in a web page', 'one', writeInPage, true],
  ['a search that was given up', 'two', () => [write('fix'), press('Escape')], false],
  ['a sent text', 'one', () => [write('fix'), press('Enter')], false],
  ['a dropped line', 'one', () => [write('fix'), press('c', { code: 'KeyC', ctrlKey: true })], false],
  ['a deleted text', 'one', () => [write('no'), press('Backspace'), press('Backspace')], false],
  ['an emptied field', 'two', () => [write('fix'), select(), press('Delete'), empty()], false],
  ['a press elsewhere', 'one', () => [write('fix'), pressOn('#two button')], false],
  ['a key on a button', 'two', () => [write('fix'), press('Tab'), find('#two button').focus(), press(' ')], false],
  ['a sent form', 'one', () => [writeInPage(), pressInPage('Enter')], false],
  ['a press in a web page', 'one', () => [writeInPage(), dispatchEvent(new Event('webpress'))], false],
  ['a change to another window', 'one', () => [write('fix'), leaveWindow()], false],
  ['single keys, as in a pager', 'one', () => [write('j'), vi.advanceTimersByTime(REST_MS), write('j')], false],
  ['turned pages', 'one', () => write('   '), false],
])('who thinks after %s', (_name, place, act, types) => {
  find('#one').innerHTML = '<div class="xterm"><p>…</p><textarea></textarea></div>'
  find(`#${place} textarea`).focus()
  act()
  vi.advanceTimersByTime(REST_MS)
  expect(isTyping()).toBe(types)
  vi.advanceTimersByTime(60_000)
  expect(isTyping()).toBe(false)
})

test('windows tell each other of a text and of its end', async () => {
  const other = new BroadcastChannel('typing')
  onTestFinished(() => other.close())
  const heard: string[] = []
  other.onmessage = ({ data }) => void heard.push(data)
  find('#one textarea').focus()
  write('fix')
  pressOn('#two button')
  await vi.waitFor(() => expect(heard).toEqual(['key', 'text', 'left']))

  vi.advanceTimersByTime(REST_MS)
  other.postMessage('text')
  await vi.waitFor(() => expect(isTyping()).toBe(true))
  vi.advanceTimersByTime(REST_MS)
  expect(isTyping()).toBe(true)
  other.postMessage('left')
  await vi.waitFor(() => expect(isTyping()).toBe(false))
})

test('the rest of a text whose pane has gone is for nobody', () => {
  enter('one')
  press('a')
  find('#one').remove()
  enter('two')
  for (let letter = 0; letter < 5; letter++) {
    vi.advanceTimersByTime(REST_MS / 2)
    press('b')
    expect(focused()).toBeUndefined()
  }
  vi.advanceTimersByTime(REST_MS + 1)
  expect(focused()).toBe('two')
})

test.each([
  ['the active pane', () => {}],
  ['the next chat', (leave: () => void) => leave()],
])('the rest of a text whose field beside the panes has gone is not for %s', (_name, hide) => {
  hide(enter('one'))
  find('#two').dataset.keyRegion = ''
  const field = find('#two textarea')
  field.focus()
  field.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  press('a')
  field.outerHTML = `<input ${Object.keys(TAKES_LETTERS)[0]}>`
  for (const key of ['b', ' ']) {
    press(key)
    expect(document.activeElement).toBe(document.body)
  }
  vi.advanceTimersByTime(REST_MS + 1)
  press('a')
  expect(focused()).toBeDefined()
})

test('a dialog that goes in the middle of a text gives the keyboard to nobody until the user rests', () => {
  enter('one')
  const opener = document.activeElement
  find('#two').role = 'dialog'
  find('#two textarea').focus()
  press('a')
  find('#two').remove()
  giveBack(opener)
  press('b')
  expect(focused()).toBeUndefined()
  vi.advanceTimersByTime(REST_MS + 1)
  expect(focused()).toBe('one')
})

test('what is typed for a new pane before it is drawn reaches it, unless it came by itself', () => {
  const open = (paneId: string, keys: string[], act = () => {}) => {
    const leave = enter('one')
    leave()
    for (const field of document.querySelectorAll('textarea')) field.blur()
    expectHome(paneId)
    for (const key of keys) press(key)
    act()
    const text = takeEarlyText(paneId)
    enterHome({ paneId, focus: () => find('#two textarea').focus() })()
    return [text, focused()]
  }
  press('t', { ctrlKey: true, altKey: true })
  expect(open('new', ['l', 'ы', 'Backspace', 's', 'Enter'])).toEqual(['ls\r', 'two'])
  expect(open('in two languages', ['с', 'м'], () => void (changeLayout() && press('a')))).toEqual(['смa', 'two'])
  const pressHotkey = () => {
    addEventListener('keydown', (event) => event.preventDefault(), { capture: true, once: true })
    press('m', { ctrlKey: true, altKey: true })
    expectHome('another')
  }
  expect(open('left by a hotkey', ['l', 's', 'Enter'], pressHotkey)).toEqual(['ls\r', 'two'])
  for (const act of [() => void vi.advanceTimersByTime(REST_MS + 1), () => void press('c', { ctrlKey: true })]) {
    expect(open(`left by ${act}`, ['r', 'm', 'Enter'], act)).toEqual(['', 'two'])
  }
  const typeLater = () => {
    vi.advanceTimersByTime(REST_MS + 1)
    press('l')
  }
  expect(open('typed for anew', ['r', 'm', 'Enter'], typeLater)).toEqual(['l', 'two'])
  find('#one textarea').focus()
  press('a')
  expect(open('strange', ['b', 'Enter'])).toEqual(['', undefined])
})

test('a pane that the user leads to has the keyboard at once', () => {
  enter('one')
  press('a')
  press('w', { ctrlKey: true, altKey: true })
  find('#one').remove()
  enter('two')
  expect(focused()).toBe('two')
})

test('what closes gives the keyboard to the pane that was opened meanwhile, not to the terminal before it', () => {
  find('#one').dataset.paneId = 'one'
  find('#one textarea').className = 'xterm'
  enter('one')
  const opener = document.activeElement
  enter('two')
  find('#two textarea').blur()
  giveBack(opener)
  expect(focused()).toBe('two')
})

test('a field in a pane lets go of the keyboard when the user leads to another pane, and not in the middle of a text', () => {
  const edit = (paneId: string) => {
    enterHome({ paneId, body: find(`#${paneId}`), focus: () => find(`#${paneId} textarea`).focus() })
    find(`#${paneId} textarea`).focus()
    press('a')
  }
  edit('one')
  enter('two')
  expect(focused()).toBe('one')

  edit('one')
  press('ArrowRight', { ctrlKey: true, altKey: true })
  enter('two')
  expect(focused()).toBe('two')
})

test.each([
  ['a hotkey that leads to another pane', () => runCommand(() => expectHome('two')), 'two'],
  ['one that leads to the active pane', () => runCommand(() => leadHome('one')), 'one'],
  ['one that closes a pane', () => runCommand(() => expectHome('two', true)), 'chat'],
  ['a pane that opens by itself', () => expectHome('two'), 'chat'],
])('who writes in a chat beside the panes goes on after %s in %s', (_name, act, place) => {
  document.body.insertAdjacentHTML('beforeend', '<section id="chat" data-key-region><textarea></textarea></section>')
  const leave = enter('one')
  find('#chat textarea').focus()
  press('a')
  press('ArrowRight', { ctrlKey: true, altKey: true })
  act()
  if (place !== 'one') {
    leave()
    enter('two')
  }
  expect(focused()).toBe(place)
})

test('what is typed while a field is disabled is for nobody, and then the field has the keyboard again', async () => {
  enter('one')
  find('#two').insertAdjacentHTML('beforeend', '<input>')
  const field = find('#two input')
  const afterWork = async (meanwhile: () => void) => {
    field.focus()
    // As browsers do it, which take the focus from what is disabled.
    field.addEventListener('blur', () => field.setAttribute('disabled', ''), { once: true })
    field.blur()
    press('a')
    expect(document.activeElement).toBe(document.body)
    meanwhile()
    field.removeAttribute('disabled')
    await vi.advanceTimersByTimeAsync(1)
    return document.activeElement
  }
  expect(await afterWork(() => {})).toBe(field)
  expect(await afterWork(() => void enter('two'))).toBe(field)
  expect(await afterWork(() => find('#one textarea').focus())).toBe(find('#one textarea'))
  // A press elsewhere leads away from it, though nothing there takes the keyboard: its work may take minutes.
  expect(await afterWork(() => void pressOn('#two'))).toBe(field)
  const leave = () => {
    pressOn('#one')
    enter('one')
  }
  expect(await afterWork(leave)).toBe(find('#one textarea'))
})

test('a press in the chat beside the panes leads back to where the user wrote', () => {
  enter('one')
  find('#two').dataset.keyRegion = ''
  find('#two textarea').setAttribute(Object.keys(TAKES_LETTERS)[0]!, '')
  find('#two').insertAdjacentHTML('beforeend', '<p>Готово</p>')
  const [button, words] = [find('#two button'), find('#two p')]
  const pressFrom = (paneId: string, pressed = button) => {
    find(`#${paneId} textarea`).focus()
    pressed.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    find(`#${paneId} textarea`).blur()
    pressed.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
    return document.activeElement
  }
  for (const pressed of [button, words]) {
    expect(pressFrom('two', pressed)).toBe(find('#two textarea'))
    expect(pressFrom('one', pressed)).toBe(find('#one textarea'))
  }
  // Another field, such as the name of a new note, until it goes.
  find('#two').insertAdjacentHTML('beforeend', '<input>')
  const other = find('#two input')
  const pressFromOther = () => {
    other.focus()
    button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    other.blur()
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
    return document.activeElement
  }
  expect(pressFromOther()).toBe(other)
  // Keys have led back from it, and on to the button.
  find('#two textarea').focus()
  button.focus()
  press('a')
  expect(document.activeElement).toBe(find('#two textarea'))
  button.addEventListener('click', () => other.remove(), { once: true })
  expect(pressFromOther()).toBe(find('#two textarea'))

  // The title of the window is about neither, unless the press leads to another pane.
  document.body.insertAdjacentHTML('beforeend', '<header>YeltoCode</header>')
  const title = find('header')
  title.setAttribute(Object.keys(YIELDS_KEYBOARD)[0]!, '')
  expect(pressFrom('two', title)).toBe(find('#two textarea'))
  expect(pressFrom('one', title)).toBe(find('#one textarea'))
  title.addEventListener('click', () => expectHome('three'))
  expect(pressFrom('two', title)).toBe(find('#one textarea'))
  // Selected words can be copied, and what is typed or pasted next goes on where the user wrote.
  for (const paneId of ['two', 'one']) {
    for (const [key, options] of [['a'], ['м', { code: 'KeyV', ctrlKey: true }]] as const) {
      getSelection()?.selectAllChildren(words)
      expect(pressFrom(paneId, words)).toBe(document.body)
      // As the third press on a line, which selects all of it.
      words.dispatchEvent(new Event('pointerdown', { bubbles: true }))
      press('c', { code: 'KeyC', ctrlKey: true })
      expect(document.activeElement).toBe(document.body)
      press(key, options)
      expect(focused()).toBe(paneId)
    }
  }
  getSelection()?.removeAllRanges()
  // Keys have led to the button, and it is about the chat.
  button.focus()
  press('a')
  expect(document.activeElement).toBe(find('#two textarea'))

  // What a plan is confirmed with goes at once.
  button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  button.focus()
  button.addEventListener('click', () => button.remove())
  button.click()
  vi.advanceTimersByTime(1)
  expect(document.activeElement).toBe(find('#two textarea'))
})

test('where no pane is in view, letters after a press go on in the field where the user wrote', () => {
  enter('one')()
  find('#two').dataset.keyRegion = ''
  const field = find('#two textarea')
  field.focus()
  find('#two').dispatchEvent(new Event('pointerdown', { bubbles: true }))
  field.blur()
  press('a')
  expect(document.activeElement).toBe(field)
})

test('a press gives the keyboard back to the active pane, but not on the tabs of a panel that stays open', () => {
  enter('one')
  const afterPress = () => {
    find('#one textarea').blur()
    find('#two button').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
    return focused()
  }
  expect(afterPress()).toBe('one')
  find('#two').insertAdjacentHTML('beforeend', '<label><input type="checkbox"><span>Последние</span></label>')
  find('#two span').dispatchEvent(new Event('pointerdown', { bubbles: true }))
  const box = find('#two input')
  box.focus()
  // Browsers show no ring around what the mouse has led to.
  vi.spyOn(box, 'matches').mockImplementation((selector) => selector !== ':focus-visible')
  find('#two span').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  expect(focused()).toBe('one')

  find('#two').setAttribute(Object.keys(KEEPS_PRESS)[0]!, '')
  expect(afterPress()).toBeUndefined()
})

test.each([
  ['Escape', () => press('Escape')],
  ['a press', () => find('#dock button').click()],
])('a view beside the panes that closes by %s leaves the keyboard to the active one', (_name, close) => {
  enter('one')
  const dock = find('#two')
  dock.id = 'dock'
  for (const type of ['keydown', 'click']) dock.addEventListener(type, () => dock.remove())
  find('#dock textarea').focus()
  close()
  vi.advanceTimersByTime(1)
  expect(focused()).toBe('one')
})

test.each(['Enter', 'Escape'])('what comes after %s hears nothing of it while it is held', (key) => {
  const heard: string[] = []
  for (const id of ['one', 'two']) find(`#${id}`).addEventListener('keydown', () => heard.push(id))
  find('#one textarea').focus()
  press(key)
  press(key, { repeat: true })
  find('#two textarea').focus()
  expect(press(key, { repeat: true })).toBe(false)
  expect(heard).toEqual(['one', 'one'])
  press(key)
  press(key, { repeat: true })
  press('a', { repeat: true })
  expect(heard).toEqual(['one', 'one', 'two', 'two', 'two'])
})

test('an Enter that is held presses its button once: the second press may be the answer to what it asks', () => {
  find('#one button').focus()
  expect([press('Enter'), press('Enter', { repeat: true })]).toEqual([true, false])
})

test.each([
  ['let go', () => document.activeElement!.dispatchEvent(new KeyboardEvent('keyup', { key: 'Enter', bubbles: true }))],
  ['held while the window was left', leaveWindow],
])('an Enter that was %s is over: the next one may have been pressed in another window', (_name, end) => {
  find('#one textarea').focus()
  press('Enter')
  expect(press('Enter', { repeat: true })).toBe(true)
  end()
  expect(press('Enter', { repeat: true })).toBe(false)
})
