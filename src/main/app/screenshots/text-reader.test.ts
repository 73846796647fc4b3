import { expect, test, vi } from 'vitest'
import { recognize } from '#main/base/ocr'
import type { Shot } from './frames.ts'
import { createTextReader } from './text-reader.ts'

vi.mock('#main/base/ocr', () => ({
  ocrAvailable: async () => true,
  recognize: vi.fn(async (_path: string, signal: AbortSignal) => ({ ok: !signal.aborted, blocks: [] })),
}))

test('the last region that was asked for is read, although a larger one before it is cut out later', async () => {
  const [width, height] = [3000, 2000]
  const img = { width, height, pixels: new Uint8Array(width * height * 3).map((_, at) => (at * at) % 251) }
  const frame = { displayId: 0, img, physW: width, physH: height, sx: 1, sy: 1 }
  const geoms = [{ id: 0, bounds: { x: 0, y: 0, w: width, h: height }, sx: 1, sy: 1 }]
  const shot: Shot = { frames: new Map([[0, frame]]), geoms, displayId: 0 }
  const { readText } = createTextReader()
  const answers = await Promise.all([
    readText({ x: 0, y: 0, w: width, h: height }, shot),
    readText({ x: 0, y: 0, w: 20, h: 20 }, shot),
  ])
  expect(answers.map((answer) => answer?.ok)).toEqual([false, true])
  expect(recognize).toHaveBeenCalledTimes(2)
})
