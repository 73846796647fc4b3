import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Offers of a browser that mean nothing in an application. */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  spellcheck: { dictionaries: ['ru', 'en-US'] },
}

/** Before its first start the browser takes its preferences from us; later they are its own. */
export function prepareProfile(dataFolder: string) {
  const folder = join(dataFolder, 'Default')
  const file = join(folder, 'Preferences')
  if (existsSync(file)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify(PREFERENCES))
}
