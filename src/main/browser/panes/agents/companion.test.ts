import { expect, test, vi } from 'vitest'
import { companionFinder, createCompanionPages } from './companion.ts'

const KEY = '0123456789abcdef0123456789abcdef'
const URL = `https://maker.test/cc/${KEY}`
const companionUrls = companionFinder('maker.test')

test.each([
  ['bare, in upper case', `открой maker.test/cc/${KEY.toUpperCase()}.`, [URL]],
  ['coloured', `\x1b[4mhttps://www.maker.test/cc/\x1b[1;32m${KEY}\x1b[0m`, [URL]],
  ['wrapped inside a box', `│ maker.test/cc/${KEY.slice(0, 9)}\r\n│ ${KEY.slice(9)} │`, [URL]],
  ['a key that is too short', `maker.test/cc/${KEY.slice(1)} `, []],
  ['a key that is too long', `maker.test/cc/${KEY}0`, []],
  ['five at once', [1, 2, 3, 4, 5].map((n) => `maker.test/cc/${n}${KEY.slice(1)}`).join(' '), { length: 4 }],
])('%s', (_name, output, urls) => expect(companionUrls(output)).toMatchObject(urls))

test('an address opens once, again after a minute, and not beside a tab that shows it', async () => {
  let time = 0
  let shown: string[] = []
  const openTab = vi.fn((_pane: string, url?: string) => url)
  const pages = createCompanionPages({
    host: 'maker.test',
    tabs: async () => ({ listTabs: () => shown.map((url) => ({ url })) as never, openTab }),
    browserPaneFor: async (paneId) => `browser-of-${paneId}`,
    now: () => time,
  })
  const print = async (text: string) => {
    pages.feedCompanionOutput('p1', text)
    await new Promise(setImmediate)
    return openTab.mock.calls.length
  }
  expect(await print(`maker.test/cc/${KEY.slice(0, 20)}`)).toBe(0)
  expect(await print(`${KEY.slice(20)}\n`)).toBe(1)
  expect(openTab).toHaveBeenCalledWith('browser-of-p1', URL)
  expect(await print('more')).toBe(1)
  time = 60_000
  shown = [`${URL}/`]
  expect(await print('more')).toBe(1)
  time = 120_000
  shown = []
  expect(await print('more')).toBe(2)
})
