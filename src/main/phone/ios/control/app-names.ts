import { SPRINGBOARD } from '../wda.ts'

/** Short names of Apple's own apps. */
const APP_ALIASES = new Map([
  ...alias('com.apple.Preferences', 'settings', 'настройки'),
  ...alias('com.apple.mobilesafari', 'safari'),
  ...alias('com.apple.AppStore', 'appstore'),
  ...alias('com.apple.mobileslideshow', 'photos', 'фото'),
  ...alias('com.apple.camera', 'camera', 'камера'),
  ...alias('com.apple.MobileSMS', 'messages', 'сообщения'),
  ...alias('com.apple.mobilephone', 'phone', 'телефон'),
  ...alias('com.apple.mobilemail', 'mail', 'почта'),
  ...alias('com.apple.mobilenotes', 'notes', 'заметки'),
  ...alias('com.apple.mobilecal', 'calendar', 'календарь'),
  ...alias('com.apple.Maps', 'maps', 'карты'),
  ...alias('com.apple.DocumentsApp', 'files', 'файлы'),
  ...alias('com.apple.mobiletimer', 'clock', 'часы'),
  ...alias(SPRINGBOARD, 'springboard'),
])

function alias(bundleId: string, ...names: string[]): [string, string][] {
  return names.map((name) => [name, bundleId])
}

export const bundleOf = (app: string): string => APP_ALIASES.get(app.toLowerCase()) ?? app
