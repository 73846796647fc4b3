export * from './ids.ts'
export * from './kinds.ts'
export type * from './loaded.ts'
export type * from './types.ts'
