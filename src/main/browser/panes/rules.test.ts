import { expect, test } from 'vitest'
import type { KeyPress } from '#desktop'
import { resolveNavigation, typedSearchFallback } from '#shared/browser'
import { nextZoom } from './commands.ts'
import { uniqueFileName } from './downloads.ts'
import { faviconMime } from './favicons.ts'
import { acceptLanguages, cleanChromeUA, fileOriginBlocked, uaBrands } from './hardening.ts'
import { clampRect } from './rect.ts'
import { isAltGrPrint, releasesHotkey, shortcutFor } from './shortcuts.ts'

test.each([
  ['  ', ''],
  [' JavaScript:alert(1)', ''],
  ['ftp://a', 'ftp://a'],
  ['about:blank', 'about:blank'],
  ['chrome: тормозит', 's?q=chrome%3A%20%D1%82%D0%BE%D1%80%D0%BC%D0%BE%D0%B7%D0%B8%D1%82'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['127.0.0.1:80', 'http://127.0.0.1:80'],
  ['пример.рф/путь', 'https://пример.рф/путь'],
  ['два слова.рф', 's?q=%D0%B4%D0%B2%D0%B0%20%D1%81%D0%BB%D0%BE%D0%B2%D0%B0.%D1%80%D1%84'],
  ['a.b', 's?q=a.b'],
  ['192.168.0.1', 'http://192.168.0.1'],
  ['192.168.0.12/setup', 'http://192.168.0.12/setup'],
  ['8.8.8.8', 'https://8.8.8.8'],
  ['[::1]:3000', 'http://[::1]:3000'],
  ['fe80::1', 'http://[fe80::1]'],
  ['printer.local', 'http://printer.local'],
  ['nas:5000/photo', 'http://nas:5000/photo'],
  ['nas/', 'http://nas/'],
  ['shop.ru:8443', 'https://shop.ru:8443'],
  ['12:30', 's?q=12%3A30'],
  ['3.14', 's?q=3.14'],
  ['git 2.45', 's?q=git%202.45'],
  ['1.25.3', 's?q=1.25.3'],
  ['anna@mail.ru', 's?q=anna%40mail.ru'],
  ['и/или', 's?q=%D0%B8%2F%D0%B8%D0%BB%D0%B8'],
  ['как?почему.ответ', 's?q=%D0%BA%D0%B0%D0%BA%3F%D0%BF%D0%BE%D1%87%D0%B5%D0%BC%D1%83.%D0%BE%D1%82%D0%B2%D0%B5%D1%82'],
  ['пщщпду.сщь', 'https://пщщпду.сщь'],
  ['/home/anna/мой сайт/a#1.html', 'file:///home/anna/%D0%BC%D0%BE%D0%B9%20%D1%81%D0%B0%D0%B9%D1%82/a%231.html'],
  ['C:\\site\\index.html', 'file:///C:/site/index.html'],
  ['/ и //', 's?q=%2F%20%D0%B8%20%2F%2F'],
  ["$&'\ud83d", "s?q=%24%26'"],
])('typed %j goes to %j', (typed, url) => expect(resolveNavigation(typed, 's?q=%s')).toBe(url))

test('only a dotted word is searched for when it is no host', () => {
  expect([' node.js ', 'a.b/c', 'a..b', 'word'].map(typedSearchFallback)).toEqual(['node.js', '', '', ''])
})

const press = (held: string, key: string, code: string): KeyPress => ({
  key,
  code,
  ctrl: held.includes('C'),
  alt: held.includes('A'),
  shift: held.includes('S'),
  meta: held.includes('M'),
  repeat: false,
})

test.each([
  ['C', 'д', 'KeyL', 'focus-url'],
  ['M', 'w', 'Comma', 'close-tab'],
  ['C', 'ц', 'KeyW', 'close-tab'],
  ['C', 'z', 'KeyW', undefined],
  ['C', ',', 'KeyW', undefined],
  ['C', "'", 'KeyW', 'close-tab'],
  ['CS', 'Е', 'KeyT', 'reopen-tab'],
  ['CS', 'К', 'KeyR', undefined],
  ['CS', '+', 'Equal', undefined],
  ['CA', 't', 'KeyT', undefined],
  ['C', '&', 'Digit1', 0],
  ['C', '9', 'Digit9', 'tab-last'],
  ['C', '1', 'Numpad1', undefined],
  ['S', 'F5', 'F5', 'reload-hard'],
  ['A', 'ArrowLeft', 'ArrowLeft', 'back'],
  ['', 'l', 'KeyL', undefined],
])('%s with %s at %s is the shortcut %s', (held, key, code, shortcut) =>
  expect(shortcutFor(press(held, key, code))).toBe(shortcut),
)

test('AltGr types a character, Ctrl with Alt on a Cyrillic layout does not', () => {
  expect(['@', 'ą', 'й', 'q'].map((key) => isAltGrPrint(press('CA', key, 'KeyQ')))).toEqual([true, true, false, false])
  expect(isAltGrPrint(press('CA', 'œ', 'KeyQ'), 'darwin')).toBe(false)
})

test('a hotkey ends with its key or one of its modifiers', () => {
  const released = [press('', 'л', 'KeyK'), press('', 'Alt', 'AltRight'), press('', 'Shift', 'ShiftLeft')]
  expect(released.map((key) => releasesHotkey(key, 'Ctrl+Alt+K'))).toEqual([true, true, false])
})

test.each([
  [{ x: 10, y: 10, width: 100, height: 100 }, 1.25, [13, 13, 125, 125]],
  [{ x: -20, y: 550, width: 100, height: 100 }, 1, [0, 550, 80, 50]],
  [{ x: 900, y: 0, width: Number.NaN, height: 100 }, 1, [900, 0, 0, 0]],
])('the hole %j at zoom %d', (rect, zoom, expected) => {
  expect(Object.values(clampRect(rect, { width: 800, height: 600 }, zoom))).toEqual(expected)
})

test('zoom climbs its ladder from anywhere', () => {
  expect([
    nextZoom(100, 'in'),
    nextZoom(66.7, 'in'),
    nextZoom(140, 'out'),
    nextZoom(500, 'in'),
    nextZoom(25, 'out'),
  ]).toEqual([110, 75, 125, 500, 25])
})

test.each([
  ['../../etc/passwd', '_.._etc_passwd'],
  ['r.pdf', 'r (2).pdf'],
  ['plain', 'plain (1)'],
  [' ..\n', 'download'],
])('the download %j is saved as %j', (name, saved) => {
  expect(uniqueFileName(name, (each) => ['r.pdf', 'r (1).pdf', 'plain'].includes(each))).toBe(saved)
})

test.each([
  ['file:///site/css/a.css', 'stylesheet', false],
  ['file:///other/x.html', 'mainFrame', false],
  ['file:///site/notes.txt', 'subFrame', true],
  ['file:///site/notes.txt', 'fetch', true],
  ['file:///site-two/a.js', 'script', true],
  ['file:///site/a%2F..%2F..%2Fsecret.png', 'image', true],
  ['file://other-host/site/a.png', 'image', true],
  ['https://example.com/a.png', 'image', true],
])('a local page asks for %s as %s: blocked %s', (url, type, blocked) => {
  expect([
    fileOriginBlocked(url, type, 'file:///site/index.html'),
    fileOriginBlocked(url, type, 'https://a.example/'),
  ]).toEqual([blocked, false])
})

test('sites meet an ordinary Chrome', () => {
  expect(cleanChromeUA('Mozilla/5.0 (X11) yeltocode/1.0  Chrome/156.0.1.2 Safari/537.36')).toBe(
    'Mozilla/5.0 (X11) Chrome/156.0.0.0 Safari/537.36',
  )
  expect(uaBrands('156.0.1')).toEqual([
    { brand: 'Not:A-Brand', version: '8' },
    { brand: 'Chromium', version: '156' },
  ])
  expect([acceptLanguages(['ru-RU', ' ru-ru', 'C.UTF-8', 'en']), acceptLanguages([])]).toEqual(['ru-RU,en', 'en-US'])
})

test.each([
  ['image/vnd.microsoft.icon; a=b', '/x', 'image/x-icon'],
  ['text/html', '/favicon.ico', ''],
  ['application/octet-stream', '/a.JPG?v=1', 'image/jpeg'],
])('an icon of the type %j at %s is %j', (type, url, mime) => expect(faviconMime(type, url)).toBe(mime))
