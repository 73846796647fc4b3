import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

/** What opens over the page without the kit's way to hold the keyboard and to give it back, and why. */
const OTHERS = {
  'browser/offer.tsx': 'opens by itself, and leaves the keyboard in the web page',
  'dialog/box.tsx': 'has a window of its own',
  'programs/conversations/open/elsewhere-question.tsx': 'unfolds in its row',
  'programs/harness/launch/launch-ask.tsx': 'unfolds in a screen without panes',
  'screenshots/overlay/shot-overlay.tsx': 'has a window of its own',
  'team/dashboard/return/return-screen.tsx': 'never takes the keyboard',
}

const ROOT = new URL('../../', import.meta.url)
const OPENS = /\brole="(?:alert)?(?:dialog|menu)"|<Backdrop\b/
const BY_KIT = /\buseModalDialog\b|<(?:Dialog|Menu|Popover|ListPopover)\b/

test('whatever opens over the page gives the keyboard back by the same means', () => {
  const others = readdirSync(ROOT, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.endsWith('.tsx') && !file.endsWith('.test.tsx') && !file.startsWith('kit/'))
    .filter((file) => {
      const text = readFileSync(new URL(file, ROOT), 'utf8')
      return OPENS.test(text) && !BY_KIT.test(text)
    })
  expect(others.sort()).toEqual(Object.keys(OTHERS))
})
