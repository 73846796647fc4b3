import { createEvents } from '#shared/base'
import { type AppSettings, normalizeSettings } from '#shared/programs/settings'

export interface SettingsEvents {
  /** Other settings came into force, from the disk or from a page. */
  changed: [now: AppSettings]
  /** The user changed settings, or his are there only now. Follows `changed`. */
  saved: [now: AppSettings, before: AppSettings]
}

/** The settings that hold now, without a look at the disk: the defaults until the file is read. */
export function createSettingsInForce() {
  const events = createEvents<SettingsEvents>('settings')
  let current = normalizeSettings({})
  let isRead = false

  const adoptLoaded = (loaded: AppSettings) => {
    isRead = true
    current = loaded
    events.emit('changed', loaded)
  }
  const adoptSaved = (saved: AppSettings) => {
    const before = current
    adoptLoaded(saved)
    events.emit('saved', saved, before)
  }
  return {
    current: () => current,
    on: events.on,
    adoptLoaded,
    adoptSaved,
    /** A page could read them, and perhaps the start could not: until now the defaults have held instead of the user's. */
    adoptLate(loaded: AppSettings) {
      if (!isRead) adoptSaved(loaded)
    },
  }
}

export type SettingsInForce = ReturnType<typeof createSettingsInForce>

/** For everybody but the owner of the settings file. */
export type Settings = Pick<SettingsInForce, 'current' | 'on'>
