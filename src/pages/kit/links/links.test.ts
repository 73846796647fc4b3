import { expect, test } from 'vitest'
import { findLinkSpans, isMediaPath, pathToFileUrl, splitLineSuffix, trimTrailing, viewerKind } from './index.ts'

/** Spans as short texts: an address as it is, a path with its line, and its longer readings behind it. */
const found = (text: string): string[] =>
  findLinkSpans(text).map((span) => {
    expect(text.slice(span.start, span.end)).toBe(span.text)
    for (const alt of span.alts ?? []) expect(text.slice(span.start, alt.end)).toBe(alt.text)
    const path = span.kind === 'path' ? `path ${span.text}${span.line ? `#${span.line}` : ''}` : span.text
    return [path, ...(span.alts ?? []).map((alt) => alt.text)].join(' | ')
  })

test.each([
  ['Ошибка в src/app/main.go:42:7, смотри', ['path src/app/main.go#42']],
  ['Смотри docs/readme.md. И (lib/a.ts)', ['path docs/readme.md', 'path lib/a.ts']],
  ['График в «out/график.png», код в «app.ts:7»', ['path out/график.png', 'path app.ts#7']],
  ['(https://ya.ru/a).', ['https://ya.ru/a']],
  ['https://ru.wikipedia.org/wiki/Go_(язык)', ['https://ru.wikipedia.org/wiki/Go_(язык)']],
  [
    String.raw`C:\Program Files\App\run.exe`,
    [String.raw`path C:\Program | C:\Program Files\App\run.exe`, String.raw`path Files\App\run.exe`],
  ],
  [String.raw`"C:\Program Files\App\run.exe"`, [String.raw`path C:\Program Files\App\run.exe`]],
  ['user.settings.json app.config.yaml', ['path user.settings.json', 'path app.config.yaml']],
  ['example.com:8080/x readme.md', ['example.com:8080/x', 'path readme.md']],
  ['localhost:3000, localhost/name, 127.0.0.1:80/x', ['localhost:3000', 'path localhost/name', '127.0.0.1:80/x']],
  ['~/notes, ~/a, a.md, a.c', ['path ~/notes', 'path a.md']],
  ['ivan@mail.ru', []],
  ['ivan.com@mail.ru', ['ivan.com']],
  [String.raw`\\server\share\file.txt "\\server\a b"`, []],
  ['/C:/Users/x/file.txt', ['path C:/Users/x/file.txt']],
  ['cat /home/u/Мои документы/план.md', ['path /home/u/Мои | /home/u/Мои документы/план.md', 'path документы/план.md']],
])('links of %s', (text, expected) => {
  expect(found(text)).toEqual(expected)
})

test('a text gives the first 24 links, one too long none', () => {
  const names = Array.from({ length: 30 }, (_, n) => `file${n}.txt`).join(' ')
  expect(findLinkSpans(names).map(({ text }) => text)).toEqual(names.split(' ').slice(0, 24))
  expect(findLinkSpans(`a/bc.ts ${' '.repeat(200_000)}`)).toEqual([])
})

test('ends and line numbers', () => {
  expect(trimTrailing('a.ts).")')).toBe('a.ts')
  expect(trimTrailing('f(x)')).toBe('f(x)')
  expect(splitLineSuffix('C:12')).toEqual({ text: 'C:12' })
  expect(splitLineSuffix('a.go:5:9')).toEqual({ text: 'a.go', line: 5 })
})

test('kinds of files', () => {
  expect(['clip.MOV', 'a.avi', 'a.ogv', 'a.tar.gz', 'pdf'].map(viewerKind)).toEqual([
    'video',
    undefined,
    'video',
    undefined,
    undefined,
  ])
  expect([isMediaPath('a.avi'), isMediaPath('a.ogv')]).toEqual([true, false])
})

test.each([
  [String.raw`C:\My Docs\a#1.png`, 'file:///C:/My%20Docs/a%231.png'],
  ['/home/u/x y.txt', 'file:///home/u/x%20y.txt'],
])('address of %s', (path, url) => {
  expect(pathToFileUrl(path)).toBe(url)
})
