import { spawn } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'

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

/** No browser is that small; what starts one may be. */
const SCRIPT_BYTES = 10_000

/**
 * A program from the snap store may open no hidden folder in the user's home, and there our data lie. Ubuntu's
 * `chromium-browser` is a script that starts one.
 */
function isSnap(path: string): boolean {
  const real = realpathSync(path)
  if (basename(real) === 'snap') return true
  return statSync(real).size < SCRIPT_BYTES && /^\s*exec \/snap\/bin\//m.test(readFileSync(real, 'latin1'))
}

/** Browsers that an administrator lets no program steer. */
const forbidden = new Set<string>()

/** From now on `findBrowser` answers another one: Chromium, Chrome and Edge have rules of their own. */
export function forbidBrowser(program: string): void {
  forbidden.add(program)
  // One program often has several names. That of a chosen one may be found only on PATH.
  if (existsSync(program)) forbidden.add(realpathSync(program))
}

/** The Chromium, Chrome or Edge that draws our windows. */
export function findBrowser(): string {
  const chosen = process.env.YELTO_BROWSER_PATH
  if (chosen && !forbidden.has(chosen)) return chosen
  let hasSnap = false
  for (const path of candidates()) {
    try {
      accessSync(path, constants.X_OK)
      if (forbidden.has(realpathSync(path))) continue
      if (!isSnap(path)) return path
      hasSnap = true
    } catch {
      // Not installed there; the next place may have it.
    }
  }
  if (forbidden.size > 0) {
    throw new Error(
      `Политика компании запрещает программам управлять браузером (${[...forbidden][0]}), а без этого YeltoCode не работает. Установите другой — Chromium, Chrome или Edge — или укажите его в YELTO_BROWSER_PATH.`,
    )
  }
  if (hasSnap) {
    throw new Error(
      'Chromium из snap не может открыть папку данных YeltoCode. Установите Google Chrome (пакет .deb с google.com/chrome) или укажите другой браузер в YELTO_BROWSER_PATH.',
    )
  }
  throw new Error('Не найден Chromium, Chrome или Edge. Установите один из них или укажите путь в YELTO_BROWSER_PATH.')
}

/**
 * macOS gives links and documents to any running copy of the default browser, also to the one that draws our windows.
 * Given back, they would come again. A new copy of `program` hands the address over to the user's own, or becomes it.
 */
export function passToUsersBrowser(program: string, address: string): void {
  if (!/^(?:https?|file):/i.test(address)) return
  const bundle = program.replace(/\/Contents\/MacOS\/[^/]+$/, '')
  // Started by the system: as a child of ours it would ask for the camera and the microphone in our name.
  const order = ['-n', '-a', bundle, '--args', address]
  spawn('open', order, { stdio: 'ignore' }).on('error', (error) => console.error('[open]', error.message))
}
