export type * from './account.ts'
export type * from './availability.ts'
export type * from './fallback.ts'
export * from './limits.ts'
