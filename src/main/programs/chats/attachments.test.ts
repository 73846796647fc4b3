import { mkdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import sharp from 'sharp'
import { beforeEach, expect, test } from 'vitest'
import { stageAttachments } from './attachments.ts'
import { createDataFolder } from './testing.ts'

let dir: string
beforeEach(() => {
  dir = createDataFolder()
})

const MIB = 1024 * 1024
const stage = (...paths: string[]) => stageAttachments(join(dir, 'chat'), paths)

/** A number makes an empty file of that size. */
function file(name: string, content: string | Buffer | number = '') {
  const path = join(dir, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof content === 'number' ? '' : content)
  if (typeof content === 'number') truncateSync(path, content)
  return path
}

test('a picture is scaled down, and its copy is what the program gets, told of the original', async () => {
  const wide = sharp({ create: { width: 4000, height: 1000, channels: 3, background: 'red' } })
  const photo = file('снимок.JPG', await wide.jpeg().toBuffer())
  const { refs, blocks, imagePaths, originals } = await stage(photo, file('a.md'))
  const copy = readFileSync(imagePaths[0]!)
  expect(await sharp(copy).metadata()).toMatchObject({ width: 2000, height: 500 })
  expect(originals).toEqual([`[вложение: снимок.JPG, картинка, путь ${photo}]`])
  // Sent again, the agent is to hear of the original once more.
  const ref = { name: 'снимок.JPG', path: imagePaths[0], mime: 'image/jpeg', size: copy.length, source: photo }
  expect(refs[0]).toEqual(ref)
  expect(blocks[0]).toEqual({
    type: 'image',
    source: { type: 'base64', media_type: 'image/jpeg', data: copy.toString('base64') },
  })
})

test.each([
  { name: 'an empty one', content: '', sent: '' },
  { name: 'a long one', content: 'я'.repeat(450_000), sent: `${'я'.repeat(204_800)}\n… (файл обрезан)` },
  {
    name: 'one cut inside an emoji',
    content: `${'x'.repeat(204_799)}🙂`,
    sent: `${'x'.repeat(204_799)}\ufffd\n… (файл обрезан)`,
  },
])('of text files, $name goes inline', async ({ content, sent }) => {
  const path = file('a:b?.svg', content)
  const { refs, blocks } = await stage(path)
  expect(blocks).toEqual([{ type: 'text', text: `<file name="a_b_.svg" path="${path}">\n${sent}\n</file>` }])
  expect(readFileSync(refs[0]!.path, 'utf8')).toBe(sent)
})

test.each([
  ['Excel', Buffer.from([0xc3, 0xee, 0xf0, 0xee, 0xe4, 0x3b])],
  ['PowerShell', Buffer.from('\ufeffошибка', 'utf16le')],
])('a text as %s writes it is left to the program, and kept as it is', async (_, content) => {
  const path = file('отчёт.csv', content)
  const { refs, blocks } = await stage(path)
  expect(blocks).toMatchObject([{ text: expect.stringContaining(`путь ${path}]`) }])
  expect(readFileSync(refs[0]!.path)).toEqual(readFileSync(path))
})

test('several long texts are not all sent along: the model could take none of them', async () => {
  const [log, other, note] = [file('a.log', 'a'.repeat(150_000)), file('b.log', 'b'.repeat(150_000)), file('c.md', 'c')]
  const { blocks } = await stage(log, other, note)
  expect(blocks).toMatchObject([
    { text: expect.stringContaining('aaa') },
    { text: `[вложение: b.log, application/octet-stream, 150000 байт, путь ${other}]` },
    { text: expect.stringContaining('c\n</file>') },
  ])
})

test('other files and folders are named by their path, and copied unless they are huge', async () => {
  const [secret, huge] = [file('.env', 'A=1'), file('big.zip', 60 * MIB)]
  const { refs, blocks } = await stage(secret, huge, dir)
  expect(blocks).toMatchObject([
    { text: `[вложение: .env, application/octet-stream, 3 байт, путь ${secret}]` },
    { text: `[вложение: big.zip, application/octet-stream, ${60 * MIB} байт, не скопирован, путь ${huge}]` },
    { text: `[вложение: ${basename(dir)}, папка, путь ${dir}]` },
  ])
  expect(refs.map(({ path }) => dirname(path))).toEqual([join(dir, 'chat', 'attachments'), dir, dirname(dir)])
})

test('a turn that is sent again names its files as the first time', async () => {
  const [first] = (await stage(file('план-1.md', 'текст'))).refs
  expect((await stage(first!.path)).refs).toMatchObject([{ name: 'план-1.md' }])
})

test('bad files become warnings, and files of one name get a copy each', async () => {
  const namesakes = Array.from({ length: 8 }, (_, index) => file(`${index}/a.txt`, `${index}`))
  const pictures = [file('a.png', 60 * MIB), file('b.png', 'не картинка')]
  const { refs, warnings } = await stage(' ', '/dev/null', join(dir, 'нет'), ...pictures, ...namesakes)
  expect(warnings).toEqual([
    'вложений больше 10 — лишние пропущены',
    'null: не файл',
    'нет: такого файла или папки нет',
    'a.png: картинка слишком большая',
    'b.png: картинка не прочиталась',
  ])
  expect(refs.map(({ path }) => readFileSync(path, 'utf8')).join('')).toBe('012345')
})
