export { takeTestPort } from './browser/driver-port.ts'
export { hasLeft } from './browser/profile.ts'
export type { Desktop } from './desktop.ts'
export { desktopFolder, downloadsFolder, picturesFolder } from './dialogs/folders.ts'
export { launchDesktop, type OpenDesktop } from './launch.ts'
export {
  createMemoryDesktop,
  createMemoryKeychain,
  type MemoryDesktop,
  type MemoryPage,
  type MemoryWindow,
} from './memory.ts'
export { startDesktop } from './start.ts'
export { isFolderHeld, takeInstanceLock } from './system/instance-lock.ts'
export { openKeychain } from './system/keychain.ts'
export { connectNotifications } from './system/notifications.ts'
export { systemOpener } from './system/opener.ts'
export * from './types.ts'
export type * from './web-types.ts'
