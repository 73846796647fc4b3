// @vitest-environment happy-dom

import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fitIipBox, fitImagesIntoBox } from './fit-box.ts'
import { installTerminalImages, terminalImageUrl } from './install.ts'
import { imageLayerContextAttrs } from './layer.ts'
import { openImageLightbox } from './lightbox.tsx'
import { clearIipBox, rewriteImagePlaceholders } from './placeholders.ts'

test.each([
  ['one text', ['a\u2800\u0305\u0305\u2800\u030db'], 'a\x1b[2Cb'],
  ['marks in the next text', ['a\u2800', '\u0305\u0305\u2800\u0305', 'b'], 'a\x1b[1C\x1b[1Cb'],
  ['marks over three texts', ['\u2800', '\u0305', '\u0305b'], '\x1b[1Cb'],
  ['one without marks', ['a\u2800b'], 'a\u2800b'],
])('placeholders in %s move the cursor', (_, texts, expected) => {
  let carry = false
  const written = texts.map((text) => {
    const rewritten = rewriteImagePlaceholders(text, carry)
    carry = rewritten.carry
    return rewritten.text
  })
  expect(written.join('')).toBe(expected)
})

test.each([
  ['inline=1;width=3;height=2', '\x1b[3X\x1b[1B\x1b[3X\x1b[1A'],
  ['width=3;height=1', '\x1b[3X'],
  ['width=30px;height=2', ''],
  ['height=2', ''],
])('the box of %s is blanked', (args, sequence) => {
  expect(clearIipBox(args)).toBe(sequence)
})

test.each([
  [
    [800, 400, 200, 200, 1],
    [200, 100],
  ],
  [
    [800, 400, 200, 200, 0],
    [200, 200],
  ],
  [
    [10, 10, 40, 20, 1],
    [20, 20],
  ],
  [[800, 400, 200, 0, 1], undefined],
] as const)('%s fits as %s', ([width, height, boxWidth, boxHeight, ratio], size) => {
  expect(fitIipBox(width, height, boxWidth, boxHeight, ratio)).toEqual(size)
})

test('the files of the last 32 pictures stay at hand, and no picture is drawn huge', () => {
  const storage = {
    _lastId: 0,
    addImage() {
      this._lastId++
    },
  }
  const handler = {
    _header: { width: '20', height: '20', preserveAspectRatio: 1 },
    _metrics: { mime: 'image/jpeg' },
    _dec: { data8: new Uint8Array([1, 2]) },
    _renderer: { dimensions: { css: { cell: { width: 10, height: 20 }, canvas: { width: 800, height: 480 } } } },
    _dim: (size: string, _total: number, cell: number) => Number(size) * cell,
    _resize: (): [number, number] => [1, 1],
  }
  const originals = new Map<number, Blob>()
  fitImagesIntoBox({ _handlers: new Map([['iip', handler]]), _storage: storage }, originals)
  const resize = handler._resize as (w: number, h: number) => [number, number]
  for (let n = 0; n < 33; n++) {
    expect(resize(800, 400)).toEqual([200, 100])
    storage.addImage()
  }
  expect([originals.size, originals.has(1), originals.get(33)?.type]).toEqual([32, false, 'image/jpeg'])
  storage.addImage()
  expect(originals.has(34)).toBe(false)

  handler._header = { width: '1', height: '819200', preserveAspectRatio: 0 }
  expect(resize(1, 1)[1]).toBe(8192)
  handler._header = { width: '400', height: '200', preserveAspectRatio: 0 }
  expect(resize(1, 1)).toEqual([2000, 2000])
})

// The emulator without a window takes no pictures: what is around them works all the same.
beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue())

async function terminalWithImages(answersAsIterm: boolean) {
  const term = new headless.Terminal({ cols: 20, rows: 10, allowProposedApi: true }) as unknown as Terminal
  const sent: string[] = []
  term.onData((data) => sent.push(data))
  const images = installTerminalImages(term, () => answersAsIterm)
  return { term, sent, images, write: (text: string) => new Promise<void>((done) => term.write(text, done)) }
}

test('only Claude Code hears of a terminal that shows pictures', async () => {
  const claude = await terminalWithImages(true)
  await claude.write('\x1b[>q\x1b[>0q\x1b[>1q')
  expect(claude.sent).toEqual(['\x1bP>|iTerm2 3.6.0 (YeltoCode)\x1b\\', '\x1bP>|iTerm2 3.6.0 (YeltoCode)\x1b\\'])
  const codex = await terminalWithImages(false)
  await codex.write('\x1b[>q')
  expect(codex.sent.join('')).not.toContain('iTerm2')
})

const PICTURE = '\x1b]1337;File=inline=1;width=4;height=5:AAAA\x07'

test.each([
  ['within the screen', 2, PICTURE.length],
  ['that reaches below it', 8, PICTURE.length],
  ['whose sequence is cut behind its first character', 2, 1],
  ['whose sequence is cut within its size', 2, PICTURE.indexOf('idth')],
])('a box %s is blanked and the cursor stays', async (_, row, cut) => {
  const { term, write } = await terminalWithImages(true)
  await write(`${'x'.repeat(20 * 10)}\x1b[${row + 1};3H${PICTURE.slice(0, cut)}`)
  await write(PICTURE.slice(cut))
  const { cursorX, cursorY } = term.buffer.active
  expect([cursorX, cursorY]).toEqual([2, row])
  expect(term.buffer.active.getLine(row)?.translateToString()).toBe(`xx    ${'x'.repeat(14)}`)
  expect(term.buffer.active.getLine(row - 1)?.translateToString()).toBe('x'.repeat(20))
})

test('the layer of pictures lets the text through', () => {
  expect(imageLayerContextAttrs({ desynchronized: true, x: 1 })).toEqual({ desynchronized: false, alpha: true, x: 1 })
  expect(imageLayerContextAttrs(undefined)).toBeUndefined()
})

test('the viewer shows one picture at a time, says why one is missing, and closes by Escape', async () => {
  const imageRead = vi.fn(async () => ({ ok: false as const, error: 'Файл больше 50 МБ' }))
  fakeBridge({ imageRead, clipboardWrite: () => Promise.reject(new Error('буфер занят')) })
  await act(async () => openImageLightbox('/work/a b.png'))
  expect(document.querySelector('[role=status]')?.textContent).toBe('Файл больше 50 МБ')
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Копировать путь"]')?.click())
  const refusal = document.querySelector('[role=alertdialog]')
  expect(refusal?.textContent).toContain('буфер занят')
  await act(async () => refusal?.querySelector('button')?.click())
  const source = await terminalImageUrl({ blob: new Blob(['x'], { type: 'image/png' }) })
  await act(async () => openImageLightbox('Картинка', source))
  expect(document.querySelectorAll('.lightbox')).toHaveLength(1)
  expect(document.querySelector('img')?.src).toBe('data:image/png;base64,eA==')
  const key = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
  await act(async () => document.body.dispatchEvent(key))
  expect(document.querySelector('.lightbox')).toBeNull()
  expect(key.defaultPrevented).toBe(true)
})
