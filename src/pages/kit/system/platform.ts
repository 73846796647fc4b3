/** "win32", "darwin" or "linux". */
export const platformId = (): string => yelto.platform ?? ''

export const isMacPlatform = (): boolean => platformId() === 'darwin'

/** The command modifier as texts name it. */
export const modLabel = (): string => (isMacPlatform() ? '⌘' : 'Ctrl')

export const inFileManagerLabel = (): string => (isMacPlatform() ? 'в Finder' : 'в проводнике')

/** Command+Shift+4 is macOS's own screenshot and can't be taken over. */
export const defaultShotHotkey = (platform: string): string =>
  platform === 'darwin' ? 'Alt+Shift+4' : 'CommandOrControl+Shift+4'
