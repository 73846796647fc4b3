export { createPhoneManager, type PhoneManager } from './manager.ts'
export type { Pairing } from './pairing.ts'
export type { PhonePrefs } from './prefs.ts'
