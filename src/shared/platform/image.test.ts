import { mkdirSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readImageData } from './image.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'image-'))
  const picture = sharp({ create: { width: 400, height: 300, channels: 3, background: '#3366cc' } })
  await picture.clone().png().toFile(join(folder, 'wide.png'))
  await picture.clone().withMetadata({ orientation: 6 }).jpeg().toFile(join(folder, 'turned.JPG'))
  const photo = await picture.clone().jpeg().toBuffer()
  photo[photo.lastIndexOf(Buffer.from([0xff, 0xda])) + 12] = 0 // as some phones write it
  writeFileSync(join(folder, 'phone.jpg'), photo)
  writeFileSync(join(folder, 'broken.png'), 'no picture')
  writeFileSync(join(folder, 'drawing.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>')
  mkdirSync(join(folder, 'folder.png'))
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test.each([
  ['wide.png', 200, { w: 400, h: 300 }, [200, 150], 'png'],
  ['wide.png', 1000, { w: 400, h: 300 }, [400, 300], 'png'],
  ['turned.JPG', 200, { w: 300, h: 400 }, [150, 200], 'png'],
  ['turned.JPG', 200, { w: 300, h: 400 }, [150, 200], 'jpeg'],
  ['phone.jpg', 200, { w: 400, h: 300 }, [200, 150], 'jpeg'],
] as const)('%s within %i px', async (name, maxPx, own, [width, height], format) => {
  const answer = await readImageData(` ${join(folder, name)} `, maxPx, format === 'jpeg' ? format : undefined)
  expect(answer).toMatchObject({ ok: true, ...own })
  const [head, body] = (answer as { dataUrl: string }).dataUrl.split(',')
  expect(head).toBe(`data:image/${format};base64`)
  expect(await sharp(Buffer.from(body!, 'base64')).metadata()).toMatchObject({ width, height, format })
})

test.each([
  ['turned.JPG', 0, 'data:image/jpeg;base64,'],
  ['drawing.svg', 100, 'data:image/svg+xml;base64,PHN2'],
  ['broken.png', 100, 'data:image/png;base64,bm8g'],
])('%s is answered as it lies on disk', async (name, maxPx, start) => {
  const answer = await readImageData(join(folder, name), maxPx)
  expect(answer).toEqual({ ok: true, dataUrl: expect.stringContaining(start) })
})

test.each([
  ['', 'пустой путь'],
  ['//server/a.png', 'сетевые пути не открываем'],
  ['/etc/passwd', 'не изображение'],
  ['/none/a.png', 'файл не найден'],
])('%s is refused', async (path, error) => {
  expect(await readImageData(path, 0)).toEqual({ ok: false, error })
})

test('a folder is no picture', async () => {
  expect(await readImageData(join(folder, 'folder.png'), 0)).toEqual({ ok: false, error: 'не файл' })
})
