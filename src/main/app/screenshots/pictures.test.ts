import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Display } from '#desktop'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { commit as commitUnless, writeCropForOcr } from './commit.ts'
import { captureAll, type Frames, peek, type Shot } from './frames.ts'
import { dipRectToPx, displayForPoint, geomOf } from './geometry.ts'
import { CHANNELS, isLikelyProtected, type Picture, pixelHex } from './picture.ts'

const display = (id: number, x: number, width: number, height: number, scaleFactor = 1): Display => {
  const bounds = { x, y: 0, width, height }
  return { id, bounds, workArea: bounds, scaleFactor, primary: id === 0 }
}

/** Every pixel tells its place: red the column, green the row, blue the display. */
function picture(width: number, height: number, blue = 0): Picture {
  const pixels = new Uint8Array(width * height * CHANNELS)
  for (let at = 0; at < width * height; at++) pixels.set([at % width, Math.floor(at / width), blue], at * CHANNELS)
  return { width, height, pixels }
}

/** Two displays side by side; the second has twice as many pixels. */
async function twoDisplays() {
  const displays = [display(0, 0, 100, 80), display(1, 100, 50, 40, 2)]
  const pictures = [
    { displayId: 0, ...picture(100, 80, 10) },
    { displayId: 1, ...picture(100, 80, 20) },
  ]
  const frames: Frames = await captureAll({ capture: async () => pictures }, displays)
  return { frames, geoms: displays.map((each) => geomOf(each, frames.get(each.id)?.img)) }
}

const clipboard = { writeImage: vi.fn(async (_png: Uint8Array, _text?: string) => {}) }
type Order = Parameters<typeof commitUnless>[0]
const commit = async (order: Order, shot: Shot) => (await commitUnless(order, shot, clipboard, () => false))!
const rawOf = async (png: Uint8Array) => new Uint8Array(await sharp(png).removeAlpha().raw().toBuffer())

test('regions that share an edge on the screen share it in the picture, and none leaves it', () => {
  const geom = geomOf(display(0, 10, 100, 100, 1.5))
  const left = dipRectToPx({ x: 10, y: 0, w: 33.4, h: 10 }, geom)
  const right = dipRectToPx({ x: 43.4, y: 0, w: 500, h: 10 }, geom)
  expect([left.x + left.w, right.x + right.w]).toEqual([right.x, 150])
  expect(dipRectToPx({ x: 500, y: 0, w: 10, h: 10 }, geom).w).toBe(0)
  expect(geomOf(display(0, 0, 1280, 800, 1.5), { width: 1280, height: 800 }).sx).toBe(1)
})

test.each([
  [{ x: 99, y: 79 }, 0],
  [{ x: 100, y: 0 }, 1],
  [{ x: 170, y: 60 }, 1],
  [{ x: -5, y: 0 }, 0],
])('the point %j belongs to the display %i', async (point, id) => {
  expect(displayForPoint(point, (await twoDisplays()).geoms)?.id).toBe(id)
})

test('an empty capture is tried again, and one that hangs fails', async () => {
  const shown = [display(0, 0, 100, 80)]
  const capture = vi.fn(async () => [{ displayId: 0, ...picture(100, 80) }]).mockResolvedValueOnce([])
  expect((await captureAll({ capture }, shown)).size).toBe(1)
  const never = { capture: () => new Promise<never>(() => {}) }
  await expect(captureAll(never, shown, { timeoutMs: 5 })).rejects.toThrow('5 мс')
})

test('the magnifier stays within the picture and tells the colour', async () => {
  const { frames } = await twoDisplays()
  expect(await peek(frames, 0, 99, 0)).toMatchObject({ width: 33, height: 33, hex: '#63000a' })
  expect(await peek(frames, 0, 5, 5, 60)).toMatchObject({ width: 100, height: 80 })
  expect(await peek(frames, 7, 0, 0)).toBeNull()
  expect(pixelHex(picture(3, 3), -9, 9)).toBe('#000200')
})

test('a picture counts as protected when more than 98 % of it is black', () => {
  const black = { width: 1600, height: 16, pixels: new Uint8Array(1600 * 16 * CHANNELS) }
  const lighten = (x: number) => black.pixels.fill(1, x * CHANNELS, x * CHANNELS + 1)
  lighten(0)
  expect(isLikelyProtected(black)).toBe(true)
  lighten(16)
  expect(isLikelyProtected(black)).toBe(false)
})

test('a region is cut exactly, and its file is for the user alone', async () => {
  const data = mkdtempSync(join(tmpdir(), 'data-'))
  vi.stubEnv('YELTO_DATA_DIR', data)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    removeFolder(data)
  })
  const shot = { ...(await twoDisplays()), displayId: 1 }
  const { path = '', ...rest } = await commit({ sel: { x: 110, y: 10, w: 2, h: 1 }, action: 'file' }, shot)
  expect(rest).toEqual({ width: 4, height: 2, bytes: statSync(path).size })
  expect([...(await rawOf(readFileSync(path))).subarray(0, 6)]).toEqual([20, 20, 20, 21, 20, 20])
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(clipboard.writeImage).not.toHaveBeenCalled()
})

test('what the user saves lies among his pictures, each beside the ones before', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  onTestFinished(() => removeFolder(home))
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  const shot = { ...(await twoDisplays()), displayId: 0 }
  const save = () => commit({ sel: { x: 0, y: 0, w: 5, h: 5 }, action: 'keep' }, shot)
  const paths = [await save(), await save()].map(({ path }) => path)
  expect(readdirSync(join(home, 'Pictures/YeltoCode')).sort()).toEqual(paths.map((path) => basename(path!)).sort())
  expect(new Set(paths).size).toBe(2)
})

test('a region over two displays is one picture in the pixels of the one that asks', async () => {
  const shot = { ...(await twoDisplays()), displayId: 0 }
  const done = await commit({ sel: { x: 98, y: 39, w: 4, h: 2 }, action: 'clipboard', clipboardText: 'т' }, shot)
  expect(done).toEqual({ width: 4, height: 2 })
  const [png, text] = clipboard.writeImage.mock.lastCall!
  expect(text).toBe('т')
  const black = [0, 0, 0]
  const first = [98, 39, 10, 99, 39, 10, 1, 79, 20, 3, 79, 20]
  expect([...(await rawOf(png))]).toEqual([...first, 98, 40, 10, 99, 40, 10, ...black, ...black])
})

test('what the user has drawn over is never replaced by the bare screen', async () => {
  const shot = { ...(await twoDisplays()), displayId: 0 }
  const order = { sel: { x: 0, y: 0, w: 5, h: 5 }, action: 'clipboard' } as const
  await expect(commit({ ...order, pngBase64: 'data:image/png;base64,AAAA' }, shot)).rejects.toThrow('повреждена')
  await expect(commit(order, { ...shot, displayId: 9 })).rejects.toThrow('нет кадра для дисплея 9')
  await expect(commit({ ...order, sel: { x: 0, y: 0, w: 0, h: 5 } }, shot)).rejects.toThrow('пустое')
  expect(await writeCropForOcr({ x: 0, y: 0, w: 0, h: 0 }, shot)).toBeUndefined()
})
