export { startDesktop } from './start.ts'
export * from './types.ts'
