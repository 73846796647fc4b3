export type * from './change.ts'
export type * from './claude-config.ts'
export { asSessionBridge } from './session-bridge.ts'
export { type AppSettings, defaults, normalizeSettings, SETTINGS_KEYS, sessionBridgeOf } from './settings.ts'
export { CUSTOM_SOUND, SOUND_OFF } from './sound-choice.ts'
export { clampInt } from './values.ts'
export {
  cleanVoiceText,
  escapeRegExp,
  MAX_VOICE_ALIASES,
  MAX_VOICE_TERMS,
  normalizeVoiceTerms,
  scopedVoiceTerms,
  type VoiceTerm,
  voiceTermKey,
} from './voice-terms.ts'
