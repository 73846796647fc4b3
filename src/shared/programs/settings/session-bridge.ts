import { isRecord } from '#shared/base'
import { asFlag, clampInt } from './values.ts'

/** How conversations move between agent programs. */
export interface SessionBridgeSettings {
  enabled: boolean
  autoSync: boolean
  codexStructuredTools: boolean
  codexPrettyTranscript: boolean
  keepRaw: boolean
  maxCarryMessages: number
}

const SESSION_BRIDGE_DEFAULTS: SessionBridgeSettings = {
  enabled: true,
  autoSync: false,
  codexStructuredTools: false,
  codexPrettyTranscript: true,
  keepRaw: true,
  maxCarryMessages: 400,
}

/** Fields without a valid value come from `fallback`, so a partial change merges into the present record. */
export function asSessionBridge(value: unknown, fallback = SESSION_BRIDGE_DEFAULTS): SessionBridgeSettings {
  const raw = isRecord(value) ? value : {}
  return {
    enabled: asFlag(raw.enabled, fallback.enabled),
    autoSync: asFlag(raw.autoSync, fallback.autoSync),
    codexStructuredTools: asFlag(raw.codexStructuredTools, fallback.codexStructuredTools),
    codexPrettyTranscript: asFlag(raw.codexPrettyTranscript, fallback.codexPrettyTranscript),
    keepRaw: asFlag(raw.keepRaw, fallback.keepRaw),
    maxCarryMessages: clampInt(raw.maxCarryMessages, 20, 5000, fallback.maxCarryMessages),
  }
}
