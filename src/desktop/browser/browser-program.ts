import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

const MAC_PLACES = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
]

const WINDOWS_PLACES = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

function candidates(): string[] {
  const { env, platform } = process
  if (platform === 'darwin') return MAC_PLACES
  if (platform === 'win32') {
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter((root) => root !== undefined)
    return WINDOWS_PLACES.flatMap((place) => roots.map((root) => join(root, place)))
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
}

/** The Chromium, Chrome or Edge that draws our windows. */
export function findBrowser(): string {
  const chosen = process.env.YELTO_BROWSER_PATH
  if (chosen) return chosen
  for (const path of candidates()) {
    try {
      accessSync(path, constants.X_OK)
      return path
    } catch {
      // Not installed there; the next place may have it.
    }
  }
  throw new Error('Не найден Chromium, Chrome или Edge. Установите один из них или укажите путь в YELTO_BROWSER_PATH.')
}
