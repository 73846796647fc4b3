import { expect, test } from 'vitest'
import { parseMacOcrOutput } from './mac/output.ts'
import { bandsOf, enlargement } from './tesseract/engine.ts'
import { linesOf } from './tesseract/lines.ts'
import { encodeCommand, parseWindowsOcrOutput } from './windows/engine.ts'

const mac = (answer: object) => Buffer.from(JSON.stringify(answer)).toString('base64')

test('macOS tells shares of the picture from its bottom left, as base64 or as it is', () => {
  const answer = {
    ok: true,
    lang: 'ru-RU',
    w: 200,
    h: 1000,
    lines: [{ text: 'т', x: -0.1, y: 0.8, w: 0.5, h: 0.1 }, {}],
  }
  const read = { ok: true, lang: 'ru-RU', blocks: [{ text: 'т', x: 0, y: 100, w: 100, h: 100 }], ms: 0 }
  expect(parseMacOcrOutput(`${mac(answer)}\n`)).toEqual(read)
  expect(parseMacOcrOutput(JSON.stringify(answer))).toEqual(read)
  expect(parseMacOcrOutput(mac({ ...answer, lines: 'x' }), 10, 10).blocks).toEqual([])
})

test.each([
  ['', 'пустой ответ скрипта'],
  ['@@', 'не разобрал ответ: не base64'],
  [Buffer.from('привет').toString('base64'), 'не разобрал ответ: не JSON'],
  [mac({ ok: false, error: 'no-file' }), 'нет файла'],
  [mac({ ok: false, error: 'vision-failed: занят' }), 'Vision не справился: занят'],
  [mac({ ok: false }), 'неизвестная ошибка'],
  [mac({ ok: true, lines: [] }), 'неизвестен размер кадра'],
])('the output "%s" fails with "%s"', (output, error) => {
  expect(parseMacOcrOutput(output)).toEqual({ ok: false, blocks: [], ms: 0, error })
})

test('Windows may answer a single line as no list', () => {
  const block = { text: 'т', x: 1, y: 2, w: 3, h: 4 }
  expect(parseWindowsOcrOutput(JSON.stringify({ ok: true, lang: 'ru', blocks: block })).blocks).toEqual([block])
  expect(parseWindowsOcrOutput('{"ok":true}').blocks).toEqual([])
  expect(parseWindowsOcrOutput('{"ok":false,"error":"нет файла"}').error).toBe('нет файла')
  expect(parseWindowsOcrOutput('<').error).toMatch(/^не разобрал ответ: /)
  expect(encodeCommand('т')).toBe('QgQ=')
})

test('Windows tells where each word stands, also the second of two that are the same', () => {
  const word = (text: string, x: number) => ({ text, x, w: 30 })
  const line = { text: 'код код W7', x: 5, y: 2, w: 130, h: 4 }
  const read = (words: unknown) =>
    parseWindowsOcrOutput(JSON.stringify({ ok: true, blocks: [{ ...line, words }] })).blocks
  expect(read([word('код', 5), word('код', 45), word('W7', 105)])).toEqual([
    {
      ...line,
      words: [
        { start: 0, end: 3, x: 5, w: 30 },
        { start: 4, end: 7, x: 45, w: 30 },
        { start: 8, end: 10, x: 105, w: 30 },
      ],
    },
  ])
  expect(read(word('W7', 105))[0]!.words).toEqual([{ start: 8, end: 10, x: 105, w: 30 }])
  expect(read([word('другое', 5)])).toEqual([line])
})

/** A row of the program's table, for a picture that was enlarged twice. */
const word = (text: string, x: number, y: number, w: number, h = 20) =>
  ['5', '1', '1', '1', '1', '1', x * 2, y * 2, w * 2, h * 2, '90', text].join('\t')
const read = (...words: string[]) => linesOf(['level\tpage_num', ...words].join('\n'), 2)

test('words that stand side by side are one line, and a key that was split is whole again', () => {
  const lines = read(
    word('value', 90, 10, 50),
    word('NAME', 10, 10, 40),
    // The two strokes of an equals sign.
    word('=', 65, 16, 10, 2),
    word('=', 65, 20, 10, 2),
    word('sk-ant', 10, 40, 60),
    word('-api03', 71, 40, 60),
    word('column', 400, 10, 60),
  )
  expect(lines.map(({ text }) => text)).toEqual(['NAME = value', 'sk-ant-api03', 'column'])
  expect(lines[0]).toMatchObject({ x: 10, y: 10, w: 130, h: 20 })
  expect(lines[0]!.words![2]).toEqual({ start: 7, end: 12, x: 90, w: 50 })
})

test('an icon beside two lines joins neither to the other', () => {
  const lines = read(word('@', 0, 0, 50, 60), word('один', 60, 5, 40), word('два', 60, 35, 30), word('три', 95, 35, 30))
  expect(lines.map(({ text }) => text).sort()).toEqual(['@', 'два три', 'один'])
})

test('a large picture is read in bands that cover it', () => {
  expect(bandsOf(300, 200, 8)).toEqual([{ top: 0, bottom: 200 }])
  const bands = bandsOf(1920, 1081, 8)
  expect(bands).toHaveLength(4)
  expect(bands.map(({ top }) => top)).toEqual([0, ...bands.slice(0, -1).map(({ bottom }) => bottom)])
  expect(bandsOf(1920, 1080, 2)).toHaveLength(2)
})

test('the small text of a large display is enlarged too, as far as time allows', () => {
  expect(enlargement(1920, 1080)).toBe(2)
  expect(enlargement(2560, 1440)).toBeGreaterThan(1.5)
  expect(enlargement(5120, 2880)).toBe(1)
})
