export type * from './requests.ts'
