export type * from './updates.ts'
export * from './windows.ts'
