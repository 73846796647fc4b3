export type * from './lists.ts'
export * from './providers.ts'
