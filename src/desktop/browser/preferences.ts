import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '#shared/base'

/** What takes the browser's own features away. An empty object replaces whatever the browser has stored under that key. */
const OURS = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  spellcheck: { dictionaries: ['ru', 'en-US'] },
}

const FOR_WINDOWS = {
  // The desktop's title bar, not the browser's own.
  browser: { custom_chrome_frame: false },
  // Every start is at 100 %.
  partition: { per_host_zoom_levels: {}, default_zoom_level: {} },
}

function overlay(theirs: unknown, ours: unknown): unknown {
  if (!isRecord(theirs) || !isRecord(ours) || Object.keys(ours).length === 0) return ours
  const both = Object.entries(ours).map(([name, value]) => [name, overlay(theirs[name], value)])
  return { ...theirs, ...Object.fromEntries(both) }
}

function readPreferences(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // The first start, or a file that the browser would drop as well.
  }
}

/** Before each start of the browser; its other preferences stay its own. */
export function prepareProfile(dataFolder: string, more: object = FOR_WINDOWS): void {
  const folder = join(dataFolder, 'Default')
  const file = join(folder, 'Preferences')
  const found = readPreferences(file)
  const wanted = JSON.stringify(overlay(overlay(found, OURS), more))
  if (wanted === JSON.stringify(found)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, wanted)
}
