export type * from './achievements.ts'
export type * from './requests.ts'
