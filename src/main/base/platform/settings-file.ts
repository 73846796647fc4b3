import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { isRecord, parsedOrNothing, serialQueue } from '#shared/base'
import { isMissing, readTextRetry, sweepAtomicTemps, withFileLock, writeJsonAtomic } from '#shared/platform'
import type { SettingsChange } from '#shared/programs/settings'
import { type AppSettings, asSessionBridge, normalizeSettings, SETTINGS_KEYS } from '#shared/programs/settings'
import type { JsonObject } from './json-object.ts'
import { openText, sealText } from './sealing.ts'

/** The JSON field of the encrypted speech key; `yeltVoiceKey` is never written in plain text. */
const SEALED_KEY = 'yeltVoiceKeySealed'
const NOT_EXTRA = new Set<string>([...SETTINGS_KEYS, SEALED_KEY])

const NO_ACCESS = 'Не удалось прочитать настройки. Проверьте доступ к файлу и повторите загрузку.'

const NOT_WRITTEN = 'Не удалось записать settings.json. Проверьте место на диске и права доступа.'

export interface SettingsFile {
  settingsPath(): string
  /** Reads the file again each time; rejects only when it is there and cannot be read. */
  loadSettings(): Promise<AppSettings>
  /** Merges the change into what the file holds now and resolves with the complete new settings. */
  saveSettings(change: SettingsChange): Promise<AppSettings>
  /** How a load of this process got past a damaged file: with the backup, or with the defaults. */
  settingsRecoveryState(): 'bak' | 'defaults' | undefined
  /** Resolves when no save is under way. */
  settled(): Promise<void>
}

/** The settings of one profile in `settings.json` of its user-data folder. */
export function createSettingsFile({ folder, keychain }: { folder: string; keychain: Keychain }): SettingsFile {
  const path = join(folder, 'settings.json')
  let current: AppSettings | undefined
  /** Keys of other builds, which go back into the file as they came. */
  let extra: JsonObject = {}
  let sealedKey: string | undefined
  /** The speech key while no keychain can seal it: it lasts as long as the process. */
  let unsealedKey = ''
  let recovery: 'bak' | 'defaults' | undefined
  let keptDamage: string | undefined
  const saves = serialQueue()

  const adopt = (file: JsonObject): AppSettings => {
    const { yeltVoiceKey: plainKey, [SEALED_KEY]: sealed } = file
    // A plain key comes from an older build, which wrote it after the sealed one.
    sealedKey = typeof sealed === 'string' && !plainKey ? sealed : undefined
    extra = Object.fromEntries(Object.entries(file).filter(([key]) => !NOT_EXTRA.has(key)))
    const yeltVoiceKey = unsealedKey || (sealedKey ? openText(keychain, sealedKey) : plainKey)
    current = normalizeSettings({ ...file, yeltVoiceKey })
    return current
  }

  /** Nothing when there is no file. */
  const readText = async (): Promise<string | undefined> => {
    try {
      return await readTextRetry(path)
    } catch (error) {
      if (isMissing(error)) return undefined
      throw new Error(NO_ACCESS, { cause: error })
    }
  }

  const keepDamaged = async (file: string, text: string) => {
    if (!text.trim()) return
    await copyFile(file, `${file}.broken-${Date.now()}`).catch(() => {
      // on a full disk the recovery itself matters more
    })
  }

  const readBackup = async (): Promise<JsonObject | undefined> => {
    const backup = `${path}.bak`
    try {
      const text = await readTextRetry(backup)
      const file = parseSettingsText(text)
      if (!file) await keepDamaged(backup, text)
      return file
    } catch {
      return undefined // there is no usable backup
    }
  }

  const loadSettings = async (): Promise<AppSettings> => {
    void sweepAtomicTemps(path)
    const text = await readText()
    if (text === undefined) {
      sealedKey = undefined
      current = normalizeSettings({ yeltVoiceKey: unsealedKey })
      return current
    }
    const file = parseSettingsText(text)
    if (file) return adopt(file)

    console.error('[settings] settings.json нечитаем — пробуем settings.json.bak, копия порчи в settings.json.broken')
    await keepDamaged(path, text)
    keptDamage = text
    const backup = await readBackup()
    recovery = backup ? 'bak' : 'defaults'
    return adopt(backup ?? {})
  }

  const seal = (key: string): string | undefined => {
    if (!key || !keychain.available()) return undefined
    try {
      return sealText(keychain, key)
    } catch (error) {
      console.error('[settings] ключ озвучки не запечатан, он действует до выхода:', error)
      return undefined
    }
  }

  const save = async (change: SettingsChange): Promise<AppSettings> => {
    // The file decides, not the memory: another process or the user's editor may have changed it since.
    const text = await readText()
    const previous = text === undefined ? undefined : parseSettingsText(text)
    const base = previous ? adopt(previous) : (current ?? (await loadSettings()))
    if (text !== undefined && !previous && text !== keptDamage) await keepDamaged(path, text)

    const next = normalizeSettings({
      ...base,
      ...change,
      sessionBridge: asSessionBridge(change.sessionBridge, base.sessionBridge),
    })
    const { yeltVoiceKey, ...open } = next
    // An untouched key stays as it is sealed, even when the keychain cannot open it today.
    const sealed = sealedKey && !('yeltVoiceKey' in change) ? sealedKey : seal(yeltVoiceKey)
    await writeJsonAtomic(path, { ...extra, [SEALED_KEY]: sealed, ...open }, { backup: false }).catch((cause) => {
      throw new Error(NOT_WRITTEN, { cause })
    })
    if (previous) await writeBackup(previous)

    sealedKey = sealed
    unsealedKey = sealed ? '' : yeltVoiceKey
    current = next
    return next
  }

  const writeBackup = async ({ yeltVoiceKey: _, ...previous }: JsonObject) => {
    await writeJsonAtomic(`${path}.bak`, previous, { backup: false }).catch(() => {
      // the older backup stays, and the save itself has succeeded
    })
  }

  return {
    settingsPath: () => path,
    loadSettings,
    saveSettings(change) {
      const own = structuredClone(change)
      const saved = saves.run(() => withFileLock(path, () => save(own)).catch(explainLockFailure))
      saved.catch((error) => console.error('[settings] не удалось сохранить settings.json:', error))
      return saved
    },
    settingsRecoveryState: () => recovery,
    settled: saves.settled,
  }
}

/** The lock file is the first thing that a read-only folder refuses. Errors of the save have a message already. */
function explainLockFailure(error: NodeJS.ErrnoException): never {
  throw error.syscall ? new Error(NOT_WRITTEN, { cause: error }) : error
}

function parseSettingsText(text: string): JsonObject | undefined {
  const value = parsedOrNothing(text)
  return isRecord(value) ? value : undefined
}
