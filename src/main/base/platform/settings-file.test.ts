import { mkdirSync, mkdtempSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { defaults } from '#shared/programs/settings'
import { whileReadOnly } from '../../../../tests/read-only.ts'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createSettingsFile } from './settings-file.ts'
import { filesWithSecret, testKeychain } from './test-keychain.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  removeFolder(folder)
})

const open = (keychain = testKeychain()) => createSettingsFile({ folder, keychain })
const put = (name: string, text: string) => writeFileSync(join(folder, name), text)
const text = (name = 'settings.json') => readFileSync(join(folder, name), 'utf8')
const stored = (name?: string) => JSON.parse(text(name))
const brokenCopies = () =>
  readdirSync(folder)
    .filter((name) => /^settings\.json\.broken-\d{13}$/.test(name))
    .map((name) => text(name))

describe('settings file', () => {
  it('says what to do when its folder is read-only', async () => {
    const saved = whileReadOnly(folder, () => open().saveSettings({ fontSize: 17 }))
    await expect(saved).rejects.toThrow('Не удалось записать settings.json. Проверьте место на диске и права доступа.')
  })

  it('is created by the first save, with every key that has a value', async () => {
    const file = open()
    expect(await file.loadSettings()).toStrictEqual(defaults)
    expect(readdirSync(folder)).toEqual([])
    await file.saveSettings({ fontSize: 17, shell: 'zsh' })
    expect(Object.keys(stored()).slice(0, 2)).toEqual(['shell', 'claudeCmd'])
    await file.saveSettings({ shell: '' })
    expect(stored()).not.toHaveProperty('shell')
    expect(stored('settings.json.bak')).toMatchObject({ shell: 'zsh', fontSize: 17 })
    expect(readdirSync(folder).sort()).toEqual(['settings.json', 'settings.json.bak'])
  })

  const good = '{"fontSize": 17, "future": [1]}'
  it.each<[main: string | undefined, backup: string | undefined, fontSize: number, recovery?: 'bak' | 'defaults']>([
    [undefined, undefined, 13],
    [undefined, good, 13],
    [good, undefined, 17],
    [`\ufeff${good}`, '{"fontSize": 20}', 17],
    ['[]', good, 17, 'bak'],
    ['{"fontSize": 2', good, 17, 'bak'],
    ['null', good, 17, 'bak'],
    [' \n', good, 17, 'bak'],
    ['[]', undefined, 13, 'defaults'],
    ['[]', '{"fontSize', 13, 'defaults'],
    ['\0\0\0\0', '', 13, 'defaults'],
  ])('survives %j with the backup %j', async (main, backup, fontSize, recovery) => {
    if (main !== undefined) put('settings.json', main)
    if (backup !== undefined) put('settings.json.bak', backup)
    const file = open()
    expect(await file.loadSettings()).toMatchObject({ fontSize })
    expect(file.settingsRecoveryState()).toBe(recovery)
    if (main !== undefined) expect(text()).toBe(main)
    expect(brokenCopies()).toEqual(recovery && main?.trim() ? [main] : [])
    const keptBackup = readdirSync(folder).filter((name) => name.startsWith('settings.json.bak.broken-'))
    expect(keptBackup).toHaveLength(recovery === 'defaults' && backup ? 1 : 0)

    await file.saveSettings({ themeId: 'x' })
    expect(stored()).toMatchObject({ fontSize, themeId: 'x' })
    expect(stored().future).toEqual(fontSize === 17 ? [1] : undefined)
    if (recovery && backup !== undefined) expect(text('settings.json.bak')).toBe(backup)
  })

  it('keeps the changes of all processes and the keys of other builds', async () => {
    put('settings.json', '{"future": {"a": 1}, "fontSize": 15}')
    const [one, two] = [open(), open()]
    await Promise.all([one.loadSettings(), two.loadSettings()])
    await Promise.all([
      one.saveSettings({ themeId: 'x' }),
      two.saveSettings({ soundId: 'gong' }),
      one.saveSettings({ sessionBridge: { autoSync: true } }),
      two.saveSettings({ sessionBridge: { maxCarryMessages: 50 } }),
      two.saveSettings({ hotkeys: { x: 'Ctrl+K' } }),
    ])
    expect(stored()).toMatchObject({
      future: { a: 1 },
      fontSize: 15,
      themeId: 'x',
      soundId: 'gong',
      hotkeys: { x: 'Ctrl+K' },
      sessionBridge: { autoSync: true, maxCarryMessages: 50, keepRaw: true },
    })
    expect(Object.keys(stored())[0]).toBe('future')
  })

  it('keeps what an editor spoiled while the application runs', async () => {
    const file = open()
    await file.saveSettings({ fontSize: 20 })
    put('settings.json', '{"fontSize": 21,}')
    expect(await file.saveSettings({ themeId: 'x' })).toMatchObject({ fontSize: 20, themeId: 'x' })
    expect(brokenCopies()).toEqual(['{"fontSize": 21,}'])
  })

  it.each([
    ['without a name', '', 4],
    ['with its name', String(2 ** 30), 4],
    ['with a number that lives again', String(process.pid), 3600],
  ])('goes on after a lock that a killed process left %s', async (_, owner, secondsOld) => {
    put('settings.json.lock', owner)
    const time = Date.now() / 1000 - secondsOld
    utimesSync(join(folder, 'settings.json.lock'), time, time)
    await open().saveSettings({ fontSize: 20 })
    expect(readdirSync(folder)).toEqual(['settings.json'])
  })

  it('never replaces a file that it cannot read', async () => {
    mkdirSync(join(folder, 'settings.json'))
    put('settings.json.bak', good)
    const file = open()
    const refusal = 'Не удалось прочитать настройки. Проверьте доступ к файлу и повторите загрузку.'
    await expect(file.loadSettings()).rejects.toThrow(refusal)
    await expect(file.saveSettings({ themeId: 'x' })).rejects.toThrow(refusal)
    expect(readdirSync(folder)).toEqual(['settings.json', 'settings.json.bak'])
    removeFolder(join(folder, 'settings.json'))
    expect(await file.saveSettings({ themeId: 'x' })).toMatchObject({ themeId: 'x' })
  })
})

