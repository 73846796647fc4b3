import { expect, test } from 'vitest'
import { isDocPath, isNetworkPath, normalizeUrl } from './paths.ts'

test.each([
  ['\\\\server\\share', true],
  ['//server/share', true],
  ['\\/server', true],
  [' "\\\\?\\C:\\x"', true],
  ['file://host/x', true],
  ['FILE:\\\\host\\x', true],
  ['file:///home/me', false],
  ['/home/me', false],
  ['C:\\x', false],
  ['', false],
])('network path %s: %s', (path, expected) => {
  expect(isNetworkPath(path)).toBe(expected)
})

test.each([
  ['  ', ''],
  ['JavaScript:alert(1)', ''],
  ['javascript://x/%0aalert(1)', ''],
  ['yelto+app://x', 'yelto+app://x'],
  ['about:blank', 'about:blank'],
  ['mailto:a@b.ru', 'mailto:a@b.ru'],
  ['LocalHost:3000/a', 'http://LocalHost:3000/a'],
  ['127.0.0.1?q', 'http://127.0.0.1?q'],
  ['127x0x0x1.ru', 'https://127x0x0x1.ru'],
  ['localhost.ru', 'https://localhost.ru'],
  [' ya.ru ', 'https://ya.ru'],
])('address %s becomes %s', (raw, expected) => {
  expect(normalizeUrl(raw)).toBe(expected)
})

test.each([
  [' План.MD ', true],
  ['a.md.exe', false],
  ['md', false],
])('document %s: %s', (path, expected) => {
  expect(isDocPath(path)).toBe(expected)
})
