export type * from './lists.ts'
export type * from './providers.ts'
