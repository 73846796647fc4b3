/** "win32", "darwin" or "linux". */
export const platformId = (): string => yelto.platform ?? ''

export const isMacPlatform = (): boolean => platformId() === 'darwin'

/** The command modifier as texts name it. */
export const modLabel = (): string => (isMacPlatform() ? '⌘' : 'Ctrl')

/** Behind "show" and "open". Linux has many file managers, and no common name for them. */
export function inFileManagerLabel(): string {
  if (isMacPlatform()) return 'в Finder'
  return platformId() === 'win32' ? 'в проводнике' : 'в файловом менеджере'
}

/** Command+Shift+4 is macOS's own screenshot and can't be taken over. */
export const defaultShotHotkey = (platform: string): string =>
  platform === 'darwin' ? 'Alt+Shift+4' : 'CommandOrControl+Shift+4'
