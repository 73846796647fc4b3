export { asSessionBridge, type SessionBridgeSettings } from './session-bridge.ts'
export {
  type AppSettings,
  asEffort,
  defaults,
  EFFORT_VALUES,
  type Effort,
  normalizeSettings,
  SETTINGS_KEYS,
  sessionBridgeOf,
} from './settings.ts'
export { CUSTOM_SOUND, SOUND_OFF } from './sound-choice.ts'
export { asCountMap, asHotkeyMap, asKeyList, asString, clampInt, clampNum } from './values.ts'
export {
  cleanVoiceText,
  escapeRegExp,
  normalizeVoiceTerms,
  scopedVoiceTerms,
  type VoiceTerm,
  voiceTermKey,
} from './voice-terms.ts'
