import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Dialogs } from '#desktop'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createBackgrounds } from './backgrounds.ts'
import { createSounds } from './sounds.ts'

let folder: string
let chosen: string | undefined
const dialogs = { openFile: async () => chosen } as unknown as Dialogs
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'media-'))
})
afterEach(() => removeFolder(folder))

const choose = (name: string, bytes: Uint8Array | string = 'x') => {
  chosen = join(folder, name)
  writeFileSync(chosen, bytes)
  return chosen
}
const bytesOf = (url: string | null) => Buffer.from(url!.slice(url!.indexOf(',') + 1), 'base64')

describe('sounds', () => {
  it('imports, plays and deletes', async () => {
    const sounds = createSounds({ folder, dialogs })
    chosen = undefined
    expect(await sounds.importSound()).toBeNull()
    choose('мой\t звук  .MP3', 'abc')
    const result = await sounds.importSound()
    if (!result?.ok) throw new Error(result?.error)
    expect(result.sound).toEqual({ id: expect.stringMatching(/^s[0-9a-z]{8}[0-9a-f]{6}$/), name: 'мой звук' })
    expect(await sounds.listSounds()).toEqual([result.sound])
    expect(readdirSync(join(folder, 'sounds'))).toContain(`${result.sound.id}.mp3`)
    expect(await sounds.readSoundData(result.sound.id)).toBe('data:audio/mpeg;base64,YWJj')
    await sounds.deleteSound('unknown')
    await sounds.deleteSound(result.sound.id)
    expect(await sounds.listSounds()).toEqual([])
    expect(readdirSync(join(folder, 'sounds'))).toEqual(['index.json', 'index.json.bak'])
  })

  it('refuses other formats and large files', async () => {
    const sounds = createSounds({ folder, dialogs })
    choose('a.exe')
    expect(await sounds.importSound()).toEqual({ ok: false, error: 'Формат не поддерживается' })
    const large = choose('a.wav')
    rmSync(large)
    const error = 'Файл не добавлен: такого файла или папки нет'
    expect(await sounds.importSound()).toEqual({ ok: false, error })
    writeFileSync(large, '')
    truncateSync(large, 8 * 1024 * 1024 + 1)
    expect(await sounds.importSound()).toEqual({ ok: false, error: 'Файл больше 8 МБ' })
    truncateSync(large, 8 * 1024 * 1024)
    expect(await sounds.importSound()).toMatchObject({ ok: true })
  })

  it('keeps every one of several imports, and all but the last when its manifest is damaged', async () => {
    const sounds = createSounds({ folder, dialogs })
    choose('a.wav')
    await Promise.all([sounds.importSound(), sounds.importSound(), sounds.importSound()])
    expect(await sounds.listSounds()).toHaveLength(3)
    const manifest = join(folder, 'sounds', 'index.json')
    vi.spyOn(console, 'error').mockReturnValue()
    vi.spyOn(console, 'warn').mockReturnValue()
    writeFileSync(manifest, '{"items": [')
    expect(await sounds.listSounds()).toHaveLength(2)
    expect(await sounds.importSound()).toMatchObject({ ok: true })
    expect(await sounds.listSounds()).toHaveLength(3)
    rmSync(manifest)
    mkdirSync(manifest)
    expect(await sounds.importSound()).toMatchObject({ ok: false, error: expect.stringContaining('не читается') })
  })

  it('never reads outside its folder', async () => {
    const sounds = createSounds({ folder, dialogs })
    choose('secret.wav')
    await sounds.importSound()
    const items = [{ id: 'x', name: 'x', file: '../secret.wav' }]
    writeFileSync(join(folder, 'sounds', 'index.json'), JSON.stringify({ items }))
    expect(await sounds.readSoundData('x')).toBeNull()
  })
})

describe('backgrounds', () => {
  it('reduces pictures for the pages', async () => {
    const backgrounds = createBackgrounds({ folder, dialogs })
    const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
    const grain = sharp({ create: { width: 400, height: 300, channels: 3, background: '#000', noise } })
    choose(
      'photo.jpg',
      await sharp(await grain.png().toBuffer())
        .resize(4000)
        .jpeg()
        .toBuffer(),
    )
    const result = await backgrounds.importBackground()
    if (!result?.ok) throw new Error(result?.error)
    expect(result.background).toMatchObject({ name: 'photo', w: 4000, h: 3000 })
    const { id } = result.background
    const full = await backgrounds.readBackgroundData(id)
    expect(await sharp(bytesOf(full)).metadata()).toMatchObject({ format: 'jpeg', width: 2560, height: 1920 })
    const thumb = await backgrounds.readBackgroundThumb(id)
    expect(thumb!.length).toBeLessThan(120 * 1024)
    expect(await sharp(bytesOf(thumb)).metadata()).toMatchObject({ width: 320, height: 240 })
    await backgrounds.deleteBackground(id)
    expect(await backgrounds.readBackgroundData(id)).toBeNull()
  })

  it('hands over what the decoder does not know', async () => {
    const backgrounds = createBackgrounds({ folder, dialogs })
    choose('odd.avif', 'abc')
    const result = await backgrounds.importBackground()
    if (!result?.ok) throw new Error(result?.error)
    expect(result.background).toEqual({ id: expect.stringMatching(/^b/), name: 'odd' })
    expect(await backgrounds.readBackgroundData(result.background.id)).toBe('data:image/avif;base64,YWJj')
  })
})
