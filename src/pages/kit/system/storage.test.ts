// @vitest-environment happy-dom

import { afterEach, expect, test, vi } from 'vitest'

async function openWindow(fragment = '') {
  vi.resetModules()
  location.hash = fragment
  return (await import('./storage.ts')).ofWindow
}

afterEach(() => {
  location.hash = ''
})

test("a workspace's own window begins with what the main one keeps, and changes nothing there", async () => {
  const main = await openWindow()
  main.write('yelto.drawer', 'memory')
  const popout = await openWindow('#popout=w')
  expect(popout.read('yelto.drawer')).toBe('memory')
  popout.write('yelto.drawer', null)
  expect(popout.read('yelto.drawer')).toBeFalsy()
  expect((await openWindow('#popout=w')).read('yelto.drawer')).toBeFalsy()
  expect(main.read('yelto.drawer')).toBe('memory')
})