describe('speech key', () => {
  const secret = 'sek-12345'

  it('is sealed in the file and opened at the next start', async () => {
    await open().saveSettings({ yeltVoiceKey: ` ${secret} ` })
    const next = open()
    expect(await next.loadSettings()).toMatchObject({ yeltVoiceKey: secret })
    await next.saveSettings({ fontSize: 20 })
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: secret, fontSize: 20 })
    expect(filesWithSecret(folder, secret)).toEqual([])
    await next.saveSettings({ yeltVoiceKey: '' })
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: '' })
  })

  it('leaves the plain form of older builds, also in the backup', async () => {
    put('settings.json', JSON.stringify({ yeltVoiceKey: secret, yeltVoiceKeySealed: 'b2xk' }))
    const file = open()
    expect(await file.loadSettings()).toMatchObject({ yeltVoiceKey: secret })
    await file.saveSettings({ fontSize: 20 })
    expect(filesWithSecret(folder, secret)).toEqual([])
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: secret })
  })

  it('lasts for the process without a keychain, and a locked keychain costs no stored key', async () => {
    await open().saveSettings({ yeltVoiceKey: secret })
    const keychain = testKeychain(false)
    const file = open(keychain)
    expect(await file.loadSettings()).toMatchObject({ yeltVoiceKey: '' })
    await file.saveSettings({ fontSize: 20 })
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: secret })

    await file.saveSettings({ yeltVoiceKey: 'other-678' })
    expect(await file.loadSettings()).toMatchObject({ yeltVoiceKey: 'other-678' })
    expect(filesWithSecret(folder, 'other-678')).toEqual([])
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: '' })
    keychain.unlocked = true
    await file.saveSettings({ fontSize: 21 })
    expect(await open().loadSettings()).toMatchObject({ yeltVoiceKey: 'other-678' })
  })
})
