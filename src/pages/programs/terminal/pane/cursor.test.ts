// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

// The page subscribes once to its events when its first terminal opens.
const { openTestPane } = await import('./testing.ts')
const { watchKeyboard, YIELDS_KEYBOARD } = await import('#pages/kit/keyboard')
const { inputDrops } = await import('./registries.ts')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a click on a button of the search leaves the keyboard there: Enter must not answer the program', async () => {
  const end = watchKeyboard()
  const { terminal } = openTestPane()
  await vi.advanceTimersByTimeAsync(500)
  const frame = document.body.appendChild(document.createElement('section'))
  for (const name of Object.keys(YIELDS_KEYBOARD)) frame.setAttribute(name, '')
  frame.innerHTML =
    '<div class="terminal-pane"><search class="terminal-search"><input><button>↑</button></search></div>'
  frame.firstElementChild!.append(inputDrops.get('p1')!.host)
  terminal.setActive(true)
  const button = frame.querySelector('button')!
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  button.focus()
  button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  expect(document.activeElement).toBe(button)
  button.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true, cancelable: true }))
  expect(document.activeElement).toBe(frame.querySelector('input'))
  terminal.close()
  end()
})
