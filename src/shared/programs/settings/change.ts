import type { AppSettings, sessionBridgeOf } from './settings.ts'

/** Keys left out keep their values, also those within `sessionBridge`. */
export type SettingsChange = Partial<Omit<AppSettings, 'sessionBridge'>> & {
  sessionBridge?: Partial<ReturnType<typeof sessionBridgeOf>>
}
