export type * from './lists.ts'
