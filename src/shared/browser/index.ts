export * from './address.ts'
export type * from './events.ts'
export type * from './logins.ts'
export type * from './state.ts'
