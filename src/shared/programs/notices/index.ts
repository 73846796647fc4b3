export type * from './notices.ts'
