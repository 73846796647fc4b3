import { createEvents } from '#shared/base'
import { type AppSettings, normalizeSettings } from '#shared/programs/settings'

export interface SettingsEvents {
  /** Other settings came into force, from the disk or from a page. */
  changed: [now: AppSettings]
  /** The user changed settings. Follows `changed`. */
  saved: [now: AppSettings, before: AppSettings]
}

/** The settings that hold now, without a look at the disk: the defaults until the file is read. */
export function createSettingsInForce() {
  const events = createEvents<SettingsEvents>('settings')
  let current = normalizeSettings({})

  const adoptLoaded = (loaded: AppSettings) => {
    current = loaded
    events.emit('changed', loaded)
  }
  return {
    current: () => current,
    on: events.on,
    adoptLoaded,
    adoptSaved(saved: AppSettings) {
      const before = current
      adoptLoaded(saved)
      events.emit('saved', saved, before)
    },
  }
}

export type SettingsInForce = ReturnType<typeof createSettingsInForce>

/** For everybody but the owner of the settings file. */
export type Settings = Pick<SettingsInForce, 'current' | 'on'>
