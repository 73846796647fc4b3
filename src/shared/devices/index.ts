export type * from './phones.ts'
