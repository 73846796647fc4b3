export type * from './achievements.ts'
export type * from './events.ts'
export type * from './tokens.ts'
