export type * from './profiles.ts'
