import { join } from 'node:path'
import { activeProfileEntry, activeProfileId, DEFAULT_PROFILE_ID } from '#main/base/platform'
import { isRecord } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'

const DEFAULT_CHROME = { color: '#0a0a0a', symbolColor: '#a1a1a1' }
const HEX_COLOR = /^#[0-9a-f]{6}$/i

export type Chrome = typeof DEFAULT_CHROME

export function validChrome(colors: unknown): Chrome {
  const given: Record<string, unknown> = isRecord(colors) ? colors : {}
  const valid = (value: unknown, fallback: string) =>
    typeof value === 'string' && HEX_COLOR.test(value) ? value : fallback
  return {
    color: valid(given.color, DEFAULT_CHROME.color),
    symbolColor: valid(given.symbolColor, DEFAULT_CHROME.symbolColor),
  }
}

/** The colours that a page reported last. A window has them until its own page reports: a busy machine takes seconds. */
export const chromeFile = (userData: string) =>
  atomicJsonFile(join(userData, 'window-colors.json'), { fallback: () => DEFAULT_CHROME, normalize: validChrome })

export function windowTitle(): string {
  const { emoji, name } = activeProfileEntry()
  return activeProfileId() === DEFAULT_PROFILE_ID ? 'YeltoCode' : `YeltoCode — ${emoji && `${emoji} `}${name}`
}

/** What the first window shows before its page has drawn. */
export const firstLook = (userData: string) => ({
  title: windowTitle(),
  backgroundColor: chromeFile(userData).loadSync().color,
})
