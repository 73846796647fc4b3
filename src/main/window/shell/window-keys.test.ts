import { expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryWindow } from '#desktop'
import { attachWindowKeys, claimWindowKeys } from './window-keys.ts'

const NO_KEY = { code: '', key: '', ctrl: false, shift: false, alt: false, meta: false, repeat: false }

test('the page is loaded anew by its own keys, and not by a hotkey that is one key longer, on a Russian layout too', () => {
  const { windows } = createMemoryDesktop()
  const window = windows.create({ title: '', width: 9, height: 9, backgroundColor: '' }) as MemoryWindow
  attachWindowKeys(window, false)
  const reload = vi.spyOn(window.page, 'reload')
  const withhold = vi.fn()
  const press = (key: Partial<typeof NO_KEY>) => window.page.emit('keyDown', { ...NO_KEY, ...key }, withhold)
  press({ code: 'KeyR', key: 'R', ctrl: true, shift: true, alt: true })
  expect(reload).not.toHaveBeenCalled()
  press({ code: 'KeyR', key: 'P', ctrl: true, shift: true })
  expect(reload).not.toHaveBeenCalled()
  expect(withhold).not.toHaveBeenCalled()
  press({ code: 'KeyR', key: 'R', ctrl: true, shift: true })
  press({ code: 'KeyR', key: 'К', ctrl: true, shift: true })
  expect(reload).toHaveBeenCalledTimes(2)
  // No terminal types them.
  expect(withhold).toHaveBeenCalledTimes(2)
})

test('a claim on keys ends with the document that made it', () => {
  const { windows } = createMemoryDesktop()
  const window = windows.create({ title: '', width: 9, height: 9, backgroundColor: '' }) as MemoryWindow
  attachWindowKeys(window, false)
  claimWindowKeys(window, ({ code }) => code === 'KeyR')
  const isWithheld = () => {
    let withheld = false
    window.page.emit('keyDown', { ...NO_KEY, code: 'KeyR', key: 'r', ctrl: true }, () => {
      withheld = true
    })
    return withheld
  }
  expect(isWithheld()).toBe(true)
  window.page.emit('navigated', { sameDocument: true })
  expect(isWithheld()).toBe(true)
  window.page.emit('navigated', { sameDocument: false })
  expect(isWithheld()).toBe(false)
})
