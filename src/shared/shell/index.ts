export type * from './updates.ts'
export type * from './windows.ts'
