export { takeInstanceLock } from './instance-lock.ts'
export { openKeychain } from './keychain.ts'
export {
  createMemoryDesktop,
  createMemoryKeychain,
  type MemoryDesktop,
  type MemoryPage,
  type MemoryWindow,
} from './memory.ts'
export { systemOpener } from './opener.ts'
export { hasLeft } from './profile.ts'
export { startDesktop } from './start.ts'
export * from './types.ts'
